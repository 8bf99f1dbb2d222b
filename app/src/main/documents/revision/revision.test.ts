/**
 * Documents × habits of models × wishes. In every case the change is there once, and all else equals the old file: its
 * lines in their order, and what stands in its XML.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { strFromU8, unzipSync } from 'fflate'
import { describe, expect, test } from 'vitest'
import { writePicture } from '../../../../test/support/pictures'
import { scratchDir } from '../../../../test/support/scratch'
import { paragraphsOf, withDocx, writeWordXml } from '../../../../test/support/word'
import { renderDocxFromMd } from '../markdown-to-word'
import { readWordText } from '../word-file'
import { changedWordFile } from '../word-revision/word-file'
import { changedText, type Wanted } from '.'

const run = (text: string, look = '') => `<w:r>${look}<w:t xml:space="preserve">${text}</w:t></w:r>`
const bold = (text: string) => run(text, '<w:rPr><w:b/></w:rPr>')
const paragraph = (...runs: string[]) => `<w:p>${runs.join('')}</w:p>`
const heading = (text: string) => `<w:p><w:pPr><w:pStyle w:val="H1"/></w:pPr>${run(text)}</w:p>`
const clause = (text: string, before = '') =>
  `<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr>${before}${run(text)}</w:p>`
const note = (id: number) => `<w:r><w:footnoteReference w:id="${id}"/></w:r>`
const FORMULA =
  '<m:oMath><m:sSup><m:e><m:r><m:t>x</m:t></m:r></m:e><m:sup><m:r><m:t>2</m:t></m:r></m:sup></m:sSup></m:oMath>'
const PICTURE =
  '<w:r><w:drawing><wp:inline xmlns:wp="http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing"><wp:extent cx="100" cy="200"/></wp:inline></w:drawing></w:r>'
const table = (...rows: string[][]) =>
  `<w:tbl><w:tblPr/>${rows
    .map(cells => `<w:tr>${cells.map(text => `<w:tc>${paragraph(run(text))}</w:tc>`).join('')}</w:tr>`)
    .join('')}</w:tbl>`

const NOTICE = [
  '关于召开安全生产会议的通知',
  '各部门：',
  '为进一步加强安全生产工作，经研究决定召开会议。现将有关事项通知如下：',
  '会议时间定于2026年3月5日上午9点，地点在三楼会议室。',
  '请各部门负责人准时参加，不得无故缺席。',
  '参会人员须携带本部门的隐患排查记录。',
  '特此通知。',
  '办公室',
  '2026年3月1日',
]
const CLAUSES = [
  ['第一条 标的　', '甲方向乙方采购水泵十台，型号为KM-310。'],
  ['第二条 价格　', '合同总价为人民币4200元，含税。'],
  ['第三条 交货　', '乙方应在合同签订后六十日内交货。'],
  ['第四条 付款　', '验收合格后三十日内，甲方支付全部货款。'],
  ['第五条 争议　', '因本合同产生的争议，由甲方所在地人民法院管辖。'],
  ['第六条 其他　', '本合同一式两份，双方各执一份，自签字之日起生效。'],
] as const
const REPORT = [
  heading('第一章 绪论'),
  paragraph(run('数据结构是计算机存储数据的方式'), note(1), run('，也是程序设计的基础。')),
  heading('第二章 线性表'),
  paragraph(run('查找的时间与长度的平方成正比，即'), FORMULA, run('次比较。')),
  `<w:p><w:commentRangeStart w:id="0"/>${run('链表在插入时无需移动元素。')}<w:commentRangeEnd w:id="0"/><w:r><w:commentReference w:id="0"/></w:r></w:p>`,
  table(['结构', '查找', '插入'], ['数组', '1毫秒', '20毫秒'], ['链表', '15毫秒', '2毫秒']),
  heading('第三章 树'),
  paragraph(run('树由结点和边组成，根结点没有父结点'), note(2), run('。')),
  `<w:p>${run('平衡树不超过')}<w:del w:id="9" w:author="a"><w:r><w:delText>十</w:delText></w:r></w:del><w:ins w:id="8" w:author="a">${run('二十')}</w:ins>${run('层。')}</w:p>`,
  paragraph(PICTURE),
  heading('第四章 图'),
  paragraph(run('图可以用邻接矩阵来表示。')),
]

const bodies = {
  notice: [...NOTICE.map(text => paragraph(run(text))), '<w:sectPr/>'],
  contract: [
    paragraph(run('水泵采购合同')),
    paragraph(run('根据《中华人民共和国民法典》，双方经协商一致，订立本合同：')),
    ...CLAUSES.map(([title, text]) => paragraph(bold(title), run(text))),
    paragraph(run('甲方（盖章）：')),
  ],
  numbered: [
    paragraph(run('采购合同')),
    // One has its number on a line of its own.
    ...CLAUSES.map(([, text], at) => clause(text, at === 1 ? '<w:r><w:br/></w:r>' : '')),
    paragraph(run('甲方（盖章）：')),
  ],
  report: REPORT,
}
const parts = {
  styles: '<w:styles><w:style w:type="paragraph" w:styleId="H1"><w:name w:val="heading 1"/></w:style></w:styles>',
  numbering:
    '<w:numbering><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="chineseCounting"/><w:lvlText w:val="第%1条"/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>',
  footnotes: `<w:footnotes>${[1, 2].map(id => `<w:footnote w:id="${id}">${paragraph(run(`见文献${id}。`))}</w:footnote>`).join('')}</w:footnotes>`,
  comments: `<w:comments><w:comment w:id="0">${paragraph(run('请核实'))}</w:comment></w:comments>`,
}

type Lines = readonly string[]
/** The version's author has said that what it lacks is to go. */
const allOf = (words: string): Wanted => ({ words, isAll: true })
interface Wish {
  wish: string
  isLess?: true
  edit: (lines: Lines) => Lines
  /** What a model returns that writes the changed part only. */
  part: (changed: Lines) => Lines
}

const all = (lines: Lines) => lines
const swap = (from: string, to: string) => (lines: Lines) => lines.map(line => line.replaceAll(from, to))
const without = (text: string) => (lines: Lines) => lines.filter(line => !line.includes(text))
const only = (text: string) => (lines: Lines) => lines.filter(line => line.includes(text))
const behind = (text: string, added: Lines) => (lines: Lines) =>
  lines.flatMap(line => [line, ...(line.includes(text) ? added : [])])
const chapter = (lines: Lines, title: string) => {
  const start = lines.findIndex(line => line.startsWith(title))
  const length = lines.slice(start + 1).findIndex(line => /^第.章/.test(line)) + 1
  return [start, length > 0 ? start + length : lines.length] as const
}
const value = (wish: string, from: string, to: string): Wish => ({ wish, edit: swap(from, to), part: only(to) })

