/** Chapters and items that come to a Word file are counted as their neighbours are. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { writeWordXml } from '../../../../test/support/word'
import { readWordText } from '../word-file'
import { changedWordFile } from './word-file'

/**
 * Nothing comes between number and words, so "%1." reads as "1.水泵十台。"; a pattern that wants a gap
 * has the space in its own text.
 */
const level = (depth: number, format: string, text: string) =>
  `<w:lvl w:ilvl="${depth}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:suff w:val="nothing"/><w:lvlText w:val="${text}"/></w:lvl>`
const pattern = (id: number, ...levels: string[]) =>
  `<w:abstractNum w:abstractNumId="${id}">${levels.join('')}</w:abstractNum>`
const list = (id: number, of: number, more = '') =>
  `<w:num w:numId="${id}"><w:abstractNumId w:val="${of}"/>${more}</w:num>`
/**
 * Lists of one pattern count on from each other in Word. Without this, list 3 would go on after
 * the two items of list 2, and 协商解决 would be "3." instead of "1.".
 */
const anew = '<w:lvlOverride w:ilvl="0"><w:startOverride w:val="1"/></w:lvlOverride>'
/**
 * Without `id` the paragraph is in no list, and any number that it shows is typed in its text.
 */
const paragraph = (text: string, id?: number, depth = 0) =>
  `<w:p><w:pPr>${id ? `<w:numPr><w:ilvl w:val="${depth}"/><w:numId w:val="${id}"/></w:numPr>` : ''}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`

/** As in files that programs write, whose lists count on from others. */
const COUNTS_ON = level(0, 'decimal', '%1)').replace('<w:start w:val="1"/>', '<w:start w:val="5"/>')
const CHINESE = level(0, 'chineseCounting', '%1、')
/**
 * Each has its first chapter, its last one and its lists. However they are numbered, all three
 * must read as `FIRST` and `LAST`, since the tests below expect the same lines of every one.
 */
const CONTRACTS = {
  'lists of their own': [
    [paragraph('标的', 1), paragraph('水泵十台。', 2), paragraph('含安装。', 2)],
    [paragraph('争议', 1), paragraph('协商解决。', 3), paragraph('协商不成的，由甲方所在地法院管辖。', 3)],
    pattern(0, CHINESE) + pattern(1, level(0, 'decimal', '%1.')) + list(1, 0) + list(2, 1) + list(3, 1, anew),
  ],
  'one list with two levels': [
    [paragraph('标的', 1), paragraph('水泵十台。', 1, 1), paragraph('含安装。', 1, 1)],
    [paragraph('争议', 1), paragraph('协商解决。', 1, 1), paragraph('协商不成的，由甲方所在地法院管辖。', 1, 1)],
    pattern(0, CHINESE, level(1, 'decimal', '%2.')) + list(1, 0),
  ],
  'chapters that somebody has typed': [
    [paragraph('一、标的'), paragraph('水泵十台。', 2), paragraph('含安装。', 2)],
    [paragraph('二、争议'), paragraph('协商解决。', 3), paragraph('协商不成的，由甲方所在地法院管辖。', 3)],
    pattern(1, level(0, 'decimal', '%1.')) + list(2, 1) + list(3, 1, anew),
  ],
} satisfies Record<string, [string[], string[], string]>

const FIRST = ['一、标的', '1.水泵十台。', '2.含安装。']
const LAST = ['二、争议', '1.协商解决。', '2.协商不成的，由甲方所在地法院管辖。']
const ADDED = ['三、保密', '1.双方对资料保密。', '2.保密期三年。']

