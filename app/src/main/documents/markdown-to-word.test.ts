/*
 * Checks Markdown on its way to Word at two depths. The first groups of tests call markdownBlocks
 * and compare its blocks as plain data, with no file made. The later ones mostly render a .docx
 * into a scratch folder and read it back, either with a Python snippet that withDocx runs on the
 * open document `d`, or with readDocxText. What the snippet hands to show() is the value that the
 * expectation sees, so None arrives as null.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writePicture } from '../../../test/support/pictures'
import { scratchDir } from '../../../test/support/scratch'
import { withDocx } from '../../../test/support/word'
import { WIDE_PAGES_MARK } from '../../shared/new-page'
import { markdownBlocks } from './markdown-blocks'
import { withBars } from './markdown-table'
import { renderDocxFromMd } from './markdown-to-word'
import { readDocxText } from './word-text'

/**
 * Names no style, and toMatchObject ignores keys that the expected object leaves out. A match
 * therefore proves the text and the number of runs, not that the paragraph is unstyled.
 */
const plain = (text: string) => ({ runs: [{ text }] })
const item = (text: string, style = 'ListBullet') => ({ style, ...plain(text) })

// Mostly signs that look like Markdown but stay text: seven hashes, a bar line without a table,
// numbers such as "1.", a row of dashes with words in it. Depth comes from indentation: in "- 甲\n
// * 乙\n    丙", 乙 becomes ListBullet2 and the line below it ListContinue2. A fence around a whole
// Markdown text is taken off, while the inner ```py block stays code and keeps its two leading
// blanks as `blanks: 2`. A fence that nothing closes is text. Blank input still yields one block.
test.each([
  ['####### 七', [plain('####### 七')]],
  ['  # 缩进\r\n\r\n', [plain('# 缩进')]],
  ['| 独行 |\n|---|', [plain('| 独行 |')]],
  ['|x|=5\n|y|=3', [plain('|x|=5'), plain('|y|=3')]],
  ['甲方：\t\t乙方：\n日期：\t\t日期：', [plain('甲方：\t\t乙方：'), plain('日期：\t\t日期：')]],
  ['\t\t\t编制人：张三\n\t- 甲', [plain('\t\t\t编制人：张三'), item('甲')]],
  ['见在此插入图片：甲', [plain('见在此插入图片：甲')]],
  [' 在此插入图片 : *甲*', [{ runs: [{ text: '在此插入图片 : *甲*', bold: true, color: '0000FF' }] }]],
  ['1. `a` _b_ 2*3', [plain('1. `a` _b_ 2*3')]],
  ['甲\n---\n____', [plain('甲'), { runs: [], style: 'Line' }, plain('____')]],
  ['- 甲\n  * 乙\n    丙\n- 丁', [item('甲'), item('乙', 'ListBullet2'), item('丙', 'ListContinue2'), item('丁')]],
  ['1. 甲\n   - 乙\n2. 丙\n- -5℃', [plain('1. 甲'), item('乙', 'ListBullet2'), plain('2. 丙'), item('-5℃')]],
  ['```markdown\n- 甲\n```\n乙', [item('甲'), plain('乙')]],
  [
    '```\n# 甲\n```py\n  - a*b*c\n```\n```',
    [
      { style: 'Heading1', isTitle: true },
      { style: 'Code', blanks: 2, ...plain('- a*b*c') },
    ],
  ],
  [
    '# 清单\n\n<div style="page-break-before: always"></div>\n\n# 清单',
    [{ isTitle: true }, { isTitle: true, isOnNewPage: true }],
  ],
  ['# 收据\n\n甲\n\n# 收据', [{ isTitle: true }, plain('甲'), { isTitle: true }]],
  ['- - - 裁剪线 - - -', [plain('- - - 裁剪线 - - -')]],
  ['```\n甲\n- 乙', [plain('```'), plain('甲'), item('乙')]],
  ['\n \n', [plain('\n \n')]],
  ['', [plain('（空文档）')]],
])('the blocks of %j', (markdown, blocks) => {
  // Arrays must agree in length, so a surplus or lost block fails here even though surplus keys
  // don't.
  expect(markdownBlocks(markdown)).toMatchObject(blocks)
})

