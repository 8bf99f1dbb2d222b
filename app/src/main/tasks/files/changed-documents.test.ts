/** The user's own document, or an earlier result, over models that have no scripts: what they write becomes a change of it. */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { utils, write } from '@e965/xlsx'
import { expect, test, vi } from 'vitest'
import { callTools, type ModelRequest, type Reply, startModelServer } from '../../../../test/support/model-server'
import { writePicture } from '../../../../test/support/pictures'
import { scratchDir } from '../../../../test/support/scratch'
import { writeFiles } from '../../../../test/support/skills'
import { taskRunner } from '../../../../test/support/task-runner'
import { paragraphsOf, withDocx } from '../../../../test/support/word'
import { NEW_PAGE_MARK } from '../../../shared/new-page'
import type { StartTaskParams } from '../../../shared/tasks'

/**
 * Tests address these by index: 2 is the delivery clause, 3 the price, and 4 the line for the
 * seal, before which new clauses are expected.
 */
const LINES = [
  '采购合同',
  '第一条 甲方向乙方采购水泵十台。',
  '第二条 乙方应在六十日内交货。',
  '第三条 合同总价4200元。',
  '甲方（盖章）：',
]
/** With a bold name in each clause, so that it holds more than text. */
function contractIn(folder: string, texts = LINES): string {
  const file = join(folder, '合同.docx')
  // The first three characters become a bold run and the rest a second one, so "第二条 乙方…" is split
  // behind "第二条". A change that rebuilt the paragraph from bare text would lose that split, which
  // boldIn shows.
  const lines = `
for text in json.loads(args[1]):
    p = d.add_paragraph()
    p.add_run(text[:3]).bold = True
    p.add_run(text[3:])
d.save(args[0])`
  withDocx(null, lines, file, JSON.stringify(texts))
  return file
}
/** Goes on at each look at the document. */
async function through({ run, eventsOf }: ReturnType<typeof taskRunner>, params: Partial<StartTaskParams>) {
  const { id, round } = run.startTask({ mode: 'manual', message: '', ...params })
  const isOver = () => {
    run.confirmStep(id, 'continue')
    // The events of earlier rounds stay in the list, so the number of endings is held against the
    // number of this round. With a mere search for an ending, a second round would seem over
    // before it began.
    return eventsOf(id).filter(({ taskEnd }) => taskEnd).length === round
  }
  await vi.waitUntil(isOver, { timeout: 60_000, interval: 10 })
  return run.getTask(id)
}
/**
 * This reads the first run of each paragraph, so it fits results in which no paragraph is without
 * runs, such as the clauses from contractIn.
 */
const boldIn = (file: string) => withDocx<string[]>(file, 'show([p.runs[0].text for p in d.paragraphs])')
/**
 * A model that has set no marks is asked what its answer is meant for, and which lines of it are the text, and then for
 * the changes that its version leaves unclear.
 */
const whenAsked =
  (meant: string, replies: readonly Reply[], changes = '无') =>
  ({ body: { messages } }: ModelRequest): Reply => {
    // The first message tells which kind of question it is, and the last one holds the question's
    // text.
    const isAsked = /是不是要写进文件|还是代替全文/.test(messages[0]!.content)
    // The question about lines numbers them as "3| 采购合同". The range runs from the contract's title
    // to its seal line, over line breaks thanks to the s flag. An answer that holds one clause has
    // no such pair of lines, and falls through to the replies below.
    const [, first, last] = /哪几行.*?(\d+)\| 采购合同.*\n(\d+)\| 甲方（盖章）/s.exec(messages.at(-1)!.content) ?? []
    if (first) return [`${first}-${last}`]
    if (messages[0]!.content.includes('一份文件要怎么改')) return [changes]
    // The reply is chosen by how many assistant messages the conversation holds, and the last one
    // is repeated after that. No counter is kept, so the questions asked in between don't shift
    // the order.
    return isAsked
      ? [meant]
      : replies[Math.min(messages.filter(({ role }) => role === 'assistant').length, replies.length - 1)]!
  }
/**
 * The term of sixty days stands in one clause, so this differs from LINES at index 2 alone.
 */
const changed = LINES.map(line => line.replace('六十日', '三十日'))
/**
 * The quoted passage leaves out "第二条 ", so it has to be found inside a paragraph, and the bold
 * number before it has to survive.
 */
const PAIR = '【原文】乙方应在六十日内交货。【改为】乙方应在三十日内交货。'
const saved = (content: string): Reply => callTools(['save_file', { path: '合同.docx', content }])

test.each([
  ['pairs of passages', ['【原文】乙方应在六十日内交货。【改为】乙方应在三十日内交货。【完】'], []],
  ['the clause alone', ['第二条 乙方应在三十日内交货。'], []],
  ['the clause, behind a first try,', ['先写：第二条 三十日。不对，要写全。\n\n第二条 乙方应在三十日内交货。'], []],
  ['the whole text', [`好的，以下是修改后的全文：\n\n${changed.join('\n\n')}`], []],
  [
    'the whole text, behind what was found,',
    [`第二条的交期太长，其余无误。改好的合同：\n\n${changed.join('\n\n')}`],
    [],
  ],
  ['the clause alone, by a model that could have saved it', ['第二条 乙方应在三十日内交货。'], ['写作']],
  ['a file with the clause', saved(changed[2]!), ['写作']],
  ['a file with the whole text', saved(changed.join('\n')), ['写作']],
] as [string, Reply, string[]][])('%s changes one clause of the attached contract', async (_what, reply, skillIds) => {
  // The second reply is for the models with tools, which speak again after save_file. The others
  // are done with the first one.
  const replies = [reply, ['已修改并保存。']]
  await using server = await startModelServer(whenAsked('change', replies, PAIR))
  const desk = scratchDir()
  const file = contractIn(desk)
  const original = readFileSync(file)
  const attachments = [{ name: '合同.docx', path: file }]
  const task = await through(taskRunner(server), { message: '交货期改成三十日', attachments, skillIds })
  const { projectDir, finalText, status } = task
  const inFolder = join(projectDir, '合同.docx')
  // A step that saves through its tool leaves the result in the project folder, and a bare answer
  // changes the attached file in place. Which of them happened is read from the disk.
  const result = existsSync(inFolder) ? inFolder : file
  expect([status, paragraphsOf(result)]).toEqual(['done', changed])
  expect(boldIn(result)).toEqual(LINES.map(line => line.slice(0, 3)))
  expect(finalText).toContain(`本步写出的改动已写入 ${result}`)
  // The bytes of the original must survive on both routes: a result in the project leaves the
  // attachment untouched, and a change in place names a copy of the earlier file in its final
  // text.
  if (result === inFolder) expect(readFileSync(file).equals(original)).toBe(true)
  else {
    const [, copy] = /改动前的原件在：(.+)）/.exec(finalText)!
    expect(readFileSync(copy!).equals(original)).toBe(true)
  }
  // The text that was saved for the document must not stay behind as a file of changes once it has
  // been worked in.
  expect(readdirSync(projectDir).filter(name => name.endsWith('.改动.md'))).toEqual([])
})

test.each([
  ['【原文】六十日内交货。\n【改为】三十日内交货。\n\nLet me know if you need anything else.'],
  ['【原文】乙方应在六十日内交货。\n【改为】乙方应在三十日内交货。\n\n如果还有其他需要，请随时告诉我。'],
])('what is said behind a change stays out of the document: %s', async answer => {
  // The talk is the last line, behind the pair and a blank line.
  const talk = answer.split('\n').at(-1)!
  // A question that quotes this line alone gets "neither", and the others get "change". So the
  // remark is judged apart from the pair, and dropped without losing the change in front of it.
  await using server = await startModelServer(request =>
    whenAsked(request.body.messages.at(-1)!.content.includes(`文字：\n${talk}`) ? 'neither' : 'change', [[answer]])(
      request,
    ),
  )
  const file = contractIn(scratchDir())
  const attachments = [{ name: '合同.docx', path: file }]
  await through(taskRunner(server), { message: '交货期改成三十日', attachments })
  expect(paragraphsOf(file)).toEqual(changed)
})