const WISHES: Record<keyof typeof bodies, Wish[]> = {
  notice: [
    value('地点换成五楼报告厅', '三楼会议室', '五楼报告厅'),
    {
      wish: '再加一段，请大家静音',
      edit: behind('隐患排查', ['会议期间请将手机调至静音。']),
      part: lines => [...only('隐患排查')(lines), ...only('静音')(lines)],
    },
    { wish: '无故缺席那句删了吧', isLess: true, edit: without('无故缺席'), part: all },
    {
      wish: '太长了，缩短一半',
      isLess: true,
      edit: lines => [
        ...lines.slice(0, 2),
        '定于2026年3月5日上午9点在三楼会议室召开安全生产会议，请负责人携带隐患排查记录参加。',
        ...lines.slice(-3),
      ],
      part: all,
    },
  ],
  contract: [
    value('第三条改成三十日', '六十日内交货', '三十日内交货'),
    { wish: '合同里统一叫采购方', edit: swap('甲方', '采购方'), part: only('采购方') },
    {
      wish: '删除第五条',
      isLess: true,
      edit: lines => without('第五条')(lines).map(line => line.replace('第六条', '第五条')),
      part: all,
    },
  ],
  numbered: [
    value('第三条改成三十日', '六十日内交货', '三十日内交货'),
    { wish: '加一条保密条款', edit: behind('第六条', ['第七条 双方对合同内容负有保密义务。']), part: only('保密') },
  ],
  report: [
    value('平衡树改为不超过三十层', '二十层', '三十层'),
    value('链表查找改成16毫秒', '15毫秒', '16毫秒'),
    value('第一章写得准确些：存储和组织', '存储数据', '存储和组织数据'),
    { wish: '第四章不要了', isLess: true, edit: lines => lines.slice(0, chapter(lines, '第四章')[0]), part: all },
    {
      wish: '把第三章放到第二章前面',
      edit: lines => {
        const [[second], [third, end]] = [chapter(lines, '第二章'), chapter(lines, '第三章')]
        return [
          ...lines.slice(0, second),
          ...lines.slice(third, end),
          ...lines.slice(second, third),
          ...lines.slice(end),
        ]
      },
      part: all,
    },
    {
      wish: '新增一章讲散列表',
      edit: lines => [...lines, '第五章 散列表', '散列表的平均查找时间是常数。'],
      part: lines => lines.slice(-2),
    },
  ],
}

const NUMBERS = '零一二三四五'
const HABITS: Record<string, (whole: Lines, part: Lines) => string> = {
  'the whole text': whole => whole.join('\n\n'),
  'the part alone': (_whole, part) => part.join('\n\n'),
  'the rest in dots': (whole, part) =>
    part.length === whole.length ? whole.join('\n\n') : ['……', ...part, '……其余内容保持不变'].join('\n\n'),
  'a fence around it': (_whole, part) => `\`\`\`markdown\n${part.join('\n\n')}\n\`\`\``,
  'other marks, no notes, other numbers': whole =>
    whole
      .join('\n')
      .replace(/\[注\d\]/g, '')
      .replaceAll('，', ',')
      .replace(/^第([一二三四五])章 /gm, (_all, digit: string) => `## 第 ${NUMBERS.indexOf(digit)} 章 `),
}

const linesOf = async (file: string) => (await readWordText(file)).text.split('\n').flatMap(line => line.trim() || [])
/** With the notes' labels out, which are counted anew when chapters change places. */
const spoken = (lines: Lines) =>
  lines
    .map(line => line.normalize('NFKC').replace(/\s|\[注\d\]|[,，]/g, ''))
    .map(line => line.replace(/^第(\d)章/, (_all, digit: string) => `第${NUMBERS[Number(digit)]}章`))
    .sort()
const elementsOf = (file: Uint8Array): string[] =>
  strFromU8(unzipSync(file)['word/document.xml']!).match(/<w:(?:p|tr)\b.*?<\/w:(?:p|tr)>/gs) ?? []

describe.each(Object.keys(bodies) as (keyof typeof bodies)[])('%s', kind => {
  const cases = WISHES[kind].flatMap(wish => Object.keys(HABITS).map(habit => ({ ...wish, habit })))
  test.each(cases)('$wish: $habit', async ({ wish, isLess, edit, part, habit }) => {
    const folder = scratchDir()
    const file = writeWordXml(join(folder, `${kind}.docx`), bodies[kind].join(''), parts)
    const old = await linesOf(file)
    const wanted = edit(old)
    const pieces: Uint8Array[] = []
    const version = { text: HABITS[habit]!(wanted, part(wanted)) }
    for await (const piece of changedWordFile({ file, version, wish: isLess ? allOf(wish) : wish })) pieces.push(piece)
    const out = join(folder, `${kind}-out.docx`)
    const bytes = Buffer.concat(pieces)
    writeFileSync(out, bytes)
    const now = await linesOf(out)
    expect(spoken(now)).toEqual(spoken(wanted))
    const order = (lines: Lines) => lines.flatMap(line => /^第.[章条]/.exec(line)?.[0] ?? [])
    expect(order(now)).toEqual(order(wanted))
    const changed = old.filter(line => !wanted.includes(line)).length
    const elements = elementsOf(bytes)
    const lost = bodies[kind]
      .join('')
      .match(/<w:(?:p|tr)\b.*?<\/w:(?:p|tr)>/gs)!
      .filter(each => !elements.includes(each))
    expect(lost.length).toBeLessThanOrEqual(changed)
  })
})

const frame = (...texts: string[]) =>
  `<w:tr><w:tc><w:tcPr/>${texts.map(text => paragraph(run(text))).join('')}</w:tc></w:tr>`
const CELL = frame('安装说明', '先断电，再接线。')

test.each([
  ['a table without rows', table(['结构', '查找'], ['数组', '1毫秒']), '', /<w:tbl>/],
  ['an empty frame', `<w:tbl>${CELL}</w:tbl>`, '', /<w:tbl>/],
  [
    'a cell without a paragraph',
    `<w:tbl>${CELL}${frame('接线图见附件。')}</w:tbl>`,
    '接线图见附件。\n\n',
    /<\/w:tcPr>(?!<w:p\b)|<w:tcPr\/>(?!<w:p\b)/,
  ],
])('a Word file is never left with %s', async (_what, gone, left, broken) => {
  const [before, behind] = [REPORT[1]!, REPORT[11]!]
  const file = writeWordXml(join(scratchDir(), 'old.docx'), before + gone + behind, parts)
  const version = {
    text: `数据结构是计算机存储数据的方式，也是程序设计的基础。\n\n${left}图可以用邻接矩阵来表示。`,
  }
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version, wish: allOf('中间那部分删掉') })) pieces.push(piece)
  const xml = strFromU8(unzipSync(Buffer.concat(pieces))['word/document.xml']!)
  expect(xml).toContain(before + (left ? '<w:tbl>' : '<w:p>'))
  expect(xml).not.toMatch(/毫秒|断电/)
  expect(xml).not.toMatch(broken)
})

test('how its pages are set and empty paragraphs stand where they stood, whatever has moved there', async () => {
  const [one, other] = [
    [heading('一、值班'), paragraph(run('每晚巡查一次。'))],
    [heading('二、交班'), paragraph(run('当面点清钥匙。'))],
  ]
  const pages = '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/></w:sectPr>'
  const end = ['<w:p/>', paragraph(run('保卫科')), pages]
  const file = writeWordXml(join(scratchDir(), 'old.docx'), [...one, ...other, ...end].join(''), parts)
  const version = { text: '二、交班\n\n当面点清钥匙。\n\n一、值班\n\n每晚巡查一次。\n\n保卫科' }
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version, wish: '交班放到值班前面' })) pieces.push(piece)
  const xml = strFromU8(unzipSync(Buffer.concat(pieces))['word/document.xml']!)
  expect(xml).toContain(`${[...other, ...one, ...end].join('')}</w:body>`)
})

const BOX =
  '<w:r><w:fldChar w:fldCharType="begin"><w:ffData><w:checkBox><w:default/></w:checkBox></w:ffData></w:fldChar></w:r><w:r><w:instrText> FORMCHECKBOX </w:instrText></w:r><w:r><w:fldChar w:fldCharType="end"/></w:r>'
