/** Rows of tables in Word files: their cells with other texts, with other columns, and new rows beside them. */
import { withoutEmphasis } from '../emphasis'
import { type Columns, DRAWN, type NewLine, type Piece } from '../revision/body'
import { type Line, withoutShown } from '../revision/lines'
import type { NewList } from '../revision/list-places'
import { withBoldAsMarked } from './asked-looks'
import { rowsOf, withLookOfWord } from './cell-looks'
import { joinsAbove, sayingCell } from './merged-cells'
import { paragraphFrom } from './new-paragraph'
import { withControlsFilled, withWords, wordsIn } from './paragraph-words'
import {
  BEGINNING,
  type Cell,
  type CellLine,
  cellAt,
  cellsWithWidths,
  lastRowIn,
  MERGED,
  newCell,
  startsOf,
  type Wide,
  withWidth,
} from './word-cells'
import { childIn, elementsIn } from './word-elements'

const saying = ({ lines }: Cell): readonly CellLine[] => lines.filter(({ text }) => text)

/** Where the text of a row has a blank between two lines of a cell. */
export function breaksIn(cells: readonly Cell[]): number[] {
  let start = 0
  return cells.flatMap(cell => {
    const lines = saying(cell).map(({ text }) => text)
    const isRead = lines.join(' ') === cell.text
    const ends = lines.slice(1).map((_, index) => start + lines.slice(0, index + 1).join(' ').length)
    start += cell.text.length + cell.width
    return isRead ? ends : []
  })
}

/** The cell whose lines are known apart. "\v" ends each of them, and "\n" begins a new one. */
function withLines(cell: Cell, wanted: string, isQuoted?: true): string | undefined {
  const lines = saying(cell)
  const counted = lines.find(({ number }) => number)
  const isOne = !/[\v\n]/.test(wanted)
  // Without a blank in it, a text is one line, and so is one with a single number.
  const isMore = counted ? lines.slice(1).some(({ number }) => wanted.includes(` ${number}`)) : /\s/.test(wanted)
  if (lines.length === 0 || (isOne && (lines.length === 1 ? !counted : isMore))) return undefined
  const own = lines.map(wordsOf)
  const said = wanted.split('\v')
  // An opinion above the place to sign: with as many texts as there are lines, free ones are meant, too.
  const isInAll = !counted && said.length > own.length && said.length === cell.lines.length
  const texts = isInAll
    ? said
    : said.length === own.length
      ? said.map((text, place) => withoutItsNumber(text, lines[place]))
      : inPlaces(own, withoutItsNumber(wanted.replaceAll('\v', '\n'), counted).split('\n'))
  let changed = ''
  let more: string[] = []
  // A new line looks like the one that it comes behind.
  let like = ''
  for (const line of cell.lines) {
    const { source } = line
    const text = wordsOf(line)
    if (!line.text) {
      // A free line is there to be written on, in the size of the others.
      const next = isInAll ? texts.shift() : more.shift()
      const written = next === undefined ? source : paragraphFrom(source, next)
      changed += written !== source && isBare(source) ? inSizeOf(cell.source, written) : written
      continue
    }
    changed += more.map(line => paragraphFrom(like, line)).join('')
    const [own, ...others] = texts
      .shift()!
      .split('\n')
      .filter(line => line.trim())
    more = others
    like = source
    if (!text) changed += own === undefined ? source : paragraphFrom(source, own)
    else if (own !== undefined)
      changed +=
        own === text
          ? source
          : withBoldAsMarked(withWords(source, text, withoutEmphasis(own).trim(), isQuoted) ?? source, text, own)
  }
  changed += more.map(line => paragraphFrom(like, line)).join('')
  const [first] = cell.lines
  const start = cell.source.indexOf(first!.source, cell.inner[0])
  return cell.source.slice(0, start) + (changed || '<w:p/>') + cell.source.slice(cell.inner[1])
}

const wordsOf = ({ text, number }: CellLine): string => text.slice(number.length).trim()