test.each([
  ['**原文：**\n乙方应在六十日内交货。\n\n**修改后：**\n乙方应在三十日内交货。', changed[2]],
  ['Current: 乙方应在六十日内交货。\nUpdated: 乙方应在三十日内交货。', changed[2]],
  ['1. 交期\n   From: "乙方应在六十日内交货。"\n   To: "乙方应在三十日内交货。"', changed[2]],
  ['第一批：六十日内交货。\n第二批：三十日内交货。', '第二条 第一批六十日、第二批三十日内交货。'],
  ['修改如下：\n\n- 乙方应在六十日内交货。\n+ 乙方应在三十日内交货。', changed[2]],
  ['| 原内容 | 修改后 |\n| --- | --- |\n| 乙方应在六十日内交货。 | 乙方应在三十日内交货。 |', changed[2]],
  ['{"修改": [\n{"原文": "乙方应在六十日内交货。", "修改后": "乙方应在三十日内交货。"}\n]}', changed[2]],
  ['已调整：\n- 交货期：六十日 → 三十日', changed[2]],
])('who seems to show a change under labels of its own says what the change is: %s', async (answer, clause) => {
  // The model's own pair always quotes the whole second clause, whatever labels the answer had.
  // The row with 第一批 and 第二批 shows why it is asked: its two lines look like old and new, but both
  // are text, and the clause it names holds both terms.
  await using server = await startModelServer(whenAsked('change', [[answer]], `【原文】${LINES[2]}【改为】${clause}`))
  const file = contractIn(scratchDir())
  await through(taskRunner(server), { message: '交货期改成三十日', attachments: [{ name: '合同.docx', path: file }] })
  expect(paragraphsOf(file)).toEqual(LINES.with(2, clause!))
})

test('who wants all of a new text added has no need to write it twice, and what it says of the rest stays out', async () => {
  // The second paragraph is a remark about the clauses that follow. It must not be added along
  // with the new one.
  const answer = '第四条 乙方应在六十日内交货前通知甲方。\n\n（原第四条顺延，其余内容不变）'
  // The words in round brackets stand for the text that the model has already written. The pair
  // thus gives the place, and the answer gives the words.
  const changes = `【原文】${LINES[3]}【此后新增】（新写的内容）【完】`
  await using server = await startModelServer(whenAsked('change', [[answer]], changes))
  const file = contractIn(scratchDir())
  await through(taskRunner(server), { message: '加一条通知', attachments: [{ name: '合同.docx', path: file }] })
  // The new clause goes in at index 4, behind the price and before the seal line.
  expect(paragraphsOf(file)).toEqual(LINES.toSpliced(4, 0, answer.split('\n')[0]!))
})

test.each([[[]], [['写作']]])(
  'where nobody says what a list of changes is for, the contract stays, and its user is told: %s',
  async skillIds => {
    const list = '- 交货期：六十日 → 三十日'
    // The list is the answer and also the reply to the question what it changes. So no pair of
    // passages ever comes, and no place for the change can be settled.
    const replies: Reply[] = skillIds.length > 0 ? [saved(list), ['已保存。']] : [[list]]
    await using server = await startModelServer(whenAsked('change', replies, list))
    const file = contractIn(scratchDir())
    const attachments = [{ name: '合同.docx', path: file }]
    const task = await through(taskRunner(server), { message: '交货期改成三十日', attachments, skillIds })
    // With the skill, the saved file is looked for in the project. It has to hold the unchanged
    // clauses there, too, and not the list.
    const result = skillIds.length > 0 ? join(task.projectDir, '合同.docx') : file
    expect(paragraphsOf(result)).toEqual(LINES)
    expect(task.finalText).toContain('里没有这些改动')
  },
)

test.each([
  ['a question', '交货期是多久？', '第二条规定，乙方应在六十日内交货，也就是两个月。'],
  ['a summary', '总结一下这份合同', '水泵十台，4200元，六十日内交货。'],
  ['advice', '给我一些修改建议', '原文：第二条 乙方应在六十日内交货。\n修改为：第二条 乙方应在三十日内交货。'],
  ['a bare claim', '交货期改成三十日', '已按要求修改合同并保存。'],
  [
    'a letter that quotes two versions',
    '写信说明第二条的改动',
    '第二条改动如下：\n【原文】乙方应在六十日内交货。【改为】乙方应在三十日内交货。',
  ],
])('%s changes nothing, and nobody is told that it did', async (what, message, answer) => {
  await using server = await startModelServer(whenAsked('neither', [[answer]]))
  const file = contractIn(scratchDir())
  const original = readFileSync(file)
  const attachments = [{ name: '合同.docx', path: file }]
  const { finalText } = await through(taskRunner(server), { message, attachments })
  expect(readFileSync(file).equals(original)).toBe(true)
  // An answer that is meant for no document is shown as it was written. For the letter this
  // includes its labels, which are part of what it quotes.
  expect(finalText.startsWith(answer)).toBe(true)
  // Of these answers one says that work was done, so that one alone gets the note that no file was
  // changed.
  expect(finalText.includes('本步没有改动文件')).toBe(what === 'a bare claim')
})

test.each([
  ['已按要求修改合同并保存。', '本步没有改动文件'],
  ['合同第二条现在写的是三十日。', '没能确定这段回答是不是要写进文件'],
])('a claim gets into no document, even if its model says that it is for one: %s', async (claim, note) => {
  // The replies go by the order of requests: the claim, the word that it is for the document, and
  // then that none of its lines are the text. In the second row this leaves the matter undecided,
  // and the note says so.
  const answers = [claim, 'change', 'none']
  await using server = await startModelServer(({ index }) => [answers[index]!])
  const file = contractIn(scratchDir())
  const attachments = [{ name: '合同.docx', path: file }]
  const { finalText } = await through(taskRunner(server), { message: '交货期改成三十日', attachments })
  expect(paragraphsOf(file)).toEqual(LINES)
  expect(finalText).toContain(note)
})

const THIRD = LINES.map(line => line.replace('六十日', '九十日'))
/**
 * The mark between the two contracts begins a page. In the Word file it shows as an empty
 * paragraph, which is the '' in the expected lines.
 */
const TWO = [...changed, NEW_PAGE_MARK, ...THIRD].join('\n\n')
/**
 * The first contract is told by its one change, and the second is added behind the last line,
 * beginning with the page mark. lettersIn splits at that mark, so the result is the same as for
 * TWO, in which both stand whole.
 */
const ONE_MORE = `${PAIR}\n【原文】${LINES.at(-1)}\n【此后新增】${[NEW_PAGE_MARK, ...THIRD].join('\n\n')}`

