import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writePicture } from '../../../../test/support/pictures'
import { scratchDir } from '../../../../test/support/scratch'
import { paragraphsOf, withDocx } from '../../../../test/support/word'
import { readDocumentText } from '../document-text'
import { renderDocxFromMd } from '../markdown-to-word'
import { changedWordFile } from '../word-revision/word-file'

const A = '〔图片：塔吊〕'
const B = '〔图片：配电柜〕'
const BEFORE = ['布置', '<11>', '用电', '<22>', '完']

/** Without the widths of its pictures, which are told beside their names. */
const textOf = async (file: string): Promise<string> =>
  (await readDocumentText('docx', file)).replace(/\{width=[\d.]+cm\}/g, '')

async function change(file: string, text: string, wish: string): Promise<void> {
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
}

test.each([
  [
    'behind them',
    `【原文】${A}【此后新增】图1 塔吊【原文】${B}【此后新增】图2 配电柜【完】`,
    ['图1 塔吊', '图2 配电柜'],
  ],
  ['as what they are to become', `【原文】${B}【改为】${B}\n图2 配电柜【完】`, ['', '图2 配电柜']],
  ['with the line before', `【原文】布置\n${A}【改为】布置\n${A}\n图1 塔吊【完】`, ['图1 塔吊', '']],
  ['in the whole text', `布置\n\n${A}\n\n图1 塔吊\n\n用电\n\n${B}\n\n图2 配电柜\n\n完`, ['图1 塔吊', '图2 配电柜']],
])('names get below their pictures, quoted %s', async (_what, text, [first, second]) => {
  const folder = scratchDir()
  const file = join(folder, '方案.docx')
  const picture = (words: string, width: number) => `![${words}](${writePicture(join(folder, `${width}.png`), width)})`
  const markdown = ['布置', picture('塔吊', 11), '用电', picture('配电柜', 22), '完'].join('\n\n')
  writeFileSync(file, await renderDocxFromMd(markdown))
  expect((await textOf(file)).split(/\n+/)).toEqual(['布置', A, '用电', B, '完', ''])

  await change(file, text, '每张图下面加图名')
  const wanted = BEFORE.toSpliced(4, 0, second!).toSpliced(2, 0, first!).filter(Boolean)
  expect(paragraphsOf(file)).toEqual(wanted)
})

test('a quoted picture can go', async () => {
  const folder = scratchDir()
  const file = join(folder, '方案.docx')
  const markdown = `布置\n\n![塔吊](${writePicture(join(folder, '11.png'), 11)})\n\n完`
  writeFileSync(file, await renderDocxFromMd(markdown))
  await change(file, `【原文】${A}【改为】（删除）\n【完】`, '塔吊的照片不要了')
  expect(paragraphsOf(file)).toEqual(['布置', '完'])
})

test.each([
  ['half as wide', `${A}{scale=50%}`, ['塔吊', 4]],
  ['no wider than the page', `${A}{scale=300%}`, ['塔吊', 15.9]],
  ['as wide as is said', `${A} {width=2cm}\n图1 塔吊`, ['塔吊', 2]],
  ['another in its place', '![雨棚](33.png){width=5cm}', ['雨棚', 5]],
  ['another, as wide as the first was', '![雨棚](33.png)', ['雨棚', 8]],
  ['the same, named by its file', '![塔吊](11.png){width=3cm}', ['塔吊', 3]],
])('a quoted picture changes: %s', async (_what, now, wanted) => {
  const folder = scratchDir()
  const file = join(folder, '方案.docx')
  for (const width of [11, 22, 33]) writePicture(join(folder, `${width}.png`), width)
  const markdown = '布置\n\n![塔吊](11.png){width=8cm}\n\n用电\n\n![配电柜](22.png){width=8cm}\n\n完'
  writeFileSync(file, await renderDocxFromMd(markdown, { folder }))
  const pieces: Uint8Array[] = []
  const version = { text: `【原文】${A}{width=8cm}【改为】${now}\n【完】` }
  const changing = changedWordFile({ file, version, wish: '塔吊的照片换一下' })
  let next = await changing.next()
  for (; !next.done; next = await changing.next()) pieces.push(next.value)
  writeFileSync(file, Buffer.concat(pieces))
  expect(next.value).toMatchObject({ unplaced: [], kept: [] })
  expect(next.value.changes).toBeGreaterThan(0)
  const shown = withDocx(file, 'show([[s._inline.docPr.get("descr"), round(s.width.cm, 1)] for s in d.inline_shapes])')
  expect(shown).toEqual([wanted, ['配电柜', 8]])
})

