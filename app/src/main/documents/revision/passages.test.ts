/** What somebody quotes is that place, and nothing else changes. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { strFromU8, unzipSync } from 'fflate'
import { afterEach, expect, test, vi } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { paragraphsOf, writeWordXml } from '../../../../test/support/word'
import { readWordText } from '../word-file'
import { changedWordFile } from '../word-revision/word-file'
import { changedText } from '.'
import { planOfPassages } from './passages'
import { linesIn } from './text-body'

/**
 * Code, a formula and a table stand in the manual on purpose, so that the cases can quote lines
 * whose marks ("$ ", "...", "|", "- ") are text in one place and layout in another.
 */
const INSTALL = '## 1 安装\n\n先装依赖：\n\n```bash\n$ npm install\n...\n$ npm run build\n```\n'
/**
 * 8080 stands here in a sentence, in the YAML and in the formula, and also as the tail of 18080.
 * The test for changes in all places counts on exactly this mix.
 */
const PORTS = '## 2 端口\n\n监听 8080 端口，管理端口是 18080。\n\n```yaml\nport: 8080\n```\n\n$$\nx = 8080\n$$\n'
const SIGNATURES = '甲方签字：______________\n\n____________________\n\n日期：……年……月……日\n'
const LISTS = '- 停止服务\n- 删除目录\n\n| 角色 | 人员 |\n| --- | --- |\n| 值班 | 张三 |\n'
/**
 * Each part ends in a line break, so joining with one more leaves a blank line between them. That
 * is why a part taken from the front goes with the break behind it, and the last part with the
 * break before it.
 */
const MANUAL = [INSTALL, PORTS, LISTS, SIGNATURES].join('\n')

/** Of a Word file with such lines, once the answer is in it. */
async function paragraphsWith(lines: readonly string[], text: string, wish: string): Promise<string[]> {
  // The line goes into the XML as it is, without escaping. Some tests use this to close the text
  // element and set a break or a tab inside the paragraph; a line with a bare "&" or "<" would
  // make the XML invalid.
  const paragraphs = lines.map(line => `<w:p><w:r><w:t>${line}</w:t></w:r></w:p>`)
  const file = writeWordXml(join(scratchDir(), '文件.docx'), paragraphs.join(''))
  const pieces: Uint8Array[] = []
  // `for await` drops what the generator returns at its end. A test that needs `unplaced` from it
  // has to call `next()` itself.
  for await (const piece of changedWordFile({ file, version: { text }, wish })) pieces.push(piece)
  // Written only after the last piece has come, because the same path is the source that the
  // generator was given.
  writeFileSync(file, Buffer.concat(pieces))
  return paragraphsOf(file)
}

// One of the footnote cases sets the language by an environment variable. Left in place, it would
// change the form of the note marks for the tests behind it.
afterEach(() => vi.unstubAllEnvs())

// The columns are the answer, then what is replaced in the manual and by what. Some rows rest on
// `passagesIn`: where "- 停止服务" is taken out and "- 导出日志" added behind it, the two pairs become one
// replacement. Where additions quote what earlier pairs have made, `asItStands` leads "- 导出日志"
// back to "- 停止全部服务" and from there to "- 停止服务", which is what the document holds. A chapter
// quoted by its heading alone gets the new one behind its whole section, and a row quoted from a
// table's head gets it below the rule.
test.each([
  ['a section with its code', `【原文】${INSTALL}【改为】（删除）`, `${INSTALL}\n`, ''],
  ['lines to sign on', `【原文】${SIGNATURES}【改为】（删除）`, `\n${SIGNATURES}`, ''],
  [
    'lines to sign on, one by one',
    SIGNATURES.split('\n\n')
      .map(line => `【原文】${line.trim()}【改为】（删除）`)
      .join('\n'),
    `\n${SIGNATURES}`,
    '',
  ],
  [
    'what is taken out and followed by more',
    '【原文】- 停止服务【改为】（删除）\n【原文】- 停止服务【此后新增】- 导出日志',
    '停止服务',
    '导出日志',
  ],
  ['a line of signs alone', '【原文】____________________\n【改为】（删除）', '____________________\n\n', ''],
  ['a line of code', '【原文】$ npm install\n【改为】$ npm ci', 'npm install', 'npm ci'],
  ['more code', '【原文】$ npm install\n【此后新增】$ npm test', 'install\n', 'install\n$ npm test\n'],
  [
    'a sentence behind code',
    '【原文】build\n```\n【此后新增】再看目录。',
    'build\n```\n',
    'build\n```\n\n再看目录。\n',
  ],
  ['an item', '【原文】停止服务\n【此后新增】导出日志', '服务\n', '服务\n- 导出日志\n'],
  [
    'an item, and adds two behind what it has become',
    '【原文】- 停止服务【改为】- 停止全部服务\n【原文】- 停止全部服务【此后新增】- 导出日志\n【原文】- 导出日志【此后新增】- 断网',
    '停止服务\n',
    '停止全部服务\n- 导出日志\n- 断网\n',
  ],
  [
    'an item and what comes behind it, in one pair',
    '【原文】- 停止服务【改为】- 停止全部服务；\n【此后新增】- 导出日志',
    '停止服务\n',
    '停止全部服务；\n- 导出日志\n',
  ],
  [
    'a row below its head',
    '【原文】| 角色 | 人员 |\n【此后新增】| 主管 | 李四 |',
    '--- |\n',
    '--- |\n| 主管 | 李四 |\n',
  ],
  ['a cell that says nothing', '【原文】张三【改为】无', '张三', '无'],
  [
    'a chapter behind all of one',
    '【原文】## 1 安装\n【此后新增】## 2 登录\n\n用工号。',
    '\n## 2',
    '\n## 2 登录\n\n用工号。\n\n## 2',
  ],
  ['nothing, where a pair is equal', '【原文】- 删除目录【改为】- 删除目录', '', ''],
  [
    'two things in one passage',
    '【原文】8080 端口，管理端口是 18080【改为】8443 端口，管理端口是 18080\n【原文】8080 端口，管理端口是 18080【改为】8080 端口，管理端口是 18443',
    '8080 端口，管理端口是 18080',
    '8443 端口，管理端口是 18443',
  ],
])('in a manual, a pair changes %s', (_what, answer, from, to) => {
  // The answer comes with plain line breaks in both rounds, so the second one shows that its
  // quotes are found in a text with CRLF too.
  for (const text of [MANUAL, MANUAL.replaceAll('\n', '\r\n')]) {
    const { content, changes, unplaced } = changedText(text, `${answer}\n【完】`, '改一下')
    // `from` is a string, so only its first occurrence is replaced. The function as replacement
    // keeps every "$" in `to` literal. Where both are empty, the manual is expected as it was.
    expect(content.replaceAll('\r\n', '\n')).toBe(MANUAL.replace(from, () => to))
    // CRLF comes out only where it went in, a pair whose two sides are equal counts as no change,
    // and even that pair is not reported as unplaced.
    expect([content.includes('\r'), changes > 0, unplaced]).toEqual([text.includes('\r'), from !== to, []])
  }
})