test.each(Object.entries(CONTRACTS))(
  'a new chapter and its list count like their neighbours, in a contract with %s',
  async (_what, parts) => {
    const [first, last, lists] = parts
    const file = writeWordXml(join(scratchDir(), 'a.docx'), [...first, ...last, paragraph('甲方：')].join(''), {
      numbering: `<w:numbering>${lists}</w:numbering>`,
    })
    // The same contract with the chapter added by somebody else: its title is typed, and its items
    // are in a list that begins at 5. Taken over as they are, they would read "5)" and "6)", where
    // "1." and "2." are wanted.
    const other = writeWordXml(
      join(scratchDir(), 'b.docx'),
      [
        ...first,
        ...last,
        paragraph('三、保密'),
        ...[paragraph('双方对资料保密。', 9), paragraph('保密期三年。', 9), paragraph('甲方：')],
      ].join(''),
      { numbering: `<w:numbering>${lists}${list(9, 9)}${pattern(9, COUNTS_ON)}</w:numbering>` },
    )
    const written = ADDED.join('\n')
    // The chapter comes in four ways: in the whole text, alone under a Markdown heading, behind a
    // quoted line that stays the same, and in another Word file. Each must put it above 甲方：, which
    // is why the contract has a line after its last chapter.
    const versions = [
      { text: [...FIRST, ...LAST, written, '甲方：'].join('\n') },
      { text: written.replace('三、', '## 三、') },
      { text: `【原文】${LAST[2]}【改为】${LAST[2]}\n${written}\n【完】` },
      { file: other },
    ]
    // Every version begins with the same contract, because `changed` writes its result to a folder
    // of its own.
    for (const version of versions)
      expect(await changed(file, version)).toEqual([...FIRST, ...LAST, ...ADDED, '甲方：'])
    // What stands below it counts on as it did.
    const between = {
      text: [...FIRST, written.replace('三', '二'), LAST.join('\n').replace('二', '三'), '甲方：'].join('\n'),
    }
    // 争议 becomes the third chapter, but its items still begin at 1. The mark 、 is part of what is
    // replaced, so that the 三 of 保密期三年 stays.
    expect(await changed(file, between)).toEqual([
      ...FIRST,
      ...ADDED.map(line => line.replace('三、', '二、')),
      ...LAST.map(line => line.replace('二、', '三、')),
      '甲方：',
    ])
  },
)

/**
 * Reading back gives the numbers that the lists count, before the words of their paragraphs. That
 * is how a wrong list shows, even where the words are right. Empty lines are dropped.
 */
async function changed(file: string, version: { text: string } | { file: string }): Promise<string[]> {
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version, wish: '加一章保密条款' })) pieces.push(piece)
  const out = join(scratchDir(), 'c.docx')
  writeFileSync(out, Buffer.concat(pieces))
  return (await readWordText(out)).text.trim().split(/\n+/)
}

test('numbers that only Word’s own show to be such: "(c)", "iv." and "五.1"', async () => {
  // A deeper level can repeat the number above it: "%1.%2" under a Chinese chapter gives "一.1",
  // which doesn't look like a usual number.
  const levels = [
    level(0, 'chineseCounting', '第%1条 '),
    level(1, 'decimal', '%1.%2 '),
    level(2, 'lowerLetter', '(%3) '),
    level(3, 'lowerRoman', '%4. '),
  ]
  const lines: [string, number][] = [
    ['保密', 0],
    ['双方对资料保密。', 1],
    ['合同；', 2],
    ['图纸。', 2],
    ['平面图', 3],
    ['争议', 0],
    ['协商解决。', 1],
  ]
  const file = writeWordXml(
    join(scratchDir(), 'a.docx'),
    lines.map(([text, depth]) => paragraph(text, 1, depth)).join(''),
    {
      numbering: `<w:numbering>${pattern(0, ...levels)}${list(1, 0)}</w:numbering>`,
    },
  )
  // Lines are quoted with the numbers that they had before, so 争议 is still 第二条 although a new 第二条
  // comes in. The last passage quotes "(c) 报价。", which an earlier one has only just added. That
  // one also brings lines of two depths behind a single quoted line.
  const text = [
    '【原文】(b) 图纸。【改为】(b) 图纸；',
    '【原文】i. 平面图【此后新增】ii. 剖面图\n(c) 报价。',
    '【原文】第二条 争议【改为】第三条 争议',
    '【原文】二.1 协商解决。【改为】三.1 先协商解决。',
    '【原文】(c) 报价。【此后新增】第二条 期限\n二.1 期限三年。',
    '【完】',
  ].join('\n')
  expect(await changed(file, { text })).toEqual(
    [
      '第一条 保密',
      '一.1 双方对资料保密。',
      '(a) 合同；',
      '(b) 图纸；',
      'i. 平面图',
      'ii. 剖面图',
      '(c) 报价。',
    ].concat(['第二条 期限', '二.1 期限三年。', '第三条 争议', '三.1 先协商解决。']),
  )
})