test('pictures come into cells, and side by side, no wider than their places', async () => {
  const folder = scratchDir()
  const file = join(folder, '报告.docx')
  const [oven, scales] = [11, 22].map(width => writePicture(join(folder, `${width}.png`), width))
  writeFileSync(file, await renderDocxFromMd('| 事实 | 说明 |\n|---|---|\n| 烘箱 | 没有登记 |\n\n完'))
  const text = [
    `【原文】烘箱\t没有登记【改为】烘箱\t没有登记<br>![烘箱](${oven}){width=90%}`,
    `【原文】完【此后新增】| ![烘箱](${oven}){width=90%} | ![天平](${scales}) |\n|---|---|\n| 图1 | 图2 |\n【完】`,
  ]
  await change(file, text.join('\n'), '加照片')
  const shown = withDocx<[string[][], number[]]>(
    file,
    `show([[[str(len(c._tc.xpath('.//pic:pic'))) + c.text.strip() for c in r.cells] for t in d.tables for r in t.rows],
      [round(s.width.cm) for s in d.inline_shapes]])`,
  )
  expect(shown[0]).toEqual([
    ['0事实', '0说明'],
    ['0烘箱', '1没有登记'],
    ['1', '1'],
    ['0图1', '0图2'],
  ])
  // 90 % of the text's width are 14 cm, and a column has less.
  expect(Math.max(...shown[1])).toBeLessThan(12)
})

test.each([
  [
    'become smaller',
    `${A}{width=2cm}\t${B}{width=2cm}`,
    [
      ['塔吊', 2],
      ['配电柜', 2],
    ],
  ],
  [
    'change places',
    `${B}\t${A}`,
    [
      ['配电柜', 5],
      ['塔吊', 5],
    ],
  ],
  ['go', `\t${B}`, [['配电柜', 5]]],
])('pictures side by side %s', async (_what, now, wanted) => {
  const folder = scratchDir()
  const file = join(folder, '简报.docx')
  const [tower, panel] = [11, 22].map(width => writePicture(join(folder, `${width}.png`), width))
  const markdown = `| ![塔吊](${tower}){width=5cm} | ![配电柜](${panel}){width=5cm} |\n|---|---|\n| 图1 | 图2 |\n\n完`
  writeFileSync(file, await renderDocxFromMd(markdown))
  expect(await textOf(file)).toContain(`${A}\t${B}`)
  const pieces: Uint8Array[] = []
  const version = { text: `【原文】${A}\t${B}【改为】${now}\n【完】` }
  const changing = changedWordFile({ file, version, wish: '两张照片改一下' })
  let next = await changing.next()
  for (; !next.done; next = await changing.next()) pieces.push(next.value)
  writeFileSync(file, Buffer.concat(pieces))
  expect(next.value).toMatchObject({ unplaced: [], kept: [] })
  expect(next.value.changes).toBeGreaterThan(0)
  const shown = withDocx(file, 'show([[s._inline.docPr.get("descr"), round(s.width.cm, 1)] for s in d.inline_shapes])')
  expect(shown).toEqual(wanted)
})