// The last column is the blank expected before the added sentence: one between English sentences,
// none behind "。" and none before Chinese text, even where the sentence ahead ends in a Latin full
// stop as in "15%.".
test.each([
  ['It ends in 2026.', 'It may be renewed.', ' '],
  ['工期到2026年。', '可以延长。', ''],
  ['单价为15%.', '可以调整。', ''],
])('behind "%s" goes on a sentence', (old, now, blank) => {
  // "Signed." goes on in the same line, so the addition has to land between two sentences and not
  // at the end of a paragraph.
  const text = `${old}${blank}Signed.\n`
  const { content } = changedText(text, `【原文】${old}【此后新增】${now}【完】`, '补一句')
  expect(content).toBe(text.replace(old, `${old}${blank}${now}`))
})

test('what stands in several places is changed in all where all are wanted, and a part of a figure is none of them', () => {
  const { content } = changedText(MANUAL, '【原文】8080【改为】8443【完】', '把8080全部改成8443')
  // The lookbehind leaves 18080 alone. The other three places change, those in the YAML and in the
  // formula included, because the wish says "全部".
  expect(content).toBe(MANUAL.replace(/(?<!1)8080/g, '8443'))
  // As often as it is given, each pair means one.
  const twice = '周一\n\n自习到九点。\n\n周二\n\n自习到九点。\n'
  const pairs = ['八', '十'].map(hour => `【原文】自习到九点。【改为】自习到${hour}点。`).join('\n')
  // The first `replace` turns the first "九" into "八", so the second one finds the "九" of Tuesday.
  // Two pairs with the same quote thus go to the first and the second place in order.
  expect(changedText(twice, pairs, '改时间').content).toBe(twice.replace('九', '八').replace('九', '十'))
})

test('a longer name takes the place of a short one, but not where it stands already', async () => {
  const lines = ['甲方（买方）：东江水厂', '甲方负责验收。', '逾期的，甲方可以解约。']
  // The first line holds the long name already and is wanted unchanged. Replacing blindly there
  // would give "甲方（买方）（买方）".
  const wanted = [lines[0], ...lines.slice(1).map(line => line.replace('甲方', '甲方（买方）'))]
  const [wish, answer] = ['正文里的甲方写成甲方（买方）', '【原文】甲方【改为】甲方（买方）【完】']
  expect(changedText(lines.join('\n\n'), answer, wish).content).toBe(wanted.join('\n\n'))
  // Put into its own result, the same answer changes nothing, and still the pair doesn't count as
  // one whose place was not found.
  expect(changedText(wanted.join('\n\n'), answer, wish)).toMatchObject({ changes: 0, unplaced: [] })
  expect(await paragraphsWith(lines, answer, wish)).toEqual(wanted)
})

/**
 * The cases address these lines by index: 2 is clause 7.3, 3 the next chapter and 4 the line with
 * the placeholder. A line put in at the front would shift all of them.
 */
const LEASE = [
  '七、维修',
  '7.2 房屋由甲方交付。',
  '7.3 甲方负责维修，费用由甲方承担。',
  '八、违约',
  '联系人：（待补充）',
]
const more = '7.4 乙方每年清洗一次空调。'