const right = (text: string) => ({ alignment: 'right', runs: [{ text }] })
const centred = (text: string) => ({ alignment: 'center', runs: [{ text }] })

// Free lines count from three on: the three below 此致 become three empty paragraphs, the two below
// 王芳 none, and those at the very end none. A closed tag such as the div holds over free lines
// until its end, whereas the unclosed `<p align="right">` ends with its own paragraph. A break
// before a table needs an empty paragraph to carry it, hence `runs: []` with isOnNewPage ahead of
// the rows.
test.each([
  ['<p align="right">沃乐公司</p>\n<p align="right">12月29日</p>', [right('沃乐公司'), right('12月29日')]],
  ["<p style='text-align: right;'>沃乐公司<br/>12月29日</p>", [right('沃乐公司\n12月29日')]],
  ['<DIV align=right>\n\n沃乐公司\n\n12月29日\n</DIV>\n附件', [right('沃乐公司'), right('12月29日'), plain('附件')]],
  ['<div align="right">\n\n________\n\n</div>\n____', [right('________'), plain('____')]],
  ['<p align="right">甲</p><p>乙</p>', [right('甲'), plain('乙')]],
  ['签字：\n\n<p align="left">　</p>\n\n日期：', [plain('签字：'), { runs: [] }, plain('日期：')]],
  ['此致\n\n\n\n王芳\n\n\n正文\n\n\n\n', [plain('此致'), ...Array(3).fill({ runs: [] }), plain('王芳'), plain('正文')]],
  ['此致\n\n<br>\n\n&nbsp;\n\n王芳', [plain('此致'), ...Array(2).fill({ runs: [] }), plain('王芳')]],
  ['此致\n\n\u00a0\n\n\u00a0\n\n\u00a0\n\n王芳', [plain('此致'), ...Array(3).fill({ runs: [] }), plain('王芳')]],
  ['![甲](a.png)\n*图1 甲*\n\n*乙*', [plain('![甲](a.png)'), { alignment: 'center' }, { runs: [{ text: '乙' }] }]],
  [
    '正文\n\n<div style="page-break-after: always;"></div>\n\n附件\n\n<div style="break-before:page">\n</div>\n\n|甲|乙|\n|---|---|\n|1|2|',
    [
      plain('正文'),
      { ...plain('附件'), isOnNewPage: true },
      { runs: [], isOnNewPage: true },
      { rows: expect.anything() },
    ],
  ],
  ['<p align="right">没有收尾\n\n正文', [right('没有收尾'), plain('正文')]],
  ['<center>\n\n# 放假通知\n\n</center>', [{ ...centred('放假通知'), style: 'Heading1' }]],
  ['## <center>**附表**</center>\n<br>\n&nbsp;', [{ ...centred('附表'), style: 'Heading2' }]],
  ['&emsp;&emsp;各部门：<br>\n<div>正文</div>', [plain('各部门：'), plain('正文')]],
  [
    '**姓名<u>&nbsp;&nbsp;</u>**，<u>**甲**乙</u>',
    [
      {
        runs: [
          { text: '姓名', bold: true },
          { text: '\u00a0\u00a0', bold: true, isUnderlined: true },
          { text: '，' },
          { text: '甲', bold: true, isUnderlined: true },
          { text: '乙', isUnderlined: true },
        ],
      },
    ],
  ],
  ['<span style="color: red">**早订**优惠</span>', [{ runs: [{ text: '早订', bold: true }, { text: '优惠' }] }]],
  // All else is text.
  ...[
    '<server> 与 List<String>，<请填写>，a<b>c',
    '按 <u> 键，或 <p> 键',
    '`<p align="right">` 与 `<br>`、`&nbsp;`',
    '<b>甲</b><span>乙</span>',
  ].map((text): [string, object[]] => [text, [plain(text)]]),
  ['```html\n<p align="right">甲<br></p>\n```', [{ style: 'Code', ...plain('<p align="right">甲<br></p>') }]],
])('the few tags that models write in letters: %j', (markdown, blocks) => {
  expect(markdownBlocks(markdown)).toMatchObject(blocks)
})

