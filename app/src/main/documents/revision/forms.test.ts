/** Forms of the kinds that people have, filled in by answers of the kinds that models give. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { strFromU8, unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { withDocx, writeWordXml } from '../../../../test/support/word'
import { readWordText } from '../word-file'
import { changedWordFile } from '../word-revision/word-file'
import { changedText } from '.'

/** A cell that goes over more columns names them: "2×备注". */
function wordTable(rows: readonly string[]): string {
  const cell = (text: string) => {
    const [, width, said = text] = /^(\d)×(.*)$/.exec(text) ?? []
    return `<w:tc><w:tcPr>${width ? `<w:gridSpan w:val="${width}"/>` : ''}</w:tcPr><w:p><w:r><w:t>${said}</w:t></w:r></w:p></w:tc>`
  }
  return `<w:tbl><w:tblPr/>${rows.map(row => `<w:tr>${row.split('|').map(cell).join('')}</w:tr>`).join('')}</w:tbl>`
}

const pairs = (...changes: [old: string, now: string][]) =>
  `${changes.map(([old, now]) => `【原文】${old}\n【改为】${now}`).join('\n\n')}\n【完】`

const PATIENT = ['项目|内容', '患者姓名|', '联系电话|', '过敏史|']
const FILLED = ['项目|内容', '患者姓名|张建国', '联系电话|13800001111', '过敏史|']
const STAFF = ['姓名||性别|', '部门||入职日期|年  月  日', '2×家庭住址|2×']
const STAFF_FILLED = ['姓名|李敏|性别|女', '部门||入职日期|2026年3月1日', '家庭住址||文三路9号|']
const ROTA = ['姓名|工号|班次', '||', '||']
const ROTA_FILLED = ['姓名|工号|班次', '赵强|A017|夜班', '||']
const TICKS = ['是否住院|□ 是  □ 否', '是否过敏|□ 是  □ 否']
const TICKED = ['是否住院|☑ 是  □ 否', '是否过敏|□ 是  ☑ 否']