test.each([
  ['a clause under another number', `【原文】${LEASE[2]}【改为】${more}`, LEASE.toSpliced(3, 0, more)],
  ['a chapter behind the last clause', `【原文】${LEASE[2]}【改为】八、保密`, LEASE.toSpliced(3, 0, '八、保密')],
  ['a placeholder is filled', '【原文】（待补充）【改为】王芳', LEASE.with(4, '联系人：王芳')],
  ['the same number is the same clause', `【原文】${LEASE[2]}【改为】7.3 双方另议。`, LEASE.with(2, '7.3 双方另议。')],
  [
    'what counts on from another clause is that clause',
    `【原文】${LEASE[1]}【改为】7.3 房屋由甲方交付。\n【原文】${LEASE[2]}【改为】7.4 水费另议。`,
    LEASE.with(1, '7.3 房屋由甲方交付。').with(2, '7.4 水费另议。'),
  ],
  ['blanks alone', '【原文】八、违约【改为】八、违 约', LEASE.with(3, '八、违 约')],
  [
    'a sentence alone takes the place of another',
    `【原文】${LEASE[2]}【改为】保持清洁。`,
    LEASE.with(2, '7.3 保持清洁。'),
  ],
  ['“（已删除）” takes out a paragraph', `【原文】${LEASE[2]}【改为】（已删除）`, LEASE.toSpliced(2, 1)],
  ['“无” is a text', `【原文】${LEASE[4]}【改为】无`, LEASE.with(4, '无')],
  ['“无” is a text behind a label', '【原文】（待补充）【改为】无', LEASE.with(4, '联系人：无')],
  [
    'a sentence goes on in its paragraph',
    '【原文】维修，【此后新增】一周内修好，',
    LEASE.with(2, LEASE[2]!.replace('，', '，一周内修好，')),
  ],
])('adding takes nothing away: %s', async (_what, answer, wanted) => {
  // The same clauses are tried as plain text with blank lines between them and as Word paragraphs,
  // since both ways have to come to the same list.
  const text = `${LEASE.join('\n\n')}\n`
  expect(changedText(text, answer, '补充一条').content).toBe(`${wanted.join('\n\n')}\n`)
  expect(await paragraphsWith(LEASE, answer, '补充一条')).toEqual(wanted)
})

const AGENDA = ['1、成绩分析', '\u3000\u3000（1）总体情况', '2、作业安排']

// The second row leaves out the indent and gets that of the line it follows. The third follows a
// line without one and keeps its own; it is tried on plain text only.
test.each([
  ['\u3000\u3000（1）总体情况', '\u3000\u3000（2）薄弱学科', ''],
  ['（1）总体情况', '（2）薄弱学科', ''],
  ['2、作业安排', '\u3000\u3000（1）练习册', 'of a text'],
])('a new line is indented as its author writes it, or like its neighbour: %s, then %s', async (old, now, isOnly) => {
  const answer = `【原文】${old}\n【此后新增】${now}\n【完】`
  // `trim` takes off ideographic spaces too, so an indent of exactly two is wanted whether or not
  // the answer wrote it. For "（1）总体情况" the line is found at 1 and the new one goes in at 2.
  const wanted = AGENDA.toSpliced(AGENDA.findIndex(line => line.includes(old)) + 1, 0, `\u3000\u3000${now.trim()}`)
  expect(changedText(AGENDA.join('\n'), answer, '加一条').content).toBe(wanted.join('\n'))
  if (!isOnly) expect(await paragraphsWith(AGENDA, answer, '加一条')).toEqual(wanted)
})

// The slips are equal line by line, so only their headings can tell them apart. With equal
// headings it doesn't matter which one is filled in, and the first is taken. With "甲方" and "乙方" a
// guess could fill in the wrong party's slip, so the file stays as it was.
test('of two equal slips on a page the first is filled in, and of two that somebody can tell apart none', async () => {
  const slip = (who: string) => [who, '姓名：____', '日期：____']
  const answer = '【原文】姓名：____【改为】姓名：王浩\n【原文】日期：____【改为】日期：12月30日\n【完】'
  const page = (one: string, other: string) => [...slip(one), '- - - - - -', ...slip(other)]
  const filled = page('请假条', '请假条').with(1, '姓名：王浩').with(2, '日期：12月30日')
  expect(await paragraphsWith(page('请假条', '请假条'), answer, '填一张')).toEqual(filled)
  // To be sure, its author may quote all of it, with the line below.
  const whole = page('请假条', '请假条').slice(0, 4).join('\n')
  // Each `replace` fills the first gap that is left: the name goes into the first, and by then the
  // date finds only the second.
  const said = whole.replace('____', '王浩').replace('____', '12月30日')
  expect(await paragraphsWith(page('请假条', '请假条'), `【原文】${whole}【改为】${said}\n【完】`, '填一张')).toEqual(
    filled,
  )
  const others = page('甲方', '乙方')
  expect(await paragraphsWith(others, answer, '填一张')).toEqual(others)
})

