/** What stands below pictures. Models write it in the middle, and a document may have a look of its own for it. */
import { fencesIn } from '../fences'
import { pictureIn } from '../markdown-blocks'
import { markedLines } from '../markup'
import type { NewLine, Piece } from '../revision/body'
import type { Line } from '../revision/lines'
import { linesIn } from '../revision/text-body'
import { hasPicture } from '../word-writer'
import { paragraphFrom } from './new-paragraph'
import { wordsIn } from './paragraph-words'
import { cellsIn } from './word-cells'
import { childIn, elementsIn } from './word-elements'

/** Reads the lines of an answer once its tags are gone, and still knows where their author has put them. */
export function linesOfAnswer(answer: string): (text: string) => NewLine[] {
  // Between the marks of a pair, a line may begin behind one.
  const lines = answer.replace(/】(?=<)/g, '】\n').split('\n')
  const places = new Map<string, Pick<NewLine, 'alignment' | 'isOnNewPage'>>()
  let isOnNewPage = false
  for (const { text, alignment, isNewPage } of markedLines(lines, fencesIn(lines).code)) {
    isOnNewPage ||= isNewPage === true
    const said = text.slice(text.lastIndexOf('】') + 1).trim()
    if (!said) continue
    places.set(said, { ...(alignment && { alignment }), ...(isOnNewPage && { isOnNewPage }) })
    isOnNewPage = false
  }
  return text => linesIn(text).map(line => ({ ...line, ...places.get(line.written!.trim()) }))
}

export const isPicture = (line: Line | undefined): boolean =>
  line !== undefined && (line.drawn !== undefined || pictureIn(line.text) !== undefined || hasPicture(line.text))

/** Like the nearest one of the document. Where that has none, like the running text, but in the middle. */
export function captionLike(
  text: string,
  near: readonly Piece[],
  pieces: readonly Piece[],
  running = '<w:p/>',
): string {
  const written = paragraphFrom(running, text)
  const isBelowPicture = (piece: Piece) => isPicture(pieces[pieces.indexOf(piece) - 1]?.lines[0])
  const own = near.find(piece => {
    const [line] = piece.lines
    const isText = line?.level === 0 && !line.cells && !line.isFixed
    return isText && isBelowPicture(piece) && paragraphFrom(piece.source, text) !== written
  })
  const like = own?.source ?? near.flatMap(captionInRow)[0]
  if (like) return paragraphFrom(like, text)
  const properties = childIn(written, 'w:pPr')
  const kept = childIn(properties, 'w:pStyle') + childIn(properties, 'w:spacing')
  const centred = `<w:pPr>${kept}<w:ind w:firstLineChars="0" w:firstLine="0"/><w:jc w:val="center"/></w:pPr>`
  return `<w:p>${centred}${written.slice('<w:p>'.length + properties.length)}`
}

/** Many place a picture and its caption in a cell of a table. */
const captionInRow = ({ source, lines: [line] }: Piece): string[] =>
  (line?.cells ? elementsIn(source) : []).flatMap(cellsIn).flatMap(cell => {
    const paragraphs = elementsIn(cell.source.slice(...cell.inner)).map(each => each.source)
    const picture = paragraphs.findIndex(each => /<w:(?:drawing|pict)\b/.test(each) && !wordsIn(each).trim())
    const below = picture < 0 ? undefined : paragraphs[picture + 1]
    return below?.startsWith('<w:p') && wordsIn(below).trim() ? below : []
  })