test.each([
  [
    'a label with its value behind it',
    PATIENT,
    pairs(['患者姓名', '患者姓名 张建国'], ['联系电话', '联系电话：13800001111']),
    FILLED,
  ],
  [
    'a value below its label',
    PATIENT,
    pairs(['患者姓名', '患者姓名\n张建国'], ['联系电话', '联系电话\n13800001111']),
    FILLED,
  ],
  [
    'rows that end in an empty cell',
    PATIENT,
    pairs(['患者姓名\t', '患者姓名\t张建国'], ['| 联系电话 | |', '| 联系电话 | 13800001111 |']),
    FILLED,
  ],
  [
    'the value as what comes behind the label',
    PATIENT,
    '【原文】患者姓名【此后新增】张建国\n【原文】联系电话【此后新增】13800001111【完】',
    FILLED,
  ],
  [
    'the whole table in Markdown',
    PATIENT,
    FILLED.map((row, at) => `|${row}|${at ? '' : '\n|---|---|'}`).join('\n'),
    FILLED,
  ],
  [
    'several labels in a row, of wide cells and with blanks for a date',
    STAFF,
    pairs(
      ...['姓名：李敏', '性别：女', '入职日期：2026年3月1日', '家庭住址：文三路9号'].map((now): [string, string] => [
        now.split('：')[0]!,
        now,
      ]),
    ),
    STAFF_FILLED,
  ],
  ['a new row where rows are free', ROTA, '姓名\t工号\t班次\n赵强\tA017\t夜班', ROTA_FILLED],
  ['a free row that is quoted as such', ROTA, pairs(['| | | |', '| 赵强 | A017 | 夜班 |']), ROTA_FILLED],
  ['boxes to tick', TICKS, pairs(['是否住院', '是否住院：是'], ['是否过敏', '是否过敏：否']), TICKED],
  [
    'labels that have their room behind them',
    ['姓名：|性别：男□ 女□', '电话：|职务：'],
    pairs(['姓名', '姓名：李敏'], ['性别', '性别：女'], ['职务', '职务：会计']),
    ['姓名：李敏|性别：男□ 女☑', '电话：|职务：会计'],
  ],
  ['another value', FILLED, pairs(['联系电话', '联系电话：021-5555']), FILLED.with(2, '联系电话|021-5555')],
  [
    'English',
    ['Full name|', 'Date of birth|'],
    pairs(['Full name', 'Full name: Maria Lopez']),
    ['Full name|Maria Lopez', 'Date of birth|'],
  ],
  [
    'a year before the blanks that are left for it',
    ['部位|日期|\u3000\u3000年  月  日'],
    pairs(['部位\t日期\t年  月  日', '部位\t日期\t2026年3月1日']),
    ['部位|日期|2026年3月1日'],
  ],
  [
    'a result, with what stands in the free cells behind it',
    ['床号|药物|结果|时间|护士', '5|青霉素|（－）||', '6|头孢|（－）||'],
    pairs(
      ['5\t青霉素\t（－）\t\t', '5\t青霉素\t（＋）\t14:20\t李敏'],
      ['6\t头孢\t（－）', '6\t先锋\t（－）\t15:00\t李敏'],
    ),
    ['床号|药物|结果|时间|护士', '5|青霉素|（＋）|14:20|李敏', '6|先锋|（－）|15:00|李敏'],
  ],
  [
    'nothing, where a label is another one now',
    ['4×开户银行|2×|银行账号|', '项目|2×金额'],
    pairs(['开户银行\t\t\t\t\t\t银行账号\t', '开户银行\t\t\t\t\t\t卡号\t']),
    ['开户银行||||||卡号|', '项目|金额|'],
  ],
  [
    'nothing, where the table only comes back',
    ['功率|—|55', '台数|3|3', '合计||6'],
    '| 功率 | — | 55 |\n|---|---|---|\n| 台数 | 3 | 3 |\n| 合计 |  | 6 |\n\n请如实填写。',
    ['功率|—|55', '台数|3|3', '合计||6'],
  ],
  [
    'a row below merged labels',
    ['2×管路|2×皮肤', '2×|2×', '2×签名|2×'],
    pairs(['管路\t\t皮肤\t\n\t\t\t', '管路\t\t皮肤\t\n导尿管1根\t\t完好\t']),
    ['管路||皮肤|', '导尿管1根||完好|', '签名|||'],
  ],
  [
    'nothing, where a sum beside a free cell is another one',
    ['期次|期限|金额', '第一期|2月|30000', '合计||30000'],
    pairs(['第一期\t2月\t30000', '第一期\t2月\t40000'], ['合计\t\t30000', '合计\t\t40000']),
    ['期次|期限|金额', '第一期|2月|40000', '合计||40000'],
  ],
  [
    'values that have free cells before them',
    ['项目|8点|10点|12点|合计|备注', '饮水|200||||'],
    pairs(['饮水\t200\t\t\t\t', '饮水\t200\t\t150\t350']),
    ['项目|8点|10点|12点|合计|备注', '饮水|200||150|350|'],
  ],
  [
    'more rows than are free',
    ['日期|班次|吗啡', '28日|夜班|4', '||'],
    '【原文】28日\t夜班\t4【此后新增】\t早班\t3\n\t中班\t2\n29日\t夜班\t1【完】',
    ['日期|班次|吗啡', '28日|夜班|4', '|早班|3', '|中班|2', '29日|夜班|1'],
  ],
  [
    'nothing, where a row with the same label has its columns in another order',
    ['日期|时间|脉搏|血压', '|18:00|82|130', '|18:00||'],
    pairs(['\t18:00\t82\t130', '\t18:00\t130\t82']),
    ['日期|时间|脉搏|血压', '|18:00|130|82', '|18:00||'],
  ],
  [
    'records that come between two rows, in the free ones there',
    ['时间|入量|签名', '7:00|250|王芳', '||', '||', '小计||', '19:30||'],
    pairs(['7:00\t250\t王芳\n\t\t\n\t\t\n小计\t\t', '7:00\t250\t王芳\n11:30\t160\t李敏\n\t\t\n小计\t410\t']),
    ['时间|入量|签名', '7:00|250|王芳', '11:30|160|李敏', '||', '小计|410|', '19:30||'],
  ],
  [
    'two columns more, one beside a column with free cells',
    ['姓名|周一|备注', '许敏|白班|组长', '魏佳|夜班|', '江雪|夜班|'],
    pairs(
      ['姓名\t周一\t备注', '姓名\t级别\t周一\t夜班数\t备注'],
      ['许敏\t白班\t组长', '许敏\tN3\t白班\t0\t组长'],
      ['魏佳\t夜班\t', '魏佳\tN1\t夜班\t1\t'],
      ['江雪\t夜班', '江雪\tN0\t夜班\t1'],
    ),
    ['姓名|级别|周一|夜班数|备注', '许敏|N3|白班|0|组长', '魏佳|N1|夜班|1|', '江雪|N0|夜班|1|'],
  ],
  [
    'one more line in a cell',
    ['15日|练习', '16日|休息'],
    pairs(['练习', '练习\n15:00 手卫生']),
    ['15日|练习 15:00 手卫生', '16日|休息'],
  ],
])('a form is filled in its cells by %s', async (_what, form, text, filled) => {
  const file = writeWordXml(
    join(scratchDir(), 'a.docx'),
    `${wordTable(form)}<w:p><w:r><w:t>请如实填写。</w:t></w:r></w:p>`,
  )
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '把表填好' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  const read = (await readWordText(file)).text.trim().split(/\n+/)
  expect(read).toEqual([...filled.map(row => row.replaceAll('|', '\t')), '请如实填写。'])
})

