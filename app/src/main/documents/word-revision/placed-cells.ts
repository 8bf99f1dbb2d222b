/** Cells of a Word table that an answer places: `<p align="right">400</p>` in the cell of a row. */
import { cellsOf } from '../markdown-table'
import type { Alignment } from '../markup'
import type { Body } from '../revision/body'
import { passagesIn } from '../revision/passage-forms'
import { atPlace, type Looks } from './asked-looks'
import { withCellsIn } from './merged-cells'
import { cellsIn, startsOf, widthOf } from './word-cells'
import { childIn, elementsIn } from './word-elements'

/**
 * Takes an attribute as well as a style: `align="right"` and `text-align: right` both give
 * `right`, since `\W*` passes over quotes and blanks.
 */
const PLACE = /<p\b[^<>]*\balign\s*[:=]\W*(left|center|right)/i

/**
 * Tags, blanks and asterisks go, so `<p align="right">**400**</p>` compares as `400`.
 */
const plain = (text: string): string => text.replace(/<[^<>]*>|[\s*]/g, '')

/** `content` has the words of the answer already. */
export function withCellsPlaced(content: string, answer: string, bodyOf: (content: string) => Body): Looks {
  const rows = passagesIn(answer)
    .flatMap(({ now }) => now.split('\n'))
    .filter(line => PLACE.test(line) && /[\t|]/.test(line))
    .map(line => (line.trimStart().startsWith('|') ? cellsOf(line.trim()) : line.split('\t')))
  // The body is read only where the answer has such a row, and only pieces that begin with a table
  // row can match.
  const pieces = rows.length > 0 ? bodyOf(content).pieces.filter(({ lines: [line] }) => line?.cells) : []
  // Empty cells drop out, so a row still matches where the two sides differ in how many blank
  // cells they have.
  const wordsOf = (cells: readonly string[]) => cells.map(plain).filter(Boolean).join('|')
  const changed: Looks = { content, changes: 0 }
  for (const said of rows) {
    const at = pieces.findIndex(({ lines: [line] }) => wordsOf(line!.cells!) === wordsOf(said))
    if (at < 0) continue
    // Two rows may say the same.
    const [{ source }] = pieces.splice(at, 1) as [(typeof pieces)[number]]
    const cells = cellsIn(elementsIn(source)[0]!)
    const starts = startsOf(cells.map(cell => ({ width: widthOf(childIn(cell.source, 'w:tcPr')) })))
    const placed = cells.map(({ source: own, inner }, index) => {
      // A row with as many texts as cells goes by index. Otherwise a text is looked up by the
      // column where its cell starts: widths 2 and 1 start at 0 and 2, so of three texts the
      // second cell takes the third. Without a text there, the cell stays as it is.
      const place = PLACE.exec(said[said.length === cells.length ? index : starts[index]!] ?? '')?.[1]
      const paragraphs = elementsIn(own.slice(...inner)).map(({ name, source: each }) =>
        name === 'w:p' && place ? atPlace(each, place.toLowerCase() as Alignment) : each,
      )
      return { own, source: own.slice(0, inner[0]) + paragraphs.join('') + own.slice(inner[1]) }
    })
    const now = withCellsIn(source, placed)
    if (now === source) continue
    // A function as the replacement keeps a `$` in the row's text from being read as a pattern.
    changed.content = changed.content.replace(source, () => now)
    changed.changes++
  }
  return changed
}