const FORM = paragraph(
  run('验收结论：'),
  '<w:r><w:sym w:font="Wingdings" w:char="F0FE"/></w:r>',
  run('合格 '),
  BOX,
  run('复验，期限10日'),
)

test.each([
  ['验收结论：☑合格 ☒复验，期限15日', FORM.replace('10日', '15日'), []],
  ['验收结论：☑合格 ☐复验，期限10日', FORM, ['验收结论：☑合格 ☐复验，期限10日']],
])('boxes of a form stay as they are ticked: %s', async (text, wanted, unplaced) => {
  const file = writeWordXml(join(scratchDir(), 'form.docx'), REPORT[1] + FORM, parts)
  const change = changedWordFile({ file, version: { text }, wish: '改一下验收结论' })
  const pieces: Uint8Array[] = []
  let step = await change.next()
  for (; !step.done; step = await change.next()) pieces.push(step.value)
  expect(strFromU8(unzipSync(Buffer.concat(pieces))['word/document.xml']!)).toContain(wanted)
  expect(step.value.unplaced).toEqual(unplaced)
})

const MARKDOWN =
  '# 水泵报价\n\n下表为本季度报价，**含税**：\n\n| 型号 | 单价 |\n| --- | ---: |\n| QW-100 | 4200 |\n| QW-200 | 5300 |\n\n## 交货\n\n- 现货三日内发出。\n- 定制产品四十五日内发出。\n\n## 补充说明\n\n1号泵房每周检修一次。\n\n2号泵房每周检修一次。\n'
const CSV = '型号,单价,备注\r\nQW-100,4200,"现货,含税"\r\nQW-200,5300,\r\nKM-310,8800,定制\r\n'

test.each([
  ['一个格子', MARKDOWN, '单价改成4600', '| 型号 | 单价 |\n|---|---|\n| QW-100 | 4600 |', ['4200', '4600']],
  ['一项', MARKDOWN, '定制改为三十日', '定制产品三十日内发出。', ['四十五日', '三十日']],
  ['相似的两行之一', MARKDOWN, '2号泵房改成两周', '2号泵房每两周检修一次。', ['2号泵房每周', '2号泵房每两周']],
  [
    '表格里加一行',
    MARKDOWN,
    '加上QW-300',
    '| QW-200 | 5300 |\n| QW-300 | 6100 |',
    ['5300 |\n', '5300 |\n| QW-300 | 6100 |\n'],
  ],
  ['CSV的一行', CSV, '单价改成4600', 'QW-100,4600,"现货,含税"', ['4200', '4600']],
  [
    'CSV以表格写回',
    CSV,
    '单价改成4600',
    '| 型号 | 单价 | 备注 |\n|---|---|---|\n| QW-100 | 4600 | 现货,含税 |',
    ['4200', '4600'],
  ],
  [
    '表格多一列',
    MARKDOWN,
    '加一列库存',
    '| 型号 | 单价 | 库存 |\n|---|---|---|\n| QW-100 | 4200 | 7 |\n| QW-200 | 5300 | 9 |',
    [
      '单价 |\n| --- | ---: |\n| QW-100 | 4200 |\n| QW-200 | 5300 |',
      '单价 | 库存 |\n| --- | --- | --- |\n| QW-100 | 4200 | 7 |\n| QW-200 | 5300 | 9 |',
    ],
  ],
  [
    '表格少一列',
    '| 岗位 | 人数 | 班次 |\n| --- | --- | --- |\n| 保安 | 12 | 三班 |\n',
    { words: '去掉班次一列', isAll: true } as const,
    '| 岗位 | 人数 |\n|---|---|\n| 保安 | 12 |',
    ['| 班次 |\n| --- | --- | --- |\n| 保安 | 12 | 三班 |', '|\n| --- | --- |\n| 保安 | 12 |'],
  ],
  [
    'CSV多一列',
    CSV,
    '加一列库存',
    '| 型号 | 单价 | 备注 | 库存 |\n|---|---|---|---|\n| QW-100 | 4200 | 现货,含税 | 7 |',
    [
      CSV.slice(CSV.indexOf('备注')),
      '备注,库存\r\nQW-100,4200,"现货,含税",7\r\nQW-200,5300,,\r\nKM-310,8800,定制,\r\n',
    ],
  ],
  ['CSV多一行', CSV, '加一个型号', 'KM-310,8800,定制\nKM-320,9900,停产', ['定制\r\n', '定制\r\nKM-320,9900,停产\r\n']],
  ['CSV少一行', CSV, allOf('删掉QW-200'), CSV.replace('QW-200,5300,\r\n', ''), ['QW-200,5300,\r\n', '']],
  [
    'CSV在代码块里',
    CSV,
    '单价改成4600',
    `以下是修改后的表格：\n\n\`\`\`csv\n${CSV.replace('4200', '4600')}\`\`\``,
    ['4200', '4600'],
  ],
  [
    'CSV的一对',
    CSV,
    '单价改成4600',
    '【原文】QW-100,4200,"现货,含税"【改为】QW-100,4600,"现货,含税"',
    ['4200', '4600'],
  ],
  [
    '前后都有说明的一项',
    MARKDOWN,
    '定制改为三十日',
    '将相关内容修改如下：\n\n定制产品三十日内发出。\n\n其他内容保持不变。如需调整请告诉我。',
    ['四十五日', '三十日'],
  ],
  [
    '说已修改，再给出一项',
    MARKDOWN,
    '定制改为三十日',
    '已按要求修改第二项：\n\n定制产品三十日内发出。',
    ['四十五日', '三十日'],
  ],
  [
    '带修改说明的全文',
    MARKDOWN,
    '定制改为三十日',
    `${MARKDOWN.replace('四十五日', '三十日')}\n---\n\n**修改说明：**\n1. 交货期由四十五日改为三十日。\n2. 其余内容保持不变。`,
    ['四十五日', '三十日'],
  ],
  [
    '前文后文不变',
    MARKDOWN,
    '定制改为三十日',
    '……（前文不变）\n\n- 定制产品三十日内发出。\n\n……其余内容保持不变',
    ['四十五日', '三十日'],
  ],
  [
    '后文沿用旧版',
    MARKDOWN,
    '单价改成4600',
    `${MARKDOWN.slice(0, MARKDOWN.indexOf('\n\n##')).replace('4200', '4600')}\n\n（后面几节沿用旧版）`,
    ['4200', '4600'],
  ],
  [
    '列表最前面的一项',
    MARKDOWN,
    '交货最前面加一项',
    MARKDOWN.replace('- 现货', '- 样品当日发出。\n- 现货'),
    ['- 现货', '- 样品当日发出。\n- 现货'],
  ],
])('%s', (_what, text, wish, version, [from, to]) => {
  expect(changedText(text, version, wish, text === CSV).content).toBe(text.replace(from!, to!))
})