test.each<[string, string, string, string, string[]]>([
  ['the contract', '合同.docx', PAIR, '合同.docx', changed],
  ['the contract, misnamed a little', '《合同》', PAIR, '合同.docx', changed],
  ['a new contract after its form', '李四合同.docx', PAIR, '李四合同.docx', changed],
  [
    'two contracts after its form, each on a page of its own',
    '两份.docx',
    TWO,
    '两份.docx',
    [...changed, '', ...THIRD],
  ],
  ['two of which the first is told by its change', '两份.docx', ONE_MORE, '两份.docx', [...changed, '', ...THIRD]],
  ['a letter', '催货函.docx', '请尽快发货。', '催货函.docx', ['请尽快发货。']],
  ['a notice that repeats a clause', '通知.docx', `请备货。\n\n${LINES[2]}`, '通知.docx', ['请备货。', LINES[2]!]],
  ['an excerpt', '价格.docx', LINES[2]!, '价格.docx', [LINES[2]!]],
])('what stands between the marks is for %s, and nobody sees them', async (_what, named, text, name, lines) => {
  const answer = ({ body }: ModelRequest) => {
    // The four digits stand in the prompt, so the reply has to read them there to set marks that
    // count.
    const [, sign] = /【交付(\d{4})：合同\.docx】/.exec(body.messages[0]!.content)!
    // Spreading the string sends it character by character, so marks arrive broken up. The
    // sentence behind the closing mark quotes a clause, and must reach neither the document nor a
    // question.
    return [...`好的：\n【交付${sign}：${named}】\n${text}\n【完${sign}】\n第一条 甲方向乙方采购水泵十台，没有改动。`]
  }
  await using server = await startModelServer(answer)
  const desk = scratchDir()
  const file = contractIn(desk)
  const original = readFileSync(file)
  const runner = taskRunner(server)
  const { id, projectDir, finalText } = await through(runner, {
    message: '三十日',
    attachments: [{ name: '合同.docx', path: file }],
  })
  const isNew = name !== '合同.docx'
  expect(paragraphsOf(isNew ? join(projectDir, name) : file)).toEqual(lines)
  // The attached contract may differ from its old bytes just where the marks name it. A new name
  // leaves it as it was.
  expect(readFileSync(file).equals(original)).toBe(isNew)
  // Marks that name a file settle where the text goes, so the model isn't asked anything further.
  expect(server.requests).toHaveLength(1)
  // The live pieces are joined as a user would have seen them, since a mark could flash by there
  // and still be missing from the final text.
  const live = runner.eventsOf(id).map(({ event }) => event?.data?.chunk?.text ?? '')
  for (const shown of [finalText, live.join('')]) {
    // A pair is shown as old and new with an arrow between them, and other texts appear as they
    // were written.
    expect(shown).toContain(text.startsWith(PAIR) ? '六十日内交货。 → 乙方应在三十日内交货。' : text)
    expect(shown).not.toMatch(/【|\d{4}】/)
  }
})

/**
 * It has as many lines as LINES, in the same order, so a translation is as long as the document,
 * and its length doesn't tell it from a version of it.
 */
const ENGLISH = [
  'Purchase Contract',
  'Article 1 Party A purchases ten water pumps from Party B.',
  'Article 2 Party B shall deliver within sixty days.',
  'Article 3 The total contract price is 4200 yuan.',
  'Party A (seal):',
]

test.each<[string, string[], string[], string[], string?]>([
  ['翻译成英文，另存一份', LINES, ENGLISH, ['new', '1-9']],
  ['给对方写封回函，存成文件', LINES, ['# 关于交货期的回函', '我方同意六十日。'], ['new', '1-9'], '关于交货期的回函'],
  ['Translate it and save it as a new file', ENGLISH, LINES, ['new', '1-9']],
  ['翻译成中文，保存到文件里', ENGLISH, LINES, ['change', '1-9', '全文']],
])('a bare text becomes a file of its own, or takes the place of the document: %s', async (...row) => {
  // The name falls back to the document's own with （新）. The letter begins with a heading, so its
  // title names the file instead.
  const [message, given, answer, choices, name = '合同（新）'] = row
  // The first request gets the text, and the later ones get the choices in turn. Five paragraphs
  // with four blank lines between them make nine lines, hence "1-9". The last row is asked one
  // thing more, and 全文 says that its text replaces the whole.
  await using server = await startModelServer(({ index }) => [[answer.join('\n\n'), ...choices][index]!])
  const file = contractIn(scratchDir(), given)
  const attachments = [{ name: '合同.docx', path: file }]
  const { projectDir } = await through(taskRunner(server), { message, attachments })
  const isNew = choices[0] === 'new'
  // A new file leaves the attached contract with the text it was given, and a change puts the
  // translation in its place.
  expect(paragraphsOf(file)).toEqual(isNew ? given : answer)
  const said = answer.map(line => line.replace('# ', ''))
  expect(paragraphsOf(isNew ? join(projectDir, `${name}.docx`) : file)).toEqual(said)
})

const REPORT = [
  ...['# 安全检查报告', '## 一、检查情况', '3月5日检查了三号楼工地，发现临边防护缺失两处。', '配电箱未上锁。'],
  ...[
    '## 二、整改要求',
    '3月10日前补齐防护，由张三负责。',
    '配电箱当日上锁，由李四负责。',
    '## 三、结论',
    '复查合格方可施工。',
  ],
]
/**
 * This leaves out the conclusion and joins sentences that stood apart. So "配电箱未上锁。" is a line of
 * its own in REPORT alone, which makes it the sign that old text was kept.
 */
const SHORTER = [
  ...['# 安全检查报告', '## 一、检查情况', '三号楼临边防护缺失两处，配电箱未上锁。'],
  ...['## 二、整改要求', '3月10日前补齐防护（张三），配电箱当日上锁（李四）。'],
]

test.each([
  ['answered', []],
  ['saved', ['写作']],
])('a summary that is %s comes to the contract whose clauses it repeats', async (_how, skillIds) => {
  const summary = ['交货要点', '甲方向乙方采购水泵十台。', '合同总价4200元。']
  const text = summary.join('\n\n')
  // The pair puts the summary behind the price clause, although two of its lines repeat clauses
  // almost word for word. They must not be taken for new versions of these.
  const more = [`【原文】${LINES[3]}\n【此后新增】\n${text}\n【完】`]
  // A saved text is followed by the model's closing words and then by the question for changes. An
  // answered one is first asked what it is meant for and which lines count: three paragraphs and
  // two blank lines are "1-5".
  const replies = skillIds.length > 0 ? [saved(text), ['已保存。'], more] : [[text], ['change'], ['1-5'], more]
  await using server = await startModelServer(({ index }) => replies[index]!)
  const path = contractIn(scratchDir())
  const attachments = [{ name: '合同.docx', path }]
  const { projectDir } = await through(taskRunner(server), { message: '最后附上要点', attachments, skillIds })
  const result = skillIds.length > 0 ? join(projectDir, '合同.docx') : path
  expect(paragraphsOf(result)).toEqual(LINES.toSpliced(4, 0, ...summary))
})

test.each([
  ['全文', true],
  ['无', false],
])(
  'a document that was written anew, and shorter, is that text alone only if it takes its place: %s',
  async (said, isAll) => {
    // The five paragraphs of SHORTER and the blank lines between them are nine lines. The last
    // reply is the one that differs: 全文 lets the text replace the report, and 无 names no change
    // that would remove anything.
    const replies = [SHORTER.join('\n\n'), 'change', '1-9', said]
    await using server = await startModelServer(({ index }) => [replies[index]!])
    const path = join(scratchDir(), '报告.md')
    writeFileSync(path, REPORT.join('\n\n'))
    const attachments = [{ name: '报告.md', path }]
    const { finalText } = await taskRunner(server).finish({ message: '再短一点', attachments })
    const lines = readFileSync(path, 'utf8').split('\n').filter(Boolean)
    // Both halves are needed: the first shows that the file is the short text and nothing else,
    // and the second that a sentence missing from it is kept where nobody has said that it should
    // go.
    expect([lines.join() === SHORTER.join(), lines.includes('配电箱未上锁。')]).toEqual([isAll, !isAll])
    expect(finalText).toContain(isAll ? `全文已代替 ${path}` : '其余内容保持原样')
  },
)

test('notes become a table that Excel opens, and later rounds add to it', async () => {
  const replies = [
    `好的：\n\n${asMarkdown(ROWS.slice(0, 2))}`,
    'new',
    '3-4',
    asMarkdown(['编号\t名称\t数量\t单价', 'E-01\t投影仪\t2\t4200']),
    'change',
    '1-2',
  ]
  await using server = await startModelServer(({ index }) => [replies[index]!])
  const { finish } = taskRunner(server)
  const path = join(scratchDir(), '记录.txt')
  writeFileSync(path, '投影仪两台，编号E-01')
  const message = '整理成 Excel 表格'
  const { id, projectDir } = await finish({ message, attachments: [{ name: '记录.txt', path }] })
  const table = () => readFileSync(join(projectDir, '记录（新）.csv'), 'utf8')
  // The mark at the start and the \r\n line ends are part of what is checked. The name comes from
  // the notes, with （新） and .csv behind it.
  expect(table()).toBe('\ufeff编号,名称,数量\r\nE-01,投影仪,2\r\n')
  await finish({ message: '加一列单价', continueTaskId: id })
  // The second table repeats the old columns with one more. The price joins the row that has the
  // same number, and neither the head nor the row is doubled.
  expect(table()).toBe('\ufeff编号,名称,数量,单价\r\nE-01,投影仪,2,4200\r\n')
})