test('of two equal forms, the line before says which one is filled in', async () => {
  const forms = ['单号：1', '姓名：____', '单号：2', '姓名：____']
  // "单号：2" stands in the document once and fixes the place. The name line behind it is then the
  // one at index 3, though an equal one stands earlier at index 1.
  const answer = '【原文】单号：2【改为】单号：3\n【原文】姓名：____【改为】姓名：王浩\n【完】'
  expect(await paragraphsWith(forms, answer, '填一张')).toEqual([...forms.slice(0, 2), '单号：3', '姓名：王浩'])
})

test('of equal lines below each other each pair means the next one', async () => {
  const card = '床号：  姓名：  关系：'
  const filled = (name: string) => `【原文】${card}【改为】${card.replace('姓名：', `姓名：${name}`)}`
  const answer = `${filled('周明')}\n${filled('刘芳')}\n【完】`
  // Two pairs quote the same card, so the first two of the three are filled in and the third stays
  // empty.
  const wanted = [...['周明', '刘芳'].map(name => card.replace('姓名：', `姓名：${name}`)), card]
  expect(await paragraphsWith([card, card, card], answer, '填两张')).toEqual(wanted)
})

// In the first row the new item is "2." and the one behind it keeps its own "2.": items that are
// typed as text are not counted anew. A line without a number, as in the last row, doesn't join
// the list and gets a paragraph of its own.
test.each([
  ['between two', '1.查指甲。', '2.查腕带。', ['1.查指甲。\n2.查腕带。\n2.查床栏。', '责任人：王芳']],
  ['at their end', '2.查床栏。', '3.查腕带。', ['1.查指甲。\n2.查床栏。\n3.查腕带。', '责任人：王芳']],
  ['unless it is no item', '2.查床栏。', '每周抽查。', ['1.查指甲。\n2.查床栏。', '每周抽查。', '责任人：王芳']],
])(
  'a new item stands in the paragraph that holds the others in lines of its own, %s',
  async (_where, old, now, wanted) => {
    // This closes the text element and sets a break, so one paragraph holds both items. It comes
    // back with a line break where the break element stands.
    const lines = ['1.查指甲。</w:t><w:br/><w:t>2.查床栏。', '责任人：王芳']
    expect(await paragraphsWith(lines, `【原文】${old}【此后新增】\n${now}\n【完】`, '加一条')).toEqual(wanted)
  },
)

test('a step more in a flow comes with its arrow', async () => {
  // An arrow stands behind "核对腕带" already. The added one must not be taken for it and dropped: the
  // new arrow leads to the new step, and the old one from there to "采血".
  const answer = '【原文】核对腕带【此后新增】\n↓\n\n询问是否空腹\n【完】'
  expect(await paragraphsWith(['核对腕带', '↓', '采血'], answer, '加一步')).toEqual([
    '核对腕带',
    '↓',
    '询问是否空腹',
    '↓',
    '采血',
  ])
})

// A tab between two entries looks like a row with two cells. The added line has to become a
// paragraph with a tab, like the one above it.
test('behind a line to sign on stands another one, and no table', async () => {
  const signed = (who: string) => `${who}：____________\t日期：________`
  const line = signed('甲方').replace('\t', '</w:t><w:tab/><w:t>')
  const text = `【原文】${signed('甲方')}【此后新增】${signed('见证人')}\n【完】`
  expect(await paragraphsWith([line], text, '加上见证人')).toEqual([signed('甲方'), signed('见证人')])
})

const SIGNED = '甲方（盖章）：        签字日期：2027年3月1日'

// The first answer quotes the label alone, which also begins the sentence "签字日期以盖章为准。". Its new
// text gives a date, so the entry with a date is meant and the sentence stays.
test.each([
  '【原文】签字日期【改为】签字日期：2027年3月4日\n【完】',
  '【原文】签字日期：2027年3月1日【改为】签字日期：2027年3月4日\n【完】',
])('of several entries in one line, only the meant one changes: %j', answer => {
  const text = `协议\n\n签字日期以盖章为准。\n\n${SIGNED}\n`
  // "1日" stands in the text only once, at the end of the entry, so this `replace` can't touch the
  // sentence above.
  expect(changedText(text, answer, '签字日期往后推三天').content).toBe(text.replace('1日', '4日'))
})

// Without a number in the new text, "2. " stays if the words differ. If the words are the same, as
// with "赵敏", the missing number is the change itself and it goes. A mark of another kind, such as
// "②", "B." or "-", takes its place.
test.each([
  ['【原文】2. 赵敏【改为】周涛', '2. 周涛'],
  ['【原文】2. 赵敏【改为】赵敏', '赵敏'],
  ['【原文】2. 赵敏【改为】②周涛', '②周涛'],
  ['【原文】2. 赵敏【改为】B. 周涛', 'B. 周涛'],
  ['【原文】2. 赵敏【改为】- 周涛', '- 周涛'],
])('an item that says something else keeps its number: %s', (answer, now) => {
  expect(changedText('值班\n\n1. 张伟\n2. 赵敏\n', `${answer}\n【完】`, '第2班换人').content).toBe(
    `值班\n\n1. 张伟\n${now}\n`,
  )
})