test.each([
  ['one value', '【原文】QW-100 4200【改为】QW-100 4600', '4200', '4600'],
  [
    'a sentence, quoted with other marks',
    '【原文】定制产品,四十五日内发出\n【改为】定制产品,三十日内发出',
    '四十五',
    '三十',
  ],
  [
    'one more paragraph',
    '【原文】1号泵房每周检修一次。\n【改为】1号泵房每周检修一次。\n\n检修前须断电。\n【完】',
    '一次。\n\n2',
    '一次。\n\n检修前须断电。\n\n2',
  ],
  [
    'one that is gone',
    '好的，改动如下：\n【原文】1号泵房每周检修一次。\n【改为】（删除）',
    '1号泵房每周检修一次。\n\n',
    '',
  ],
  [
    'one item to another place',
    '【原文】- 现货三日内发出。\n- 定制产品四十五日内发出。\n【改为】- 定制产品四十五日内发出。\n- 现货三日内发出。',
    '- 现货三日内发出。\n- 定制产品四十五日内发出。',
    '- 定制产品四十五日内发出。\n- 现货三日内发出。',
  ],
  ['a list with a new first item', '【原文】## 交货【此后新增】- 样品当日发出。', '- 现货', '- 样品当日发出。\n- 现货'],
  ['a name wherever it stands', '【原文】泵房【改为】机房', '泵房', '机房'],
])('pairs of passages change %s', (_what, answer, from, to) => {
  const changed = changedText(MARKDOWN, answer, '改一下')
  expect(changed).toMatchObject({ content: MARKDOWN.replaceAll(from, to), unplaced: [] })
})

test('a new line among others without room between them gets none', () => {
  const text = '在培样品\n  S-1  菌落总数\n  S-2  沙门氏菌\n\n设备\n  水浴：正常\n'
  const added = changedText(text, '【原文】  S-2  沙门氏菌\n【此后新增】  S-3  大肠菌群', '加一个样品').content
  expect(added).toBe(text.replace('沙门氏菌\n', '沙门氏菌\n  S-3  大肠菌群\n'))
})

const LETTERS = 'THE PIER\n\nIt leans.\n\nJudith Orme\nHarwick\n\n\nTHE ROOF\n\nIt leaks.\n'

test.each([
  ['Mill Lane', 'Mill Lane'],
  ['\n\nTHE TIDE\n\nIt rises.', '\nTHE TIDE\n\nIt rises.'],
])('a plain text gets new lines as they were written: %j', (added, now) => {
  const { content } = changedText(LETTERS, `【原文】Judith Orme\nHarwick【此后新增】${added}\n【完】`, 'Add it')
  expect(content).toBe(LETTERS.replace('Harwick\n', `Harwick\n${now}\n`))
})

const RULES =
  '一、到岗\n\n1. 提前十分钟到岗。\n\n二、离岗\n\n1. 提前十分钟交班。\n\n2. 提前做好清洁。\n\n离开前关灯锁门并登记，把钥匙交给门卫保管，由门卫在登记簿上签字确认，第二天早上再由值班人员领取。\n'

test('a sentence that may stand in two places stands in none', () => {
  const { content, unplaced } = changedText(RULES, '【原文】到岗【改为】每天按时签到。', '改成签到')
  expect([content, unplaced]).toEqual([RULES, ['每天按时签到。']])
})

test.each([
  ['the old text', '改得更好', MARKDOWN],
  ['only marks that stand for it', '单价改成4600', '……其余不变'],
])('nothing changes for %s, and it counts as nothing', (_what, wish, version) => {
  expect(changedText(MARKDOWN, version, wish)).toMatchObject({ content: MARKDOWN, changes: 0 })
})

test.each([
  ['再加一段3号泵房的', '3号泵房每周检修一次。'],
  ['表里加一个型号', '| QW-300 | 5400 |'],
  ['交货一节补充运费', '运费由买方承担。'],
  ['夜班也写上', '夜间泵房每周检修两次，由值班长安排。'],
  ['夜班也要锁门', '二、夜班值班员负责锁门，每日22:00到岗。'],
])('new text alone has no place until its author names one: %s', (wish, version) => {
  const { content, unplaced } = changedText(MARKDOWN, version, wish)
  expect([content, unplaced.length]).toEqual([MARKDOWN, 1])
})

test('a sentence that names a title is no other wording of it', () => {
  const text = '报名人携带身份证到社区登记，并填写《夜市摊位报名表》。\n\n## 夜市摊位报名表\n\n姓名：\n'
  const version = '……\n\n双方另行书面确认，并填写《夜市摊位报名表》。\n\n（其余内容不变）'
  const { content, unplaced } = changedText(text, version, '登记改为书面确认')
  expect([content, unplaced.length]).toEqual([text, 1])
})

const CHAPTERS = [
  '## 第一章 登录\n\n输入用户名和密码。\n',
  '## 第二章 查询\n\n先选择日期范围。\n',
  '## 第三章 报表\n\n每月生成一次。\n\n导出前请核对数据。\n',
  '## 第四章 权限\n\n管理员可以新增用户。\n',
  '## 第五章 附录\n\n常见问题见下。\n',
] as const
const [LOGIN, QUERY, REPORTS, RIGHTS] = CHAPTERS
const REST = '……其余不变\n'
const manual: readonly string[] = CHAPTERS
const textOf = (chapters: readonly string[]) => chapters.join('\n')

const WITHOUT_REPORTS = textOf(manual.toSpliced(2, 1))
test.each([
  ['查询改成先选月份，直接改，不要再写报表大纲让我审', WITHOUT_REPORTS.replace('日期范围', '月份'), '第三章 报表'],
  ['核对数据那句不要了', textOf(manual).replace('\n导出前请核对数据。\n', ''), '导出前请核对数据。'],
  ['最后一章删掉', textOf(manual.slice(0, 4)), '第五章 附录'],
  ['Cut the appendix', textOf(manual.slice(0, 4)), '第五章 附录'],
])('no word of a wish takes out what a version lacks: %s', (wish, version, lacking) => {
  const { content, kept } = changedText(textOf(manual), version, wish)
  expect([content, kept[0]]).toEqual([
    textOf(manual).replace('日期范围', wish.includes('月份') ? '月份' : '$&'),
    lacking,
  ])
  expect(changedText(textOf(manual), version, allOf(wish)).content.trimEnd()).toBe(version.trimEnd())
})

test.each([
  ['删掉报表一章', WITHOUT_REPORTS],
  ['“导出前请核对”那句不要了', textOf(manual).replace('\n导出前请核对数据。\n', '')],
  ['The chapter “附录” no longer applies', textOf(manual.slice(0, 4))],
])('a version that lacks just what its user has named, and nothing else, has taken that out: %s', (wish, version) => {
  const { content, kept } = changedText(textOf(manual), version, wish)
  expect([content.trimEnd(), kept]).toEqual([version.trimEnd(), []])
})

const GUIDE =
  '# 值班手册\n\n## 第一章 巡视\n\n| 部位 | 周期 |\n| --- | --- |\n| 轴承 | 2小时 |\n\n## 第二章 应急\n\n1. 按下停机按钮。\n2. 切断电源。\n\n发现异常立即报告值班长。\n\n## 第三章 值班长\n\n值班长组织交接班。\n\n本手册自发布之日起施行。\n'

test('chapters with titles of one short word change places with all that is below them', () => {
  const parts = ['Scope\n\nThe Seller delivers by May.', 'Fees\n\nThe Buyer pays monthly.', 'Term\n\nIt ends in June.']
  const numbered = (texts: readonly string[]) => texts.map((text, at) => `# ${at + 1}. ${text}\n`).join('\n')
  const swapped = numbered([parts[0]!, parts[2]!, parts[1]!])
  const { content, kept } = changedText(numbered(parts), swapped.replaceAll('# ', ''), 'Swap sections 2 and 3')
  expect([content, kept]).toEqual([swapped, []])
})

test('whoever writes the last part again may say below it that all others stay', () => {
  const part = '## 第三章 值班长\n\n值班长组织交接班并签字。\n\n本手册自发布之日起施行。\n\n其他内容保持不变。'
  expect(changedText(GUIDE, part, '交接班要签字').content).toBe(GUIDE.replace('交接班。', '交接班并签字。'))
})

