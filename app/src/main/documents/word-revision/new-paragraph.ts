/** A new paragraph of a Word file, which looks like another one there. */
import { emphasisRuns, withoutEmphasis } from '../emphasis'
import { numberAt } from '../revision/lines'
import { textXml } from '../word-writer'
import { countedLike } from './counted-captions'
import { emphasisIn, isBold } from './emphasis-looks'
import { CONTROL, type Segment, segmentsOf, withBoxesAsShown, wordsIn } from './paragraph-words'
import { childIn, elementsIn } from './word-elements'

/** How pages end there, who has changed the paragraph, and whether it is hidden. */
const OF_ITS_PARAGRAPH =
  /<w:(?:sectPr|ins|del|moveFrom|moveTo|pPrChange|rPrChange|vanish|specVanish)\b[^<>]*\/>|<w:(sectPr|pPrChange|rPrChange)\b.*?(?:<\/w:\1>|$)/gs

/** What names one alone. */
const OF_ITS_BOX = /<w:(?:id|alias|tag|dataBinding)\b[^<>]*\/>/g
const isBox = (control: string): boolean => /<w14:checkbox\b/.test(control) && />[☐☑☒]</.test(control)
const boxLike = (box: string, sign: string): string =>
  withBoxesAsShown(box.replace(OF_ITS_BOX, '').replace(/>[☐☑☒]</, `>${sign}<`))

/** The paragraph's look, and that of most of its text. */
export function paragraphFrom(
  source: string,
  text: string,
  { emphasis = emphasisIn(source), isPlaced = false } = {},
): string {
  // Of several that are one, the last has their look.
  const properties = childIn(elementsIn(source).at(-1)!.source, 'w:pPr').replace(OF_ITS_PARAGRAPH, '')
  const segments = segmentsOf(source)
  const texts = segments.filter(({ isText }) => isText).sort((one, other) => other.text.length - one.text.length)
  const lookAt = (end?: number) => {
    const runAt = Math.max(...['<w:r ', '<w:r>'].map(begin => source.lastIndexOf(begin, end)))
    return runAt < 0 ? '' : childIn(source.slice(runAt), 'w:rPr')
  }
  // A label in bold may be longer than what stands behind it.
  const isPlain = ({ text, start }: (typeof texts)[number]) => /[\p{L}\p{N}]{2}/u.test(text) && !isBold(lookAt(start))
  const most = texts.find(isPlain) ?? texts[0]
  // An empty paragraph has the look of its empty run, or of what somebody would type there.
  const look = (lookAt(most?.start) || (most ? '' : childIn(properties, 'w:rPr'))).replace(OF_ITS_PARAGRAPH, '')
  // Many type the blanks that a paragraph begins with. Those before a signature are a place on the line.
  const [indent = ''] = (!isPlaced && /^(?: {1,8}|\u3000{1,4})(?=\S)/.exec(wordsIn(source))) || []
  const label =
    most && !text.includes('**')
      ? labelOf(segments, ({ start }) => shownBy(lookAt(start)) === shownBy(look))
      : undefined
  const [from, to] = (label && labelled(text, label)) ?? [0, 0]
  const line = segments.find(({ isLine }) => isLine)
  const blank = line && source.slice(line.start, line.end).includes('\u3000') ? '\u3000' : ' '
  const box = source.match(CONTROL)?.find(isBox)
  const runs = (said: string, own = look) =>
    emphasisRuns(said).map(({ text: words, bold }) => {
      const isMore = bold && !emphasis.isOn(own)
      const run = (own: string, words: string) => `<w:r>${own}${textXml(words)}</w:r>`
      const usual = isMore ? `<w:rPr>${emphasis.on(own.replace(/^<w:rPr\/?>|<\/w:rPr>$/g, ''))}</w:rPr>` : own
      // To write on and to tick, there are lines and boxes like those beside it.
      const parts = line || box ? words.split(/(_{2,}|[☐☑☒])/).filter(Boolean) : [words]
      return parts
        .map(part => {
          if (line && /^__/.test(part)) return run(lookAt(line.start), blank.repeat(part.length))
          return box && /^[☐☑☒]/.test(part) ? boxLike(box, part) : run(usual, part)
        })
        .join('')
    })
  const counted = countedLike(source, withoutEmphasis(text))
  if (counted)
    return `<w:p>${properties}${runs(counted.before).join('')}${counted.counter}${runs(counted.behind).join('')}</w:p>`
  const before = (/^(?:\s|$)/.test(text) ? '' : indent) + text.slice(0, from)
  const parts = text.includes('**') ? undefined : partsLike(segments, text, ({ start }) => lookAt(start))
  const written = parts?.map(part => runs(part.text, part.look.replace(OF_ITS_PARAGRAPH, ''))) ?? [
    ...(before ? runs(before) : []),
    ...(to > from ? runs(text.slice(from, to), lookAt(label!.start)) : []),
    ...runs(text.slice(to)),
  ]
  return `<w:p>${properties}${written.join('')}</w:p>`
}