// There is no 【原文】 in these answers, so `passagesIn` finds no pair. The text has to stay as it is,
// and the answer comes back whole as unplaced.
test.each(['签字日期：2027年3月4日', '2027年3月4日'])(
  'whoever answers one entry alone is asked where it stands: %j',
  answer => {
    const text = `协议\n\n签字日期以盖章为准。\n\n${SIGNED}\n`
    expect(changedText(text, answer, '签字日期往后推三天')).toMatchObject({ content: text, unplaced: [answer] })
  },
)

/**
 * Empty cells are nothing but tabs next to each other: "Total" has two of them before its price.
 * Collapsing or trimming tabs would move figures into another column.
 */
const ORDER =
  'Order\n\nItem\tNumber\tRemarks\tPrice\nPump\t2\tin stock\t£400\nValve\t5\t\t£95\nTotal\t\t\t£495\n\nThanks.\n'

// The first answer writes one tab less than the row has, and £555 still has to stand below
// "Price". In the third, "Pump" is taken out and added again behind "Valve", so the deletion must
// not take the new row as well.
test.each([
  ['a total keeps its column', '【原文】Total\t\t\t£495【改为】Total\t\t£555', ORDER.replace('£495', '£555')],
  [
    'a row more',
    '【原文】Valve\t5\t\t£95【此后新增】Filter\t3\t\t£20',
    ORDER.replace('£95\n', '£95\nFilter\t3\t\t£20\n'),
  ],
  [
    'rows in another order',
    '【原文】Pump\t2\tin stock\t£400【改为】（删除）\n【原文】Valve\t5\t\t£95【此后新增】Pump\t2\tin stock\t£400',
    ORDER.replace(/(Pump.*\n)(Valve.*\n)/, '$2$1'),
  ],
  [
    'a free cell among others',
    '【原文】Valve\t5\t\t£95【改为】Valve\t5\tnext week\t£95',
    ORDER.replace('5\t\t', '5\tnext week\t'),
  ],
])('in a table with tabs: %s', (_what, answer, wanted) => {
  const { content, unplaced } = changedText(ORDER, answer, 'change the order')
  expect([content, unplaced]).toEqual([wanted, []])
})

test('a table that comes in another order and with one more column is the one that its author wrote', () => {
  const head = 'We hear from you\tCharge\tOf £1,000'
  const [first, second, last] = [
    'over 70 days before departure\tthe deposit\t£200',
    '70 to 8 days before\t30%\t£300',
    '7 days before or later\t100%\t£1,000',
  ]
  // The rows come in reverse, each has one more cell, and "departure" is gone from one of them. No
  // row is left as it was, so the pair has to be taken as a whole table.
  const now = [
    `${head}\tOf £2,000`,
    `${last}\t£2,000`,
    `${second}\t£600`,
    'over 70 days before\tthe deposit\t£200\t£200',
  ].join('\n')
  const table = [head, first, second, last].join('\n')
  const text = `Charges\n\n${table}\n\nThanks.\n`
  const { content, unplaced } = changedText(
    text,
    `【原文】${table}\n【改为】${now}`,
    'the shortest notice on top, and a column for £2,000',
  )
  expect([content, unplaced]).toEqual([text.replace(table, now), []])
})

// In the lease, another number at the front made a new clause. Here an addition takes the number
// 第十条, so the pair that turns the old one into 第十一条 rewords it, although the date differs too. The
// old wording must not stay beside it.
test('a clause whose number goes to a new one is reworded, whatever it says now', () => {
  const text = '第九条　每月抽盘。\n\n第十条　本制度自2025年1月1日起施行。\n'
  // No 【完】 stands at the end. `withoutTalk` then looks for closing words behind the last pair, but
  // never takes away the only line, so the clause stays whole.
  const answer =
    '【原文】第九条　每月抽盘。【此后新增】\n第五章　化学品\n\n第十条　存放在三号库。\n【原文】第十条　本制度自2025年1月1日起施行。【改为】第十一条　本制度自2027年1月1日起施行。'
  expect(changedText(text, answer, '加一章化学品').content).toBe(
    '第九条　每月抽盘。\n\n第五章　化学品\n\n第十条　存放在三号库。\n\n第十一条　本制度自2027年1月1日起施行。\n',
  )
})

test('lines of a letter stand as close as its others, and "(a)" is that item, whatever it says now', () => {
  // Within a letter the lines follow each other directly, and a blank line stands only between
  // letters. The new letter begins behind a blank line, which `passagesIn` keeps as `isApart`, and
  // its own two lines have to stay close.
  const text = 'LETTERS\n\n1. Ann, Mill Lane\nThe bus is late.\n\n(a) advice on licences;\n'
  const answer =
    '【原文】The bus is late.【此后新增】\n\n2. Ted, Pike Lane\nThe lights are on.\n【原文】(a) advice on licences;【改为】(a) four meetings;'
  expect(changedText(text, answer, 'add a letter').content).toBe(
    'LETTERS\n\n1. Ann, Mill Lane\nThe bus is late.\n\n2. Ted, Pike Lane\nThe lights are on.\n\n(a) four meetings;\n',
  )
})

