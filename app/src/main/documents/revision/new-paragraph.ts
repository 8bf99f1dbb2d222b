/** A new paragraph of a Word file, which looks like another one there. */
import { emphasisRuns } from '../emphasis'
import { textXml } from '../word-writer'
import { type Segment, segmentsOf, wordsIn } from './paragraph-words'
import { childIn, elementsIn } from './word-elements'

/** How pages end there, who has changed the paragraph, and whether it is hidden. */
const OF_ITS_PARAGRAPH =
  /<w:(?:sectPr|ins|del|moveFrom|moveTo|pPrChange|rPrChange|vanish|specVanish)\b[^<>]*\/>|<w:(sectPr|pPrChange|rPrChange)\b.*?(?:<\/w:\1>|$)/gs

/** The paragraph's look, and that of most of its text. */
export function paragraphFrom(source: string, text: string): string {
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
  const label = segments.findLast(({ text, start }) => text && isBold(lookAt(start)))
  const form = label && !text.includes('**') ? labelForm(segments, label, text) : undefined
  // Many type the blanks that a paragraph begins with.
  const [indent = ''] = /^[ \u3000]+(?=\S)/.exec(wordsIn(source)) ?? []
  const said = (/^\s/.test(text) ? '' : indent) + (form ? text.replace(form, '$1**$2**') : text)
  const boldLook = form
    ? lookAt(label!.start)
    : `<w:rPr>${withBold(look.replace(/^<w:rPr\/?>|<\/w:rPr>$/g, ''))}</w:rPr>`
  const written = emphasisRuns(said).map(({ text: words, bold }) => {
    const own = bold && !isBold(look) ? boldLook : look
    return `<w:r>${own}${textXml(words)}</w:r>`
  })
  return `<w:p>${properties}${written.join('')}</w:p>`
}

/** What the new text begins with in bold, if the other one does. */
function labelForm(segments: readonly Segment[], label: Segment, text: string): RegExp | undefined {
  if (/[：:]\s*$/.test(label.text)) return LABEL
  const [first, behind] = segments.filter(segment => segment.text.trim())
  const isNamed = first === label && /^\s*[,，]/.test(behind?.text ?? '')
  return isNamed && !/[。！？.!?]$/.test(text.trim()) ? NAME : undefined
}

/** In a list of people: "**Priya Nair**, reporter". */
const NAME = /^()([^,，]{1,40})(?=[,，])/
/** Behind the number of an item. */
export const LABEL = /^(\W{0,9}\d{0,3}[.、)）]?\s{0,9})([^：:\d\s][^：:]{0,19}[：:])/

const isBold = (look: string): boolean => /<w:b\/>/.test(look)

/** Word wants it behind the style and the fonts. */
const withBold = (look: string): string => {
  const [first = ''] = /^(?:<w:rStyle\b[^>]*\/>)?(?:<w:rFonts\b[^>]*\/>)?/.exec(look) ?? []
  return `${first}<w:b/><w:bCs/>${look.slice(first.length).replace(/<w:b(?:Cs)?\b[^<>]*\/>/g, '')}`
}