// An escaped bar belongs to its cell, and `<br>` is a line break except between backticks. A row
// of dashes below the separator is content, as "--" shows.
test.each([
  [
    '| 标签 | 作用 |\n|---|---|\n| `<br>` | 换行 |',
    [
      ['标签', '作用'],
      ['`<br>`', '换行'],
    ],
  ],
  [
    '| 甲 | 乙 |\n|:--|--:|\n| a\\|b | 1<br>2 |\n|  | -- |',
    [
      ['甲', '乙'],
      ['a|b', '1\n2'],
      ['', '--'],
    ],
  ],
  [
    '甲 | 乙\n--- | ---\n1 | \n后文',
    [
      ['甲', '乙'],
      ['1', ''],
    ],
  ],
])('the cells of %j', (markdown, cells) => {
  // Only the first block counts; in the last case 后文 follows the table as a block of its own.
  const [table] = markdownBlocks(markdown)
  // A cell is a list of runs, split wherever the look changes, so its text has to be joined first.
  const text = (runs: { text: string }[]) => runs.map(run => run.text).join('')
  // Without a table this gives false or undefined, which fails the comparison instead of throwing.
  expect(table && 'rows' in table && table.rows.map(row => row.map(text))).toEqual(cells)
})

test('the tables of a Word file that we have read are tables again, and its signature lines stay lines', async () => {
  const markdown = '说明\n\n| 日期 | 借\\|贷 |\n|---|---|\n| 3-1 |  |\n\n甲方：\t\t乙方：\n日期：\t\t日期：'
  const file = join(scratchDir(), 'a.docx')
  writeFileSync(file, await renderDocxFromMd(markdown))
  const read = await readDocxText(file)
  // Reading turns cell borders into tabs and gives the escaped bar back bare. The signature lines
  // hold tabs too, so withBars has to tell the two apart.
  expect(read).toContain('日期\t借|贷\n3-1\t\n')
  // Spacing hints may differ after the round trip. toEqual treats a key set to undefined as
  // absent, so this takes isClose out of the comparison.
  const blocksOf = (text: string) => markdownBlocks(text).map(block => ({ ...block, isClose: undefined }))
  expect(blocksOf(withBars(read))).toEqual(blocksOf(markdown))
})

test('pictures side by side need no row below them', async () => {
  const folder = scratchDir()
  const file = join(folder, '海报.docx')
  for (const width of [11, 22]) writePicture(join(folder, `${width}.png`), width)
  writeFileSync(file, await renderDocxFromMd('| ![海滩](11.png) | ![灯塔](22.png) |\n| --- | --- |', { folder }))
  // Counts the pictures in every cell of every row. An empty row below would show as two more
  // zeros: [1, 1, 0, 0].
  const shown = "show([len(c._tc.xpath('.//pic:pic')) for t in d.tables for r in t.rows for c in r.cells])"
  expect(withDocx(file, shown)).toEqual([1, 1])
})

test('labels side by side have no empty row above them, though Markdown has no table without a head', async () => {
  const file = join(scratchDir(), 'a.docx')
  writeFileSync(file, await renderDocxFromMd('|  |  |\n|---|---|\n| **汪洋** | **许文涛** |\n|  |  |'))
  const cells = withDocx(file, 'show([[c.text for c in r.cells] for r in d.tables[0].rows])')
  // Only the empty head goes; the empty row at the end was written on purpose and stays.
  expect(cells).toEqual([
    ['汪洋', '许文涛'],
    ['', ''],
  ])
})