// Level 1 is a heading and level 0 a plain paragraph. Both carry their number apart from the text,
// so it is the number that marks the chapter in either case.
test.each([1, 0])(
  'where Word counts the chapters, a new one is the next, and what is added in a cell stays in it: %s',
  level => {
    const lines = [
      { text: 'Pictures', level, number: '5 ' },
      { text: 'Readers are paid.', level: 0 },
      { text: 'Records', level, number: '6 ' },
      { text: 'Reason\tSigned: ____', level: 0, cells: ['Reason', 'Signed: ____'] },
    ]
    // These passages go straight to the plan, without `passagesIn`, so they have to be in the form
    // it gives: `isMore` on an addition, and no labels.
    const passages = [
      { old: 'Readers are paid.', now: '6 Online\nLinks go on names.', isMore: true as const },
      { old: '6 Records', now: '7 Records' },
      { old: 'Signed: ____', now: 'He is ill.\nSigned: ____' },
    ]
    const { version } = planOfPassages(lines, passages, linesIn, 'a new chapter')
    // "6 Online" is split into number and text. "Records" still has its 6 here although its pair
    // says 7, because the number isn't typed text but counted by Word. The last line stays one
    // line: the break stands inside its second cell, behind the tab.
    expect(version.map(({ text, level, number }) => [text, level, number?.trim()])).toEqual([
      ['Pictures', level, '5'],
      ['Readers are paid.', 0, undefined],
      ['Online', level, '6'],
      ['Links go on names.', 0, undefined],
      ['Records', level, '6'],
      ['Reason\tHe is ill.\nSigned: ____', 0, undefined],
    ])
  },
)

const ROWS = '| What | How |\n|---|---|\n| battery | above 30% |'
/**
 * The quote begins with "a) ", which the line below holds in `number` and not in `text`. It is
 * found only if both are read together.
 */
const ITEM = 'a) battery above 30%;'

// The item may be deleted by one pair while the table comes behind "Check:", or be replaced by the
// table directly. Both have to end in the same lines.
test.each([
  [
    [
      { old: 'Check:', now: ROWS, isMore: true as const },
      { old: ITEM, now: '' },
    ],
  ],
  [[{ old: ITEM, now: ROWS }]],
])('what becomes a table is gone: %j', passages => {
  const lines = [
    { text: 'Check:', level: 0 },
    { text: 'battery above 30%;', level: 0, number: 'a) ' },
  ]
  const { plan, version } = planOfPassages(lines, passages, linesIn, 'make it a table')
  expect(version.map(({ text }) => text)).toEqual(['Check:', 'What\tHow', 'battery\tabove 30%'])
  // The index counts in the old lines, where 1 is the item. The rule below the table's head gives
  // no line in the version.
  expect([...plan.removed]).toEqual([1])
})

test('a comment that is quoted to be deleted goes, and others stay', async () => {
  const comment = (id: number, text: string) =>
    `<w:comment w:id="${id}" w:author="罗敏"><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:comment>`
  const marked = (id: number, text: string) =>
    `<w:p><w:commentRangeStart w:id="${id}"/><w:r><w:t>${text}</w:t></w:r><w:commentRangeEnd w:id="${id}"/><w:r><w:commentReference w:id="${id}"/></w:r></w:p>`
  const file = writeWordXml(join(scratchDir(), '报告.docx'), marked(0, '测定6次。') + marked(1, '回收率95%。'), {
    comments: `<w:comments xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${comment(0, '至少7次')}${comment(1, '三位有效数字')}</w:comments>`,
  })
  // The first pair changes the very words that the second one quotes as the place of the comment.
  // The quote gives them as they were before, so it has to be found regardless of the other
  // change.
  const text = '【原文】测定6次。【改为】测定7次。\n【原文】【批注】「测定6次。」：至少7次【改为】（删除）\n【完】'
  const change = changedWordFile({ file, version: { text }, wish: '按批注改，改完去掉' })
  const pieces: Uint8Array[] = []
  // Stepped by hand because `unplaced` is in the value returned at the end, which comes with
  // `done`.
  let step = await change.next()
  for (; !step.done; step = await change.next()) pieces.push(step.value)
  expect(step.value.unplaced).toEqual([])
  const parts = unzipSync(Buffer.concat(pieces))
  // All parts of the archive are searched, as a comment has its text in one and its marks in
  // another. `<w:comments` itself has no `w:id` and doesn't match.
  const all = Object.keys(parts).flatMap(
    name => strFromU8(parts[name]!).match(/<w:comment(?:\w+)? [^<>]*w:id="\d"/g) ?? [],
  )
  // What is left is the text, the start, the end and the reference of comment 1. Any mark of
  // comment 0 would show as a "0" here, pointing to nothing.
  expect(all.map(mark => mark.at(-2))).toEqual(['1', '1', '1', '1'])
})

const NOTED = [1, 2, 3].map(
  id =>
    `<w:footnote w:id="${id}"><w:p><w:r><w:footnoteRef/></w:r><w:r><w:t> 见第${id}页。</w:t></w:r></w:p></w:footnote>`,
)
/**
 * The full stop has a run of its own behind the reference, so the text reads "甲[注1]。" and a change
 * has to get past the mark to reach it.
 */
