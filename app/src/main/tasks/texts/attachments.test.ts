/*
 * Checks what a model gets to read of attached files, from the file on disk to the final text.
 * Each case writes or builds a file, often a damaged or oversized one, and sends it through
 * readAttachments and then contentOf, so that text, remark and advice are compared as one string.
 * Files that can't be read must still yield a remark with their path instead of an error. The PDF
 * cases also need a Python that has fitz, since a script makes their files.
 */
import { spawnSync } from 'node:child_process'
import { truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { utils, write } from '@e965/xlsx'
import { Document, Packer, Paragraph, Table, TableCell, TableRow, TextRun } from 'docx'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { afterEach, expect, test, vi } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { findPython } from '../../../system/python'
import { contentOf, readAttachments } from './attachments'

const file = (name: string, content: string | Buffer = '') => {
  const path = join(scratchDir(), name)
  writeFileSync(path, content)
  return path
}

/**
 * The round is never over here, so one entry comes back even when reading fails; the failure then
 * stands in its remark. With isActing the advice is included, which is where the path comes from
 * that several tests look for.
 */
async function readAttachment(path: string, isActing = true): Promise<string> {
  const [text] = await readAttachments([{ name: '', path }], () => false)
  return contentOf(text!, isActing)
}

// TZ and PYTHON are stubbed by single tests and would otherwise leak into the following ones.
afterEach(() => void vi.unstubAllEnvs())

const GBK = Buffer.from([
  0xb1, 0xe0, 0xba, 0xc5, 0x2c, 0xc3, 0xfb, 0xb3, 0xc6, 0x0a, 0x30, 0x30, 0x31, 0x2c, 0xb8, 0xd6,
])

// The separator can't be found by counting alone: 甲,a;b;c;d has more semicolons than commas, yet
// the comma splits it. A line break inside quotes becomes a blank, so that each row stays on one
// line, and the sep= line sets the separator without becoming a row.
test.each([
  ['saved by a spreadsheet program in GBK', GBK, '编号\t名称\n001\t钢'],
  ['with a byte-order mark and quotes', '\uFEFFID;备注\n1;"甲\n乙"\n', 'ID\t备注\n1\t甲 乙'],
  ['with semicolons in its cells', '名称,说明\n甲,a;b;c;d\n', '名称\t说明\n甲\ta;b;c;d'],
  ['that names its separator', 'sep=;\r\n单价,元;b\r\n1,5;2\r\n', '单价,元\tb\n1,5\t2'],
  ['in UTF-16, high byte first', Buffer.from('\uFEFF编号,b\n1,2', 'utf16le').swap16(), '编号\tb\n1\t2'],
  ['that begins like a web page', '<html>,b\n1,2\n', '<html>\tb\n1\t2'],
])('reads a CSV file %s', async (_what, content, rows) => {
  // The upper-case ending must find the CSV reader as well; readAttachment lower-cases it before
  // the lookup.
  expect(await readAttachment(file('a.CSV', content as Buffer))).toBe(`【工作表：Sheet1】\n${rows}`)
})

test('reads a text file that was saved in GBK', async () => {
  expect(await readAttachment(file('a.txt', GBK))).toBe('编号,名称\n001,钢')
})

test.each(['a.csv', 'a.txt'])('of a %s longer than models take, only the beginning comes, and says so', async name => {
  // A row has 6 characters but 10 bytes in UTF-8, which makes 2.4 million characters in 4 million
  // bytes. That is too long for a model, but below the 8 MB above which readText wouldn't load the
  // text file.
  const text = await readAttachment(file(name, '钢筋,12\n'.repeat(400_000)))
  expect(text.length).toBeLessThan(1_000_100)
  // The last line before the note may be cut anywhere, so only the row above it is checked.
  expect(text).toMatch(/钢筋[,\t]12\n[^\n]*\n…（内容过长已截断）$/)
})

test('reads the sheets of a workbook that hold something', async () => {
  const book = utils.book_new()
  const rows = [
    ['日期', '数量', ''],
    [new Date(Date.UTC(2026, 2, 1)), 0.125],
    [],
    [new Date(Date.UTC(2026, 2, 1, 9, 30)), true],
  ]
  utils.book_append_sheet(book, utils.aoa_to_sheet(rows, { UTC: true, cellDates: true } as object), '进度')
  utils.book_append_sheet(book, utils.aoa_to_sheet([]), '空表')
  const path = file('a.xlsx', write(book, { type: 'buffer' }))
  // A date at midnight loses its time, the empty row stays as a blank line, the empty cell at the
  // end of a row goes, and the empty sheet gets no heading.
  expect(await readAttachment(path)).toBe(
    '【工作表：进度】\n日期\t数量\n2026-03-01\t0.125\n\n2026-03-01 09:30:00\ttrue',
  )
  const empty = utils.book_new()
  utils.book_append_sheet(empty, utils.aoa_to_sheet([]), '空表')
  expect(await readAttachment(file('b.xlsx', write(empty, { type: 'buffer' })))).toBe('（表格内容为空）')
})

test('reads what is left of a workbook that has lost a sheet', async () => {
  const book = utils.book_new()
  for (const name of ['材料', '人员']) utils.book_append_sheet(book, utils.aoa_to_sheet([[name]]), name)
  // The workbook still lists the sheet whose part is removed here, so its name is known though its
  // cells are gone.
  const { 'xl/worksheets/sheet1.xml': _lost, ...parts } = unzipSync(write(book, { type: 'buffer' }))
  const path = file('a.xlsx', Buffer.from(zipSync(parts)))
  expect(await readAttachment(path)).toBe('【工作表：材料】\n（无法读取）\n\n【工作表：人员】\n人员')
})

test('reads a web page that calls itself a workbook as it stands', async () => {
  // A cell taken for a date could shift by a day in a zone ahead of UTC. It must stay as written,
  // like the zeros of 001.
  vi.stubEnv('TZ', 'Asia/Shanghai')
  const row = '</td><td>001</td><td>2026/3/1</td></tr></table>'
  const page = Buffer.concat([Buffer.from('<table><tr><td>'), GBK.subarray(0, 4), Buffer.from(row)])
  expect(await readAttachment(file('c.xls', page))).toBe('【工作表：Sheet1】\n编号\t001\t2026/3/1')
})

// XFD1048576 is the last cell of a sheet, so a reader that walked the claimed range would go
// through some 17 billion cells for three values.
test.each([
  ['claims to have every cell there could be', '"A1:A3"', '"A1:XFD1048576"', '钢筋\n水泥\n3'],
  ['holds a formula that was never calculated', '<v>3</v>', '<f>SUM(B1:B2)</f>', '钢筋\n水泥\n=SUM(B1:B2)'],
])('reads a sheet that %s', async (_what, written, instead, rows) => {
  const book = utils.book_new()
  utils.book_append_sheet(book, utils.aoa_to_sheet([['钢筋'], ['水泥'], [3]]), '材料')
  const parts = unzipSync(write(book, { type: 'buffer' }))
  const sheet = strFromU8(parts['xl/worksheets/sheet1.xml']!)
  // If the library wrote the sheet differently, the replacement would change nothing and the first
  // case would pass without testing its claim.
  expect(sheet).toContain(written)
  parts['xl/worksheets/sheet1.xml'] = strToU8(sheet.replace(written, instead))
  expect(await readAttachment(file('a.xlsx', Buffer.from(zipSync(parts))))).toBe(`【工作表：材料】\n${rows}`)
})

test('reads a Word file, and says so when it is none', async () => {
  const row = (...texts: string[]) =>
    new TableRow({ children: texts.map(text => new TableCell({ children: [new Paragraph(text)] })) })
  const lines = new Paragraph({ children: [new TextRun('甲方：12'), new TextRun({ text: '34', break: 1 })] })
  const children = [lines, new Table({ rows: [row('材料', '数量'), row('钢筋', '12')] }), new Paragraph('第一章')]
  const document = await Packer.toBuffer(new Document({ sections: [{ children }] }))
  expect(await readAttachment(file('a.docx', document))).toBe('甲方：12\n34\n\n材料\t数量\n钢筋\t12\n\n第一章\n\n')
  // Plain text is no zip archive, so reading it throws, and readAttachments turns the error into a
  // remark.
  const broken = file('b.docx', 'text')
  expect(await readAttachment(broken)).toMatch(/^（附件读取失败：.+，已附带文件路径，请让模型\/Agent 直接处理该文件：/)
  expect(await readAttachment(`${broken}.gone`)).toContain('找不到')
})

/**
 * Path and text go through the environment, so the quote and the Chinese characters need no
 * escaping in the program. The content is deflated, which keeps the text out of reach of the
 * search for visible text.
 */
function pdf(text: string): string {
  const path = join(scratchDir(), "it's 一.pdf")
  const program =
    'import fitz, os\nd = fitz.open()\nd.new_page().insert_textbox((50, 50, 500, 800), os.environ["T"], fontname="china-s")\nd.save(os.environ["P"], deflate=True)'
  expect(spawnSync(findPython(), ['-c', program], { env: { ...process.env, P: path, T: text } }).status).toBe(0)
  return path
}

test('reads a PDF, and says where one is that has no text', async () => {
  vi.stubEnv('PYTHON', process.env.PYTHON || '/usr/bin/python3')
  // 8 characters taken 10 times make 80, above the 50 that readPdf demands. 扫描 below has only 2
  // and counts as a scan.
  const path = pdf('深基坑施工方案。'.repeat(10))
  const text = await readAttachment(path)
  expect(text).toMatch(/^（已用本机 PDF 引擎提取全文（1 页）。真实文件路径：/)
  expect(text).toContain('深基坑施工方案。深基坑施工方案。')
  expect(await readAttachment(path, false)).toMatch(/^（已用本机 PDF 引擎提取全文（1 页）。）\n深基坑/)
  const scanned = pdf('扫描')
  expect(await readAttachment(scanned)).toContain(`未附加全文。真实文件路径：${scanned}。`)
  // This stream isn't compressed, so its words pass isReadable: over 50 characters, with enough
  // blanks and not almost all letters.
  const open = file(
    'c.pdf',
    `%PDF\nstream\nBT (Deep excavation) Tj (plan, chapter 1, page 2, items 3 to 9) Tj ET\nendstream\n`,
  )
  expect(await readAttachment(open)).toMatch(/^（已提取 PDF 可见文本。.*\nBT Deep excavation Tj plan, chapter 1/)
})

test.each([
  ['a.txt', 8 * 1024 * 1024 + 1, /^（附件过大（8MB），/],
  ['a.pdf', 25 * 1024 * 1024, /^（PDF 过大（25MB），未提取全文。/],
  ['a.doc', 10, /^（DOC文件，无法直接读取内容，/],
  ['noname', 10, /^（二进制文件，/],
])('doesn’t load %s of %i bytes', async (name, size, note) => {
  const path = file(name)
  // Growing an empty file fills it with zero bytes, which is what makes the two small ones count
  // as binary. The text file is one byte over its limit.
  truncateSync(path, size)
  const text = await readAttachment(path)
  expect(text).toMatch(note)
  expect(text).toContain(path)
})