// Each first row has one empty cell, so that alone can't decide. The form has another empty cell
// on the right further down, the facts have theirs filled, and the timetable's gap is in the
// corner.
test.each([
  ['a form', '| 姓名 |  |\n|---|---|\n| 日期 | 2027年 |\n| 签字 |  |', false],
  ['facts under a title', '| 码头 |  |\n|---|---|\n| 开放 | 4月 |', true],
  ['a timetable', '|  | 周一 |\n|---|---|\n| 早 |  |', true],
])('the first row of %s is a head where it is one: %s, %s', async (_what, markdown, isHead) => {
  const file = join(scratchDir(), 'a.docx')
  writeFileSync(file, await renderDocxFromMd(markdown))
  const style: unknown = withDocx(file, 'show(d.tables[0].rows[0].cells[0].paragraphs[0].style.name)')
  // Compared as a boolean, because a first row that is no head may have any other style.
  expect(style === 'Table Heading').toBe(isHead)
})

test('what no table of Word can hold stays text', () => {
  // 64 cells, one more than the 63 columns that Word allows in a table.
  const row = `|${'1|'.repeat(64)}`
  expect(markdownBlocks(`${row}\n${row}`)).toMatchObject([plain(row), plain(row)])
})

// Sizes are in half-points, so the usual 21 is 10.5 pt. They are strings because XPath reads them
// as attributes.
test.each([
  [undefined, '21'],
  [24, '24'],
])('python-docx finds headings, tables, A4 and the type of size %s', async (fontSize, size) => {
  const file = join(scratchDir(), 'a.docx')
  const markdown = '# 总则\n###### 细则\n正\u0007文<&>\n| 甲 | 乙 |\n|:--|--:|\n| 1 |\n| 1 | 2 | 3 |'
  writeFileSync(file, await renderDocxFromMd(markdown, { fontSize }))
  const found = withDocx(
    file,
    `
s, t = d.sections[0], d.tables[0]
show({
  'headings': [p.style.name for p in d.paragraphs[:2]], 'text': d.paragraphs[2].text,
  'cells': [[c.text for c in r.cells] for r in t.rows], 'borders': t._tbl.xpath('.//w:tblBorders/*/@w:val'),
  'page': [s.page_width.twips, s.page_height.twips, s.left_margin.twips],
  'type': d.styles.element.xpath('w:docDefaults//w:rFonts/@w:eastAsia | w:docDefaults//w:sz/@w:val'),
})`,
  )
  // The page is A4 in twips with margins of one inch (1440). The six borders are the four sides
  // and the two inner directions.
  expect(found).toEqual({
    headings: ['Heading 1', 'Heading 6'],
    text: '正文<&>',
    cells: [
      ['甲', '乙', ''],
      ['1', '', ''],
      ['1', '2', '3'],
    ],
    borders: Array(6).fill('single'),
    page: [11906, 16838, 1440],
    type: ['宋体', size],
  })
})

test('a file whose pages are to be wide has such, and nothing stands there for that', async () => {
  const file = join(scratchDir(), 'a.docx')
  writeFileSync(file, await renderDocxFromMd(`${WIDE_PAGES_MARK}\n\n# 排班表`))
  const read =
    'show([d.sections[0].page_width.twips, [[p.text, p.paragraph_format.page_break_before] for p in d.paragraphs]])'
  // 16838 is the long side of A4, now the width. The single paragraph shows that the mark left
  // none behind, and null that no page break was set on it.
  expect(withDocx(file, read)).toEqual([16838, [['排班表', null]]])
})

test('a script goes on with such a file as with one of its own', async () => {
  const file = join(scratchDir(), 'a.docx')
  writeFileSync(file, await renderDocxFromMd('# 总则\n- 甲\n\n| 甲 |\n|---|\n| 1 |'))
  // python-docx raises a KeyError for a style name that the file doesn't define, so these loops
  // need every listed style to exist. Level 0 of add_heading is the Title style.
  const [names, marks] = withDocx<[string[], unknown[]]>(
    file,
    `
for level in range(10): d.add_heading('标题', level)
for name in ['List Bullet', 'List Bullet 3', 'List Number', 'Quote', 'Intense Quote', 'Caption', 'Body Text', 'No Spacing']:
    d.add_paragraph('文', style=name)
for name in ['Table Grid', 'Light Grid Accent 1']: d.add_table(1, 1).style = name
runs = [r for p in d.paragraphs[:2] + d.tables[0].cell(0, 0).paragraphs for r in p.runs]
show([[p.style.name for p in d.paragraphs[:2]] + [t.style.name for t in d.tables], [r.bold for r in runs]])`,
  )
  expect(names).toEqual(['Heading 1', 'List Bullet', 'Table Grid', 'Table Grid', 'Light Grid Accent 1'])
  // None means that the runs of the heading, the list item and the head cell carry no bold of
  // their own; it has to come from the style, or a script that changes the style would have no
  // effect.
  expect(marks).toEqual([null, null, null])
})