const noted = (text: string, id: number) =>
  `<w:p><w:r><w:t>${text}</w:t></w:r><w:r><w:footnoteReference w:id="${id}"/></w:r><w:r><w:t>。</w:t></w:r></w:p>`

// In the expected text each note stands behind the paragraph that refers to it. The numbers are
// counted by position: once 乙 loses its note, 丙 goes from 注3 to 注2, but its note still says
// "见第3页。".
test.each([
  [
    'another text',
    '【原文】[注2] 见第2页。【改为】[注2] 见第7页。',
    '甲[注1]。|[注1] 见第1页。|乙[注2]。|[注2] 见第7页。|丙[注3]。|[注3] 见第3页。',
  ],
  [
    'another page alone',
    '【原文】第2页【改为】第7页',
    '甲[注1]。|[注1] 见第1页。|乙[注2]。|[注2] 见第7页。|丙[注3]。|[注3] 见第3页。',
  ],
  [
    'one less',
    '【原文】乙[注2]。【改为】乙。\n【原文】[注2] 见第2页。【改为】（删除）',
    '甲[注1]。|[注1] 见第1页。|乙。|丙[注2]。|[注2] 见第3页。',
  ],
  [
    'a new one in a new paragraph',
    '【原文】丙[注3]。【此后新增】丁[^4]，戊。\n\n[^4]: 见《合同法》。',
    '甲[注1]。|[注1] 见第1页。|乙[注2]。|[注2] 见第2页。|丙[注3]。|[注3] 见第3页。|丁[注4]，戊。|[注4] 见《合同法》。',
  ],
  [
    'a new one further up, and new numbers for the others',
    '【原文】甲[注1]。【改为】甲[注1]。己[注2]。\n[注2] 见附件。\n【原文】乙[注2]。\n[注2] 见第2页。【改为】乙[注3]。\n[注3] 见第2页。\n【原文】丙[注3]。【改为】丙[注4]。',
    '甲[注1]。己[注2]。|[注1] 见第1页。|[注2] 见附件。|乙[注3]。|[注3] 见第2页。|丙[注4]。|[注4] 见第3页。',
  ],
  [
    'more text behind one',
    '【原文】乙[注2]。【改为】乙[注2]，有改动。\n【原文】丙[注3]。【改为】丙[注3]。丁。',
    '甲[注1]。|[注1] 见第1页。|乙[注2]，有改动。|[注2] 见第2页。|丙[注3]。丁。|[注3] 见第3页。',
  ],
  [
    'a new one behind the last',
    '【原文】丙[注3]。【改为】丙[注3]，丁[注4]。\n【原文】[注3] 见第3页。【此后新增】[注4] 见附件。',
    '甲[注1]。|[注1] 见第1页。|乙[注2]。|[注2] 见第2页。|丙[注3]，丁[注4]。|[注3] 见第3页。|[注4] 见附件。',
  ],
  [
    'as Markdown has them, in English',
    '【原文】[^2] 见第2页。【改为】[^2] 见第7页。',
    '甲[^1]。|[^1] 见第1页。|乙[^2]。|[^2] 见第7页。|丙[^3]。|[^3] 见第3页。',
  ],
])('footnotes: %s', async (_case, text, expected) => {
  // Decided by the expected text, not by the answer: the case that adds "[^4]" runs without the
  // variable and wants "[注4]".
  if (expected.includes('^')) vi.stubEnv('QUOR_VANE_LANG', 'en')
  const body = ['甲', '乙', '丙'].map((each, at) => noted(each, at + 1)).join('')
  const file = writeWordXml(join(scratchDir(), '备忘录.docx'), body, {
    footnotes: `<w:footnotes xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${NOTED.join('')}</w:footnotes>`,
  })
  const change = changedWordFile({ file, version: { text }, wish: '改脚注' })
  const pieces: Uint8Array[] = []
  let step = await change.next()
  for (; !step.done; step = await change.next()) pieces.push(step.value)
  expect(step.value.unplaced).toEqual([])
  writeFileSync(file, Buffer.concat(pieces))
  expect((await readWordText(file)).text.split(/\n+/).filter(Boolean).join('|')).toBe(expected)
  const marks = strFromU8(unzipSync(readFileSync(file))['word/document.xml']!).matchAll(/Reference w:id="(\d+)"/g)
  const ids = Array.from(marks, ([, id]) => Number(id))
  // Read in the order of the document, the ids must not go down. A new note further up therefore
  // can't simply get the next free id.
  expect(ids).toEqual(ids.toSorted((one, other) => one - other))
})

// The file is written without a footnotes part, so that part has to be made as well. Reading the
// result back shows that reference and note belong together.
test('a first footnote comes into a file that had none', async () => {
  const file = writeWordXml(join(scratchDir(), '备忘录.docx'), '<w:p><w:r><w:t>甲。</w:t></w:r></w:p>')
  const text = '【原文】甲。【改为】甲[注1]。\n[注1] 见附件。'
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '加脚注' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  expect((await readWordText(file)).text.split(/\n+/).filter(Boolean)).toEqual(['甲[注1]。', '[注1] 见附件。'])
})