/** What is to stand in lines like this one. An item that says nothing yet is known by its number alone. */
function withoutItsNumber(said: string, line: CellLine | undefined): string {
  if (!line?.number) return said
  const text = wordsOf(line)
  const textOf = (own: string) => withoutShown(own.trim(), { text, number: line.number, level: 0 })
  return said.replace(/[^\v\n]+/g, own => (text || /\p{L}/u.test(textOf(own)) ? textOf(own) : ''))
}

/** More or fewer lines in the places of a cell's own: those that stay keep theirs. */
function inPlaces(own: readonly string[], wanted: readonly string[]): string[] {
  const least = Math.min(own.length, wanted.length)
  const isSame = (place: number) => own.at(place) === wanted.at(place)?.trim()
  let start = 0
  while (start < least && isSame(start)) start++
  let end = 0
  while (end < least - start && isSame(-1 - end)) end++
  const [middle, last] = [wanted.slice(start, wanted.length - end), own.length - end - 1]
  const texts = own.map((text, place) => (place < start || place > last ? text : (middle[place - start] ?? '')))
  const more = middle.slice(Math.max(0, last + 1 - start))
  if (more.length === 0) return texts
  return last < 0
    ? [[...more, texts[0]].join('\n'), ...texts.slice(1)]
    : texts.with(last, [texts[last], ...more].join('\n'))
}

/** `rows` are those of its table. */
export function withCells(
  row: string,
  own: readonly Cell[],
  now: NewLine,
  rows: readonly (readonly Cell[])[] = [],
): string | undefined {
  const columns = now.columns ?? (isParted(own, now.cells ?? []) ? Array.from(now.cells!.keys()) : undefined)
  const { source, cells } = columns
    ? withColumns(row, own, columns, now.cells!, {
        merge: mergeInHead(rows, own),
        first: firstLike(rows, own),
        isFirst: own === rows[0],
      })
    : { source: row, cells: own }
  const wanted = textsFor(cells, now.cells ?? now.text.split('\t'))
  if (!wanted) return undefined
  let changed = ''
  let at = 0
  for (const [index, cell] of cells.entries()) {
    const start = source.indexOf(cell.source, at)
    const end = start + cell.source.length
    const words = withoutEmphasis(wanted[index]!).trim()
    const isSame =
      [cell.text, cell.above].some(text => words.replace(/\s/g, '') === text?.replace(/\s/g, '')) &&
      !isPartedAnew(cell, words)
    if (!isSame && cell.hasTable) return undefined
    const said = cell.isMerged
      ? sayingCell(cell.source, words)
      : isSame
        ? cell.source
        : cell.text.trim()
          ? (withLookOfWord(cell, words, rows) ??
            withLines(cell, wanted[index]!, now.isQuoted) ??
            (cell.lines.some(({ number }) => number)
              ? undefined
              : withWords(cell.source, cell.text, words.replaceAll('\v', ' '), now.isQuoted)))
          : withNewText(cell, words, sizedRow(row, own, rows), cells)
    if (said === undefined) return undefined
    const isJoined = !isSame && !words && joinsAbove(cell, own, rows)
    changed += source.slice(at, start) + (isJoined ? said.replace(MERGED, '<w:vMerge/>') : said)
    at = end
  }
  return withControlsFilled(source, changed + source.slice(at))
}

/** It, or the nearest row that says how large its text is: a free one doesn't. */
function sizedRow(row: string, own: readonly Cell[], rows: readonly (readonly Cell[])[]): string {
  const at = rows.indexOf(own)
  const near = [...rows.slice(0, Math.max(0, at)).reverse(), ...rows.slice(at + 1)]
  const sources = [row, ...near.map(cells => cells.map(({ source }) => source).join(''))]
  return sources.find(source => /<w:sz\b/.test(source)) ?? row
}

