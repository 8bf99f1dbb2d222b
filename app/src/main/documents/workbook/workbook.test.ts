/*
 * Checks the readers mostly from outside: `workbook` packs strings of XML into a small archive in
 * a scratch folder, and the text that `readDocumentText` or `readWholeText` makes of it is
 * compared. Number formats and CSV need no file, so tables of cases call `formattedNumber` and
 * `readCsv` directly. Cells name their looks and shared texts by index, so the order in which a
 * test lists these matters.
 */
import { truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { strToU8, zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { readDocumentText, readWholeText } from '../document-text'
import { isTooLarge } from '../too-large'
import { readCsv } from '.'
import { formattedNumber } from './number-format'

const MAIN = 'xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"'
const RELATION = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'

interface Parts {
  rows: string
  formats?: string[]
  texts?: string
  workbook?: string
}

/** A workbook of one sheet. The looks of its cells are, in turn, those of the formats, and struck through. */
function workbook({ rows, formats = ['General'], texts = '', workbook = '' }: Parts, name = 'a.xlsx'): string {
  // Ids below 164 belong to the built-in formats, so these begin at 200. Quotes are escaped
  // because the code stands in an attribute.
  const codes = formats.map(
    (code, id) => `<numFmt numFmtId="${200 + id}" formatCode="${code.replaceAll('"', '&quot;')}"/>`,
  )
  // Look `n` has format `n`. The one appended in `styles.xml` uses the struck font, so its index
  // is the number of formats: `s="1"` where only `General` is given.
  const looks = formats.map((_, id) => `<xf numFmtId="${200 + id}" fontId="0"/>`)
  const relations = (entries: [string, string][]) =>
    `<Relationships>${entries.map(([type, target]) => `<Relationship Id="${type}" Type="${RELATION}/${type}" Target="${target}"/>`).join('')}</Relationships>`
  // The sheet's elements get the prefix `x:` and the other parts have none, so the reader must go
  // by names without prefixes.
  const parts = {
    '_rels/.rels': relations([['officeDocument', 'xl/workbook.xml']]),
    'xl/_rels/workbook.xml.rels': relations([
      ['worksheet', 'sheet.xml'],
      ['styles', 'styles.xml'],
      ['sharedStrings', 'texts.xml'],
    ]),
    'xl/workbook.xml': `<workbook ${MAIN}>${workbook}<sheets><sheet name="表" r:id="worksheet"/></sheets></workbook>`,
    'xl/styles.xml': `<styleSheet ${MAIN}><numFmts>${codes.join('')}</numFmts><fonts><font/><font><strike/></font></fonts><cellXfs>${looks.join('')}<xf fontId="1"/></cellXfs></styleSheet>`,
    'xl/texts.xml': `<sst ${MAIN}>${texts}</sst>`,
    'xl/sheet.xml': `<x:worksheet ${MAIN.replace('xmlns', 'xmlns:x')}><x:sheetData>${rows.replace(/<(\/?)(?=\w)/g, '<$1x:')}</x:sheetData></x:worksheet>`,
  }
  const path = join(scratchDir(), name)
  writeFileSync(path, zipSync(Object.fromEntries(Object.entries(parts).map(([part, text]) => [part, strToU8(text)]))))
  return path
}

const linesOf = async (path: string) =>
  (await readDocumentText('workbook', path)).replace('【工作表：表】\n', '').split('\n')

// No case is rounded to its format: `0%` leaves 0.1275 at 12.75%. A bare number gets no commas,
// hence `1250.10` beside `-¥1,250.10`. In `0!.0,"万"` the comma moves the point by three places and
// the sign by one more, which makes 1254.91356 of 12549135.6.
test.each([
  [1002, '000000', '001002'],
  [7, '"HT-"0000', 'HT-0007'],
  [250, '0"吨"', '250吨'],
  [250.4, '0"吨"', '250.4吨'],
  [0.13, '0%', '13%'],
  [0.1275, '0%', '12.75%'],
  [12549135.6, '#,##0.00,', '12,549.1356'],
  [12549135.6, '0!.0,"万"', '1254.91356万'],
  [900, '[>=10000]0!.0,"万";0"元"', '900元'],
  [-1250.1, '¥#,##0.00;[Red]\\(¥#,##0.00\\)', '-¥1,250.10'],
  [13800138000, '000-0000-0000', '138-0013-8000'],
  [2, '[=1]"男";[=2]"女"', '女'],
  [434.9999999999999, '#,##0.00', '435.00'],
  [0.5, '0.00', '0.50'],
  [-0.125, '0.0', '-0.125'],
  [1250.1, '#,##0.00_);(#,##0.00)', '1250.10'],
  [0, '_ * #,##0.00_ ;_ * -#,##0.00_ ;_ * "-"??_ ;_ @_ ', '0'],
  [0.5, '# ?/?', '0.5'],
  ['1745678901234567891', 'General', '1745678901234567891'],
])('%s in the format %s reads %s', (value, format, text) => {
  expect(formattedNumber(value, format)).toBe(text)
})

test('times and durations are exact, and no minute loses a second', async () => {
  const formats = ['h:mm', '[=0]?;[h]:mm', 'yyyy"年"m"月"d"日"', 'yyyy/m/d h:mm:ss', 'mmm-yy']
  // Pairs of a look's index and a day's number. 1.375 is one day and nine hours, so `h:mm` tells
  // 09:00 and `[h]:mm` 33:00.
  const cells: [number, number][] = [
    [0, 1.375],
    [1, 1.375],
    [2, 46082],
    [3, 46082.395833333336],
    [4, 46082],
    [3, 46082],
    ...Array.from({ length: 1440 }, (_, minute): [number, number] => [0, minute / 1440]),
  ]
  const rows = cells.map(([look, value]) => `<row><c s="${look}"><v>${value}</v></c></row>`).join('')
  const [ofDay, duration, day, moment, month, midnight, ...minutes] = await linesOf(workbook({ rows, formats }))
  expect([ofDay, duration, day, moment, month, midnight]).toEqual([
    '09:00',
    '33:00',
    '2026-03-01',
    '2026-03-01 09:30:00',
    '2026-03-01',
    '2026-03-01 00:00:00',
  ])
  // Only minutes that read wrongly are left, so a failure shows their texts. Many fractions of
  // 1440 have no exact binary form, and cutting instead of rounding would turn some into the
  // minute before.
  expect(minutes.filter((text, minute) => text !== new Date(minute * 60_000).toISOString().slice(11, 16))).toEqual([])
})

test('a formula that nobody has calculated is told as it is, and what it refers to keeps its place', async () => {
  // B6 writes the shared formula and C6 only points to it, one column on: B4 becomes C4, `B$3`
  // becomes `C$3`, and the quoted B3 stays. A 0 counts as not calculated because of
  // `fullCalcOnLoad`; D6 holds 5 and A99 an empty text, which are results.
  const rows =
    '<row r="3"><c r="B3"><v>5</v></c></row><row r="4"><c r="B4"><v>7</v></c></row>' +
    '<row r="6"><c r="B6"><f t="shared" si="0" ref="B6:C6">SUM(B$3:B4)&amp;"B3"</f><v>0</v></c><c r="C6"><f t="shared" si="0"/><v>0</v></c><c r="D6"><f>B3</f><v>5</v></c></row>' +
    '<row r="99"><c r="A99" t="str"><f>IF(B3,"","")</f><v></v></c><c r="B99" t="b"><v>1</v></c></row>'
  const path = workbook({ rows, workbook: '<calcPr fullCalcOnLoad="1"/>' })
  const formulas = '=SUM(B$3:B4)&"B3"\t=SUM(C$3:C4)&"B3"\t5'
  expect(await linesOf(path)).toEqual(['', '', '\t5', '\t7', '', `\t${formulas}`, '（第7行至第98行为空）', '\ttrue'])
  expect(await readWholeText('first-sheet', path)).toContain(
    '\n,7,,\n,,,\n,"=SUM(B$3:B4)&""B3""","=SUM(C$3:C4)&""B3""",5\n',
  )
})

test('a cell keeps to its line, and says what is struck through or raised', async () => {
  // The last text has a run without a font and one with its own: in a struck cell only the first
  // is struck.
  const texts =
    '<si><t>第一行\n第二行_x000D_\n\t第三行</t></si><si><r><rPr><strike/></rPr><t>5%</t></r><r><t>10%</t></r></si>' +
    '<si><r><t>1×10</t></r><r><rPr><vertAlign val="superscript"/></rPr><t>5</t></r></si><si><t>合同</t><rPh><t>ごうどう</t></rPh></si>' +
    '<si><r><t>5%</t></r><r><rPr><b/></rPr><t>10%</t></r></si>'
  const rows = `<row>${[0, 1, 2, 3].map(id => `<c t="s"><v>${id}</v></c>`).join('')}<c s="1" t="inlineStr"><is><t>旧价</t></is></c><c s="1" t="s"><v>4</v></c></row>`
  const [line] = await linesOf(workbook({ rows, texts }))
  expect(line).toBe('第一行 第二行 第三行\t~~5%~~10%\t1×10⁵\t合同\t~~旧价~~\t~~5%~~10%')
})

test('a broken sheet gives what stands before the break, and one that unpacks to gigabytes is refused', async () => {
  expect(await linesOf(workbook({ rows: '<row><c><v>1</v></c></row><row><c><v>2</v></c></row></broken' }))).toEqual([
    '1',
    '2',
  ])
  const cut = workbook({ rows: '' })
  truncateSync(cut, 500)
  await expect(readDocumentText('workbook', cut)).rejects.toThrow('不是有效的 Excel 工作簿')
  const texts = `<si><t>${' '.repeat(260 * 2 ** 20)}</t></si>`
  const error = await readDocumentText('workbook', workbook({ rows: '', texts })).catch(each => each)
  expect(isTooLarge(error)).toBe(true)
})

// The tab and `="…"` only keep a spreadsheet from reading digits as numbers, so both go. A final
// line break leaves a row with one empty text, and a quote that never closes is an ordinary
// character.
test.each([
  [
    'protected numbers',
    '卡号,金额\n"\t6222021234567890",="001"\n',
    [['卡号', '金额'], ['6222021234567890', '001'], ['']],
  ],
  [
    'quoted amounts and an empty cell',
    'a,b,c\r\n"1,250.00",,"5 ""x"""',
    [
      ['a', 'b', 'c'],
      ['1,250.00', '', '5 "x"'],
    ],
  ],
  [
    'an inch sign',
    'pipe;"5"" steel"\n"6;7',
    [
      ['pipe', '5" steel'],
      ['"6', '7'],
    ],
  ],
])('reads a CSV file with %s', (_what, text, rows) => {
  expect(readCsv(text, 1000).rows).toEqual(rows)
})