const NEW = '可按部门筛选。\n'

test.each([
  ['behind what its chapter has already', '第二章补充筛选', '## 第二章 查询\n\n可按部门筛选。', 2],
  ['before the line that follows it, where the rest was left out', '写上筛选', textOf([LOGIN, REST, NEW, RIGHTS]), 3],
])('new text comes %s', (_what, wish, version, at) => {
  expect(changedText(textOf(manual), version, wish).content).toBe(textOf(manual.toSpliced(at, 0, NEW)))
})

test('two changes that are shown with the same line beside them don’t repeat it', () => {
  const beside = '导出前请核对数据。\n'
  const parts = [REST, '每周生成一次。\n', beside, REST, beside, '## 第四章 权限管理\n', REST]
  const wanted = textOf(manual).replace('每月', '每周').replace('权限', '权限管理')
  expect(changedText(textOf(manual), textOf(parts), '改一下').content).toBe(wanted)
})

test('a chapter after the form of another takes no place of that, and a text that was written anew takes all', () => {
  const canteen = '## 食堂\n\n基坑深度 8 米，采用排桩支护。\n\n工期 200 天，分两段施工。\n'
  const text = textOf([LOGIN, QUERY, canteen])
  const dormitory = canteen.replace('食堂', '宿舍').replace('8', '9').replace('200', '300')
  const { content, unplaced } = changedText(text, dormitory, '把宿舍的也写上')
  expect([content, unplaced[0]]).toEqual([text, '宿舍'])

  const anew = '春天来了，花都开了，孩子们在河边放风筝。\n'
  expect(changedText('会议纪要\n', anew, { words: '重写', isAll: true, isWhole: true }).content).toBe(anew)
})

test('what a shortened chapter lacks beyond its first or last known line is told, and nothing of other chapters', () => {
  const { kept } = changedText(textOf(manual), textOf([REPORTS.slice(0, 19)]), '第三章缩短一些')
  expect(kept).toEqual(['导出前请核对数据。'])
})

test('a version that only ends earlier may mean that, so that the end is told, and goes once it is sure', () => {
  const [last] = RULES.trimEnd().split('\n').slice(-1) as [string]
  const version = RULES.replace(`${last}\n`, '')
  expect(changedText(RULES, version, '最后一段不要了')).toMatchObject({ content: RULES, kept: [last] })
  expect(changedText(RULES, version, { words: '最后一段不要了', isAll: true }).content).toBe(version)
})

test('what a lazy version lacks stays and is named; a clause about the rest is a clause', () => {
  const lazy = MARKDOWN.replace('4200', '4600').replace('1号泵房每周检修一次。\n\n', '')
  const changed = changedText(MARKDOWN, lazy, '单价改成4600，其他内容不要动')
  expect(changed).toMatchObject({ content: MARKDOWN.replace('4200', '4600'), kept: ['1号泵房每周检修一次。'] })

  const supplement = '补充协议\n\n一、单价调整为4600元。\n\n双方签字：\n'
  const version = supplement.replace('双方签字', '二、原合同其余条款不变。\n\n双方签字')
  expect(changedText(supplement, version, '写明其余条款不变').content).toBe(version)
})

const OFFER =
  '# 报价书\n\n## 第一章 概况\n\n工期 540 天。\n\n## 第二章 报价\n\n单价 4200 元。\n\n## 第三章 付款\n\n分三期付款。\n'

test('only the places that are to be changed are, whatever else a careless writer has reworded', () => {
  const version = OFFER.replace('4200', '4600')
    .replace('工期 540 天', '工期为 540 个日历天')
    .replace('分三期付款', '付款分三期进行')
    .replace('付款\n', '付款\n\n开户行另行通知。\n')
  const { content, kept, unplaced } = changedText(OFFER, version, { words: '单价改为 4600', places: ['第2章'] })
  expect(content).toBe(OFFER.replace('4200', '4600'))
  expect([kept, unplaced]).toEqual([['工期 540 天。', '分三期付款。'], ['开户行另行通知。']])
  // Places that aren't there forbid nothing.
  expect(changedText(OFFER, version, { words: '', places: ['全部'] }).content).toBe(version)
})

test('who is to change no place adds something, and takes the place of nothing', () => {
  const added = '## 第二章 报价\n\n单价 4300 元，含运费。\n'
  const { content } = changedText(OFFER, added, { words: '运费也要写明', places: [] })
  expect(content).toContain('单价 4200 元。\n')
  expect(content).toContain('单价 4300 元，含运费。\n')
})

test('two who have worked from the same text both get their changes in', () => {
  const [first, second] = [
    OFFER.replace('4200', '4600'),
    OFFER.replace('三期', '两期').replace('## 第三章', '新增一条。\n\n## 第三章'),
  ]
  const { content } = changedText(first, second, { words: '改', before: OFFER })
  expect(content).toBe(second.replace('4200', '4600'))

  const added = OFFER.replace('4200 元。', '4200 元。\n\n含税。')
  const shorter = OFFER.replace('工期 540 天。\n\n', '')
  const { content: both } = changedText(added, shorter, { words: '精简', before: OFFER, isAll: true })
  expect(both).toBe(shorter.replace('4200 元。', '4200 元。\n\n含税。'))
})

test('so do two who have changed a row each of a table that has nothing but figures', () => {
  const table = '编号,单价\n1,420\n2,530\n'
  const { content } = changedText(
    table.replace('420', '421'),
    table.replace('530', '531'),
    { words: '改', before: table },
    true,
  )
  expect(content).toBe('编号,单价\n1,421\n2,531\n')
})

const KEY = '答案\n\n1. B\n2. C\n3. B\n4. √\n5. ×\n'
const STEPS = '- [ ] 采购\n- [x] 验收\n'
const FILES = '# 资料管理办法\n\n## 资料收集\n\n每月交资料。\n\n## 资料借阅\n\n借阅要登记。\n'
const TERMS = [
  '甲方按月供货',
  '乙方当日验收',
  '货款三十日内付清',
  '逾期交货须付违约金',
  '争议提交仲裁',
  '合同自签字起生效',
]
  .map((term, at) => `${at + 1}. ${term}。\n`)
  .join('')
const RANKS = '| 姓名 | 分 |\n| --- | --- |\n| 王芳 | 81 |\n| 李强 | 92 |\n'

