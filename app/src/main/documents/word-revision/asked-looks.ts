/**
 * Where a change asks for another look of the same words: bold, in the middle, at the right. Models write that with stars
 * and tags, and a document has its own looks otherwise. Only a new page is asked for before any words.
 */
import { hasWidePages } from '../../../shared/new-page'
import { emphasisRuns, type Run } from '../emphasis'
import { type Alignment, markedLines } from '../markup'
import { decodeEntities } from '../office-file/xml'
import type { Body, Piece } from '../revision/body'
import { type Line, withoutNumber } from '../revision/lines'
import { passagesIn } from '../revision/passage-forms'
import { onWidePages } from '../wide-pages'
import { onNewPage, textXml } from '../word-writer'
import { emphasisIn } from './emphasis-looks'
import { childIn } from './word-elements'

interface Asked {
  text: string
  alignment: Alignment | undefined
  isOnNewPage: boolean
  /** What is bold in it. */
  runs: readonly Run[]
}

export interface Looks {
  content: string
  changes: number
}

/** `content` has the words of the answer already. `bodyOf` reads it, which takes its time. */
export function withAskedLooks(content: string, answer: string, bodyOf: (content: string) => Body): Looks {
  const wanted = passagesIn(answer).flatMap(({ old, now }) => looksIn(now, old))
  const changed = { content, changes: 0 }
  const pieces = wanted.length > 0 ? bodyOf(content).pieces.filter(({ lines }) => lines.length > 0) : []
  for (const asked of wanted) {
    const isWhole = ({ lines: [line] }: Piece) => line !== undefined && !line.cells && saysJust(line, asked.text)
    const isPart = ({ lines }: Piece) => lines.some(({ text }) => plain(text).includes(plain(asked.text)))
    // A new line has come with it. The text may say the same elsewhere.
    const isDone = (piece: Piece) =>
      asked.isOnNewPage && isWhole(piece) && piece.source.includes('<w:pageBreakBefore/>')
    const done = pieces.findIndex(isDone)
    if (done >= 0) {
      pieces.splice(done, 1)
      continue
    }
    const isPlaced = asked.alignment !== undefined || asked.isOnNewPage
    const whole = pieces.findIndex(isWhole)
    const at = whole >= 0 || isPlaced ? whole : pieces.findIndex(isPart)
    if (at < 0) continue
    // Two may say the same.
    const [{ source }] = pieces.splice(at, 1) as [Piece]
    const bold = withBoldWords(source, asked.runs)
    const placed = asked.alignment ? atPlace(bold, asked.alignment) : bold
    const now = asked.isOnNewPage ? onNewPage(placed) : placed
    if (now === source) continue
    changed.content = changed.content.replace(source, () => now)
    changed.changes++
  }
  const turned = hasWidePages(answer) ? onWidePages(changed.content) : changed.content
  return turned === changed.content ? changed : { content: turned, changes: changed.changes + 1 }
}