test('a picture that stands alone comes into a row beside a new one', async () => {
  const folder = scratchDir()
  const file = join(folder, '讣告.docx')
  const [old, next] = [11, 22].map(width => writePicture(join(folder, `${width}.png`), width))
  writeFileSync(file, await renderDocxFromMd(`![塔吊](${old}){width=5cm}\n\n完`))
  const text = `【原文】${A}{width=5cm}【改为】| ${A} | ![新图](${next}){width=4cm} |\n|---|---|\n| 图1 | 图2 |\n【完】`
  await change(file, text, '旁边再放一张')
  expect(await textOf(file)).toBe(`${A}\t〔图片：新图〕\n图1\t图2\n\n完\n\n`)
})

test('a new picture of a record is as wide as all others there, and at the same side', async () => {
  const folder = scratchDir()
  const file = join(folder, '记录.docx')
  for (const width of [11, 22, 33]) writePicture(join(folder, `${width}.png`), width)
  const markdown = '![W1](11.png){width=8cm}\n\n图1\n\n![W2](22.png){width=8cm}\n\n图2'
  writeFileSync(file, await renderDocxFromMd(markdown, { folder }))
  const drawn = "[p for p in d.paragraphs if p._p.xpath('.//pic:pic')]"
  withDocx(file, `[setattr(p, 'alignment', 2) for p in ${drawn}]; d.save(sys.argv[1])`)
  await change(file, '【原文】图2【此后新增】![W3](33.png)\n图3\n【完】', '加上W3')
  expect(withDocx(file, 'show([round(s.width.cm, 1) for s in d.inline_shapes])')).toEqual([8, 8, 8])
  expect(withDocx(file, `show([p.alignment for p in ${drawn}])`)).toEqual([2, 2, 2])
})

test('a picture that is deleted with its name is gone', async () => {
  const folder = scratchDir()
  const file = join(folder, '方案.docx')
  const markdown = `布置\n\n![塔吊](${writePicture(join(folder, '11.png'), 11)})\n\n图1 塔吊\n\n完`
  writeFileSync(file, await renderDocxFromMd(markdown))
  await change(file, `【原文】${A}{width=0.3cm}\n图1 塔吊【改为】（删除）\n【完】`, '塔吊不要了')
  expect((await textOf(file)).split(/\n+/)).toEqual(['布置', '完', ''])
})

test('two pictures change places, though they are of one size', async () => {
  const folder = scratchDir()
  const file = join(folder, '方案.docx')
  const picture = (words: string, width: number) =>
    `![${words}](${writePicture(join(folder, `${width}.png`), width)}){width=8cm}`
  writeFileSync(file, await renderDocxFromMd(['布置', picture('塔吊', 11), '用电', picture('配电柜', 11)].join('\n\n')))
  await change(file, `【原文】${A}【改为】${B}\n【原文】用电\n${B}【改为】用电\n${A}【完】`, '两张照片对调')
  expect((await textOf(file)).split(/\n+/)).toEqual(['布置', B, '用电', A, ''])
})

test.each([
  [
    'with its name',
    `【原文】完【此后新增】${A}\n图1 塔吊\n【原文】${A}\n图1 塔吊【改为】（删除）`,
    ['布置', '完', A, '图1 塔吊', ''],
  ],
  ['alone', `【原文】完【此后新增】${A}\n【原文】${A}【改为】（删除）`, ['布置', '图1 塔吊', '完', A, '']],
])('a picture moves to another place, %s', async (_what, text, wanted) => {
  const folder = scratchDir()
  const file = join(folder, '方案.docx')
  const markdown = `布置\n\n![塔吊](${writePicture(join(folder, '11.png'), 11)})\n\n图1 塔吊\n\n完`
  writeFileSync(file, await renderDocxFromMd(markdown))
  await change(file, `${text}\n【完】`, '塔吊的照片放到最后')
  expect((await textOf(file)).split(/\n+/)).toEqual(wanted)
})

