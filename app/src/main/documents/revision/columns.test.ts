/** Tables whose columns and rows change, in Word files, in Markdown and in CSV. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { withDocx, writeWordXml } from '../../../../test/support/word'
import { readWordText } from '../word-file'
import { changedWordFile } from '../word-revision/word-file'
import { changedText, type Wanted } from '.'

/**
 * The cells of a row are parted by bars here, whatever the format. One expected table can thus be
 * turned into Markdown, CSV, quoted pairs or Word cells, as long as no cell holds a bar, comma,
 * tab or quotation mark of its own.
 */
type Rows = readonly string[]
const TABLE = ['点位|数值|时间', 'K1|35|9:00', 'K2|41|9:10']
/**
 * A free cell at the end stays a cell: 'K1|35|9:00|' becomes four cells between five bars, the
 * last of them blank.
 */
const bars = (row: string) => `| ${row.replaceAll('|', ' | ')} |`
/**
 * The line below the head gets as many dashes as the head has cells, so a head with a column more
 * makes a table that is wider from its second line on.
 */
const markdown = ([head = '', ...rows]: Rows) =>
  [bars(head), `|${' --- |'.repeat(head.split('|').length)}`, ...rows.map(bars)].join('\n')
const csv = (rows: Rows) => `${rows.join('\n').replaceAll('|', ',')}\n`
/**
 * Quotes each row of TABLE with the one at the same place in `now`, which therefore needs at least
 * three rows; further ones would be passed over. With LESS, the second pair sets K1, 35, 9:00
 * against K1, 9:00.
 */
const pairs = (now: Rows) =>
  `${TABLE.map((row, at) => `【原文】${row.replaceAll('|', '\t')}【改为】${now[at]!.replaceAll('|', '\t')}`).join('\n')}【完】`

/** The head is bold on grey, and each column 2000 wide. */
const word = (rows: Rows) =>
  `<w:tbl><w:tblPr/><w:tblGrid>${'<w:gridCol w:w="2000"/>'.repeat(3)}</w:tblGrid>${rows
    .map((row, at) => {
      const [shade, bold] = at === 0 ? ['<w:shd w:val="clear" w:fill="CCCCCC"/>', '<w:rPr><w:b/></w:rPr>'] : ['', '']
      const cells = row.split('|').map(text => `<w:r>${bold}<w:t>${text}</w:t></w:r>`)
      return `<w:tr>${cells
        .map(text => `<w:tc><w:tcPr><w:tcW w:w="2000" w:type="dxa"/>${shade}</w:tcPr><w:p>${text}</w:p></w:tc>`)
        .join('')}</w:tr>`
    })
    .join('')}</w:tbl>`

/**
 * The new column stands before the last one, so that a cell merely put at the end of each row
 * would not pass.
 */
const MORE = ['点位|数值|单位|时间', 'K1|35|dB|9:00', 'K2|41|dB|9:10']
/**
 * Cuts at the last bar: 'K1|35|9:00' becomes 'K1|35'.
 */
const WITHOUT_LAST = TABLE.map(row => row.slice(0, row.lastIndexOf('|')))
const LESS = ['点位|时间', 'K1|9:00', 'K2|9:10']