test.each([
  ['an answer by its number', KEY, '第2题改成B', '2. B', KEY.replace('2. C', '2. B')],
  ['a sign that answers', KEY, '第5题改成对', '5. √', KEY.replace('×', '√')],
  ['a tick', STEPS, '采购已完成', '- [x] 采购', STEPS.replace('[ ]', '[x]')],
  [
    'the marks of a title beside another change',
    '按照安全管理办法执行。\n\n每月检查一次。\n',
    '加上书名号，改成每周',
    '按照《安全管理办法》执行。\n\n每周检查一次。\n',
    '按照《安全管理办法》执行。\n\n每周检查一次。\n',
  ],
  ['a name in headings too', FILES, '统一改为档案', FILES.replaceAll('资料', '档案'), FILES.replaceAll('资料', '档案')],
  [
    'no heading that is only left out',
    FILES,
    '统一改为档案',
    '每月交档案。\n\n借阅要登记。',
    FILES.replace('交资料', '交档案'),
  ],
  [
    'a sentence that goes for another, though a line is left out',
    '每月检查一次。钥匙交门卫。\n\n出库要登记。\n\n借阅要签字。\n\n夜间关灯。\n',
    '“钥匙交门卫”这句删掉，改写成巡查',
    '每月检查一次。每晚巡查。\n\n出库要登记。\n\n夜间关灯。',
    '每月检查一次。每晚巡查。\n\n出库要登记。\n\n借阅要签字。\n\n夜间关灯。\n',
  ],
  [
    'the numbers behind an item that is gone, though the items before it were left out',
    TERMS,
    allOf('删除第5条'),
    '4. 逾期交货须付违约金。\n5. 合同自签字起生效。',
    TERMS.replace(/5\. .*\n6/, '5'),
  ],
  [
    'the order of rows',
    RANKS,
    '按分数排序',
    '| 姓名 | 分 |\n|---|---|\n| 李强 | 92 |\n| 王芳 | 81 |',
    RANKS.replace(/(\| 王.*\n)(\| 李.*\n)/, '$2$1'),
  ],
])('a version changes %s', (_what, text, wish, version, wanted) => {
  expect(changedText(text, version, wish)).toMatchObject({ content: wanted, unplaced: [] })
})

test('a change that fits several places alike is told', () => {
  const towers = ['甲', '乙', '丙'].map(name => `# ${name}楼\n\n每天巡查一次。\n`).join('\n')
  expect(changedText(towers, '每天巡查两次。', '改成两次')).toMatchObject({
    content: towers,
    unplaced: ['每天巡查两次。'],
  })
  const { content } = changedText(towers, '【原文】每天巡查一次。【改为】每天巡查两次。', '乙楼改成两次')
  expect(content).toBe(towers.replace(/(?<=乙楼\n\n).*/, '每天巡查两次。'))
})

const cell = (text: string, merge = '') =>
  `<w:tc><w:tcPr>${merge}</w:tcPr>${text ? paragraph(run(text)) : '<w:p/>'}</w:tc>`
const MERGED = `<w:tbl><w:tblPr/><w:tr>${cell('销售部', '<w:vMerge w:val="restart"/>')}${cell('王芳')}${cell('81')}</w:tr><w:tr>${cell('', '<w:vMerge/>')}${cell('李强')}${cell('92')}</w:tr></w:tbl>`
const BOXES = ['合格', '不合格'].map(
  (text, at) =>
    `<w:sdt><w:sdtPr><w14:checkbox><w14:checked w14:val="${at}"/></w14:checkbox></w:sdtPr><w:sdtContent>${run(at ? '☑' : '☐')}</w:sdtContent></w:sdt>${run(text)}`,
)
const DAY = [cell('8日', '<w:vMerge w:val="restart"/>'), cell('张强', '<w:vMerge w:val="restart"/>')]
const GOES_ON = cell('', '<w:vMerge/>')
const DUTIES = `<w:tbl><w:tblPr/><w:tr>${DAY.join('')}${cell('赵燕')}</w:tr><w:tr>${GOES_ON}${GOES_ON}${cell('孙浩')}</w:tr></w:tbl>`
const LABEL = cell('活动').replace('</w:tc>', `${paragraph(run('流程'))}$&`)
const ITEM = '<w:pPr><w:outlineLvl w:val="1"/></w:pPr>'
const LOOK = '<w:rPr><w:sz w:val="32"/></w:rPr>'
const WITHOUT_END = '<w:pPr><w:rPr><w:del w:id="7" w:author="a"/></w:rPr></w:pPr>'

/** What stands in a cell that is merged into the one above it is never seen, and neither is hidden text. */
test.each([
  [
    'a row whose first cell is merged',
    paragraph(run('成绩')) + MERGED,
    '成绩\n\n| 销售部 | 王芳 | 81 |\n|---|---|---|\n| 销售部 | 李强 | 95 |',
    (xml: string) => xml.replace('92', '95'),
  ],
  [
    'another day, whose leader is that of the day before',
    DUTIES,
    '【原文】\t\t孙浩【此后新增】9日\t张强\t李文【完】',
    () => cell('9日') + cell('张强') + cell('李文'),
  ],
  [
    'a row whose only text stands behind free cells',
    DUTIES,
    '【原文】\t\t孙浩【此后新增】\t\t何静【完】',
    () => `<w:tr>${GOES_ON}${GOES_ON}${cell('何静')}</w:tr></w:tbl>`,
  ],
  [
    'a label with a free cell, behind another one',
    table(['主办', '']),
    '【原文】主办\t【此后新增】协办\t【完】',
    () => '协办</w:t></w:r></w:p></w:tc><w:tc>',
  ],
  [
    'another person of a group that is named again',
    MERGED,
    '【原文】\t李强\t92【此后新增】销售部\t何静\t88【完】',
    () => `<w:tr>${GOES_ON}${cell('何静')}${cell('88')}</w:tr>`,
  ],
  [
    'a free cell beside a label of two lines',
    `<w:tbl><w:tblPr/><w:tr>${LABEL}${cell('')}</w:tr></w:tbl>`,
    '【原文】活动 流程\t【改为】活动 流程\t猜灯谜【完】',
    () => LABEL + cell('猜灯谜'),
  ],
  [
    'a title among titles, which is counted like them',
    paragraph(ITEM, run('（一）外形')) + paragraph(run('在背面。')),
    '【原文】在背面。【此后新增】（二）清洗\n每天清洗。【完】',
    () => paragraph(ITEM, run('（二）清洗')) + paragraph(run('每天清洗。')),
  ],
  [
    'a box that Word stores as ticked',
    paragraph(...BOXES),
    '☑合格☐不合格',
    (xml: string) =>
      xml
        .replace(/"[01]"/g, tick => (tick === '"0"' ? '"1"' : '"0"'))
        .replace(/[☐☑]/g, tick => (tick === '☐' ? '☑' : '☐')),
  ],
  [
    'a line beside hidden text',
    paragraph(run('第一段说明。', LOOK), run('这里请法务部门仔细确认一下', '<w:rPr><w:vanish/></w:rPr>')),
    '第一段说明。\n\n新加的一段。',
    (xml: string) => xml + paragraph(run('新加的一段。', LOOK)),
  ],
  [
    'a paragraph whose end was deleted, so that the next one belongs to it',
    paragraph(run('滤网每周清洗。')) +
      paragraph(WITHOUT_END, run('水箱每季度清洗。')) +
      paragraph() +
      paragraph(run('手柄每天清洗。')),
    '滤网每周清洗。\n\n水箱每月清洗。\n\n手柄每天清洗。',
    (xml: string) => xml.replace('季度', '月'),
  ],
  [
    'paragraphs whose ends were deleted, before a table and at the end of its cells and of the text',
    paragraph(WITHOUT_END, run('滤网每周清洗。')) +
      table(['水箱', '每季度']).replaceAll('<w:p>', `$&${WITHOUT_END}`) +
      paragraph(WITHOUT_END, run('手柄每天清洗。')),
    '滤网每周清洗。\n\n| 水箱 | 每月 |\n|---|---|\n\n手柄每天清洗。',
    (xml: string) => xml.replace('季度', '月'),
  ],
])('%s', async (_what, body, text, wanted) => {
  const file = writeWordXml(join(scratchDir(), 'old.docx'), body)
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '改一下' })) pieces.push(piece)
  expect(strFromU8(unzipSync(Buffer.concat(pieces))['word/document.xml']!)).toContain(wanted(body))
})

