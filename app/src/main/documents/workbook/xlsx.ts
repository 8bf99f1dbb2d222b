/** Workbooks in today's format, sheet by sheet and row by row: a large one needs little memory. */
import { OfficePackage } from '../office-file/package'
import { type FormattedRun, textOfRuns } from '../office-file/runs'
import { attributeOf, childOf, elementsOf, textOf, type XmlElement } from '../office-file/xml'
import { isTooLarge } from '../too-large'
import { type Cell, cellText } from './cells'
import { BUILT_IN_FORMATS } from './formats'
import { columnOf, SharedFormulas } from './formulas'
import { BROKEN, type Sheet } from './sheets'

/**
 * Excel's own limit. An address beyond it, such as `ZZZZZZ1`, would make a row of hundreds of
 * millions of places once its cells are joined.
 */
const MAX_COLUMNS = 16_384

interface Look {
  format?: string
  isStruck: boolean
}

/** In a struck cell, the parts with a font of their own may still hold. */
interface PartlyFormatted {
  usual: string
  /**
   * Here runs without a font are struck as the cell is: `~~5%~~10%` where `usual` has `5%10%`.
   */
  inStruckCell: string
}

/**
 * What all sheets share, read before the first of them. Cells refer to `texts` and `looks` by
 * index, so both keep the file's order without gaps.
 */
interface Book {
  texts: (string | PartlyFormatted)[]
  looks: Look[]
  startsIn1904: boolean
  /** Some programs write a 0 where Excel is to calculate. */
  isUncalculated: boolean
}

/** Nothing for a package that is no workbook in this format. What comes after so many characters is left out. */
export async function readXlsx(path: string, maxChars: number): Promise<Sheet[] | undefined> {
  // Errors with a `code`, such as those of the file system, pass as they are; others mean an
  // unreadable package.
  await using file = await OfficePackage.open(path).catch(error => {
    throw error.code ? error : new Error(BROKEN, { cause: error })
  })
  const main = await file.mainPart('xl/workbook.xml')
  // Binary workbooks have a main part that isn't XML. For these, `undefined` sends `readWorkbook`
  // on to the other reader.
  const workbook = main.endsWith('.xml') ? await file.root(main) : undefined
  if (workbook?.name !== 'workbook') return undefined
  const relations = await file.relations(main)
  const partOf = (type: string) => [...relations.values()].find(relation => relation.type === type)?.part
  const book: Book = {
    texts: await sharedTexts(file, partOf('sharedStrings')),
    looks: looksOf(await file.root(partOf('styles'))),
    startsIn1904: isOn(childOf(workbook, 'workbookPr'), 'date1904', false),
    isUncalculated: isOn(childOf(workbook, 'calcPr'), 'fullCalcOnLoad', false),
  }
  const sheets: Sheet[] = []
  let left = maxChars
  for (const sheet of elementsOf(childOf(workbook, 'sheets'))) {
    const { type, part } = relations.get(attributeOf(sheet, 'id') ?? '') ?? {}
    // Charts and programs have their sheets too.
    if (type !== 'worksheet') continue
    // One budget serves all sheets. Once it is overspent, `left` is negative, and each later sheet
    // stops after its first row.
    const read = await readSheet(file, part, book, left)
    left -= read.chars
    sheets.push({ name: attributeOf(sheet, 'name') ?? '', ...read })
  }
  return sheets
}

/**
 * `otherwise` is needed because a missing attribute means different things: `<strike/>` is on, a
 * missing `date1904` is off.
 */
function isOn(element: XmlElement | undefined, name: string, otherwise: boolean): boolean {
  const value = attributeOf(element, name)
  return value === undefined ? otherwise : value === '1' || value === 'true'
}

/**
 * Without `rows` the sheet counts as unreadable, with an empty list as empty; `textOfSheets` tells
 * these apart.
 */
async function readSheet(file: OfficePackage, part: string | undefined, book: Book, maxChars: number) {
  const rows: string[][] = []
  const formulas = new SharedFormulas()
  let chars = 0
  let hasFormulas = false
  if (!part || !file.has(part)) return { chars }
  try {
    // Counted from 0. A row without a number follows the one before: from -1 the first gets 0, and
    // after `r="3"` the next gets 3.
    let place = -1
    for await (const element of file.elements(part, ['worksheet', 'sheetData'])) {
      if (element.name !== 'row') continue
      place = Number(attributeOf(element, 'r') ?? place + 2) - 1
      const row = readRow(element, place, book, formulas)
      if (row.cells.length) rows[place] = row.cells
      hasFormulas ||= row.hasFormulas
      // Starts at the length to count one separator for each place, the empty ones before a cell
      // too: `abc` in C alone makes 6.
      chars += row.cells.reduce((sum, text) => sum + text.length, row.cells.length)
      if (chars > maxChars) break
    }
  } catch (error) {
    // Must come first: otherwise a refusal for size would pass as a sheet that ends early.
    if (isTooLarge(error)) throw error
    // One broken sheet doesn't cost the others, nor its own beginning.
    if (!rows.length) return { chars }
  }
  return { rows, hasFormulas, chars }
}