// Each case gives a wish, an answer and the rows expected from it in three formats. A column that
// the answer lacks goes with `isAll` or where pairs quote it. Otherwise it stays: K3 with 9:20 in
// two columns becomes 'K3||9:20', since the old middle column is put back and a new row has
// nothing to say there.
test.each<[string, Wanted, string, Rows]>([
  ['a column more', '表里加一列单位', markdown(MORE), MORE],
  ['a column more, by pairs', '表里加一列单位', pairs(MORE), MORE],
  [
    'a column more, of which only the head is known',
    '加一列备注，先空着',
    '【原文】点位\t数值\t时间【改为】点位\t数值\t时间\t备注【完】',
    ['点位|数值|时间|备注', 'K1|35|9:00|', 'K2|41|9:10|'],
  ],
  [
    'a column more, of which only the head is known, and another value',
    '加一列单位，先空着，K2改成45',
    '【原文】点位\t数值\t时间【改为】点位\t数值\t单位\t时间\n【原文】K2\t41\t9:10【改为】K2\t45\t9:10【完】',
    ['点位|数值|单位|时间', 'K1|35||9:00', 'K2|45||9:10'],
  ],
  ['a column and a row more', '加一列单位，再加K3', markdown([...MORE, 'K3|38|dB|9:20']), [...MORE, 'K3|38|dB|9:20']],
  ['a column less, as its author means it', { words: '删掉中间那列', isAll: true }, markdown(LESS), LESS],
  [
    'a column less, of which nobody has spoken, and a row more',
    'K2的时间改成9:15，再加K3',
    markdown([...LESS.with(2, 'K2|9:15'), 'K3|9:20']),
    [...TABLE.with(2, 'K2|41|9:15'), 'K3||9:20'],
  ],
  ['a column less, by pairs', '数值不用报了', pairs(LESS), LESS],
  ['its last column gone, by pairs', '时间不用报了', pairs(WITHOUT_LAST), WITHOUT_LAST],
  ['its last cell emptied', 'K2的时间先空着', '【原文】K2\t41\t9:10【改为】K2\t41\t【完】', TABLE.with(2, 'K2|41|')],
  ['a row emptied', 'K2那行先空着', '【原文】K2\t41\t9:10【改为】\t\t【完】', TABLE.with(2, '||')],
  [
    'a row below the head',
    '最前面加K0',
    markdown(TABLE.toSpliced(1, 0, 'K0|30|8:50')),
    TABLE.toSpliced(1, 0, 'K0|30|8:50'),
  ],
])('a table with %s', async (_what, wish, text, now) => {
  // The whole text is compared, so the lines before and behind the table have to come through
  // unchanged, too.
  expect(changedText(`日报\n\n${markdown(TABLE)}\n\n完毕。\n`, text, wish).content).toBe(
    `日报\n\n${markdown(now)}\n\n完毕。\n`,
  )
  // The answer is the same one as for the Markdown text, so bars and tabs in it have to end up as
  // commas.
  expect(changedText(csv(TABLE), text, wish, true).content).toBe(csv(now))
  const file = writeWordXml(join(scratchDir(), 'a.docx'), `${word(TABLE)}<w:p/>`)
  // The pieces are gathered first and written when the loop is over, because the result goes to
  // the same path that is being read from.
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  // Reads three things at once: the texts of the rows, the widths summed over the grid and over
  // the cells of the last row, and how many bold marks each row has. Grid and cells are summed
  // apart since a column has its width in both places, and one could change without the other.
  const [rows, widths, bold] = withDocx<[string[], number[], number[]]>(
    file,
    `t = d.tables[0]
show([['|'.join(c.text for c in r.cells) for r in t.rows],
      [sum(int(w) for w in t._tbl.xpath(path)) for path in ('./w:tblGrid/w:gridCol/@w:w', './w:tr[last()]/w:tc/w:tcPr/w:tcW/@w:w')],
      [len(r._tr.xpath('.//w:b')) for r in t.rows]])`,
  )
  expect(rows).toEqual(now)
  // As wide as it was, but for what can't be divided, and only its head is bold.
  for (const width of widths) expect(Math.abs(width - 6000)).toBeLessThan(4)
  // Head cells without text are not counted, as they need no bold run. For MORE this gives 4, 0,
  // 0: a new head cell has to take its look from the head, and new cells below from their own
  // rows.
  expect(bold).toEqual(now.map((row, at) => (at === 0 ? row.split('|').filter(Boolean).length : 0)))
})

test('what a version lacks of a table is told as kept, but for what its author has quoted', () => {
  // The wish speaks of no column, so nothing in it explains a missing one. `inColumns` names a
  // kept column by the first text found in it from the top, which is the head's here: 数值 for the
  // middle column and 时间 for the last.
  const keptOf = (version: string) => changedText(markdown(TABLE), version, '核对一下').kept
  expect([markdown(LESS), markdown(WITHOUT_LAST), pairs(LESS)].map(keptOf)).toEqual([['数值'], ['时间'], []])
})

test('a table that is parted becomes two', async () => {
  const file = writeWordXml(join(scratchDir(), 'a.docx'), `<w:p><w:r><w:t>日报</w:t></w:r></w:p>${word(TABLE)}<w:p/>`)
  // The new table has 峰值 where the old one has 数值, and a paragraph follows it. The old table must
  // neither take over that name nor grow together with the new one; it just loses the row of K1,
  // which now stands in the other.
  const text = `【原文】日报【此后新增】${markdown(['点位|峰值|时间', TABLE[1]!])}\n\n其余\n【原文】K1\t35\t9:00【改为】（删除）【完】`
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: 'K1单独一张表' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  const rows = withDocx(file, "show([['|'.join(c.text for c in r.cells) for r in t.rows] for t in d.tables])")
  expect(rows).toEqual([
    ['点位|峰值|时间', TABLE[1]],
    [TABLE[0], TABLE[2]],
  ])
})

/**
 * Rows as they are read back from Word. A blank first place below 甲 or 乙 belongs to the merged
 * cell above it, and the blank behind 小计 to a cell two columns wide, so neither is a free cell.
 */
const GROUPS = [
  '区\t货号\t单价\t金额\t备注',
  '甲\tK1\t3\t0\t',
  '\tK2\t4\t-8\t坏了',
  '\t小计\t\t-8\t',
  '乙\tK3\t5\t-5\t',
  '\t小计\t\t-5\t',
]
const withoutPrice = (row: string) => row.split('\t').toSpliced(2, 1).join('\t')
/**
 * Takes the name of the group to the end: 乙, K3, 5, -5 and a blank become K3, 5, -5, a blank and
 * 乙.
 */