/**
 * It reads like a report of finished work, and yet it is text for the contract. Whether it is
 * added has to hang on what its model says it is for, not on its wording.
 */
const SECRET = '设备已安装完成并写入台账。'
const handed = ({ body }: ModelRequest, text: string) => {
  // Without marks in the prompt the sign is empty, and so are the digits in the marks that are
  // set.
  const [, sign = ''] = /【交付(\d{4})/.exec(body.messages[0]!.content) ?? []
  return [`【交付${sign}：合同.docx】\n${text}\n【完${sign}】`]
}

test.each<[string, string, string, (request: ModelRequest) => Reply, string[], number]>([
  ['answered', '保密的事也写进去', 'change', () => [SECRET], [], 1],
  ['saved over it', '保密的事也写进去', '', () => saved(SECRET), ['写作'], 1],
  ['handed in', '保密的事也写进去', 'change', request => handed(request, SECRET), [], 1],
  ['an answer in marks', '什么时候交货？', 'neither', request => handed(request, '六十日内交货。'), [], 0],
])('new text alone, %s, is an addition if it was meant so', async (_how, message, meant, reply, skillIds, isMore) => {
  // The place is behind the price clause, so an addition stands before the seal line and not at
  // the end of the file.
  const more = `【原文】${LINES[3]}【此后新增】${SECRET}`
  await using server = await startModelServer(request =>
    whenAsked(meant, [reply(request), ['已保存。']], more)(request),
  )
  const file = contractIn(scratchDir())
  const attachments = [{ name: '合同.docx', path: file }]
  const { projectDir } = await through(taskRunner(server), { message, attachments, skillIds })
  const result = skillIds.length > 0 ? join(projectDir, '合同.docx') : file
  // The expected lines hold the new sentence at index 4, and the filter takes it out again for the
  // row in which the answer was meant for no document.
  expect(paragraphsOf(result)).toEqual(
    [...LINES.slice(0, 4), SECRET, ...LINES.slice(4)].filter(line => isMore || line !== SECRET),
  )
})

test.each([
  ['【原文】A-1,4200【改为】（删除）', 'A-2,5300\n'],
  ['无', 'A-1,4200\nA-2,5300\n'],
])('a row that a saved table lacks goes only if it is to go: %s', async (changes, rows) => {
  // The saved table has the head and A-2 but not A-1. It may mean a deletion or may just be
  // incomplete.
  const save = callTools(['save_file', { path: '价目.csv', content: '型号,单价\nA-2,5300\n' }])
  await using server = await startModelServer(whenAsked('change', [save, ['已保存。']], changes))
  const file = join(scratchDir(), '价目.csv')
  writeFileSync(file, '型号,单价\nA-1,4200\nA-2,5300\n')
  const attachments = [{ name: '价目.csv', path: file }]
  const { projectDir, finalText } = await taskRunner(server).finish({
    message: '停产的型号不要了',
    attachments,
    skillIds: ['写作'],
  })
  // The mark and the carriage returns are taken out, so that this compares rows and not how the
  // table is stored.
  const saved = readFileSync(join(projectDir, '价目.csv'), 'utf8').replace('\ufeff', '').replaceAll('\r', '')
  // With 无 the row for A-1 stays and the user is told that it was kept. With the pair that deletes
  // it, it goes and there is no such note.
  expect([saved, finalText.includes('保留了这些内容')]).toEqual([`型号,单价\n${rows}`, changes === '无'])
})

const ROWS = ['编号\t名称\t数量', 'E-01\t投影仪\t2', 'E-02\t音箱\t4', 'E-03\t话筒\t6']
/**
 * It writes no line of dashes below the head, so these tables are Markdown in form but without the
 * usual separator.
 */
const asMarkdown = (rows: readonly string[]) => rows.map(row => `| ${row.replaceAll('\t', ' | ')} |`).join('\n')
const BOARD = 'E-04\t白板\t1'

test.each<[string, string, string, boolean, string[]]>([
  ['a saved row', '再加一块白板', asMarkdown([BOARD]), true, [...ROWS, BOARD]],
  ['a saved row below the head', '再加一块白板', asMarkdown([ROWS[0]!, BOARD]), true, [...ROWS, BOARD]],
  ['an answer without the last row', '话筒不要了', asMarkdown(ROWS.slice(0, 3)), false, ROWS.slice(0, 3)],
  ['a saved table without the last row', '话筒不要了', asMarkdown(ROWS.slice(0, 3)), true, ROWS.slice(0, 3)],
])('%s changes the table, and nothing around it', async (_what, message, text, isSaved, rows) => {
  const reply: Reply = isSaved ? callTools(['save_file', { path: '清单.docx', content: text }]) : [text]
  // The case is told by length: more rows than before mean an addition behind the last row, and
  // fewer mean that the last row goes. The passages have tabs between their cells, though the
  // answer itself has bars.
  const changes = `【原文】${ROWS[3]}\n${rows.length > ROWS.length ? `【此后新增】${BOARD}` : '【改为】（删除）'}\n【完】`
  await using server = await startModelServer(whenAsked('change', [reply, ['已改好。']], changes))
  const file = join(scratchDir(), '清单.docx')
  // A paragraph stands on each side of the table. They would show if a change of rows had moved or
  // replaced what is around it.
  const lines = `
rows = [row.split('\\t') for row in json.loads(args[1])]
d.add_paragraph('设备清单')
for row, texts in zip(d.add_table(len(rows), 3).rows, rows):
    for cell, text in zip(row.cells, texts): cell.text = text
d.add_paragraph('以上设备由行政部保管。')
d.save(args[0])`
  withDocx(null, lines, file, JSON.stringify(ROWS))
  const { projectDir } = await through(taskRunner(server), {
    message,
    attachments: [{ name: '清单.docx', path: file }],
    skillIds: isSaved ? ['写作'] : [],
  })
  const result = isSaved ? join(projectDir, '清单.docx') : file
  // The cells are joined with tabs to match ROWS. A head that was saved again along with the new
  // row must not appear twice here.
  expect(withDocx(result, "show(['\\t'.join(c.text for c in r.cells) for r in d.tables[0].rows])")).toEqual(rows)
  expect(paragraphsOf(result)).toEqual(['设备清单', '以上设备由行政部保管。'])
})

test.each([
  ['【原文】参会人：张三、李四\n【改为】参会人：孙七、周八', '到会的其实是孙七和周八', ['参会人：孙七、周八']],
  [
    '【原文】参会人：张三、李四\n【此后新增】参会人：孙七、周八',
    '孙七和周八也来了',
    ['参会人：张三、李四', '参会人：孙七、周八'],
  ],
])(
  'the line that a new one for the minutes might replace goes only if its author says so: %s',
  async (changes, message, people) => {
    // Both rows save the same single line, so nothing in it can tell a replacement from an
    // addition. The reply to the later question is what makes the difference.
    const save = callTools(['save_file', { path: '纪要.md', content: '参会人：孙七、周八' }])
    await using server = await startModelServer(whenAsked('change', [save, ['已保存。']], changes))
    const file = join(scratchDir(), '纪要.md')
    // The list of people is the one part that varies, so the comparison also covers the lines
    // before and behind it.
    const minutes = (lines: string[]) => ['会议纪要', ...lines, '讨论了春季招聘。', '待办', '王五整理名单。']
    writeFileSync(file, minutes(['参会人：张三、李四']).join('\n'))
    const attachments = [{ name: '纪要.md', path: file }]
    const { projectDir } = await taskRunner(server).finish({ message, attachments, skillIds: ['写作'] })
    expect(readFileSync(join(projectDir, '纪要.md'), 'utf8').trim().split('\n')).toEqual(minutes(people))
  },
)