/** Empty cells are left out, and so may be the places of the others. */
function readRow(row: XmlElement, place: number, book: Book, formulas: SharedFormulas) {
  const cells: string[] = []
  let hasFormulas = false
  let column = -1
  for (const cell of elementsOf(row)) {
    if (cell.name !== 'c') continue
    const address = attributeOf(cell, 'r')
    // Set before anything is skipped for its content, since a cell without an address takes the
    // place after the last one.
    column = address ? columnOf(address) : column + 1
    const formula = childOf(cell, 'f')
    // Called for calculated cells too: the first cell of a shared formula carries its text, and
    // later ones would find nothing without it.
    const read = readCell(cell, book, formula && formulas.of(formula, place, column))
    if (!read || column >= MAX_COLUMNS) continue
    hasFormulas ||= read.formula !== undefined
    const text = cellText(read, book.startsIn1904)
    if (text) cells[column] = text
  }
  return { cells, hasFormulas }
}

function readCell(cell: XmlElement, book: Book, formula?: string): Cell | undefined {
  const type = attributeOf(cell, 't') ?? 'n'
  const look = book.looks[Number(attributeOf(cell, 's') ?? 0)]
  const written = childOf(cell, 'v')
  const value = written ? textOf(written) : ''
  // A formula may well have an empty text for its result.
  const isCalculated = value ? !(book.isUncalculated && value === '0') : written && type === 'str'
  // Ahead of the test for an empty value, because a waiting formula often has none.
  if (formula !== undefined && !isCalculated) return { value, isNumber: false, formula, ...look }
  if (type === 'inlineStr') return textCell(richText(childOf(cell, 'is')), look)
  if (value === '') return undefined
  if (type === 's') return textCell(book.texts[Number(value)] ?? '', look)
  if (type === 'b') return { value: value === '1' ? 'true' : 'false', isNumber: false, ...look }
  // Midnight is dropped: `2026-03-01T00:00:00` reads `2026-03-01`.
  if (type === 'd') return { value: value.replace('T', ' ').replace(/ 00:00:00(\.0+)?$/, ''), isNumber: false, ...look }
  return { value: type === 'n' ? value : withoutEscapes(value), isNumber: type === 'n', ...look }
}

function textCell(text: string | PartlyFormatted, look: Look | undefined): Cell {
  if (typeof text === 'string') return { value: text, isNumber: false, ...look }
  // The look is left off, as the chosen reading already marks what is struck.
  return { value: look?.isStruck ? text.inStruckCell : text.usual, isNumber: false }
}

async function sharedTexts(file: OfficePackage, part: string | undefined): Promise<Book['texts']> {
  const texts: Book['texts'] = []
  for await (const item of file.elements(part, ['sst'])) if (item.name === 'si') texts.push(richText(item))
  return texts
}

/** Readings that stand above the characters are no part of the text. */
function richText(item: XmlElement | undefined): string | PartlyFormatted {
  const parts = elementsOf(item)
  if (!parts.some(({ name }) => name === 'r')) {
    const text = childOf(item, 't')
    return text ? withoutEscapes(textOf(text)) : ''
  }
  // Both readings are made now, because cells with different looks may share one text.
  const textIn = (isStruckCell: boolean) => textOfRuns(parts.flatMap(part => runOf(part, isStruckCell)))
  return { usual: textIn(false), inStruckCell: textIn(true) }
}

function runOf(part: XmlElement, isStruckCell: boolean): FormattedRun[] {
  const text = childOf(part, 't')
  if (part.name !== 'r' || !text) return []
  const font = childOf(part, 'rPr')
  const place = attributeOf(childOf(font, 'vertAlign'), 'val')
  const raised = place === 'superscript' ? 1 : place === 'subscript' ? -1 : 0
  // A font of its own decides alone, even if it doesn't mention a strike.
  return [{ text: withoutEscapes(textOf(text)), isStruck: font ? isStruck(font) : isStruckCell, raised }]
}

/**
 * `_x000D_` is a carriage return. An escaped underscore works too: `_x005F_x000D_` gives the
 * literal `_x000D_`, because replaced text isn't read again.
 */
const withoutEscapes = (text: string): string =>
  text.includes('_x')
    ? text.replace(/_x([\dA-F]{4})_/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
    : text

const isStruck = (font: XmlElement | undefined): boolean => {
  const strike = childOf(font, 'strike')
  return strike !== undefined && isOn(strike, 'val', true)
}

function looksOf(styles: XmlElement | undefined): Look[] {
  // A copy, in which the file's own codes replace built-in ones with the same number.
  const formats = new Map(BUILT_IN_FORMATS)
  for (const format of elementsOf(childOf(styles, 'numFmts'))) {
    formats.set(Number(attributeOf(format, 'numFmtId')), attributeOf(format, 'formatCode') ?? '')
  }
  const fonts = elementsOf(childOf(styles, 'fonts')).map(isStruck)
  return elementsOf(childOf(styles, 'cellXfs')).map(look => ({
    format: formats.get(Number(attributeOf(look, 'numFmtId') ?? 0)),
    isStruck: fonts[Number(attributeOf(look, 'fontId') ?? 0)] ?? false,
  }))
}