const firstLast = (row: string) => {
  const [first = '', ...others] = row.split('\t')
  return [...others, first].join('\t')
}
/**
 * Each pair takes two lines, which the case with a group that moves and a column less relies on:
 * its first eight lines are the pairs of the head and the three rows of 甲.
 */
const changedRows = (now: (row: string) => string) =>
  GROUPS.map(row => `【原文】${row}\n【改为】${now(row)}`).join('\n')
/**
 * A move is told in two steps: the last two rows are added behind the head, in the form that `now`
 * gives them, and then deleted where they stood.
 */
const movedRows = (now: (row: string) => string) =>
  `【原文】${GROUPS[0]}\n【此后新增】${GROUPS.slice(4).map(now).join('\n')}\n${GROUPS.slice(4)
    .map(row => `【原文】${row}【改为】（删除）`)
    .join('\n')}`
const MOVED = [GROUPS[0]!, ...GROUPS.slice(4), ...GROUPS.slice(1, 4)]

/**
 * The text goes into the XML as it is. Some tests use this to close the paragraph and open
 * another, and so get several paragraphs in one cell.
 */
const cell = (text: string, look = '') =>
  `<w:tc><w:tcPr>${look}</w:tcPr><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`
/**
 * Word merges downwards by marks in each row: one cell begins, and those below carry on whatever
 * stands above them. Hence a row that is moved, deleted or put in between can change the group of
 * the next one, unless its marks are set anew.
 */
const [BEGIN, BELOW] = ['<w:vMerge w:val="restart"/>', '<w:vMerge/>']
const wide = (columns: number) => `<w:gridSpan w:val="${columns}"/>`

