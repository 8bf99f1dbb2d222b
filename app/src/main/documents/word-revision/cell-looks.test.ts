/** Rosters and lists in which a word has a colour of its own. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { withDocx, writeWordXml } from '../../../../test/support/word'
import { changedWordFile } from './word-file'

/**
 * Tests look only for a w:shd element within a cell, never at its fill, so this one stands for
 * whatever look a word can have.
 */
const GREY = '<w:shd w:val="clear" w:fill="CCCCCC"/>'
/** Some programs say of a free line how it would look, but not how large. */
const FREE = '<w:pPr><w:rPr><w:color w:val="333333"/></w:rPr></w:pPr>'
/** "休" is on grey, and so is whatever stands in a row that begins with "#". The figures of that are bold. */
const cell = (text: string, isGrey: boolean, look: string) =>
  `<w:tc><w:tcPr>${isGrey || text === '休' ? GREY : ''}<w:vAlign w:val="center"/></w:tcPr><w:p>${text ? `<w:r>${look}<w:t>${text}</w:t></w:r>` : FREE}</w:p></w:tc>`
/**
 * Writes rows of four cells, to fit the fixed grid, with "|" between them. "||" leaves a free
 * cell, so "王|早||早" has its third one free. The "#" goes before the split, and the first cell says
 * "计", not "#计". Size 18 is in half points, which makes 9 pt.
 */
const table = (rows: readonly string[]) =>
  `<w:tbl><w:tblPr/><w:tblGrid>${'<w:gridCol w:w="900"/>'.repeat(4)}</w:tblGrid>${rows
    .map(row => {
      const isSum = row.startsWith('#')
      const look = `<w:rPr>${isSum ? '<w:b/>' : ''}<w:sz w:val="18"/></w:rPr>`
      const cells = row.replace('#', '').split('|')
      return `<w:tr>${cells.map(text => cell(text, isSum, look)).join('')}</w:tr>`
    })
    .join('')}</w:tbl><w:p/>`