test('a picture stays above its name when the lines before it move', async () => {
  const folder = scratchDir()
  const file = join(folder, '记录.docx')
  const picture = (name: string, width: number) => `![${name}](${writePicture(join(folder, `${width}.png`), width)})`
  const markdown = `记录\n\n${picture('塔吊', 11)}\n\n图1 塔吊\n\n在东侧。\n\n${picture('配电柜', 22)}\n\n图2 配电柜`
  writeFileSync(file, await renderDocxFromMd(markdown))
  const text = `【原文】${A}\n图1 塔吊\n在东侧。【改为】（删除）\n【原文】图2 配电柜【此后新增】${A}\n图1 塔吊\n在东侧。\n【完】`
  await change(file, text, '塔吊放到后面')
  const shown = ['记录', B, '图2 配电柜', A, '图1 塔吊', '在东侧。', '']
  expect((await textOf(file)).split(/\n+/)).toEqual(shown)
})

test.each([
  ['alone', `【原文】${A}{width=3cm}【改为】![雨棚](33.png)`],
  ['with its row', `【原文】姓名：陶明\t${A}{width=3cm}【改为】姓名：方立\t![雨棚](33.png)`],
])('a new picture in a cell is as large as the one whose place it takes, quoted %s', async (_what, text) => {
  const folder = scratchDir()
  const file = join(folder, '上岗证.docx')
  for (const width of [11, 33]) writePicture(join(folder, `${width}.png`), width)
  const markdown = '| 姓名：陶明 | ![塔吊](11.png){width=3cm} |\n| --- | --- |\n| 部门 | 土工室 |'
  writeFileSync(file, await renderDocxFromMd(markdown, { folder }))
  await change(file, `${text}\n【完】`, '照片换成这张')
  const shown = 'show([[s._inline.docPr.get("descr"), round(s.width.cm, 1)] for s in d.inline_shapes])'
  expect(withDocx(file, shown)).toEqual([['雨棚', 3]])
  expect(await textOf(file)).toContain('〔图片：雨棚〕')
})

test('a chapter comes to the front with its picture', async () => {
  const folder = scratchDir()
  const file = join(folder, '简报.docx')
  const captain = `## 新队长\n\n陶明一月上任。\n\n${A}\n\n图1 陶明`
  const roof = '## 新屋顶\n\n屋顶十二月完工。'
  const picture = `![塔吊](${writePicture(join(folder, '11.png'), 11)})`
  const markdown = `# 划船队简报\n\n${roof}\n\n${captain.replace(A, picture)}`
  writeFileSync(file, await renderDocxFromMd(markdown))
  const text = `【原文】划船队简报【此后新增】${captain}\n【原文】${captain.replace('## ', '')}【改为】（删除）\n【完】`
  await change(file, text, '新队长放到最前面')
  const lines = `划船队简报\n${captain}\n${roof}\n`.replaceAll('## ', '').split(/\n+/)
  expect(
    (await textOf(file))
      .replaceAll('#', '')
      .split(/\s*\n+\s*/)
      .map(line => line.trim()),
  ).toEqual(lines)
})

test('a text that changes places with a picture in its row looks as it did', async () => {
  const folder = scratchDir()
  const file = join(folder, '行程.docx')
  const picture = writePicture(join(folder, '11.png'), 11)
  writeFileSync(file, await renderDocxFromMd(`| 甲 | 乙 |\n|---|---|\n| ![塔吊](${picture}){width=5cm} | 图 |`))
  withDocx(
    file,
    `row = d.tables[0].rows[1].cells
row[0].paragraphs[0].alignment = 1
row[1].text = ''
row[1].paragraphs[0].add_run('古城').bold = True
row[1].add_paragraph('步行一日')
for c in row:
  for p in c.paragraphs: p.style = d.styles['Normal']
d.save(sys.argv[1])
show(0)`,
  )
  const text = `【原文】${A}\t古城<br>步行一日【改为】**古镇**<br>步行一日\t${A}【完】`
  await change(file, text, '对调')
  const shown = withDocx(
    file,
    'show([[p.text, bool(p.runs[0].bold), p.alignment] for p in d.tables[0].cell(1, 0).paragraphs])',
  )
  expect(shown).toEqual([
    ['古镇', true, null],
    ['步行一日', false, null],
  ])
})