interface Part {
  text: string
  look: string
}

/** A line of a form with several labels: "受委托人：＿周文斌＿　性别：＿男＿". One with the same labels has each part look as there. */
function partsLike(
  segments: readonly Segment[],
  text: string,
  lookOf: (segment: Segment) => string,
): Part[] | undefined {
  const own: Part[] = []
  for (const segment of segments.filter(({ text: said }) => said)) {
    const [last, look] = [own.at(-1), lookOf(segment)]
    if (last && shownBy(last.look) === shownBy(look)) last.text += segment.text
    else own.push({ text: segment.text, look })
  }
  const isLabel = (_part: Part, at: number) => at % 2 === 0
  const isForm = own.length > 2 && own.every((part, at) => shownBy(part.look) === shownBy(own[at % 2]!.look))
  if (!isForm || own.filter(isLabel).some(part => !part.text.trim())) return undefined
  const parts: Part[] = []
  let end = 0
  for (const label of own.filter(isLabel)) {
    const at = text.indexOf(label.text, end)
    if (at < 0 || (end === 0 && at > 0)) return undefined
    if (at > end) parts.push({ text: text.slice(end, at), look: own[1]!.look })
    parts.push(label)
    end = at + label.text.length
  }
  return end < text.length ? [...parts, { text: text.slice(end), look: own[1]!.look }] : parts
}

interface Label {
  text: string
  behind: string
  /** Where its look is told. */
  start: number
}

/** What a paragraph begins with in another look, perhaps behind its number. */
function labelOf(segments: readonly Segment[], isUsual: (segment: Segment) => boolean): Label | undefined {
  const said = segments.filter(({ text, isLine }) => text && !isLine)
  const first = said.findIndex(segment => segment.text.trim() && !isUsual(segment))
  if (first < 0) return undefined
  const end = said.findIndex((segment, at) => at > first && isUsual(segment))
  const textOf = (from: number, to?: number) =>
    said
      .slice(from, to)
      .map(({ text }) => text)
      .join('')
  const before = textOf(0, first)
  if (end < 0 || before.slice(numberAt(before).label.length).trim()) return undefined
  return { text: textOf(first, end), behind: textOf(end), start: said[first]!.start }
}

/** By what it ends with there: "联系人：", "（三）消防夜查。", "第三条　验收　" and "Priya Nair" before a comma. */
const LABELS: readonly [end: RegExp, form: RegExp][] = [
  [/[：:]\s*$/, /^[^：:\d\s][^：:]{0,19}[：:]/],
  [/[。.]\s*$/, /^[^。.]{2,40}(?:。|\.(?=\s))(?=\s*\S)/],
  [/(?: {2}|[\u3000\t])$/, /^(?:\p{Script=Han} {2}\p{Script=Han}|\S{1,20})(?: {2,}|[\u3000\t])/u],
]
const NAME = /^[^,，]{1,40}(?=[,，])/

/** Of a new text, the part that looks like the label of another one. */
function labelled(text: string, { text: label, behind }: Label): [from: number, to: number] | undefined {
  // "8 pm", before the column of what begins then.
  if (behind.startsWith('\t')) return text.includes('\t') ? [0, text.indexOf('\t')] : undefined
  const [number, other] = [numberAt(text).label, numberAt(label).label]
  const from = other ? 0 : number.length
  if (!label.slice(other.length).trim()) return [0, number.length]
  const isNamed = /^\s*[,，]/.test(behind) && !/[。！？.!?]$/.test(text.trim())
  // The blanks behind it may be of either look.
  const [blanks = ''] = /^ */.exec(behind) ?? []
  const form = LABELS.find(([end]) => end.test(label + blanks))?.[1] ?? (isNamed ? NAME : undefined)
  const [own] = form?.exec(text.slice(number.length)) ?? []
  return own ? [from, number.length + own.length] : undefined
}

/** "Right:" */
export const nameBefore = (text: string): string | undefined =>
  LABELS[0]![1].exec(text.slice(numberAt(text).label.length))?.[0]

/** Of the first words of a paragraph. */
export function lookOf(source: string): string {
  const [first] = segmentsOf(source).filter(({ text }) => text.trim())
  return shownBy(first?.look ?? '')
}

/** What readers see of a look. */
const shownBy = (look: string): string =>
  (look.match(/<w:(?:b|i|u|color|sz|highlight|rFonts)\b[^<>]*>/g) ?? [])
    .map(part => part.replace(/ w:hint="[^"]*"/, ''))
    .filter(part => part !== '<w:rFonts/>')
    .join('')