test('a form in Markdown is filled in its cells', () => {
  const form = '| 项目 | 内容 |\n| --- | --- |\n| 患者姓名 |  |\n| 备注 |  |\n'
  expect(changedText(form, pairs(['患者姓名', '患者姓名：张建国']), '填好').content).toBe(
    form.replace('患者姓名 |  |', '患者姓名 | 张建国 |'),
  )
})

/** What the paragraphs of a table say, once the answer is in it. Each cell has its lines. */
async function linesWith(rows: readonly string[][][], text: string): Promise<string[]> {
  const paragraph = (said: string) => `<w:p>${said && `<w:r><w:t>${said}</w:t></w:r>`}</w:p>`
  const cell = (lines: string[]) => `<w:tc><w:tcPr/>${lines.map(paragraph).join('')}</w:tc>`
  const table = rows.map(cells => `<w:tr>${cells.map(cell).join('')}</w:tr>`).join('')
  const file = writeWordXml(join(scratchDir(), 'a.docx'), `<w:tbl><w:tblPr/>${table}</w:tbl>`)
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '改' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  const xml = strFromU8(unzipSync(readFileSync(file))['word/document.xml']!)
  return Array.from(xml.matchAll(/<w:p>(.*?)<\/w:p>/g), ([, runs]) => runs!.replace(/<[^<>]*>/g, ''))
}

test('what stands in several lines of a cell is changed, taken out and added line by line', async () => {
  const lines = [
    '一、准备',
    '1、检查吊具。',
    '2、拉警戒线。',
    '二、吊装',
    '1、听从指挥。',
    '2、离地停稳。',
    '3、下方无人。',
    '三、',
    '四、',
  ]
  const text = `【原文】2、拉警戒线。【此后新增】3、调好对讲机。
【原文】1、听从指挥。【改为】（删除）
【原文】2、离地停稳。【改为】1、离地停稳。
【原文】2、离地停稳。【此后新增】2、有风就停。
【原文】三、 四、【改为】三、应急 四、其他
【完】`
  expect(await linesWith([[['内容'], lines]], text)).toEqual([
    '内容',
    '一、准备',
    '1、检查吊具。',
    '2、拉警戒线。',
    '3、调好对讲机。',
    '二、吊装',
    '1、离地停稳。',
    '2、有风就停。',
    '3、下方无人。',
    '三、应急',
    '四、其他',
  ])
})