/** Whether it says the same in more lines. Who writes it in one may have left out where they end. */
const isPartedAnew = (cell: Cell, words: string): boolean =>
  !cell.isMerged &&
  !cell.hasTable &&
  !DRAWN.test(cell.source) &&
  words.split(/[\v\n]/).filter(line => line.trim()).length > Math.max(1, saying(cell).length)

/** Models leave out the empty places of cells that go over several columns. */
function textsFor(cells: readonly Cell[], wanted: readonly string[]): readonly string[] | undefined {
  if (wanted.length === cells.length) return wanted
  const columns = cells.reduce((sum, { width }) => sum + width, 0)
  if (wanted.length === columns) return startsOf(cells).map(start => wanted[start]!)
  const filled = wanted.filter(text => text.trim())
  if (filled.length !== cells.filter(({ text }) => text.trim()).length) return undefined
  return cells.map(({ text }) => (text.trim() ? filled.shift()! : text))
}

/**
 * For a cell that says nothing yet. Programs leave such without a look: its text is as large as that of its row, and
 * several lines look like those of a cell beside it.
 */
function withNewText(cell: Cell, text: string, row: string, beside: readonly Cell[]): string | undefined {
  const [free] = cell.lines
  if (!free) return undefined
  const texts = text.split('\v')
  const isFree = isBare(cell.source)
  const like = isFree && texts.length > 1 ? beside.map(saying).find(lines => lines.length === texts.length) : undefined
  const written = texts
    .map((line, place) => paragraphFrom((like?.[place] ?? cell.lines[place] ?? free).source, line))
    .join('')
  const said = isFree && !like ? inSizeOf(row, written) : written
  const left = cell.lines.slice(texts.length).map(({ source }) => source)
  const start = cell.source.indexOf(free.source, cell.inner[0])
  return cell.source.slice(0, start) + said + left.join('') + cell.source.slice(cell.inner[1])
}

const isBare = (cell: string): boolean => !/<w:sz\b|<w:pStyle w:val="(?!Normal")/.test(cell)

function inSizeOf(row: string, written: string): string {
  const [size, ...others] = new Set(row.match(/<w:sz w:val="\d+"\/>/g))
  return size && others.length === 0 ? written.replace(LOOK, (_run, own = '') => withSize(own, size)) : written
}

const LOOK = /<w:r>(?:<w:rPr>(.*?)<\/w:rPr>|<w:rPr\/>)?/g
/** What Word wants behind the size. */
const BEHIND_SIZE = /<w:(?:szCs|highlight|u|effect|bdr|shd|fitText|vertAlign|rtl|cs|em|lang|eastAsianLayout)\b|$/
const withSize = (look: string, size: string): string =>
  `<w:r><w:rPr>${look.replace(BEHIND_SIZE, next => size + next)}</w:rPr>`

/** Some repeat what a wide cell says in each of its columns. */
const isOther = ({ text }: Cell, said: string): boolean => said.trim() !== '' && said.trim() !== text.trim()

/** Whether a wide cell has other texts in its columns now. */
const isParted = (own: readonly Cell[], texts: readonly string[]): boolean => {
  const starts = startsOf(own)
  const isWhole = texts.length === starts.at(-1)! + own.at(-1)!.width
  return (
    isWhole &&
    own.some((cell, at) => texts.slice(starts[at]! + 1, starts[at]! + cell.width).some(text => isOther(cell, text)))
  )
}

/** What a cell before all others looks like: the first one that isn't merged away. */
const firstLike = (rows: readonly (readonly Cell[])[], own: readonly Cell[]): Cell =>
  rows.slice(0, rows.indexOf(own) + 1).findLast(([first]) => !first!.isMerged)?.[0] ?? own[0]!

/** What merges the cells of a new column in a head of several rows, which has wide cells above others. */
function mergeInHead(rows: readonly (readonly Cell[])[], own: readonly Cell[]): string {
  const at = rows.indexOf(own)
  const isBelow = (row: readonly Cell[]) => row.some(({ isMerged }) => isMerged)
  const isHead = rows[0]?.some(({ width }) => width > 1) && rows.slice(1, Math.max(1, at) + 1).every(isBelow)
  return !isHead || rows.length < 2 ? '' : at === 0 ? BEGINNING : '<w:vMerge/>'
}