test('copies of a picture have its name, and each is known all the same', async () => {
  const folder = scratchDir()
  const file = join(folder, '名册.docx')
  for (const width of [11, 22, 33, 44]) writePicture(join(folder, `${width}.png`), width)
  const people = ['彭勇', '陈芳', '周宁'].map((name, at) => `${name}\n\n![照片](${11 * (at + 1)}.png){width=3cm}`)
  writeFileSync(file, await renderDocxFromMd(people.join('\n\n'), { folder }))
  const marks = ['〔图片：照片〕', '〔图片：照片 (2)〕', '〔图片：照片 (3)〕']
  expect((await textOf(file)).match(/〔.*?〕/g)).toEqual(marks)
  const text = `【原文】${marks[0]}【改为】${marks[1]}\n【原文】${marks[1]}【改为】${marks[0]}\n【原文】周宁\n\n${marks[2]}【改为】周宁\n\n![新](44.png)`
  await change(file, `${text}\n【完】`, '前两张对调，周宁的换掉')
  const widths = "[d.part.related_parts[r].image.px_width for r in d.element.xpath('//a:blip/@r:embed')]"
  expect(withDocx(file, `show(${widths})`)).toEqual([22, 11, 44])
  expect(withDocx(file, "show('w:count' in d.element.xml)")).toBe(false)
})

test('a picture that is wider than its cell says to be keeps its size when its row changes', async () => {
  const folder = scratchDir()
  const file = join(folder, '检查.docx')
  const [wide, other] = [11, 22].map(width => writePicture(join(folder, `${width}.png`), width))
  withDocx(
    null,
    `t = d.add_table(1, 3); t.cell(0, 0).text = '护栏'
t.cell(0, 1).paragraphs[0].add_run().add_picture('${wide}', width=docx.shared.Cm(7)); d.save(args[0])`,
    file,
  )
  const [mark] = /〔.*?〕/.exec(await textOf(file))!
  const sizes = 'show([round(s.width.cm, 1) for s in d.inline_shapes])'
  await change(file, `【原文】护栏\t${mark}\t【改为】护栏已修好\t${mark}\t\n【完】`, '护栏修好了')
  expect(withDocx(file, sizes)).toEqual([7])
  await change(file, `【原文】${mark}【改为】![新](${other})\n【完】`, '照片换成这张')
  expect(withDocx(file, sizes)).toEqual([7])
})

test('two photos change places with their names, and those of the next row stay', async () => {
  const folder = scratchDir()
  const file = join(folder, '周报.docx')
  for (const width of [11, 22, 33, 44]) writePicture(join(folder, `${width}.png`), width)
  const markdown =
    '| ![甲](11.png) | ![乙](22.png) |\n|---|---|\n| 图甲 | 图乙 |\n| ![丙](33.png) | ![丁](44.png) |\n| 图丙 | 图丁 |'
  writeFileSync(file, await renderDocxFromMd(markdown, { folder }))
  const pairs =
    '【原文】〔图片：甲〕\t〔图片：乙〕【改为】〔图片：乙〕\t〔图片：甲〕\n【原文】图甲\t图乙【改为】图乙\t图甲\n【完】'
  await change(file, pairs, '前两张对调')
  const rows = ['〔图片：乙〕\t〔图片：甲〕', '图乙\t图甲', '〔图片：丙〕\t〔图片：丁〕', '图丙\t图丁']
  expect((await textOf(file)).trim().split('\n')).toEqual(rows)
})