test('items in the cells of a table are changed, and keep the numbers that Word gives them', async () => {
  const rows = [
    ['交期', '一月交货。', '二月安装。'],
    ['价格', '含税。', '预付三成。'],
  ]
  const cell = (...paragraphs: string[]) => `<w:tc><w:tcPr/>${paragraphs.join('')}</w:tc>`
  // The first cell has no words, just a number from list 1, which counts the rows. The items of
  // each row have a list of their own, 2 or 3.
  const body = rows.map(
    ([name = '', ...items], at) =>
      `<w:tr>${cell(paragraph('', 1))}${cell(paragraph(name))}${cell(...items.map(item => paragraph(item, 2 + at)))}</w:tr>`,
  )
  // Patterns 1 and 2 look alike but are separate, so the second row begins at "1)" without a
  // restart.
  const lists =
    pattern(0, level(0, 'decimal', '%1')) +
    pattern(1, level(0, 'decimal', '%1)')) +
    pattern(2, level(0, 'decimal', '%1)'))
  const file = writeWordXml(join(scratchDir(), 'a.docx'), `<w:tbl><w:tblPr/>${body.join('')}</w:tbl><w:p/>`, {
    numbering: `<w:numbering>${lists}${list(1, 0)}${list(2, 1)}${list(3, 2)}</w:numbering>`,
  })
  // `<br>` parts the paragraphs of a cell. The second passage turns one row into two, and its new
  // first item moves 含税 from "1)" to "2)".
  const text = [
    '【原文】1\t交期\t1)一月交货。<br>2)二月安装。【改为】（删除）',
    '【原文】2\t价格\t1)含税。<br>2)预付三成。【改为】1\t价格\t1)优惠2%。<br>2)含税。<br>3)**预付**四成。',
    '2\t售后\t1)质保一年。<br>2)培训一天。【完】',
  ].join('\n')
  // With the first row gone, 价格 counts as 1. The items of the new row begin at "1)" again and
  // don't go on from the "3)" above.
  expect(await changed(file, { text })).toEqual([
    '1\t价格\t1)优惠2%。 2)含税。 3)预付四成。',
    '2\t售后\t1)质保一年。 2)培训一天。',
  ])
})

test('a chapter that moves is counted by Word in its new place', async () => {
  const levels = [level(0, 'decimal', '%1 '), level(1, 'decimal', '%1.%2 ')]
  const chapters = [
    ['价格', '不上调。'],
    ['付款', '预付三成。'],
    ['期限', '一年。'],
  ]
  // Names and sentences alternate, so even places are chapters and odd ones the level below.
  const body = chapters.flat().map((text, at) => paragraph(text, 1, at % 2))
  const file = writeWordXml(join(scratchDir(), 'a.docx'), body.join(''), {
    numbering: `<w:numbering>${pattern(0, ...levels)}${list(1, 0)}</w:numbering>`,
  })
  // The move is written as a removal and an addition. 预付三成 is quoted twice, both times as 2.1, its
  // number before the change. 期限 isn't mentioned and must stay 3.
  const text = [
    '【原文】1 价格【改为】（删除）\n【原文】1.1 不上调。【改为】（删除）',
    '【原文】2 付款【改为】1 付款\n【原文】2.1 预付三成。【改为】1.1 预付三成。',
    '【原文】2.1 预付三成。【此后新增】2 价格\n2.1 不上调。【完】',
  ].join('\n')
  const now = ['1 付款', '1.1 预付三成。', '2 价格', '2.1 不上调。', '3 期限', '3.1 一年。']
  expect(await changed(file, { text })).toEqual(now)
})

test('items that are one text without numbers now are no longer counted', async () => {
  const [first, , lists] = CONTRACTS['lists of their own']
  const file = writeWordXml(join(scratchDir(), 'a.docx'), [...first, paragraph('甲方：')].join(''), {
    numbering: `<w:numbering>${lists}</w:numbering>`,
  })
  const text = `【原文】${FIRST.slice(1).join('\n')}【改为】水泵十台，含安装。`
  // Had the joined paragraph stayed in its list, it would read "1.水泵十台，含安装。". The chapter above
  // keeps its 一、, which comes from another list.
  expect(await changed(file, { text })).toEqual([FIRST[0], '水泵十台，含安装。', '甲方：'])
})