/** The row with cells for these columns. The new ones look like those beside them. */
function withColumns(
  row: string,
  own: readonly Cell[],
  columns: Columns,
  texts: readonly string[],
  { merge, first, isFirst }: { merge: string; first: Cell; isFirst: boolean },
): { source: string; cells: readonly Cell[] } {
  const starts = startsOf(own)
  // What a head of several levels has no name for in its first one belongs to the name before it.
  const isHead = isFirst && own.some(({ width }) => width > 1) && own.every(({ text }) => text.trim())
  const ownerOf = (column: number | undefined) =>
    column === undefined ? undefined : own.findLast((_, index) => starts[index]! <= column)
  /** Which cell each was, and which one it is a part of. */
  const cells: (Cell & { of: Cell | undefined; owner: Cell | undefined })[] = []
  for (const [place, column] of columns.entries()) {
    const last = cells.at(-1)
    const next = columns.slice(place + 1).find(each => each !== undefined)
    // A cell that goes over several columns goes over a new one between or behind them, too, unless that says something there.
    const isUnnamed = (isHead || (last?.of?.width ?? 1) > 1) && !texts[place]?.trim()
    const isWide = last?.of && (ownerOf(next) === last.of || isUnnamed)
    const text = texts[place]!
    // So does the next one where that says what it has said.
    const other = ownerOf(next)
    const isNext = other !== undefined && other.width > 1 && text.trim() !== '' && text.trim() === other.text.trim()
    const owner = ownerOf(column) ?? (isWide ? last.of : isNext ? other : undefined)
    const isMore = owner !== undefined && last?.owner === owner
    // The free place behind a new head is a part of it, where the one beside it is as wide.
    const isInHead = last && !last.of && !owner && !text.trim() && last.text.trim()
    const beside = isInHead ? cells.findLast(cell => cell.of)?.of : undefined
    if ((isMore && !isOther(owner, text)) || (last && beside && last.width < beside.width)) last.width++
    else if (owner && !isMore) cells.push({ ...owner, width: 1, of: owner, owner })
    else {
      const merged = merge === BEGINNING || !text.trim() ? merge : ''
      const free = last && !last.text.trim() && text.trim() ? cells.findLast(cell => cell.text.trim()) : undefined
      cells.push({ ...newCell((free ?? last ?? first).source, text, merged), width: 1, of: undefined, owner })
    }
  }
  for (const cell of cells) {
    if ((cell.of?.width ?? 1) === cell.width) continue
    const source = withWidth(cell.source, cell.width)
    cell.inner = [cell.inner[0], cell.inner[1] + source.length - cell.source.length]
    cell.source = source
  }
  let source = ''
  let at = 0
  let written = 0
  for (const cell of own) {
    const start = row.indexOf(cell.source, at)
    source += row.slice(at, start)
    at = start + cell.source.length
    // New ones stand behind the cell that they follow.
    const last = cells.findLastIndex(({ of }) => of === cell)
    let end = last < 0 ? written : last + 1
    while (end > 0 && cells[end] && !cells[end]!.of) end++
    for (; written < end; written++) source += cells[written]!.source
  }
  return { source: source + row.slice(at), cells }
}

const asCell = (source: string): Cell => {
  const [cell] = elementsIn(source)
  const paragraphs = elementsIn(source.slice(...cell!.inner)).filter(({ name }) => name === 'w:p')
  const lines = paragraphs.map(({ source: own }) => ({ source: own, text: wordsIn(own), number: '' }))
  const text = lines
    .map(line => line.text)
    .join(' ')
    .trim()
  return { ...cell!, text, lines, hasTable: false, width: 1, isMerged: false }
}

/**
 * One behind another, which looks like the nearest one that isn't the table's head. `source` is the other one as it is
 * now, with what has come behind it.
 */
