/*
 * Compares the text read from PDFs with what their pages are known to say. Files of three makers
 * are measured against the pdftotext command, and qpdf rewrites some to change how they are stored
 * or locked. Layouts are tested on one-page PDFs built from strings, so the same cells and rules
 * can be drawn in several ways. One test hands signs straight to linesOf, with no PDF between.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { deflateSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { openPage } from '../../../../test/support/page-window'
import { scratchDir } from '../../../../test/support/scratch'
import { readPdfText } from '../document-text'
import { isTooLarge } from '../too-large'
import { extractPdfText } from '.'
import { linesOf, textOfLine } from './lines'

const fixture = (name: string) => join(import.meta.dirname, `../../../../test/fixtures/pdf/${name}.pdf`)
/**
 * Punctuation, spaces, digits and line breaks drop out, as two readers may set these differently;
 * only the ideographs and their order are compared.
 */
const chineseIn = (text: string) => text.replace(/[^\u2e80-\u2fff\u4e00-\u9fff]/g, '')

async function printed(): Promise<string> {
  const { page, folder } = await openPage()
  const path = join(folder, 'printed.pdf')
  await page.setContent('<p lang="zh-CN">高大模板支撑体系施工方案</p><p>立杆长度与门洞高度，由项目负责人组织验收。</p>')
  await page.pdf({ path })
  return path
}

function rewritten(file: string, ...options: string[]): string {
  const target = join(scratchDir(), 'rewritten.pdf')
  execFileSync('qpdf', [...options, file, target])
  return target
}

test.each(['chromium', 'libreoffice', 'reportlab'])(
  'a PDF of %s gives the characters that pdftotext gives',
  async maker => {
    const file = maker === 'chromium' ? await printed() : fixture(maker)
    const expected = chineseIn(execFileSync('pdftotext', [file, '-'], { encoding: 'utf8' }))
    // Without this, two readers that both find nothing would agree.
    expect(expected).toContain('高大模板支撑体系施工方案')
    // The second copy keeps its objects packed in compressed streams, which must not change the
    // text.
    for (const each of [file, rewritten(file, '--object-streams=generate')]) {
      expect(chineseIn((await readPdfText(each)).text)).toBe(expected)
    }
  },
)

test('a PDF that is locked against editing is read, one that needs a password or is cut gives no error', async () => {
  const { text, pages } = await readPdfText(fixture('libreoffice'))
  const locked = rewritten(fixture('libreoffice'), '--encrypt', '', 'b', '256', '--modify=none', '--')
  expect(await readPdfText(locked)).toEqual({ text, pages, mode: 'pdf' })
  const closed = rewritten(fixture('libreoffice'), '--encrypt', 'a', 'b', '256', '--')
  expect((await readPdfText(closed)).text).toBe('')
  const whole = readFileSync(fixture('reportlab'))
  // There is no expect here: a rejected promise fails the test by itself. The cuts fall at 0,
  // 4999, 9998 and so on, so an empty file is tried too.
  for (let length = 0; length < whole.length; length += 4999) await extractPdfText(whole.subarray(0, length))
})

/** One page with this content, and `一丁丂` for the codes 16 to 18. */
function pdfWith(content: string, filter = ''): Buffer {
  // An object's number is its position plus one, so the order must match the references: the page
  // asks for content 4, the fonts are 5 and 8, and 9 is a bare filter name to refer to.
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 /Resources << /Font << /F1 5 0 R /F2 8 0 R >> >> >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 600 800] /Contents [4 0 R] >>',
    `<< /Length ${content.length} ${filter} >> stream\n${content}\nendstream`,
    '<< /Type /Font /Subtype /Type0 /BaseFont /A /Encoding /Identity-H /ToUnicode 6 0 R /DescendantFonts [7 0 R] >>',
    '<< >> stream\nbegincodespacerange <0000> <FFFF> endcodespacerange\n1 beginbfrange <0010> <0012> <4E00> endbfrange\nendstream',
    '<< /Type /Font /Subtype /CIDFontType2 /BaseFont /A /CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >> >>',
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    '/FlateDecode',
  ]
  const body = objects.map((object, index) => `${index + 1} 0 obj ${object} endobj\n`).join('')
  // One byte for each character keeps Length right and carries deflated bytes unchanged. No
  // cross-reference table is written, so the library has to find the objects itself.
  return Buffer.from(`%PDF-1.4\n${body}trailer << /Root 1 0 R /Size 10 >>\n`, 'latin1')
}