test.each([
  ['change', '投影仪改成3台', true],
  ['neither', '列出投影仪', false],
])('whoever wants a workbook changed by a text reads that it was not: %s', async (meant, message, isTold) => {
  await using server = await startModelServer(whenAsked(meant, [[asMarkdown(ROWS.slice(0, 2))]]))
  const file = join(scratchDir(), '清单.xlsx')
  const book = utils.book_new(utils.aoa_to_sheet(ROWS.map(row => row.split('\t'))))
  writeFileSync(file, write(book, { type: 'buffer', bookType: 'xlsx' }))
  const { finalText } = await taskRunner(server).finish({ message, attachments: [{ name: '清单.xlsx', path: file }] })
  // The workbook can't take the text in either case. Its user is told so where a change was meant,
  // and not where the rows were merely asked for.
  expect(finalText.includes(`${file} 没有改动`)).toBe(isTold)
})

test('a title that is wanted may be the name of the file', async () => {
  await using server = await startModelServer(
    whenAsked('change', [['【原文】各部门：\n【改为】\n通知\n\n各部门：\n【完】']]),
  )
  const desk = writeFiles(scratchDir(), { '通知.md': '各部门：\n\n周五放假。\n' })
  const path = join(desk, '通知.md')
  await through(taskRunner(server), { message: '加个标题', attachments: [{ name: '通知.md', path }] })
  expect(readFileSync(path, 'utf8')).toBe('通知\n\n各部门：\n\n周五放假。\n')
})

test('subtitles and pages are changed by an answer, too', async () => {
  const subtitle = (text: string) => `1\n00:00:01,000 --> 00:00:04,200\n${text}\n`
  // It begins with two line breaks, so a blank line parts the second subtitle from the first, as
  // the format needs.
  const added = '\n\n2\n00:00:05,000 --> 00:00:07,000\nThe end'
  await using server = await startModelServer(
    whenAsked('change', [[`【原文】Harrick【改为】Harwick\n【原文】Harrick at night【此后新增】${added}\n【完】`]]),
  )
  const desk = writeFiles(scratchDir(), { 'film.srt': subtitle('Harrick at night') })
  const path = join(desk, 'film.srt')
  await through(taskRunner(server), { message: 'It is Harwick', attachments: [{ name: 'film.srt', path }] })
  // The end of the old text is trimmed before the addition, so the file has one blank line between
  // its subtitles and one line break at its end.
  expect(readFileSync(path, 'utf8')).toBe(`${subtitle('Harwick at night').trimEnd()}${added}\n`)
})

test('of two attached documents the one that an answer belongs to is changed', async () => {
  await using server = await startModelServer(whenAsked('change', [['1. 放假时间：四月四日至八日。']]))
  const notice = join(scratchDir(), '放假通知.md')
  writeFileSync(notice, '放假通知\n\n1. 放假时间：四月四日至六日。\n')
  const contract = join(scratchDir(), '合同.md')
  // Its clauses are renumbered from 第一条 to 一、, so the contract is a numbered list as well, and a
  // number alone doesn't show where the answer belongs.
  writeFileSync(contract, LINES.join('\n\n').replaceAll(/第(.)条/g, '$1、'))
  // The contract comes first, so whoever simply took the first attachment would change the wrong
  // document.
  const attachments = [contract, notice].map(path => ({ name: basename(path), path }))
  await taskRunner(server).finish({ message: '放假改成五天', attachments })
  expect(readFileSync(notice, 'utf8')).toContain('1. 放假时间：四月四日至八日。')
  expect(readFileSync(contract, 'utf8')).not.toContain('放假')
})

/**
 * Names and terms are the sole differences between the two contracts, so most of a new version
 * fits either of them.
 */
const termsOf = (name: string, days: number) =>
  `# ${name}供货合同\n\n1. 由${name}供应纸箱。\n\n2. 验收后${days}日内付款。\n\n3. 质保一年，自到货之日起算，期内免费更换有破损或受潮的纸箱。\n`
/**
 * The old terms are 30 and 60 days, and each stands in one contract. This tells where a pair
 * belongs even when no name is given.
 */
const termPairs = [30, 60].map(old => `【原文】验收后${old}日内付款。【改为】验收后45日内付款。`).join('\n')
test.each([
  [
    'each clause below its name',
    '已改好：\n\n**《宏达》**\n2. 验收后45日内付款。\n\n**《彩云》**\n2. 验收后45日内付款。',
  ],
  ['whole', `以下是修改后的合同：\n\n## 宏达.md\n${termsOf('宏达', 45)}\n## 彩云.md\n${termsOf('彩云', 45)}`],
  ['pairs', termPairs],
  ['pairs below their names', `宏达：\n${termPairs.replace('\n', '\n\n**彩云.md**\n')}`],
  ['pairs in marks that name no file', `【交付】\n${termPairs}\n【完】`],
])('one answer changes two contracts: %s', async (_form, answer) => {
  const script = ({ body: { messages } }: ModelRequest): Reply => {
    const asked = String(messages.at(-1)!.content)
    const [, sign = ''] = /【交付(\d{4})/.exec(messages[0]!.content) ?? []
    // This question is about what the answer is for. The ones below are about a single document,
    // which is why they are told apart by its name.
    if (asked.includes('怎么处理文件')) return ['change']
    const isFirst = asked.includes('《宏达.md》现在的内容')
    // Each contract gets its own pair, the first for 宏达 and the second for 彩云. With both, one of
    // them would fit nowhere in the document that was asked about.
    if (isFirst || asked.includes('《彩云.md》现在的内容')) return [termPairs.split('\n')[isFirst ? 0 : 1]!]
    // The bare marks get the digits from the prompt, and still name no file. The other answers
    // have no such marks and stay as they are.
    return [answer.replace(/【(交付|完)】/g, `【$1${sign}】`)]
  }
  await using server = await startModelServer(script)
  const desk = writeFiles(scratchDir(), { '宏达.md': termsOf('宏达', 30), '彩云.md': termsOf('彩云', 60) })
  const attachments = ['宏达.md', '彩云.md'].map(name => ({ name, path: join(desk, name) }))
  await through(taskRunner(server), { message: '付款期限都改成45天', attachments })
  // Each file must equal its own text with 45 days, so a clause or a name that came over from the
  // other contract would show.
  for (const name of ['宏达', '彩云']) expect(readFileSync(join(desk, `${name}.md`), 'utf8')).toBe(termsOf(name, 45))
})

test('of changes for two contracts, one that fits neither is told', async () => {
  // Neither contract has a penalty clause, so the third pair has no place. The other two must
  // still get in, and the user has to read about the one that did not.
  const answer = `${termPairs}\n【原文】违约金为1%。【改为】违约金为3%。`
  await using server = await startModelServer(whenAsked('change', [[answer]]))
  const desk = writeFiles(scratchDir(), { '宏达.md': termsOf('宏达', 30), '彩云.md': termsOf('彩云', 60) })
  const attachments = ['宏达.md', '彩云.md'].map(name => ({ name, path: join(desk, name) }))
  const { finalText } = await through(taskRunner(server), { message: '付款期限改成45天，违约金改成3%', attachments })
  for (const name of ['宏达', '彩云']) expect(readFileSync(join(desk, `${name}.md`), 'utf8')).toBe(termsOf(name, 45))
  expect(finalText).toMatch(/没有这些改动.*违约金为3%/)
})