/** A file with a table of five columns, after a change. */
async function changedTable(rows: readonly string[], text: string): Promise<string> {
  // The grid has five columns even where the rows of a test have fewer cells, as in the forms with
  // three.
  const grid = `<w:tblGrid>${'<w:gridCol w:w="1000"/>'.repeat(5)}</w:tblGrid>`
  const body = rows.map(row => `<w:tr>${row}</w:tr>`).join('')
  const file = writeWordXml(join(scratchDir(), 'a.docx'), `<w:tbl><w:tblPr/>${grid}${body}</w:tbl><w:p/>`)
  const pieces: Uint8Array[] = []
  // The wish names no column or row, so whatever disappears does so because of what the answer
  // quotes.
  for await (const piece of changedWordFile({ file, version: { text }, wish: '改一下' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  return file
}

/**
 * Takes off line breaks at the end but no tabs: the last row of GROUPS ends in a tab for its free
 * cell, and trimming would lose that place.
 */
const rowsIn = ({ text }: { text: string }): string[] => text.replace(/\n+$/, '').split('\n')

/** The first cell of each group goes over its rows, and that of a sum over two columns. */
test.each([
  ['a column less', changedRows(withoutPrice), GROUPS.map(withoutPrice)],
  ['a group that moves', movedRows(row => row), MOVED],
  [
    'a row that moves to another group',
    `【原文】${GROUPS[2]}\n【改为】（删除）\n【原文】${GROUPS[4]}\n【此后新增】${GROUPS[2]}`,
    [...GROUPS.slice(0, 2), ...GROUPS.slice(3, 5), GROUPS[2]!, GROUPS[5]!],
  ],
  [
    'the first row of a group gone',
    `【原文】${GROUPS[1]}【改为】（删除）`,
    [GROUPS[0]!, `甲${GROUPS[2]}`, ...GROUPS.slice(3)],
  ],
  [
    'a group dissolved into the one above it',
    `【原文】${GROUPS.slice(4).join('\n')}【改为】（删除）\n【原文】${GROUPS[3]}【此后新增】\tK3\t5\t-5\t\n\t小计\t\t-5\t`,
    [...GROUPS.slice(0, 4), '\tK3\t5\t-5\t', GROUPS[5]!],
  ],
  ['its first column at the end', changedRows(firstLast), GROUPS.map(firstLast)],
  [
    'rows of other groups in its places',
    `【原文】${GROUPS[2]}【改为】乙\tK3\t5\t-5\t`,
    [GROUPS[0]!, GROUPS[1]!, '乙\tK3\t5\t-5\t', `甲${GROUPS[3]}`, ...GROUPS.slice(4)],
  ],
  [
    'a group that moves, and a column less',
    `${movedRows(withoutPrice)}\n${changedRows(withoutPrice).split('\n').slice(0, 8).join('\n')}`,
    MOVED.map(withoutPrice),
  ],
])('a table with groups: %s', async (_what, text, now) => {
  // The head gets no merge. Below it, a name begins a group and a blank carries it on. A sum drops
  // the blank behind its name because that cell is two wide: 1 + 2 + 2 columns make five again.
  const rows = GROUPS.map((row, at) => {
    const [group = '', name = '', ...others] = row.split('\t')
    const isSum = name === '小计'
    const first = cell(group, at === 0 ? '' : group ? BEGIN : BELOW)
    const behind = others.slice(isSum ? 1 : 0).map(text => cell(text))
    return first + cell(name, isSum ? wide(2) : '') + behind.join('')
  })
  // Where the row with the name of a group is deleted, the next one has to begin the group: the
  // row of K2 is then read with 甲 in front, though its own cell held no text.
  expect(rowsIn(await readWordText(await changedTable(rows, text)))).toEqual(now)
})

/**
 * 品名 and 单价 go down over both rows of the head, and 数量 goes over three columns. That makes four
 * merge marks, two for each of the outer names.
 */
const HEAD = [
  cell('品名', BEGIN) + cell('数量', wide(3)) + cell('单价', BEGIN),
  cell('', BELOW) + ['应收', '实收', '拒收'].map(text => cell(text)).join('') + cell('', BELOW),
  ['轴承', '120', '118', '2', '23.50'].map(text => cell(text)).join(''),
]
const HEAD_ROWS = ['品名\t数量\t\t\t单价', '\t应收\t实收\t拒收\t', '轴承\t120\t118\t2\t23.50']

test.each([
  ['lost more than', ['品名\t数量\t单价', '\t应收\t', '轴承\t120\t23.50'], 4],
  ['lost', ['品名\t数量\t\t单价', '\t应收\t实收\t', '轴承\t120\t118\t23.50'], 4],
  ['got', ['品名\t数量\t\t\t单价\t金额', '\t应收\t实收\t拒收\t\t', '轴承\t120\t118\t2\t23.50\t2773'], 6],
])('below a head with merged cells, all rows have %s a column', async (_what, now, merged) => {
  const text = HEAD_ROWS.map((row, at) => `【原文】${row}\n【改为】${now[at]}`).join('\n')
  const file = await changedTable(HEAD, text)
  expect(rowsIn(await readWordText(file))).toEqual(now)
  // Four marks are left when columns in the middle go. With 金额 there are six, as the new name goes
  // over both rows of the head like 品名 and 单价 instead of leaving a free cell below it.
  expect(withDocx(file, "show(len(d.element.xpath('//w:vMerge')))")).toBe(merged)
})

test('a name of a head goes over a new column that has none of its own there', async () => {
  const old = ['品名\t淡季\t\t平季\t旺季', '\t一月\t二月\t五月\t七月', '木屋\t35\t38\t60\t90']
  const now = ['品名\t淡季\t\t平季\t旺季\t', '\t一月\t二月\t五月\t七月\t八月', '木屋\t35\t38\t60\t90\t95']
  const head = cell('品名', BEGIN) + cell('淡季', wide(2)) + cell('平季') + cell('旺季')
  const months = cell('', BELOW) + ['一月', '二月', '五月', '七月'].map(text => cell(text)).join('')
  const row = ['木屋', '35', '38', '60', '90'].map(text => cell(text)).join('')
  const text = old.map((row, at) => `【原文】${row}\n【改为】${now[at]}`).join('\n')
  const file = await changedTable([head, months, row], text)
  expect(rowsIn(await readWordText(file))).toEqual(now)
  // The first row still has four cells, now for six columns: 1 + 2 + 1 + 2. 旺季 has grown over the
  // new month, where a fifth cell without a name would have been wrong.
  expect(withDocx(file, 'show([len(r._tr.tc_lst) for r in d.tables[0].rows])')).toEqual([4, 6, 6])
})

// The form has a head and one free row, and each answer is to bring it to four rows. Two blank
// rows added behind the head come on top of the one that exists, whereas the three of the last
// case include it.
test.each([
  ['behind its head', '姓名\t证件\t饮食\n【此后新增】\t\t\n\t\t\n', 3],
  ['in Markdown', '姓名\t证件\t饮食\n【此后新增】\n|  |  |  |\n| | | |\n', 3],
  ['with its head', '姓名\t证件\t饮食\n【改为】姓名\t证件\t饮食\n\t\t\n\t\t\n', 3],
  [
    'with those that it has, and a column',
    '姓名\t证件\t饮食\n\t\t\n【改为】姓名\t证件\t饮食\t车牌\n\t\t\t\n\t\t\t\n\t\t\t\n',
    4,
  ],
])('more room in a form is more free rows: %s', async (_what, text, columns) => {
  const free = cell('').repeat(3)
  const file = await changedTable(
    [['姓名', '证件', '饮食'].map(name => cell(name)).join(''), free],
    `【原文】${text}【完】`,
  )
  // The one paragraph counted is that behind the table. Blank rows taken for lines of text would
  // make it more.
  const cells = withDocx(file, 'show([[len(r._tr.tc_lst) for r in d.tables[0].rows], len(d.paragraphs)])')
  expect(cells).toEqual([Array(4).fill(columns), 1])
})

test('a new form keeps the free rows that are to be filled in by hand', () => {
  const table = '| 科室 | 姓名 |\n| --- | --- |\n|  |  |\n|  |  |'
  const changed = changedText('通知\n\n请报名。\n', `报名表\n\n${table}\n`, { words: '做张报名表', isWhole: true })
  expect(changed.content).toContain(table)
})

test('two columns more have a head over both, as those beside them have', async () => {
  const rows = [
    cell('品名', BEGIN) + cell('明窗', wide(2)) + cell('推荐', BEGIN),
    cell('', BELOW) + cell('单价') + cell('小计') + cell('', BELOW),
    cell('付款') + cell('货到付', wide(2)) + cell(''),
  ]
  const now = ['品名\t明窗\t\t恒远\t\t推荐', '\t单价\t小计\t单价\t小计\t', '付款\t货到付\t\t预付\t\t']
  const old = ['品名\t明窗\t\t推荐', '\t单价\t小计\t', '付款\t货到付\t\t']
  const file = await changedTable(rows, `【原文】${old.join('\n')}\n【改为】${now.join('\n')}`)
  expect(rowsIn(await readWordText(file))).toEqual(now)
  // Counts cells, not columns. The first row has four for six columns, so 恒远 is two wide like 明窗,
  // and 预付 in the last row is as wide as 货到付 beside it.
  expect(withDocx(file, 'show([len(r._tr.tc_lst) for r in d.tables[0].rows])')).toEqual([4, 6, 4])
})

test('an opinion stands in the free line above the place to sign', async () => {
  const lines = ['', '　　　　监理：', '　　　　　　年　月　日']
  // Three paragraphs in one cell: a free one, then two that are indented by wide spaces. The
  // answer gives none of these spaces, yet the signed lines have to keep them, and the opinion
  // goes into the free paragraph instead of a new one.
  const form = cell('意见') + cell(lines.join('</w:t></w:r></w:p><w:p><w:r><w:t>'))
  const file = await changedTable(
    [form + cell('').repeat(3)],
    '【原文】意见\t监理：<br>年　月　日\t\t\t【改为】意见\t同意。<br>监理：沈国良<br>2026年1月8日\t\t\t【完】',
  )
  const written = withDocx<string[]>(file, 'show([p.text for p in d.tables[0].cell(0, 1).paragraphs])')
  expect(written).toEqual(['同意。', '　　　　监理：沈国良', '　　　　　　2026年1月8日'])
})

test('another party signs in a row that looks like those of the others, with as much room for a seal', async () => {
  const lines = (...texts: string[]) => cell(texts.join('</w:t></w:r></w:p><w:p><w:r><w:t>'))
  const file = await changedTable(
    [lines('甲方（盖章）：', '', '') + lines('乙方（盖章）：', '', ''), cell('　　年　月　日').repeat(2)],
    '【原文】年　月　日\t年　月　日\n【此后新增】丙方（盖章）：\t\n年　月　日\t',
  )
  const rows = withDocx(
    file,
    "show([[''.join(p.xpath('.//w:t/text()')) for p in r._tr.tc_lst[0].p_lst] for r in d.tables[0].rows])",
  )
  // The row of 丙方 gets the two free paragraphs that the others have below their names, and the
  // date its wide spaces, though the answer has neither.
  expect(rows).toEqual([['甲方（盖章）：', '', ''], ['　　年　月　日'], ['丙方（盖章）：', '', ''], ['　　年　月　日']])
})

test('a free row that is filled in loses a column with the others', async () => {
  // The row of 油封 has a name and four free cells in the file. Its new values come with four places
  // instead of five, so 88 must stay below 实收 and not be taken for a value of the column that
  // goes.
  const now = ['品名\t数量\t\t单价', '\t应收\t实收\t', '轴承\t120\t118\t23.50', '油封\t90\t88\t']
  const text = [...HEAD_ROWS, '油封\t\t\t\t'].map((row, at) => `【原文】${row}\n【改为】${now[at]}`).join('\n')
  const free = ['油封', '', '', '', ''].map(text => cell(text)).join('')
  expect(rowsIn(await readWordText(await changedTable([...HEAD, free], text)))).toEqual(now)
})

test('a wide cell is parted where each of its columns says something else', async () => {
  const now = '品名\t应收数量\t实收数量\t拒收数量\t单价'
  // The second row of the head is deleted, and its names move up into the place of 数量. Each new
  // name has a line break in it, which is read back as a space.
  const text = `【原文】${HEAD_ROWS[0]}【改为】${now.replaceAll('数量', '<br>数量')}\n【原文】${HEAD_ROWS[1]}【改为】（删除）`
  const file = await changedTable(HEAD, text)
  expect(rowsIn(await readWordText(file))).toEqual([now.replaceAll('数量', ' 数量'), HEAD_ROWS[2]])
})

test('the title of a new group goes over all columns like the others, and what stands below it does not', async () => {
  const item = (name: string) => [name, '只', '18', '17', '16'].map(text => cell(text)).join('')
  const file = await changedTable(
    [item('品名'), cell('一、滤清器', wide(5)), item('机滤')],
    '【原文】机滤\t只\t18\t17\t16\n【此后新增】二、雨刮\t\t\t\t\n雨刮片\t对\t30\t28\t27',
  )
  // Takes the cells as they stand in the XML, since python-docx otherwise repeats a wide cell for
  // each of its columns. A title over five columns is thus a single text here.
  const cells = withDocx<string[]>(
    file,
    "show(['|'.join(''.join(c.xpath('.//w:t/text()')) for c in r._tr.tc_lst) for r in d.tables[0].rows])",
  )
  expect(cells).toEqual(['品名|只|18|17|16', '一、滤清器', '机滤|只|18|17|16', '二、雨刮', '雨刮片|对|30|28|27'])
})

const item = (group: string, merge: string, name: string) =>
  cell(group, merge) + [name, '√', '', '0'].map(text => cell(text)).join('')
/**
 * Two groups of two rows and one of a single row, whose title has no merge mark at all. A row
 * added to that last group has to give it one.
 */
const CHECKS = [
  item('类别', '', '内容'),
  ...[item('整理', BEGIN, '通道'), item('', BELOW, '物料')],
  ...[item('清扫', BEGIN, '地面'), item('', BELOW, '货架')],
  item('清洁', '', '记录'),
]

test.each([
  [
    'of a group with one row goes over more',
    '【原文】清洁\t记录\t√\t\t0【此后新增】\t工具\t√\t\t0\n\t垃圾桶\t√\t\t0',
    '类别|整理|整理|清扫|清扫|清洁|清洁|清洁',
  ],
  [
    'of a new group goes over its rows',
    '【原文】清洁\t记录\t√\t\t0【此后新增】停用\t夜灯\t√\t\t0\n\t轮椅\t√\t\t0',
    '类别|整理|整理|清扫|清扫|清洁|停用|停用',
  ],
  [
    'is there again behind a new row of another group',
    '【原文】整理\t通道\t√\t\t0【此后新增】停用\t夜灯\t√\t\t0',
    '类别|整理|停用|整理|清扫|清扫|清洁',
  ],
  [
    'is written into each row where these come into another order',
    ['整理\t通道|清扫\t货架', '\t物料|整理\t物料', '清扫\t地面|整理\t通道', '\t货架|清扫\t地面']
      .map(pair => `【原文】${pair.replace('|', '\t√\t\t0【改为】')}\t√\t\t0`)
      .join('\n'),
    '类别|清扫|整理|整理|清扫|清洁',
  ],
  [
    'goes over rows that are merged with it',
    '【原文】清洁\t记录\t√\t\t0【此后新增】停用\t夜灯\t√\t\t0\n〔并入上格〕\t轮椅\t√\t\t0\n【原文】清扫\t地面\t√\t\t0【改为】〔并入上格〕\t地面\t√\t\t0',
    '类别|整理|整理|整理|整理|清洁|停用|停用',
  ],
  [
    'of two groups goes over both',
    '【原文】整理\t通道【改为】整理清扫\t通道\n【原文】清扫\t地面\t√\t\t0【改为】\t地面\t√\t\t0',
    '类别|整理清扫|整理清扫|整理清扫|整理清扫|清洁',
  ],
])('the title %s', async (_what, text, titles) => {
  const file = await changedTable(CHECKS, text)
  // python-docx gives the text of a merged cell again for each row that it covers, so a title
  // appears once per row. In the third case the row behind 停用 has to name 整理 itself; with its old
  // mark it would carry on 停用.
  expect(withDocx(file, "show('|'.join(c.text for c in d.tables[0].columns[0].cells))")).toBe(titles)
})

test('a new row with free cells is no sum, though that has its texts in the same places', async () => {
  const free = (group: string, merge: string, name: string) =>
    cell(group, merge) + [name, '', '', ''].map(text => cell(text)).join('')
  const rows = [
    item('房间', '', '床号'),
    free('301', BEGIN, '1'),
    free('', BELOW, '2'),
    cell('合计') + cell('空2张', wide(4)),
  ]
  // The new row has text in its first two places and blanks behind, just as 合计 and 空2张 do. It
  // still has to get five cells like the rows of beds, not the two of the sum.
  const file = await changedTable(rows, '【原文】\t2\t\t\t【此后新增】302\t3\t\t\t')
  expect(withDocx(file, 'show([len(r._tr.tc_lst) for r in d.tables[0].rows])')).toEqual([5, 5, 5, 5, 2])
})

test('rows that leave their groups within one pair are in the groups that it has', async () => {
  const row = (group: string, name: string) => `${group}\t${name}\t√\t\t0`
  const old = [row('整理', '通道'), row('', '物料'), row('清扫', '地面'), row('', '货架'), row('清洁', '记录')]
  const now = [row('整理', '物料'), row('清扫', '货架'), row('停用', '通道'), row('', '地面'), row('', '记录')]
  // The five rows are one pair, so the answer itself says where each group begins: 停用 is named
  // once and covers the two rows with a blank first place below it.
  const file = await changedTable(CHECKS, `【原文】${old.join('\n')}\n【改为】${now.join('\n')}`)
  expect(withDocx(file, "show(['|'.join(c.text for c in r.cells[:2]) for r in d.tables[0].rows])")).toEqual([
    '类别|内容',
    '整理|物料',
    '清扫|货架',
    '停用|通道',
    '停用|地面',
    '停用|记录',
  ])
})

test('a row that goes into another group leaves the next one in its own', async () => {
  const below = ['物料', '工具'].map(name => item('', BELOW, name))
  // 工具 is not quoted, but its cell carries on the one above. Once 物料 is in 清扫, that cell has to
  // begin 整理 anew, or 工具 would change its group, too.
  const file = await changedTable(
    [item('类别', '', '内容'), item('整理', BEGIN, '通道'), ...below],
    '【原文】\t物料\t√\t\t0【改为】清扫\t物料\t√\t\t0',
  )
  expect(withDocx(file, 'show([c.text for c in d.tables[0].columns[0].cells])')).toEqual([
    '类别',
    '整理',
    '清扫',
    '整理',
  ])
})

test('a sum goes over a new first column, too, and what comes below it looks like it', async () => {
  const rows = [item('类别', '', '内容'), item('整理', BEGIN, '通道'), item('', BELOW, '物料')]
  const old = ['类别\t内容\t√\t\t0', '整理\t通道\t√\t\t0', '\t物料\t√\t\t0', '总扣分\t\t\t\t0']
  // A count goes before the first three rows. The sum gets a fifth tab instead, since its name
  // grows from four columns to five.
  const now = ['序号', '1', '2', ''].map((count, at) => (at < 3 ? `${count}\t${old[at]}` : '总扣分\t\t\t\t\t0'))
  now.push('得分\t\t\t\t\t100')
  const text = old.map((row, at) => `【原文】${row}\n【改为】${now[at]}`).join('\n')
  // The pairs follow the four old rows, so 得分 is in none of them. As the last line of the answer
  // it comes below the sum, and has to get two cells like it.
  const file = await changedTable([...rows, cell('总扣分', wide(4)) + cell('0')], `${text}\n${now.at(-1)}`)
  expect(rowsIn(await readWordText(file))).toEqual(now)
  expect(withDocx(file, 'show([len(r._tr.tc_lst) for r in d.tables[0].rows])')).toEqual([6, 6, 6, 2, 2])
})

test('free rows beside the title of their group are filled in', async () => {
  const free = cell('', BELOW) + cell('').repeat(4)
  const head = ['事项', '负责人', '日期', '备注'].map(text => cell(text)).join('')
  const rows = [cell('措施', BEGIN) + head, free, free, item('结论', '', '满意')]
  const [first, last] = ['措施\t事项\t负责人\t日期\t备注', '结论\t满意\t√\t\t0']
  const filled = ['\t换油封\t赵\t28日\t', '\t回访\t周\t29日\t']
  // The two free rows say the same, so nothing but their order tells which is filled in with what.
  // Their first places stay blank because 措施 covers them.
  const text = `【原文】${first}\n\t\t\t\t\n\t\t\t\t\n${last}\n【改为】${first}\n${filled.join('\n')}\n${last}【完】`
  expect(rowsIn(await readWordText(await changedTable(rows, text)))).toEqual([first, ...filled, last])
})

test('names below new pictures look like those below the others', async () => {
  const named = (name: string, price: string) =>
    `<w:tc><w:tcPr/><w:p><w:r><w:rPr><w:b/></w:rPr><w:t>${name}</w:t></w:r></w:p><w:p><w:r><w:t>${price}</w:t></w:r></w:p></w:tc>`
  const file = await changedTable(
    [cell('图1') + cell('图2'), named('古城', '15元') + named('游船', '38元')],
    '【原文】古城<br>15元\t游船<br>38元【此后新增】图3\t图4\n**烹饪**<br>45元\t**灯塔**<br>22元【完】',
  )
  // Just the names are bold in the new last row: the prices below them follow the plain second
  // paragraph, and the asterisks of the answer are not left in the text.
  const bold = withDocx(file, "show([r.text for r in d.tables[0]._tbl.xpath('./w:tr[last()]//w:r[.//w:b]')])")
  expect(bold).toEqual(['烹饪', '灯塔'])
})

// A row alone may gain columns in `columnsIn` but not lose any: 甲方 and 乙方 are matched with
// themselves, and 丙方 is left over as a new one.
test('a table of one row, in which the parties sign, gets a cell', async () => {
  const file = await changedTable(
    [cell('甲方：') + cell('乙方：')],
    '【原文】甲方：\t乙方：【改为】甲方：\t乙方：\t丙方：',
  )
  expect(rowsIn(await readWordText(file))).toEqual(['甲方：\t乙方：\t丙方：'])
})

test('rows that end in a free cell get a new column in CSV as the others do, in whatever order', () => {
  const rows = ['客户,已付,状态,备注', '甲,300,定金,', '乙,500,付清,素食', '丙,0,预留,']
  const now = ['客户,已付,余款,状态,备注', '丙,0,900,预留,', '甲,300,600,定金,', '乙,500,0,付清,素食']
  // Leaves out a free last cell, so the row of 甲 is given with three places instead of four. The
  // comma at its end has to be there again afterwards, behind the new column.
  const said = (row: string) => row.replace(/,$/, '').replaceAll(',', '\t')
  const answer = rows.map((row, at) => `【原文】${said(row)}\n【改为】${said(now[at]!)}`).join('\n')
  expect(changedText(`${rows.join('\n')}\n`, answer, '加一列余款，再排序', true).content).toBe(`${now.join('\n')}\n`)
})

test('words in quotes of their own keep them in CSV', () => {
  const text = '品名,数量,备注\n空滤,38,"""原厂""包装"\n'
  const answer = '【原文】空滤\t38\t"原厂"包装【改为】空滤\t88\t"原厂"包装【完】'
  // The last field is compared in its raw form, with the doubled quotes. The answer has them
  // single, and a change of the count from 38 to 88 must not write that field in another way.
  expect(changedText(text, answer, '入库50', true).content).toBe(text.replace('38', '88'))
})

test('rows of a plain text stand as close as they did, in whatever order', () => {
  const answer =
    '【原文】08:20  轴承  500【改为】（删除）\n【原文】09:45  机滤  60【改为】（删除）\n【原文】时间   物料  数量【改为】物料  数量\n机滤  60\n轴承  500【完】'
  // The new rows follow each other without blank lines, and the single blank line before the total
  // is still there.
  expect(
    changedText('时间   物料  数量\n08:20  轴承  500\n09:45  机滤  60\n\n合计两笔\n', answer, '按物料排').content,
  ).toBe('物料  数量\n机滤  60\n轴承  500\n\n合计两笔\n')
})

test('a cell that says the same as one of another group stays in its own', async () => {
  const room = (count: string, kind: string, name: string, merge = '') =>
    cell(count, merge) + cell(kind, merge) + [name, '', ''].map(text => cell(text)).join('')
  const rows = [
    room('房间', '房型', '姓名'),
    room('403', '双床', '赵', BEGIN),
    room('', '', '钱', BELOW),
    room('512', '单人', '孙'),
  ]
  const text =
    '【原文】512\t单人\t孙【改为】512\t双床\t孙\n【原文】512\t单人\t孙【此后新增】〔并入上格〕\t〔并入上格〕\t李'
  const file = await changedTable(rows, text)
  const kinds = "show(['|'.join(c.text for c in r.cells[:3]) for r in d.tables[0].rows])"
  expect(withDocx(file, kinds)).toEqual(['房间|房型|姓名', '403|双床|赵', '403|双床|钱', '512|双床|孙', '512|双床|李'])
  // The texts alone would look the same if 双床 of 512 had been merged with that of 403 above it.
  // Four beginnings show that each room has its own two merged cells.
  expect(withDocx(file, `show(len(d.element.xpath('//w:vMerge[@w:val="restart"]')))`)).toBe(4)
})

// A wide cell is read as its text and a blank behind it. A blank in front of the text is therefore
// something else, and the third case has to part the cell, too.
test.each([
  ['first', '培训\t伊斯坦布尔'],
  ['last', '伊斯坦布尔\t培训'],
  ['only', '\t伊斯坦布尔'],
])('a cell over two weeks becomes two when one of them says something else: the %s', async (_what, weeks) => {
  const rows = [['导游', '一', '二', '三', '四'].map(text => cell(text)).join('')]
  rows.push(cell('佩德罗') + cell('空') + cell('伊斯坦布尔', wide(2)) + cell('空'))
  const file = await changedTable(rows, `【原文】佩德罗\t空\t伊斯坦布尔\t\t空【改为】佩德罗\t空\t${weeks}\t空`)
  expect(rowsIn(await readWordText(file))[1]).toBe(`佩德罗\t空\t${weeks}\t空`)
  expect(withDocx(file, 'show([len(r._tr.tc_lst) for r in d.tables[0].rows])')).toEqual([5, 5])
})