/** One by one, so many points apart. */
const characters = (width: number) =>
  `BT /F1 9 Tf ${[16, 17, 18].map((code, index) => `1 0 0 1 ${50 + width * index} 700 Tm <00${code.toString(16)}> Tj `).join('')} ET`
const at = (x: number, y: number, text: string) => `1 0 0 1 ${x} ${y} Tm (${text}) Tj\n`
/**
 * An empty cell draws nothing, but the next one still moves on by 100 points, so only the distance
 * tells of it.
 */
const row = (y: number, cells: string[]) =>
  cells.map((cell, index) => (cell ? at(50 + 100 * index, y, cell) : '')).join('')
const statement = [
  ['Date', 'Note', 'Paid in', 'Paid out', 'Balance'],
  ['03-01', 'Goods', '1,250.00', '', '1,250.00'],
  ['03-02', 'Power and water', '', '300.00', '950.00'],
  ['03-03', '', '', '50.00', '900.00'],
]
const rows = `BT /F2 10 Tf ${statement.map((cells, index) => row(700 - 20 * index, cells)).join('')} ET\n`
/**
 * The same places as in rows, but written downwards: the dates come first, then the notes.
 */
const byColumns = statement[0]!.flatMap((_, column) =>
  statement.map((cells, index) => (cells[column] ? at(50 + 100 * column, 700 - 20 * index, cells[column]) : '')),
)
const levels = [715, 695, 675, 655, 635].map(y => `45 ${y} 500 0.5 re f\n`).join('')
/**
 * These are stroked lines, while the levels are filled areas half a point high, so both ways of
 * drawing a rule are read. Baseline 700 lies between the levels 695 and 715.
 */
const uprights = [45, 145, 245, 345, 445, 545].map(x => `${x} 635 m ${x} 715 l S\n`).join('')
const table = statement.map(cells => cells.join('\t')).join('\n')

// The turned table goes through a matrix that takes (45, 715) to (85, 45), a quarter turn that
// still fits the page. The repeated lines stand 8 points apart, too far for shadows. In the last
// case 687 and 678 both lie between the levels 695 and 675, so they share a cell.
test.each([
  ['characters that are placed one by one', characters(9), '一丁丂'],
  ['a title whose characters are set apart', characters(14), '一丁丂'],
  ['a table without rules', rows, table],
  ['a table that is drawn column by column', `BT /F2 10 Tf ${byColumns.join('')} ET`, table],
  [
    'a line that the next one repeats',
    `BT /F2 10 Tf ${[700, 692, 684].map(y => at(50, y, 'Transfer fee, online banking')).join('')} ET`,
    'Transfer fee, online banking\nTransfer fee, online banking\nTransfer fee, online banking',
  ],
  ['a table with rules', levels + uprights + rows, table],
  ['a table that lies across the page', `0 1 -1 0 800 0 cm ${levels}${uprights}${rows}`, table],
  [
    'a cell that holds two lines',
    `${levels}${uprights}BT /F2 10 Tf ${row(700, ['Date', 'Note'])}${at(50, 684, '03-01')}${at(150, 687, 'Goods')}${at(150, 678, 'by rail')}${at(250, 684, '5')} ET`,
    'Date\tNote\n03-01\tGoods by rail\t5',
  ],
])('reads %s', async (_what, content, text) => {
  expect(await extractPdfText(pdfWith(content))).toEqual({ text, pages: 1, mode: 'pdf' })
})

test('Chinese type that goes on behind Latin one begins no line, whatever the library says', () => {
  const sign = (text: string, left: number, bottom = 700) => ({ text, left, right: left + 7, bottom, top: bottom + 10 })
  const signs = [
    sign('6', 50),
    sign('\n', 50),
    sign('年', 57.2),
    sign('\n', 57.2),
    sign('次', 64, 680),
    sign('\n', 64, 680),
  ]
  // 年 begins 0.2 points behind the end of 6, so the break between them is dropped. 栏 shares its
  // height with 次 but begins 229 points further on, and stays apart.
  expect(linesOf([...signs, sign('栏', 300, 680)]).map(textOfLine)).toEqual(['6年', '次', '栏'])
})

test('a filter may be given by reference, and what unpacks to gigabytes is refused', async () => {
  const packed = (text: string) => deflateSync(text).toString('latin1')
  expect((await extractPdfText(pdfWith(packed(rows), '/Filter 9 0 R'))).text).toBe(table)
  const bomb = packed(' '.repeat(400_000_000))
  // The catch turns the rejection into a value, so that the kind of error can be checked.
  const error = await extractPdfText(pdfWith(bomb, '/Filter /FlateDecode')).catch(each => each)
  expect(isTooLarge(error)).toBe(true)
})