test('a report gets its pictures in a later round, and keeps them when its words change', async () => {
  const picture = writePicture(join(scratchDir(), '基坑.png'), 30)
  const report = (...lines: string[]) =>
    callTools(['save_file', { path: '报告.docx', content: ['# 检查报告', ...lines, '配电箱已上锁。'].join('\n') }])
  const shown = `![基坑](${picture})`
  // The replies are keyed by the exact words of the user's message. In the second round the
  // picture stands where the line about the attachment was, and in the third the first sentence
  // changes.
  const rounds: Record<string, Reply> = {
    写一份检查报告: report('基坑东侧防护缺失。', '（照片见附件）'),
    把照片放进去: report('基坑东侧防护缺失。', shown),
    '防护已经补齐了，改一下': report('基坑东侧防护已补齐。', shown),
  }
  await using server = await startModelServer(request => {
    // The first user message picks the saved report, so the follow-up after the tool call finds
    // the same round.
    const { content } = request.body.messages.find(({ role }) => role === 'user')!
    return whenAsked('no', [rounds[content]!, ['已保存。']])(request)
  })
  const runner = taskRunner({ baseURL: server.baseURL })
  const { id, projectDir } = await runner.finish({ skillIds: ['写作'], message: '写一份检查报告' })
  const file = join(projectDir, '报告.docx')
  await runner.finish({ skillIds: ['写作'], continueTaskId: id, message: '把照片放进去' })
  // The second report has left out the line about the attachment, and no change was given that
  // removes it. So it stays, below the picture. The 30 given to writePicture is what comes back as
  // <30>.
  expect(paragraphsOf(file)).toEqual(['检查报告', '基坑东侧防护缺失。', '<30>', '（照片见附件）', '配电箱已上锁。'])
  await runner.finish({ skillIds: ['写作'], continueTaskId: id, message: '防护已经补齐了，改一下' })
  // The sentence is replaced in its place, and the picture and the line below it are left where
  // they were.
  expect(paragraphsOf(file)).toEqual(['检查报告', '基坑东侧防护已补齐。', '<30>', '（照片见附件）', '配电箱已上锁。'])
})

test('a new contract that is saved whole has the looks of the one that it was written after, and only its own clauses', async () => {
  // The price clause is missing on purpose. A new contract takes its looks from the old one, but a
  // clause that was left out must not come back with them.
  const lines = changed.filter(line => !line.startsWith('第三条'))
  const save = callTools(['save_file', { path: '李四合同.docx', content: lines.join('\n\n') }])
  await using server = await startModelServer(({ index }) => (index === 0 ? save : ['已保存。']))
  const file = contractIn(scratchDir())
  const attachments = [{ name: '合同.docx', path: file }]
  const message = '按这份给李四写一份'
  const { projectDir, finalText } = await through(taskRunner(server), { message, attachments, skillIds: ['写作'] })
  const result = join(projectDir, '李四合同.docx')
  // Bold numbers at the start of each line show that the form was taken over, since the saved
  // content itself was plain text.
  expect([paragraphsOf(result), boldIn(result)]).toEqual([lines, lines.map(line => line.slice(0, 3))])
  expect(finalText).toContain(`已按 ${file} 的样子另存为新文件 ${result}`)
})

test('a table that is open elsewhere keeps its change beside it, and later rounds go on there', async () => {
  // The first two are whole tables and the third is a lone row. That row can be worked in only on
  // top of what the round before has left.
  const tables = ['型号,单价\nA-1,4200\nA-2,5300\n', '型号,单价\nA-1,4200\nA-2,5600\n', 'A-1,4300']
  // Each round makes two requests: the even ones save a table, and the odd ones close the round.
  // Request 4 thus saves the third text.
  await using server = await startModelServer(({ index }) =>
    index % 2 > 0 ? ['已保存。'] : callTools(['save_file', { path: '价目.csv', content: tables[index / 2]! }]),
  )
  const { finish } = taskRunner(server)
  const { id, projectDir } = await finish({ message: '做一张价目表', skillIds: ['写作'] })
  const textOf = (name: string) =>
    readFileSync(join(projectDir, name), 'utf8').replace('\ufeff', '').replaceAll('\r', '')
  // An empty lock file of the kind that LibreOffice sets beside a document is enough to make the
  // table count as open.
  writeFileSync(join(projectDir, '.~lock.价目.csv#'), '')
  const go = { message: '改单价', skillIds: ['写作'], continueTaskId: id }
  const { finalText } = await finish(go)
  expect(finalText).toContain(`已写入旁边的 ${join(projectDir, '价目（已修改）.csv')}`)
  await finish(go)
  // The locked table keeps its first state. The one beside it has 5600 from the second round and
  // 4300 from the third, so the third went on from there and not from the locked table.
  expect([textOf('价目.csv'), textOf('价目（已修改）.csv')]).toEqual([tables[0], tables[1]!.replace('4200', '4300')])
  expect(readdirSync(projectDir).filter(name => name.endsWith('.md'))).toEqual([])
})

/** Whoever is asked what a lone clause changes adds nothing to it. */
function inTurn(replies: readonly Reply[]) {
  // A copy is used up here, so the caller's array stays whole. The question for changes takes
  // nothing from it, which keeps the other replies in order.
  const left = [...replies]
  return ({ body: { messages } }: ModelRequest): Reply =>
    messages[0]!.content.includes('一份文件要怎么改') ? ['无'] : left.shift()!
}

test('later rounds work on the newest version, though the old attachment comes along again', async () => {
  const replies = [saved(changed[2]!), ['已保存'], saved('第三条 合同总价4600元。'), ['已保存']]
  await using server = await startModelServer(inTurn(replies))
  const runner = taskRunner(server)
  // The same attachment, still with its old term, is given in both rounds. It must not displace
  // the result of the first.
  const again = { attachments: [{ name: '合同.docx', path: contractIn(scratchDir()) }], skillIds: ['写作'] }
  const { id, projectDir } = await through(runner, { message: '交货期改成三十日', ...again })
  await through(runner, { message: '总价4600', continueTaskId: id, ...again })
  expect(paragraphsOf(join(projectDir, '合同.docx'))).toEqual(changed.map(line => line.replace('4200', '4600')))
  // This request belongs to the second round. It has to show the changed term, and nowhere the old
  // one, or the model would work from two versions at once.
  const shown = server.requests[3]!.body.messages.map(({ content }) => content).join('')
  expect([shown.includes('三十日内交货'), shown.includes('六十日内交货')]).toEqual([true, false])
})

test('of what comes along with a later round, only a new version of a document takes its place', async () => {
  const text = (days: string, share: string) =>
    `第一条 甲方采购水泵。\n\n第二条 ${days}内交货。\n\n第三条 违约金${share}。\n`
  const answers = ['第三条 违约金2%。', '第三条 违约金3%。', '第三条 违约金4%。']
  const replies = [callTools(['save_file', { path: '合同.md', content: '第二条 三十日内交货。' }]), ['已保存']]
  // Each of the three later rounds takes three replies: the clause, what it is meant for, and its
  // one line as "1-1".
  const said = answers.flatMap(answer => [[answer], ['change'], ['1-1']])
  await using server = await startModelServer(inTurn([...replies, ...said]))
  const { finish } = taskRunner(server)
  const desk = scratchDir()
  // Each attachment gets a folder of its own, so files with the same name can differ in place and
  // content.
  const given = (folder: string, name: string, content: string) => {
    mkdirSync(join(desk, folder), { recursive: true })
    writeFileSync(join(desk, folder, name), content)
    return { attachments: [{ name, path: join(desk, folder, name) }] }
  }
  const first = given('原件', '合同.md', text('六十日', '1%'))
  const { id, projectDir } = await finish({ message: '交货期改成三十日', skillIds: ['写作'], ...first })
  const result = join(projectDir, '合同.md')
  const go = { message: '改违约金', continueTaskId: id }
  // This copy has another path but the same text as the first attachment. It is no new version, so
  // the result in the project goes on and keeps its thirty days.
  await finish({ ...go, ...given('下载', '合同.md', text('六十日', '1%')) })
  expect(readFileSync(result, 'utf8')).toBe(text('三十日', '2%'))
  // Another document that comes along doesn't take the contract's place, either.
  await finish({ ...go, ...given('资料', '价目.md', '水泵 4200元\n') })
  expect(readFileSync(result, 'utf8')).toBe(text('三十日', '3%'))
  // Same name, but now with forty days: this text is new. The answer goes into this file, which
  // gets 4%, and the earlier result stays at 3%.
  const newer = given('对方', '合同.md', text('四十日', '1%'))
  await finish({ ...go, ...newer })
  expect(readFileSync(result, 'utf8')).toBe(text('三十日', '3%'))
  expect(readFileSync(newer.attachments[0]!.path, 'utf8')).toBe(text('四十日', '4%'))
})