test.each([
  [
    'cells of a timetable that change places',
    [
      ['五', '体育<br>孙老师', '美术<br>陈老师', '音乐'],
      ['六', '班会', '自习', ''],
    ],
    pairs(
      ['五\t体育<br>孙老师\t美术<br>陈老师\t音乐', '五\t美术<br>陈老师\t班会\t音乐'],
      ['六\t班会\t自习', '六\t体育<br>孙老师\t自习\t社团<br>三楼'],
    ),
    [
      ['五', '美术<br>陈老师', '班会', '音乐'],
      ['六', '体育<br>孙老师', '自习', '社团<br>三楼'],
    ],
  ],
  [
    'parts of a lesson that change places, with their numbers',
    [
      ['导入<br>（5分钟）', '活动1：松手。<br>提问：受力？', '体验'],
      ['', '活动2：瓶子实验，讲解原因。', '观察<br>讨论'],
    ],
    pairs(
      ['活动1：松手。<br>提问：受力？\t体验', '活动1：瓶子实验，讲解原因。\t观察<br>讨论'],
      ['活动2：瓶子实验，讲解原因。\t观察<br>讨论', '活动2：松手。<br>提问：受力？\t体验'],
    ),
    [
      ['导入<br>（5分钟）', '活动1：瓶子实验，讲解原因。', '观察<br>讨论'],
      ['', '活动2：松手。<br>提问：受力？', '体验'],
    ],
  ],
  [
    'a question more, which is indented like the one before it',
    [['探究', '一：画图。<br>\u3000（1）面积？<br>二：拼图。']],
    '【原文】（1）面积？【此后新增】（2）猜想？【完】',
    [['探究', '一：画图。<br>\u3000（1）面积？<br>\u3000（2）猜想？<br>二：拼图。']],
  ],
  [
    'one of two names that goes, and a line more in a cell',
    [['倒垃圾', '韩雪<br>邓超', '曹阳<br>彭丽']],
    pairs(['韩雪<br>邓超', '韩雪'], ['曹阳<br>彭丽', '曹阳<br>王浩<br>彭丽']),
    [['倒垃圾', '韩雪', '曹阳<br>王浩<br>彭丽']],
  ],
  [
    'an entry that gets a line of its own, with one more below it',
    [['风险', '跌倒：□低<br>疼痛：    分      血栓：□低']],
    pairs([
      '风险\t跌倒：□低<br>疼痛：    分      血栓：□低',
      '风险\t跌倒：□低<br>疼痛：    分<br>血栓：□低<br>营养：□好',
    ]),
    [['风险', '跌倒：□低<br>疼痛：    分<br>血栓：□低<br>营养：□好']],
  ],
  [
    'two lines that become another one',
    [['周四', 'Port cellars<br>19:30 dinner at O Fado', '早餐']],
    pairs(['周四\tPort cellars<br>19:30 dinner at O Fado', '周四\tDouro river cruise to Pinhão']),
    [['周四', 'Douro river cruise to Pinhão', '早餐']],
  ],
  [
    'a line that becomes two',
    [['流程', '1、签到；2、猜谜。', '']],
    pairs(['流程\t1、签到；2、猜谜。', '流程\t1、签到；<br>2、猜谜。']),
    [['流程', '1、签到；<br>2、猜谜。', '']],
  ],
])('the lines of cells are those that its author writes: %s', async (_what, rows, answer, wanted) => {
  const inLines = (cells: readonly string[]) => cells.map(cell => cell.split('<br>'))
  expect(await linesWith(rows.map(inLines), answer)).toEqual(wanted.flatMap(inLines).flat())
})

test('a label whose lines end within its paragraph gets one more above them', async () => {
  const [run, end] = [(text: string) => `<w:r><w:t>${text}</w:t></w:r>`, '<w:r><w:br/></w:r>']
  const file = writeWordXml(
    join(scratchDir(), 'a.docx'),
    `<w:tbl><w:tblPr/><w:tblGrid><w:gridCol w:w="900"/><w:gridCol w:w="900"/></w:tblGrid><w:tr><w:tc><w:p>${run('邮编：214400')}${end}${run('收件人：丁海峰')}</w:p></w:tc><w:tc><w:p/></w:tc></w:tr></w:tbl>`,
  )
  const text =
    '【原文】邮编：214400 收件人：丁海峰\t【改为】寄件：恒岳 许文涛<br>邮编：214400<br>收件人：丁海峰\t【完】'
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '加上寄件人' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  expect(withDocx(file, 'show(d.tables[0].cell(0, 0).text.split(chr(10)))')).toEqual([
    '寄件：恒岳 许文涛',
    '邮编：214400',
    '收件人：丁海峰',
  ])
})