const BESIDE = paragraph(run('水箱在背面，见图。'), PICTURE)
const ROW = table(['手柄', '']).replace(/<w:t [^<]*<\/w:t><\/w:r>(?=<\/w:p><\/w:tc><\/w:tr>)/, `</w:r>${PICTURE}`)
const MACHINE = [
  heading('一、外形'),
  BESIDE,
  ROW,
  paragraph(PICTURE),
  heading('二、清洗'),
  paragraph(run('每天清洗。')),
]

const [OUTSIDE, ...INSIDE] = ['一、外形', '水箱在背面，见图。', '手柄', '二、清洗', '每天清洗。']
const gone = (...lines: string[]) => `【原文】${lines.join('\n')}【改为】（删除）`
/** No text has a picture in it. */
test.each([
  ['“水箱在背面”那段删掉', gone(INSIDE[0]!), 3],
  ['手柄那行删掉', gone('手柄'), 2],
  ['外形改叫外观', '【原文】一、外形【改为】一、外观', 3],
])('pictures stay beside words that are taken out, and go with their row: %s', async (wish, text, pictures) => {
  const file = writeWordXml(join(scratchDir(), 'old.docx'), MACHINE.join(''), parts)
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish })) pieces.push(piece)
  const xml = strFromU8(unzipSync(Buffer.concat(pieces))['word/document.xml']!)
  expect(xml.split('<w:drawing>').length - 1).toBe(pictures)
  expect(xml.includes(OUTSIDE!)).toBe(!text.includes('外观'))
})

const counted = (text: string) => clause(text).replace('<w:pPr>', '$&<w:pStyle w:val="H1"/>')
const COUNTED = ['1 概述', '设备巡检。', '2 功能', '支持扫码。', '3 结论', '建议推广。', '4 附录', '见手册。']

/** Word puts mere counts before these headings: "4". */
test.each([
  [allOf('删掉第4章'), COUNTED.slice(0, -2), COUNTED.slice(0, -2)],
  [allOf('删掉“4 附录”'), COUNTED.slice(0, -2), COUNTED.slice(0, -2)],
  [allOf('删掉第3章'), COUNTED.toSpliced(4, 3, '3 附录'), COUNTED.toSpliced(4, 3, '3 附录')],
  ['加一章讲费用', ['# 5 费用', '每年五万元。'], [...COUNTED, '5 费用', '每年五万元。']],
  [
    '结论前面加一章费用',
    [...COUNTED.slice(0, 4), '3 费用', '每年五万元。', '4 结论', '建议推广。', '5 附录', '见手册。'],
    [...COUNTED.slice(0, 4), '3 费用', '每年五万元。', '4 结论', '建议推广。', '5 附录', '见手册。'],
  ],
  ['结论改叫总结', ['【原文】3 结论【改为】3 总结【完】'], COUNTED.with(4, '3 总结')],
  ['附录改叫45天计划', ['【原文】附录【改为】45天计划【完】'], COUNTED.with(6, '4 45天计划')],
])('chapters are known by their counts: %s', async (wish, version, wanted) => {
  const folder = scratchDir()
  const contents = paragraph(run('4 附录'), '<w:r><w:tab/></w:r>', run('9'))
  const chapters = COUNTED.map((text, at) => (at % 2 ? paragraph(run(text)) : counted(text.slice(2))))
  const file = writeWordXml(join(folder, 'old.docx'), contents + chapters.join(''), {
    ...parts,
    numbering: parts.numbering.replace('chineseCounting', 'decimal').replace('第%1条', '%1'),
  })
  const [first] = await linesOf(file)
  const text = version.length > 2 ? [first, ...version] : version
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text: text.join('\n\n') }, wish })) pieces.push(piece)
  const out = join(folder, 'out.docx')
  writeFileSync(out, Buffer.concat(pieces))
  expect((await linesOf(out)).slice(1)).toEqual(wanted)
})

test('a chapter that comes into a Markdown text gives the next one another count', () => {
  const text = '# 手册\n\n## 1 概述\n\n设备巡检。\n\n## 2 结论\n\n建议推广。\n'
  const version = text.replace('## 2 结论', '## 2 费用\n\n每年五万元。\n\n## 3 结论')
  expect(changedText(text, version, '结论前面加一章费用').content).toBe(version)
})

test('rows of a group change places beside its name', async () => {
  const file = writeWordXml(join(scratchDir(), 'old.docx'), MERGED)
  const text = '| 销售部 | 李强 | 92 |\n|---|---|---|\n| 销售部 | 王芳 | 81 |'
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '按分数排序' })) pieces.push(piece)
  const xml = strFromU8(unzipSync(Buffer.concat(pieces))['word/document.xml']!)
  const rows = [
    cell('销售部', '<w:vMerge w:val="restart"/>') + cell('李强') + cell('92'),
    GOES_ON + cell('王芳') + cell('81'),
  ]
  expect(xml).toContain(rows.join('</w:tr><w:tr>'))
})

test('new text from another Word file looks like its neighbours', async () => {
  const line = (text: string) => paragraph(run(text, LOOK))
  const [old, version] = ['old', 'version'].map(name => join(scratchDir(), `${name}.docx`)) as [string, string]
  writeWordXml(old, line('一、三点开会。') + line('二、请准时参加。'))
  writeWordXml(
    version,
    ['一、三点开会。', '二、请准时参加。', '三、请带笔记本。'].map(text => paragraph(bold(text))).join(''),
  )
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file: old, version: { file: version }, wish: '加一条' }))
    pieces.push(piece)
  expect(strFromU8(unzipSync(Buffer.concat(pieces))['word/document.xml']!)).toContain(line('三、请带笔记本。'))
})

test('a picture that an answer names comes into the document, and one that does not exist is told', async () => {
  const folder = scratchDir()
  const picture = writePicture(join(folder, '雨伞_1_(黑).png'), 900)
  const file = writeWordXml(
    join(folder, '启事.docx'),
    ['失物招领', '后勤部'].map(text => paragraph(run(text))).join('') +
      '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:left="3000" w:right="2906"/></w:sectPr>',
  )
  const version = { text: `【原文】后勤部【改为】![雨伞](${picture})\n\n![钥匙](没有.png)\n\n后勤部【完】` }
  const changed = changedWordFile({ file, version, wish: '把图放在落款前面' })
  const pieces: Uint8Array[] = []
  let next = await changed.next()
  for (; !next.done; next = await changed.next()) pieces.push(next.value)
  const out = join(folder, 'out.docx')
  writeFileSync(out, Buffer.concat(pieces))
  expect(paragraphsOf(out)).toEqual(['失物招领', '<900>', '后勤部'])
  // Between the margins.
  expect(withDocx(out, 'show(d.inline_shapes[0].width.twips)')).toBe(6000)
  expect(next.value.unplaced).toEqual(['![钥匙](没有.png)'])
})

test.each([
  '## Layout\n\n- a counter of 4 m\n- a table',
  '## 布置\n\n设两处堆场。',
  '## 放假时间\n\n周二放假。\n\n行政部',
])('a new chapter parts no heading from its short text: %j', text => {
  const added = '## Costs\n\nThe stand costs £7,200 and its furniture £1,450.'
  const [end = ''] = /\n\n行政部$/.exec(text) ?? []
  const { content } = changedText(text, added, { words: 'Add the costs', places: [] })
  expect(content).toBe(`${text.slice(0, text.length - end.length)}\n\n${added}${end}`)
})