test('a contract that is open in Word gets its changes beside it, with what its user saves there meanwhile', async () => {
  const replies = ['【原文】六十日内【改为】三十日内', 'change', '【原文】4200元【改为】4600元', 'change']
  await using server = await startModelServer(({ index }) => [replies[index]!])
  const runner = taskRunner(server)
  const desk = scratchDir()
  const file = contractIn(desk)
  // Word leaves such an owner file beside a document that it has open. Here it is empty, and its
  // name does the work.
  writeFileSync(join(desk, '~$合同.docx'), '')
  const attachments = [{ name: '合同.docx', path: file }]
  const { id, finalText } = await through(runner, { message: '交货期改成三十日', attachments })
  expect(finalText).toContain('正被其他程序（如 Word、WPS）打开')
  expect(paragraphsOf(file)).toEqual(LINES)

  // This is the part of the first clause behind its bold number, as contractIn has built it.
  const run = 'd.paragraphs[1].runs[1]'
  // The user saves twelve pumps into the open original after the changed copy has been made beside
  // it. The next round has to bring both together.
  withDocx(file, `${run}.text = ${run}.text.replace('十台', '十二台'); d.save(args[0])`, file)
  await through(runner, { message: '总价4600', continueTaskId: id, attachments })
  // It holds all three: the user's twelve pumps, the first round's term and the second round's
  // price.
  const beside = changed.map(line => line.replace('十台', '十二台').replace('4200', '4600'))
  expect(paragraphsOf(join(desk, '合同（已修改）.docx'))).toEqual(beside)
  // The contract, its owner file and the one copy beside it: the second round has gone on with
  // that copy and has made no other.
  expect(readdirSync(desk)).toHaveLength(3)
})

test('what a step has saved for a document gets in when the step fails, and "继续" goes on with its wish', async () => {
  const failure = { status: 400, error: 'no such model' }
  // The request after the save fails, so the first round ends in an error with a clause already
  // saved. The last two replies belong to the second round.
  const replies = [saved(changed[2]!), failure, ['第三条 合同总价4600元。'], ['change']]
  await using server = await startModelServer(({ index }) => replies[index]!)
  const runner = taskRunner(server)
  const attachments = [{ name: '合同.docx', path: contractIn(scratchDir()) }]
  const message = '交货期改成三十日，总价4600'
  const { id, projectDir } = await through(runner, { message, attachments, skillIds: ['写作'] })
  const file = join(projectDir, '合同.docx')
  // What was saved before the failure is in the document all the same, so the next round needs to
  // bring only the price.
  expect(paragraphsOf(file)).toEqual(changed)
  await through(runner, { message: '继续', continueTaskId: id })
  // The user has said just 继续. The fourth request is the question what the answer is for, and it
  // has to carry the first message, or its model could not tell which change was wanted.
  expect(server.requests[3]!.body.messages[1]!.content).toContain(message)
  expect(paragraphsOf(file)).toEqual(changed.map(line => line.replace('4200', '4600')))
})

test('a stop ends a comparison, and leaves the document as it was', async () => {
  const line = (letters: string) => Array.from(letters, letter => letter.repeat(3)).join('')
  // Twenty thousand paragraphs, with each character written three times, make the comparison long
  // enough for a stop to arrive while it runs.
  const lines = Array.from({ length: 20_000 }, (_, index) => line(`第${index}行甲乙丙丁戊己庚`))
  const file = join(scratchDir(), '长文.md')
  writeFileSync(file, lines.join('\n\n'))
  const answer = ({ body }: ModelRequest) => {
    const [, sign] = /【交付(\d{4})/.exec(body.messages[0]!.content)!
    // Each line has 丁 and gets 子 in its place, so no paragraph is the same in both texts. The
    // marks name no file, though there is just one document.
    return [`【交付${sign}】\n${lines.map(text => text.replaceAll('丁', '子')).join('\n\n')}\n【完${sign}】`]
  }
  await using server = await startModelServer(answer)
  const { run, eventsOf } = taskRunner(server)
  const { id } = run.startTask({ mode: 'manual', message: '改', attachments: [{ name: '长文.md', path: file }] })
  // At the end of the turn the answer is complete and the work on the document can begin. A stop
  // before that would end the model's answer instead.
  await vi.waitUntil(() => eventsOf(id).some(({ event }) => event?.type === 'turn/end'), { timeout: 60_000 })
  await run.stopTask(id)
  // The next round begins when that one's work is over.
  run.startTask({ mode: 'manual', message: '再改', continueTaskId: id })
  // The second request proves that the first round's work is over. Reading the file earlier could
  // miss a late write.
  await vi.waitUntil(() => server.requests.length > 1, { timeout: 60_000 })
  await run.stopTask(id)
  expect(readFileSync(file, 'utf8')).toBe(lines.join('\n\n'))
  // An empty project folder shows that the stopped work left neither a copy nor a half-made result
  // behind.
  expect(readdirSync(run.getTask(id).projectDir)).toEqual([])
})

/**
 * Its number continues the contract's own, which shows its place before the seal line. With the
 * first four characters cut off, the same sentence has no number, and its place has to be asked
 * for.
 */
const CLAUSE = '第四条 双方保守商业秘密。'

test.each<[string, string, string, string[]]>([
  ['a numbered clause', '加一条保密条款', CLAUSE, [...LINES.slice(0, 4), CLAUSE, LINES[4]!]],
  ['a paragraph', '末尾再加一段保密的', CLAUSE.slice(4), [...LINES.slice(0, 4), CLAUSE.slice(4), LINES[4]!]],
  ['pairs', '交货期改成三十日', '【原文】乙方应在六十日内交货。\n\n【改为】乙方应在三十日内交货。\n\n【完】', changed],
  [
    'a pair with other labels',
    '交货期改成三十日',
    '原文：乙方应在六十日内交货。\n\n改为：乙方应在三十日内交货。',
    changed,
  ],
  [
    'a pair with labels of its own',
    '交货期改成三十日',
    'Current: 乙方应在六十日内交货。\n\nUpdated: 乙方应在三十日内交货。',
    changed,
  ],
  ['a diff', '交货期改成三十日', '```diff\n- 乙方应在六十日内交货。\n+ 乙方应在三十日内交货。\n```', changed],
  [
    'a text with remarks',
    '交货期改成三十日',
    `已更新第二条：\n\n${changed.join('\n\n')}\n\n**修改说明**\n\n- 交货期改为三十日。`,
    changed,
  ],
])('of the attached contract only %s is saved, and the rest of it stays', async (_what, message, content, lines) => {
  // The third question is what the change is, where its labels may be text or its place is open.
  const change = content === CLAUSE.slice(4) ? `【原文】${LINES[3]}【此后新增】${content}` : PAIR
  await using server = await startModelServer(({ index }) => [saved(content), ['已保存。'], [change]][index]!)
  const attachments = [{ name: '合同.docx', path: contractIn(scratchDir()) }]
  const { projectDir } = await through(taskRunner(server), { message, attachments, skillIds: ['写作'] })
  expect(paragraphsOf(join(projectDir, '合同.docx'))).toEqual(lines)
})

test.each([
  [
    '付款期能不能改成三十日？',
    '【原文】乙方应在九十日内付款。【改为】乙方应在三十日内付款。【完】',
    '「乙方应在三十日内付款。」',
  ],
  ['末尾再加一段保密的', '要写明保密期限吗？', ''],
])('%s %s: a change that fits nowhere is told, and a question is none', async (message, answer, told) => {
  // The first row is meant as a change but quotes a clause on payment that the contract lacks. The
  // second is a question back to the user, which is meant for no document.
  await using server = await startModelServer(whenAsked(told ? 'change' : 'neither', [[answer]]))
  const file = contractIn(scratchDir())
  const original = readFileSync(file)
  const attachments = [{ name: '合同.docx', path: file }]
  const { finalText } = await through(taskRunner(server), { message, attachments })
  expect(readFileSync(file).equals(original)).toBe(true)
  // The pattern takes the changes out of the note, and gives '' where there is no note. So the
  // second row also checks that nothing is reported as failed.
  expect(/里没有这些改动，因为没能确定它们该写在哪里：(.*)）/.exec(finalText)?.[1] ?? '').toBe(told)
})