// Only the first row is changed. In the second case 16 stands on grey and in bold in the row of
// "计", but that whole row looks so, which makes it no look of the word: the new 16 stays plain. In
// the fourth, grey has to go along with "休", though no other row has that word.
test.each([
  ['two shifts that are swapped', ['王|早|休|早', '李|休|早|早', '张|早|休|休'], '王|休|早|早', '王|grey|-|-'],
  ['a figure that another row has in bold', ['王|8|9|8', '李|8|7|9', '#计|16|7|16'], '王|16|9|8', '王|-|-|-'],
  ['a free cell', ['王|早||早', '李|休|早|早'], '王|早|早|早', '王|-|-|-'],
  ['the one day off, among others without', ['王|休|早|早', '李|早|早|早', '张|早|早|早'], '王|早|早|早', '王|-|-|-'],
  ['a day off in a free cell', ['王|早||早', '李|休|早|早'], '王|早|休|早', '王|-|grey|-'],
])('a cell looks like others with that word: %s', async (_what, rows, now, looks) => {
  const file = writeWordXml(join(scratchDir(), 'a.docx'), table(rows))
  // Tabs part the cells, so a free one shows as two tabs in a row: "王|早||早" is quoted as 王, 早,
  // nothing, 早.
  const text = `【原文】${rows[0]!.replaceAll('|', '\t')}【改为】${now.replaceAll('|', '\t')}【完】`
  const pieces: Uint8Array[] = []
  // The pieces are gathered first, since the result is written over the very file that they are
  // made from.
  for await (const piece of changedWordFile({ file, version: { text }, wish: '改一下' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  // A cell without text, or one whose run has no look, would give an empty size here. The set
  // comes down to "18" alone only if the new words are as large as the old.
  const [said, shades, sizes] = withDocx<[string, string, string[]]>(
    file,
    `cells = d.tables[0].rows[0].cells
show(['|'.join(c.text for c in cells), '|'.join('grey' if c._tc.xpath('.//w:shd') else '-' for c in cells),
      sorted(set(c._tc.xpath('string(.//w:r[count(w:rPr)=1]/w:rPr/w:sz/@w:val)') for c in cells))])`,
  )
  // The name stands in `looks` just to tell the row; its cell is on no shade, which Python shows
  // as "-".
  expect([said, shades, sizes]).toEqual([now, looks.replace('王', '-'), ['18']])
})

test('a state has its own colour, in a list where a row has only one', async () => {
  const [RED, GREEN] = ['C00000', '007A33']
  const own = (text: string, color = '') =>
    `<w:tc><w:tcPr/><w:p><w:r><w:rPr>${color && `<w:color w:val="${color}"/>`}<w:sz w:val="18"/></w:rPr><w:t>${text}</w:t></w:r></w:p></w:tc>`
  const rows = ['编号|状态', 'Q1|待改', 'Q2|待改', 'Q3|销项'].map(row => {
    const [id, state] = row.split('|')
    // The heading "状态" has no entry in the map, so the default of `color` leaves it without a
    // colour.
    return `<w:tr>${own(id!)}${own(state!, { 待改: RED, 销项: GREEN }[state!])}</w:tr>`
  })
  const grid = '<w:tblGrid><w:gridCol w:w="900"/><w:gridCol w:w="900"/></w:tblGrid>'
  const file = writeWordXml(join(scratchDir(), 'a.docx'), `<w:tbl><w:tblPr/>${grid}${rows.join('')}</w:tbl><w:p/>`)
  // Q4 comes behind Q3, which is green, and yet has to be red: the colour follows the word, not
  // the row that is quoted.
  const text = '【原文】Q1\t待改【改为】Q1\t销项【完】【原文】Q3\t销项【此后新增】Q4\t待改【完】'
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: 'Q1销项，加一条' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  const colours = 'show([str(r.cells[1].paragraphs[0].runs[0].font.color.rgb) for r in d.tables[0].rows[1:]])'
  expect(withDocx(file, colours)).toEqual([GREEN, RED, GREEN, RED])
})

test('a total that comes into a free cell is in bold like those beside it', async () => {
  const file = writeWordXml(join(scratchDir(), 'a.docx'), table(['名|一|二|三', '王|8|7|9', '#计|8||9']))
  // 8 and 9 are in bold and are the only figures of that row, which is what isInBold asks for. "计"
  // is no figure and doesn't count there. The free cell itself says nothing of bold.
  const text = '【原文】计\t8\t\t9【改为】计\t8\t7\t9【完】'
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '补上' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  expect(withDocx(file, 'show([c.paragraphs[0].runs[0].bold for c in d.tables[0].rows[2].cells])')).toEqual(
    Array(4).fill(true),
  )
})

test('rows that change places in pairs take their colours along', async () => {
  const file = writeWordXml(join(scratchDir(), 'a.docx'), table(['号|名|一|二', '#1|王|8|9', '2|李|7|6', '3|张|5|4']))
  // The numbers stay where they are and the rest moves round: 王 goes from the first place to the
  // third. The grey of its row has to arrive there, and the row now numbered 1 has to lose it.
  const text = [
    ['1\t王\t8\t9', '1\t李\t7\t6'],
    ['2\t李\t7\t6', '2\t张\t5\t4'],
    ['3\t张\t5\t4', '3\t王\t8\t9'],
  ]
    .map(([old, now]) => `【原文】${old}【改为】${now}`)
    .join('\n')
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '排一下' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  const shown =
    "show(['|'.join(c.text for c in r.cells) + ('#' if r._tr.xpath('.//w:shd') else '') for r in d.tables[0].rows])"
  expect(withDocx(file, shown)).toEqual(['号|名|一|二', '1|李|7|6', '2|张|5|4', '3|王|8|9#'])
})

test('a cell that is free now has no colour of a word', async () => {
  const file = writeWordXml(join(scratchDir(), 'a.docx'), table(['名|一|二|三', '王|休|早|早', '李|早|早|休']))
  // No cell below the heading is free, so there is no shade of free cells to go by. 李 has a plain
  // "早" in the column of this "休", so shadeOfState takes the grey for that of the word and gives
  // an empty shade.
  const text = '【原文】王\t休\t早\t早【改为】王\t\t早\t早【完】'
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '周一空着' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  expect(withDocx(file, "show([len(r._tr.xpath('.//w:shd')) for r in d.tables[0].rows])")).toEqual([0, 0, 1])
})

test('shifts in a new row have the colours of theirs, and the size of their row', async () => {
  const file = writeWordXml(
    join(scratchDir(), 'a.docx'),
    table(['名|一|二|三', '王|早||早', '李|休|早|早', '张|早|休|休']),
  )
  // The quoted row is free where 赵 has "早", so that cell finds no size in the one above it and
  // needs that of its row.
  const text = '【原文】王\t早\t\t早【此后新增】赵\t休\t早\t休【完】'
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '加一个赵' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  const shades = "show(['grey' if c._tc.xpath('.//w:shd') else c.text for c in d.tables[0].rows[2].cells])"
  expect(withDocx(file, shades)).toEqual(['赵', 'grey', '早', 'grey'])
  const sizes = 'show([int(c.paragraphs[0].runs[0].font.size.pt) for c in d.tables[0].rows[2].cells])'
  expect(withDocx(file, sizes)).toEqual([9, 9, 9, 9])
})

test('what is written in a free row is as large as the rows above it', async () => {
  const file = writeWordXml(join(scratchDir(), 'a.docx'), table(['名|一|二|三', '王|早|休|早', '|||']))
  // The last row is there to be written on. Four sizes are expected from all rows behind 王, so a
  // row added beside the free one would fail here with more of them.
  const text = '【原文】王\t早\t休\t早【此后新增】赵\t中\t中\t中【完】'
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '加一个赵' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  const sizes = 'show([int(c.paragraphs[0].runs[0].font.size.pt) for r in d.tables[0].rows[2:] for c in r.cells])'
  expect(withDocx(file, sizes)).toEqual([9, 9, 9, 9])
})

test('what is written in a free label has the lines of the one beside it', async () => {
  const line = (text: string, size: number) =>
    `<w:p><w:r><w:rPr><w:sz w:val="${size}"/></w:rPr><w:t>${text}</w:t></w:r></w:p>`
  // The two lines differ in size, 20 and 10 pt, so no single size near the free cell would do.
  // Each new line has to look like the one in the same place beside it.
  const labels = [line('A01', 40) + line('轴承', 20), '<w:p/><w:p/>'].map(own => `<w:tc><w:tcPr/>${own}</w:tc>`)
  const grid = '<w:tblGrid><w:gridCol w:w="900"/><w:gridCol w:w="900"/></w:tblGrid>'
  const file = writeWordXml(
    join(scratchDir(), 'a.docx'),
    `<w:tbl><w:tblPr/>${grid}<w:tr>${labels.join('')}</w:tr></w:tbl><w:p/>`,
  )
  // The old row ends in a tab, since its second cell is free. "<br>" parts the lines within a
  // cell.
  const text = '【原文】A01<br>轴承\t【改为】A01<br>轴承\tA02<br>油封【完】'
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '空的写油封' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  const lines = withDocx(
    file,
    'show([[p.text, int(p.runs[0].font.size.pt)] for p in d.tables[0].cell(0, 1).paragraphs])',
  )
  // Just two paragraphs: the new lines take the place of the free ones and don't come behind them.
  expect(lines).toEqual([
    ['A02', 20],
    ['油封', 10],
  ])
})