export function newRow(
  source: string,
  behind: Piece,
  pieces: readonly Piece[],
  texts: readonly string[],
  newList: NewList,
): string {
  const rows = pieces.filter(({ block, lines: [line] }) => block === behind.block && line?.cells)
  const isHead = (row: Piece) => row === rows[0] || /<w:tblHeader\b/.test(row.source)
  const next = isHead(behind) ? rows.slice(rows.indexOf(behind)).find(row => !isHead(row)) : undefined
  const above = cellsWithWidths(lastRowIn(source) ?? lastRowIn(behind.source)!)
  const beside = (next && lastRowIn(next.source)) ?? lastRowIn(source) ?? lastRowIn(behind.source)!
  const end = rows.indexOf(behind) + 1
  const near = [...rows.slice(0, end).reverse(), ...rows.slice(end)].filter(row => !isHead(row))
  const like = rowLike(beside, texts, near)
  const [opening = ''] = /^<w:tr\b[^>]*>(?:<w:(?:tblPrEx|trPr)\b.*?<\/w:(?:tblPrEx|trPr)>)*/s.exec(like) ?? []
  const said = (behind.lines[0]!.typed ?? behind.lines[0]!.text).split('\t')
  const known = behind.table ? rowsOf(behind.table) : []
  let isAnew = false
  const cells = placesLike(cellsWithWidths(like), texts).map(({ text: written, place, width, source: own }) => {
    const inColumn = known.flatMap(row => row[startsOf(row).indexOf(place)]?.lines ?? [])
    const counted = inColumn.find(({ number }) => number)
    const text = withoutItsNumber(written, counted)
    const merged = childIn(cellAt(above, place).source, 'w:tcPr')
    // It goes on with the cell above where it says the same. Another day may have the same leader, who is named again.
    if (MERGED.test(merged) && (!text.trim() || (!isAnew && text.trim() === said[place]?.trim())))
      return `<w:tc>${merged.replace(MERGED, '<w:vMerge/>')}<w:p/></w:tc>`
    isAnew ||= MERGED.test(merged)
    if (!MERGED.test(childIn(own, 'w:tcPr'))) {
      const cell = asCell(own)
      const cellOf = (said: string) => newCell(own, said).source
      // Behind "1)", what a cell lists doesn't count on from the one above.
      const isList = text.trim() !== '' && /^\D?1\D/.test(written.trim()) && text !== written
      const source = isList ? withOwnList(cellOf(text), newList) : cellOf(text)
      const sized = !cell.text && isBare(own) ? inSizeOf(like, source) : source
      return withWidth(withLookOfWord(cell, text.trim(), known) ?? sized, width)
    }
    // Another one begins, which looks like the one that says something there.
    const first = rows
      .slice(0, rows.indexOf(behind) + 1)
      .map(row => cellAt(cellsWithWidths(lastRowIn(row.source)!), place).source)
      .findLast(cell => /<w:vMerge\b[^<>]*restart/.test(childIn(cell, 'w:tcPr')))
    return withWidth(newCell(first ?? own, text, BEGINNING).source, width)
  })
  return `${opening.replace(/<w:tblHeader\b[^<>]*\/>/, '')}${cells.join('')}</w:tr>`
}

function withOwnList(cell: string, newList: NewList): string {
  const [, depth = '0', id] = /<w:numPr><w:ilvl w:val="(\d)"\/><w:numId w:val="(\d+)"\/>/.exec(cell) ?? []
  return id
    ? cell.replaceAll(`<w:numId w:val="${id}"/>`, `<w:numId w:val="${newList({ id, depth: Number(depth) })}"/>`)
    : cell
}