function looksIn(now: string, old: string): Asked[] {
  const lines = markedLines(now.split('\n'), new Set())
  const before = new Set(old.split('\n').map(line => plain(line)))
  return lines.flatMap(({ text, alignment: written, isNewPage }, at): Asked[] => {
    const said = emphasisRuns(text)
      .map(run => run.text)
      .join('')
      .replace(/^#{1,6}\s/, '')
    // A signature is placed by habit, and new words are shown in bold. Of a line that says the same, that is what is asked for.
    const isSame = before.has(plain(said))
    const alignment = isSame ? written : undefined
    const runs = isSame && !old.includes('**') ? emphasisRuns(text) : []
    const isOnNewPage = lines.slice(0, at).findLast(line => line.isNewPage || line.text.trim())?.isNewPage === true
    const isAsked = alignment || isOnNewPage || runs.some(({ bold }) => bold)
    return said.trim() && !isNewPage && isAsked ? [{ text: said, alignment, isOnNewPage, runs }] : []
  })
}

const plain = (words: string): string => words.replace(/[\s*]/g, '')

const saysJust = ({ text, number = '', drawn = '' }: Line, said: string): boolean =>
  [text, number + text, drawn].some(own => plain(own) === plain(said)) ||
  (number !== '' && plain(text) === plain(withoutNumber(said)))

const RUN = /<w:r(?: [^<>]*)?>(<w:rPr>(?:(?!<\/?w:rPr>).)*<\/w:rPr>)?<w:t(?: [^<>]*)?>([^<]*)<\/w:t><\/w:r>/gs

/** Blanks have the look of what stands before them. Other words are bold no longer, unless they are `kept`. */
export function withBoldWords(source: string, runs: readonly Run[], kept?: string): string {
  if (!runs.some(({ bold }) => bold)) return source
  const emphasis = emphasisIn(source)
  const lettersOf = (words: string) => words.replace(/\s/g, '')
  const own = Array.from(source.matchAll(RUN), ([, , text = '']) => lettersOf(decodeEntities(text))).join('')
  const said = lettersOf(runs.map(({ text }) => text).join(''))
  // What they begin with may be a number of Word's.
  const start = said.endsWith(own) ? own.length - said.length : own.indexOf(said)
  if (start < 0 && !said.endsWith(own)) return source
  const isMeant = new Set<number>()
  let place = start
  for (const { text, bold } of runs) {
    for (const _letter of lettersOf(text).split('')) {
      if (bold) isMeant.add(place)
      place++
    }
  }
  let at = -1
  return source.replace(RUN, (run: string, look = '', text = '') => {
    const parts: { text: string; isBold: boolean }[] = []
    for (const sign of decodeEntities(text).split('')) {
      if (sign.trim()) at++
      const last = parts.at(-1)
      if (last?.isBold === isMeant.has(at)) last.text += sign
      else parts.push({ text: sign, isBold: isMeant.has(at) })
    }
    const isOther = (part: { text: string }) => kept !== undefined && !kept.includes(part.text.trim())
    if (parts.every(part => part.isBold === emphasis.isOn(look) || (emphasis.isOn(look) && !isOther(part)))) return run
    const inBold = `<w:rPr>${emphasis.on(look.replace(/^<w:rPr>|<\/w:rPr>$/g, ''))}</w:rPr>`
    const plain = emphasis.off(look).replace('<w:rPr></w:rPr>', '')
    return parts
      .map(part => `<w:r>${part.isBold ? inBold : isOther(part) ? plain : look}${textXml(part.text)}</w:r>`)
      .join('')
  })
}

/**
 * New words of a paragraph that is bold in parts. Where their author marks some as such, the others aren't: they may have
 * taken the place of bold ones.
 */
export function withBoldAsMarked(source: string, old: string, now: string): string {
  const runs = now.includes('**') ? emphasisRuns(now) : []
  const { isOn } = emphasisIn(source)
  const looks = new Set(Array.from(source.matchAll(RUN), ([, look = '', text = '']) => text.trim() && isOn(look)))
  if (!runs.some(({ bold }) => bold) || !looks.has(true) || !looks.has(false)) return source
  return withBoldWords(source, runs, old)
}

/** What Word wants behind a paragraph's place among its properties. */
const BEHIND_PLACE =
  /<w:(?:textDirection|textAlignment|textboxTightWrap|outlineLvl|divId|cnfStyle|rPr|sectPr|pPrChange)\b|<\/w:pPr>$/
const BEHIND_INDENT = /<w:(?:contextualSpacing|mirrorIndents|suppressOverlap)\b/

/** The first line of such a paragraph has no room before it. */
export function atPlace(source: string, alignment: Alignment): string {
  const own = childIn(source, 'w:pPr')
  const free = (own.endsWith('</w:pPr>') ? own : '<w:pPr></w:pPr>').replace(/<w:jc\b[^<>]*\/>/, '')
  const sides = /<w:ind\b[^<>]*\/>/.exec(free)?.[0].match(/ w:(?:left|right|start|end)(?:Chars)?="[^"]*"/g) ?? []
  const indent = `<w:ind${sides.join('')} w:firstLineChars="0" w:firstLine="0"/>`
  const before = (text: string, behind: readonly RegExp[], more: string) => {
    const at = behind.map(each => text.search(each)).find(found => found >= 0)!
    return text.slice(0, at) + more + text.slice(at)
  }
  const indented = before(free.replace(/<w:ind\b[^<>]*\/>/, ''), [BEHIND_INDENT, BEHIND_PLACE], indent)
  const properties = before(indented, [BEHIND_PLACE], `<w:jc w:val="${alignment}"/>`)
  return own ? source.replace(own, () => properties) : source.replace(/^<w:p\b[^<>]*>/, opening => opening + properties)
}