// In the first pair the two sides differ in their brackets, so these change along with "m²" and
// "CO₂". In the second, both sides have straight quotes and narrow brackets where the document has
// others: that is no wish, and only 甲 becomes 丙.
test('another form of a sign comes where the two passages of a pair differ in it, and nowhere else', async () => {
  const lines = ['共30 m2（含抽检），排放CO2。', '说“甲”（乙）。']
  const answer =
    '【原文】共30 m2（含抽检），排放CO2。【改为】共30 m²(含抽检)，排放CO₂。\n【原文】说"甲"(乙)。【改为】说"丙"(乙)。'
  expect(await paragraphsWith(lines, answer, '单位和化学式写规范')).toEqual([
    '共30 m²(含抽检)，排放CO₂。',
    '说“丙”（乙）。',
  ])
})

test('what comes behind two clauses stands behind both, also where these change places', async () => {
  const [one, other] = ['甲方负责巡视。', '乙方每周清洁。']
  // The addition quotes the line that the second pair moves to the front. Following it there would
  // put the new sentence between the two clauses, while it belongs behind both.
  const answer = `【原文】${other}【此后新增】双方共同验收。\n【原文】${one}\n${other}【改为】${other}\n${one}\n【完】`
  expect(await paragraphsWith([one, other], answer, '换个顺序')).toEqual([other, one, '双方共同验收。'])
})

// "四" above the table goes on counting from a new third item. That must not draw "3. 会诊" below the
// table: it follows the item it was quoted with.
test('a new item stands below the last one, and not below the table that is counted on', () => {
  const form = (items: string) => `${items}\n\n| 四、转归 | 签名 |\n| --- | --- |\n| 好转 | 王芳 |\n`
  const answer = '【原文】2. 翻身【此后新增】3. 会诊'
  expect(changedText(form('1. 气垫\n2. 翻身'), answer, '加一条').content).toBe(form('1. 气垫\n2. 翻身\n3. 会诊'))
})

test('a new table needs no style that the document lacks', async () => {
  const file = writeWordXml(join(scratchDir(), '合同.docx'), '<w:p><w:r><w:t>签字：</w:t></w:r></w:p>')
  const text = '【原文】签字：【此后新增】附件一\n\n| 名称 | 数量 |\n|---|---|\n| 毛巾 | 3 |'
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '加附件一' })) pieces.push(piece)
  const body = strFromU8(unzipSync(Buffer.concat(pieces))['word/document.xml']!)
  // The head has to be bold by its own run properties, since the file brings no style that could
  // do it.
  expect(body).toMatch(/<w:b\/>.*名称/)
  expect(body).not.toContain('<w:pStyle')
})

test("what the other side has inserted isn't said to be theirs once it is reworded", async () => {
  const inserted = (text: string) =>
    `<w:ins w:id="1" w:author="何律师" w:date="2026-12-18T09:30:00Z"><w:r><w:t>${text}</w:t></w:r></w:ins>`
  const body = `<w:p><w:r><w:t>期限</w:t></w:r>${inserted('三年')}<w:r><w:t>，期满</w:t></w:r>${inserted('续签')}</w:p>`
  const file = writeWordXml(join(scratchDir(), '协议.docx'), body)
  const text = '【原文】期限三年，期满续签【改为】期限四年，期满续签'
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '四年' })) pieces.push(piece)
  const now = strFromU8(unzipSync(Buffer.concat(pieces))['word/document.xml']!)
  // Each author is paired with the next text behind the name. 四年 replaces part of the first
  // insertion and so has the program as its author, while 续签 is quoted unchanged and stays with
  // the one who inserted it.
  expect(Array.from(now.matchAll(/w:author="(.*?)".*?<w:t\b.*?>(.*?)</g), ([, who, said]) => [who, said])).toEqual([
    ['Oltrane', '四年'],
    ['何律师', '续签'],
  ])
})

// The run beside it has an empty `<w:rPr/>`. The bold words need properties of their own in full,
// and mustn't be lost or cut off where that empty element is copied.
test('a new line with bold words stands whole beside one that python-docx has written', async () => {
  const file = writeWordXml(join(scratchDir(), '合同.docx'), '<w:p><w:r><w:rPr/><w:t>第一条。</w:t></w:r></w:p>')
  const text = '【原文】第一条。【此后新增】**附件**如下。'
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '加附件' })) pieces.push(piece)
  const body = strFromU8(unzipSync(Buffer.concat(pieces))['word/document.xml']!)
  expect(body).toContain('<w:r><w:rPr><w:b/><w:bCs/></w:rPr><w:t xml:space="preserve">附件</w:t></w:r>')
})

test('a new question stands as close to its answer as others do', () => {
  const text = '# 问答\n\n以下为常见问题。\n\n**问：能上网吗？**\n答：可以。\n\n祝早日康复。\n'
  // `passagesIn` takes both leading breaks off the new text and keeps them as `isApart`. The blank
  // line before the question comes back from that, while the single break before its answer stays
  // in the text.
  const added = '\n\n**问：能停车吗？**\n答：能。'
  expect(changedText(text, `【原文】答：可以。【此后新增】${added}`, '加一个问题').content).toBe(
    text.replace('可以。', `可以。${added}`),
  )
})