/** Titles of groups and sums go over several columns. Such a new row looks like those with texts in the same places, and others don't. */
function rowLike(beside: string, texts: readonly string[], near: readonly Piece[]): string {
  const filledIn = (cells: readonly string[]) => cells.flatMap((text, at) => (text.trim() ? at : [])).join()
  const saysThere = ({ cells = [], typed = '' }: Line) =>
    [cells, typed.split('\t')].some(own => filledIn(own) === filledIn(texts))
  const nearest = near.find(({ lines: [line] }) => saysThere(line!))
  const same = nearest?.lines[0]?.starts && nearest
  const cells = cellsWithWidths(beside)
  const isWide = cells.some(({ width }) => width > 1)
  // As it is now: its table may have got a column.
  const starts = startsOf(cells).filter((_, at) => wordsIn(cells[at]!.source).trim())
  if (isWide && starts.join() === filledIn(texts)) return beside
  const other = same ?? (isWide ? near.find(({ lines: [line] }) => !line!.starts) : undefined)
  return (other && lastRowIn(other.source)) ?? beside
}

/** Where a row's texts stand, and like which cells. Models leave out the empty places of cells that go over several columns. */
function placesLike(cells: readonly Wide[], texts: readonly string[]): (Wide & { text: string; place: number })[] {
  const starts = startsOf(cells)
  const columns = starts.at(-1)! + cells.at(-1)!.width
  if (texts.length === cells.length) return cells.map((cell, at) => ({ ...cell, text: texts[at]!, place: starts[at]! }))
  if (texts.length > columns) return texts.map((text, place) => ({ ...cellAt(cells, place), width: 1, text, place }))
  return cells.flatMap(({ source, width }, at) => {
    const [text = '', ...others] = texts.slice(starts[at]!, starts[at]! + width)
    const isOne = others.every(other => !other.trim())
    return isOne
      ? { source, width, text, place: starts[at]! }
      : [text, ...others].map((own, index) => ({ source, width: 1, text: own, place: starts[at]! + index }))
  })
}

/** A table whose rows have other columns now is as wide as it was. */
export function fittedTable(table: string): string {
  const [element] = elementsIn(table)
  if (element?.name !== 'w:tbl') return table
  const parts = elementsIn(element.source.slice(...element.inner))
  const grid = parts.find(({ name }) => name === 'w:tblGrid')
  const rows = parts.filter(({ name }) => name === 'w:tr').map(({ source }) => cellsWithWidths(source))
  const sumOf = (widths: readonly number[]) => widths.reduce((sum, width) => sum + width, 0)
  const columns = Math.max(0, ...rows.map(cells => sumOf(cells.map(({ width }) => width))))
  const old = Array.from(grid?.source.matchAll(/<w:gridCol\b[^<>]*\bw:w="(\d+)"/g) ?? [], ([, width]) => Number(width))
  const even = rows.find(cells => cells.length === columns)
  if (!grid || !even || old.length === columns || sumOf(old) === 0) return table
  const own = even.map(({ source }) => Number(/<w:tcW\b[^<>]*\bw:w="(\d+)"/.exec(childIn(source, 'w:tcPr'))?.[1] ?? 0))
  const wide = own.every(width => width > 0) ? own : own.map(() => 1)
  const widths = wide.map(width => Math.round((width * sumOf(old)) / sumOf(wide)))
  const fitted = parts.map(({ name, source }) => {
    if (name === 'w:tblGrid')
      return `<w:tblGrid>${widths.map(width => `<w:gridCol w:w="${width}"/>`).join('')}</w:tblGrid>`
    if (name !== 'w:tr') return source
    let [row, column] = [source, 0]
    for (const cell of cellsWithWidths(source)) {
      const width = sumOf(widths.slice(column, column + cell.width))
      column += cell.width
      const look = childIn(cell.source, 'w:tcPr')
      const now = look.replace(/<w:tcW\b[^<>]*\/>/, own =>
        own.includes('"dxa"') ? `<w:tcW w:w="${width}" w:type="dxa"/>` : own,
      )
      row = row.replace(cell.source, () => cell.source.replace(look, () => now))
    }
    return row
  })
  return element.source.slice(0, element.inner[0]) + fitted.join('') + table.slice(element.inner[1])
}