test.each([
  [
    '报告.md',
    '# 报告\n\n## 第七章 安全\n\n旧的安全措施。\n\n## 第八章 进度\n\n工期六十天。\n',
    '## 第8章 进度\n\n工期五十天。',
    ['六十天', '五十天'],
  ],
  ['价目.csv', '型号,单价\r\nA-1,4200\r\nA-2,5300\r\n', 'A-1,4600', ['4200', '4600']],
])('a part that is saved over %s of an earlier round changes that part', async (path, whole, part, [from, to]) => {
  const replies: Reply[] = [
    callTools(['save_file', { path, content: whole }]),
    ['已保存'],
    callTools(['save_file', { path, content: part }]),
    ['已修改并保存'],
    ['已修改并保存。'],
  ]
  await using server = await startModelServer(({ index }) => replies[index]!)
  const { finish } = taskRunner(server)
  const { id, projectDir } = await finish({ message: '写一份', skillIds: ['写作'] })
  const file = join(projectDir, path)
  // The saved file is read back rather than compared with the text that was given, since saving
  // may change how a table is stored.
  const before = readFileSync(file, 'utf8')
  await finish({ message: '改一下进度和单价', skillIds: ['写作'], continueTaskId: id })
  // One replacement is the whole difference. The part says 第8章 where the report has 第八章, and it
  // must still find that chapter and leave its heading as it was.
  expect(readFileSync(file, 'utf8')).toBe(before.replace(from!, to!))

  // This round saves nothing and merely says that it did. The note names the file that is the same
  // as before.
  const claimed = await finish({ message: '再改一下', skillIds: ['写作'], continueTaskId: id })
  expect(claimed.finalText).toContain(`本步没有改动文件，这些文件与之前相同：${file}`)
})

test.each([
  ['已汇总到《差旅费汇总.xlsx》，请查收。', '', true],
  ['The workbook "Travel summary.xlsx" has a row for each employee.', 'yes', true],
  ['先点“另存为”，文件名写差旅费汇总.xlsx，再逐行填写。', 'no', false],
  ['按报销制度.docx，高铁二等座可以报销。', '', false],
  ['高铁二等座可以报销。', '', false],
])('whoever names a document that was never made is told so: %s', async (answer, isClaim, isTold) => {
  await using server = await startModelServer([[answer], isClaim])
  const { finish } = taskRunner(server)
  // The message itself names 报销制度.docx, so an answer that cites it makes no claim of a new file.
  // The names of a summary that nobody has made are another matter.
  const { finalText } = await finish({ message: '按《报销制度.docx》汇总差旅费', skillIds: ['写作'] })
  // The answer is taken out first, so that what is left is the note or nothing.
  expect(finalText.replace(answer, '').trim()).toBe(isTold ? '⚠️ 结果核验：本步没有生成或改动文件' : '')
})

test('the draft that a Word file was once made of is no change of it', async () => {
  const chapters = ['# 第一章 安全', '旧的安全措施。', '# 第二章 进度', '工期六十天。'].join('\n\n')
  // The first round saves a draft and then the Word file, with different words for the first
  // chapter. The second round saves the second chapter alone, so the first has to come from
  // somewhere.
  const replies: Reply[] = [
    callTools(['save_file', { path: '方案.内容.md', content: '# 第一章 安全\n\n最早的草稿。' }]),
    callTools(['save_file', { path: '方案.docx', content: chapters }]),
    ['已保存'],
    callTools(['save_file', { path: '方案.docx', content: '# 第二章 进度\n\n工期五十天。' }]),
    ['已修改'],
  ]
  await using server = await startModelServer(({ index }) => replies[index]!)
  const { finish } = taskRunner(server)
  const { id, projectDir } = await finish({ message: '写一份方案', skillIds: ['写作'] })
  await finish({ message: '工期改成五十天', skillIds: ['写作'], continueTaskId: id })
  // The first chapter has the words of the Word file. The draft's sentence here would mean that it
  // had been worked in as a change.
  expect(paragraphsOf(join(projectDir, '方案.docx'))).toEqual([
    '第一章 安全',
    '旧的安全措施。',
    '第二章 进度',
    '工期五十天。',
  ])
  // The draft is a file of its own, and stays in the project with its text.
  expect(readFileSync(join(projectDir, '方案.内容.md'), 'utf8')).toContain('最早的草稿。')
})

test('what a step saves for a Word file that its own script has just made gets into it too', async () => {
  const script = join(scratchDir(), 'make.py')
  // JSON writes these strings in a form that Python reads as a list, too, so they can stand in the
  // script as they are.
  const lines = ['采购合同', '交货期六十日。', '总价4200元。']
  writeFileSync(
    script,
    `import docx\nd = docx.Document()\nfor t in ${JSON.stringify(lines)}: d.add_paragraph(t)\nd.save('合同.docx')`,
  )
  // The script and the save come in one step, so the document to be changed did not exist when the
  // step began.
  const replies: Reply[] = [callTools(['run_script', { script }]), saved('交货期三十日。'), ['已写好']]
  await using server = await startModelServer(({ index }) => replies[index]!)
  const { projectDir } = await taskRunner(server).finish({ message: '写一份合同', skillIds: ['写作'] })
  // The saved line replaces the one on delivery, and the title and the price from the script stay.
  // Taken as a whole text, it would have left one paragraph.
  expect(paragraphsOf(join(projectDir, '合同.docx'))).toEqual([lines[0], '交货期三十日。', lines[2]])
  expect(readdirSync(projectDir).filter(name => name.endsWith('.md'))).toEqual([])
})

test('whoever wants one chapter left, and gets that, is asked nothing that its author can say', async () => {
  const whole = '# 第七章 安全\n\n旧的安全措施。\n\n# 第八章 进度\n\n工期六十天。\n'
  // The saved text is the old file without its seventh chapter, and it could be either a part or
  // the whole. The reply 全文 settles that it is all there should be.
  const replies: Reply[] = [
    callTools(['save_file', { path: 'a.md', content: '# 第八章 进度\n\n工期六十天。\n' }]),
    ['好'],
    ['全文'],
    ['yes'],
  ]
  await using server = await startModelServer(({ index }) => replies[index]!)
  const file = join(scratchDir(), 'a.md')
  writeFileSync(file, whole)
  const { projectDir } = await taskRunner(server).finish({
    message: '只保留第八章',
    skillIds: ['写作'],
    attachments: [{ name: 'a.md', path: file }],
  })
  // Nothing of the seventh chapter is kept, and the eighth is as it was.
  expect(readFileSync(join(projectDir, 'a.md'), 'utf8')).toBe('# 第八章 进度\n\n工期六十天。\n')
})

test('what a step tells of its files is true of data, and of what the task itself has made', async () => {
  const text = '# 报告\n\n## 第七章 安全\n\n旧的安全措施。\n\n## 第八章 进度\n\n工期六十天。\n'
  const replies: Reply[] = [
    callTools(['save_file', { path: '报告.md', content: text }], ['save_file', { path: 'plan.json', content: '[1]' }]),
    ['好'],
    callTools(['save_file', { path: 'plan.json', content: '[1, 2]' }]),
    ['已修改并保存 plan.json'],
    ['## 第八章 进度\n\n工期五十天。'],
    ['change'],
  ]
  await using server = await startModelServer(({ index }) => replies[index]!)
  const { finish } = taskRunner(server)
  const { id, projectDir } = await finish({ message: '写报告', skillIds: ['写作'] })
  const data = await finish({ message: '数据加上 2', skillIds: ['写作'], continueTaskId: id })
  // The data file did change, so the model's claim is true and no note is put behind it.
  expect(data.finalText).toBe('已修改并保存 plan.json')
  const answered = await finish({ message: '工期改成五十天', continueTaskId: id })
  // The note ends here, without the path of a kept original that a change of a user's attached
  // contract gives. This report was made by the task itself.
  const told = `（说明：本步写出的改动已写入 ${join(projectDir, '报告.md')}，其余内容保持原样）`
  expect(answered.finalText).toContain(`## 第八章 进度\n\n工期五十天。\n\n${told}`)
})