// Room is in points. The name stands 2 above its street, other paragraphs leave 8, and "you." gets
// 6 above it because a list precedes it. Chinese paragraphs set no room of their own, since an
// indent tells them apart.
test.each([
  ['Ms Hill', '9 Vale', 'Dear Ms Hill,', 'See', 'you.', [2, 8, 8, 8, 8], [0, 0, 0, 0, 6]],
  ['王女士', '九号', '您好：', '下周', '见。', [null, null, null, null, null], [null, null, null, null, null]],
])('paragraphs stand apart, by room or by an indent, and the lines of an address together: %s', async (...row) => {
  const [name, street, greeting, before, after, room, above] = row
  const file = join(scratchDir(), 'a.docx')
  writeFileSync(file, await renderDocxFromMd(`${name}\n${street}\n\n${greeting}\n\n${before}\n\n- 1\n\n${after}`))
  // The list item is filtered out by its style name, which leaves five paragraphs. `and` keeps
  // None as None and 0 as 0.
  const read = `
format = [p.paragraph_format for p in d.paragraphs if p.style.name.startswith('Body')]
show([[f.space_after and f.space_after.pt for f in format], [f.space_before and f.space_before.pt for f in format]])`
  expect(withDocx(file, read)).toEqual([room, above])
})

test('a picture is as wide as its author says, and no wider than the text', async () => {
  const folder = scratchDir()
  writePicture(join(folder, '塔吊.png'), 3000)
  const widths = ['{width=50%}', '{width="8 cm"}', '{ .right width: 80mm }', '{width=40cm}', '{width=large}', '']
  const file = join(folder, '塔吊.docx')
  writeFileSync(file, await renderDocxFromMd(widths.map(width => `![塔吊](塔吊.png)${width}`).join('\n\n'), { folder }))
  const shown = withDocx(file, 'show([round(s.width.cm, 1) for s in d.inline_shapes])')
  // The text is 11906 − 2 × 1440 = 9026 twips wide, about 15.9 cm, and half of that rounds to 8.
  // 40 cm is cut to the full width, which also serves for a width that can't be read or is absent.
  expect(shown).toEqual([8, 8, 8, 15.9, 15.9, 15.9])
})

test('a line of figures in a Chinese text is indented as its neighbours are', async () => {
  const file = join(scratchDir(), 'a.docx')
  writeFileSync(
    file,
    await renderDocxFromMd('1. 每日标定一次。\n2. 0.100×1.30=0.130。\n\nA．10%　　B．20%\n\nMill Lane 9'),
  )
  const names = withDocx(file, 'show([p.style.name for p in d.paragraphs])')
  // The second and third lines hold no Chinese characters, only figures, signs or option letters,
  // yet are indented like the first. The English address is not.
  expect(names).toEqual([...Array(3).fill('Body Text First Indent'), 'Body Text'])
})

test('footnotes stand at the foot of the page, and what only looks like one stays text', async () => {
  const path = join(scratchDir(), '备忘录.docx')
  const text = '最长二年。[^1]须给补偿[^法]。集合 [^2] 不变。\n\n[^1]: 见第二十四条。\n[^法]: 见**第二十三条**。\n'
  writeFileSync(path, await renderDocxFromMd(text))
  // Notes are numbered in the order of the text whatever their labels, so [^法] becomes 注2. [^2]
  // has no note of its own and stays as written.
  expect((await readDocxText(path)).trim().split(/\n+/)).toEqual([
    '最长二年。[注1]须给补偿[注2]。集合 [^2] 不变。',
    '[注1] 见第二十四条。',
    '[注2] 见第二十三条。',
  ])
})