test('who signs a text stands once below its new last chapter', () => {
  const [start, signed] = ['# 方案\n\n## 一、目标\n\n按期交付。\n\n## 二、进度\n\n五月完成。', '项目组']
  const now = `${start}\n\n## 三、风险\n\n材料涨价。\n\n人手不足。\n\n${signed}`
  expect(changedText(`${start}\n\n${signed}`, now, '最后加一章风险').content).toBe(now)
})

test('whoever writes the next chapter and repeats the text doubles no picture, and what follows one looks like text', async () => {
  const folder = scratchDir()
  const file = join(folder, '方案.docx')
  const chapters = [
    '## 第一章 场地\n\n设两处堆场。',
    `![平面图](${writePicture(join(folder, '平面图.png'), 90)})`,
    '## 第二章 质量\n\n- 每批复检。',
    `![横道图](${writePicture(join(folder, '横道图.png'), 80)})`,
    '## 第三章 环保',
    '车辆一律冲洗。',
  ]
  writeFileSync(file, await renderDocxFromMd(chapters.slice(0, 2).join('\n\n')))
  for (const text of [chapters.slice(0, 4).join('\n\n'), [chapters[4], chapters[1], chapters[5]].join('\n\n')]) {
    const pieces: Uint8Array[] = []
    for await (const piece of changedWordFile({ file, version: { text }, wish: { words: '每人写一章', places: [] } }))
      pieces.push(piece)
    writeFileSync(file, Buffer.concat(pieces))
  }
  expect(paragraphsOf(file)).toEqual([
    ...['第一章 场地', '设两处堆场。', '<90>'],
    ...['第二章 质量', '• 每批复检。', '<80>'],
    ...['第三章 环保', '<90>', '车辆一律冲洗。'],
  ])
  const [drawings, looks] = withDocx<[string[], (number | null)[]]>(
    file,
    "show([d.element.xpath('//wp:docPr/@id'), [p.alignment for p in d.paragraphs]])",
  )
  expect(new Set(drawings).size).toBe(3)
  expect(looks.at(-1)).toBe(looks[1])
})

test.each([
  ['quoted', '【原文】【页眉】编号：HT-118【改为】编号：HT-119【完】', 'HT-119', []],
  ['quoted before more', '【原文】编号：HT-118【此后新增】（修订）【完】', 'HT-118（修订）', []],
  ['quoted, though it stands in the text too', '【原文】甲方：启明【改为】甲方：集团【完】', 'HT-118', ['甲方：集团']],
  ['quoted with a blank for its tab', '【原文】启明公司 第1版【改为】启明公司 第2版【完】', 'HT-118', []],
  ['behind a whole text', '甲方：启明\n\n乙方：恒达\n\n甲方：启明\n\n【页眉】编号：HT-119', 'HT-119', []],
  ['behind a whole text, as it was', '甲方：启明\n\n乙方：恒达\n\n甲方：启明\n\n【页眉】编号： HT-118', 'HT-118', []],
])('words of a header are changed there and get into no text: %s', async (_what, text, number, unplaced) => {
  const lines = ['甲方：启明', '乙方：恒达', '甲方：启明']
  const file = writeWordXml(join(scratchDir(), '合同.docx'), lines.map(line => paragraph(run(line))).join(''), {
    header: `<w:hdr>${paragraph(run('编号：') + run('HT-118'))}</w:hdr>`,
    footer: `<w:ftr>${paragraph(`${run('启明公司')}<w:r><w:tab/></w:r>${run('第1版')}`)}</w:ftr>`,
  })
  for (const version of [{ text }, { file: await renderDocxFromMd(text) }]) {
    const changed = changedWordFile({ file, version, wish: '编号改成119' })
    const pieces: Uint8Array[] = []
    let next = await changed.next()
    for (; !next.done; next = await changed.next()) pieces.push(next.value)
    const parts = unzipSync(Buffer.concat(pieces))
    const [header, body] = ['header', 'document'].map(part =>
      strFromU8(parts[`word/${part}.xml`]!)
        .replace(/<[^<>]*>/g, '')
        .trim(),
    )
    expect([header, body, next.value.unplaced]).toEqual([`编号：${number}`, lines.join(''), unplaced])
  }
})

test.each([
  ['【原文】12月29日【改为】<p align="right">12月30日</p>【完】', ['见 <server>', '12月30日']],
  ['见 <server>\n\n<div align="right">\n\n12月30日\n</div>', ['见 <server>', '12月30日']],
])('the tags that models set a signature with get into no Word file: %s', async (text, lines) => {
  const body = ['见 <server>', '12月29日'].map(line => paragraph(run(line.replace('<', '&lt;')))).join('')
  const file = writeWordXml(join(scratchDir(), '通知.docx'), body)
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '日期改成30日' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  expect(paragraphsOf(file)).toEqual(lines)
})

test('a numbered sentence in a new chapter does not look like a heading', async () => {
  const file = writeWordXml(
    join(scratchDir(), 'a.docx'),
    heading('第一章 菜品') + heading('1.1 菜谱') + paragraph(run('周一吃鱼。')),
    parts,
  )
  const version = { text: '第一章 菜品\n\n1.1 菜谱\n\n周一吃鱼。\n\n第二章 卫生\n\n2.1 留样\n\n2.2 餐具每餐消毒。' }
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version, wish: '补上第二章' })) pieces.push(piece)
  const added = elementsOf(Buffer.concat(pieces)).slice(3)
  expect(added).toEqual([heading('第二章 卫生'), heading('2.1 留样'), paragraph(run('2.2 餐具每餐消毒。'))])
})

test('a clause with another figure takes the place of the old one, though more is wanted too', () => {
  const text = '二、租期两年。\n\n三、月租金为8000元。\n\n四、押金一个月。\n'
  const { content } = changedText(text, '三、月租金为9000元。', '租金涨到9000，再加一条不得转租的')
  expect(content).toBe(text.replace('8000', '9000'))
})

test.each([
  ['乙方应在三十日内交货。', '第二条 乙方应在三十日内交货。'],
  ['第二条 乙方应在三十日内交货。', '第二条 乙方应在三十日内交货。'],
  ['乙方应在15日内交货。', '乙方应在15日内交货。'],
])('a clause that is answered alone keeps its number, unless nothing else is to change: %s', (answer, now) => {
  const text = '第一条 标的为水泵。\n\n第二条 乙方应在15日内交货。\n\n第三条 甲方验收后付款。\n'
  const { content } = changedText(text, answer, '第二条改一下')
  expect(content).toBe(text.replace('第二条 乙方应在15日内交货。', now))
})

test.each([
  ['2.5 kg of flour', '3 kg of flour'],
  ['1.5米以下的管路不检查。', '两米以下的管路不检查。'],
])('an amount at the beginning of a line is no number of it: %s', (line, now) => {
  expect(changedText(`清单\n\n${line}\n`, `清单\n\n${now}`, '改一下').content).toBe(`清单\n\n${now}\n`)
})

test.each([
  '# 水泵报价\n\nQW-100单价4200元，现货三日内发出。\n',
  '# 报价\n\n## 交货\n\n- 定制产品四十五日内发出。\n- 现货三日内发出。\n\n含税。\n',
  'Pumps from 4200 yuan, in three days.\n',
])('a version that is all that is to be left takes the place of the text: %j', version => {
  const { content, unplaced, kept } = changedText(MARKDOWN, version, { words: '再短一点', isWhole: true })
  // A line keeps the form of the one that it replaces.
  const wordsIn = (text: string) => text.split('\n').flatMap(line => line.replace(/^[-# ]+/, '') || [])
  expect([wordsIn(content), unplaced, kept]).toEqual([wordsIn(version), [], []])
})
