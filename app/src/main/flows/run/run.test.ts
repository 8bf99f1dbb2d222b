/** Flows as an office draws them, run over real tools, files and a scripted model. */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { serve } from '../../../../test/support/external'
import {
  addScript,
  connectModel,
  fixed,
  flowServices,
  links,
  node,
  setting,
  toolNode,
} from '../../../../test/support/flows'
import { memoryCommon } from '../../../../test/support/memory-common'
import type { ModelRequest, Script } from '../../../../test/support/model-server'
import { paragraphsOf } from '../../../../test/support/word'
import { FlowsService } from '..'

/**
 * An input that takes its value from the result of another node, by that node's id; the empty path
 * stands for the whole result.
 */
const taking = (param: string, nodeId: string, path = '') => ({ param, from: 'node', nodeId, path })
/**
 * Without an operator the branch asks whether the value counts as true, and then right plays no
 * part.
 */
const branchOn = (id: string, left: string, op = 'truthy', right = '') =>
  node(id, 'branch', { cond: { left, op, right } })

test('nothing is done after a tool has reported its failure, unless the flow looks at the answer first', async () => {
  const services = flowServices()
  const backup = addScript(services, 'backup', "return { ok: false, error: '磁盘已满', copied: 0 }")
  const remove = addScript(services, 'remove', "require('fs').writeFileSync(params.mark, ''); return 'gone'", [
    { name: 'mark' },
  ])
  const mark = join(services.folder, 'removed')
  // The empty path stores the whole answer, so that later templates can reach {{备份.ok}} and
  // {{备份.error}}.
  const backingUp = toolNode('backup', backup.id, { store: { vars: [{ name: '备份', path: '' }] } })
  // This step leaves an empty file behind, so the file's existence shows whether the step has run.
  const removing = toolNode('remove', remove.id, { inputs: [fixed('mark', mark)] })
  const told = setting('told', 'message', '备份失败：{{备份.error}}')
  // Checks on every run, whether it ends well or not, that the removing step didn't run and that
  // the summary doesn't claim full success.
  const ends = async (nodes: object[], edges: object[]) => {
    const run = await services.runOnce([backingUp, removing, ...nodes], edges)
    expect(run.summary).not.toContain('全部成功')
    expect(existsSync(mark)).toBe(false)
    return run
  }
  expect(await ends([], [])).toMatchObject({ ok: false, failedAt: 'backup', error: '磁盘已满' })
  expect(await ends([], links('backup>remove'))).toMatchObject({ ok: false, failedAt: 'backup' })
  // The failure is also recognised where the tool answers with JSON written as a text, and its
  // message becomes the error of the run.
  const worded = addScript(services, 'worded', `return '{"ok":false,"message":"没有权限"}'`)
  expect((await services.runOnce([toolNode('w', worded.id)])).error).toBe('没有权限')
  // An errcode other than 0 is a failure even without an ok field. The same shape with errcode 0
  // succeeds a few lines below, although it has an errmsg, too.
  const robot = addScript(services, 'robot', `return { errcode: 93000, errmsg: 'invalid webhook url' }`)
  expect((await services.runOnce([toolNode('r', robot.id)])).error).toBe('invalid webhook url')
  const taken = addScript(services, 'taken', `return { errcode: 0, errmsg: 'ok' }`)
  expect((await services.runOnce([toolNode('t', taken.id)])).ok).toBe(true)
  const script = addScript(
    services,
    'script',
    "return { ok: false, error: '退出码 1', stderr: 'at 1\\n没有这一列\\n' }",
  )
  // The error alone would say little, so the last line of stderr that isn't blank is added to it:
  // of "at 1" and "没有这一列" the second one is shown.
  expect((await services.runOnce([toolNode('s', script.id)])).error).toBe('退出码 1：没有这一列')
  // What the answer doesn't have tells nothing about it, and neither does a look that comes too late.
  const byNothing = branchOn('b', '{{last.count}}', '<', '5')
  // The tool's answer has no count, so this branch doesn't count as having looked at the failure.
  // In the next case the branch does read ok, but stands behind the step that must not run.
  expect(await ends([byNothing], links('backup>b', 'b>remove'))).toMatchObject({ ok: false })
  expect(await ends([branchOn('b', '{{备份.ok}}')], links('backup>remove', 'remove>b'))).toMatchObject({ ok: false })
  // Four ways to look at the answer: a field of the last result, the whole of it, a field of the
  // stored variable, and a variable that holds a copy of that field.
  for (const left of ['{{last.ok}}', '{{last}}', '{{备份.ok}}', '{{result}}']) {
    const nodes = [setting('s', 'result', '{{备份.ok}}'), branchOn('b', left), told]
    // The copy has to be made before the branch reads it, so just this case is led through the
    // step that sets it.
    const start = left === '{{result}}' ? links('backup>s', 's>b') : links('backup>b')
    const run = await ends(nodes, [...start, ...links('b>remove', 'b.no>told')])
    expect(run).toMatchObject({ ok: true, vars: { message: '备份失败：磁盘已满' } })
    // The run counts as ok since the flow has dealt with the failure, yet the summary still has to
    // mention it.
    expect(run.summary).toContain('磁盘已满')
  }
})

test('no run goes past a step that its drawing has left unclear, with links or without', async () => {
  const services = flowServices()
  const mark = join(services.folder, 'sent')
  const send = addScript(services, 'send', `require('fs').writeFileSync(${JSON.stringify(mark)}, ''); return 'sent'`)
  // The setting to continue after an error is there on purpose: it must not carry the run past a
  // step marked as unclear.
  const nodes = [toolNode('send', send.id, { unclear: '里面还写着步骤', onError: 'continue' })]
  // Once the step stands alone without links, and once it has a link to a step behind it, as both
  // kinds of flow have to stop here.
  for (const others of [[], [setting('told', 'message', '好')]]) {
    const run = await services.runOnce([...nodes, ...others], others.length > 0 ? links('send>told') : [])
    expect(run).toMatchObject({ ok: false, failedAt: 'send', error: expect.stringContaining('里面还写着步骤') })
    expect(existsSync(mark)).toBe(false)
  }
})

test('a loop that asks until a tool has succeeded does so', async () => {
  const services = flowServices()
  const file = JSON.stringify(join(services.folder, 'asked'))
  // Each call adds one character to the file and succeeds when there are more than two. So calls 1
  // and 2 answer ok: false, and call 3 ends the loop. The reported failures don't stop the run,
  // because the loop's condition looks at them.
  const body = `const fs = require('fs'); fs.appendFileSync(${file}, 'x'); return { ok: fs.readFileSync(${file}).length > 2, error: '还没好' }`
  const nodes = [
    node('l', 'loop', { mode: 'while', cond: { left: '{{last.ok}}', op: 'falsy' } }),
    toolNode('ask', addScript(services, 'ask', body).id),
  ]
  const { ok, trace } = await services.runOnce(nodes, links('l>ask'))
  // A loop adds its own step to the trace after its rounds, so the last entry is the loop and not
  // the tool.
  expect([ok, trace!.at(-1)!.rounds]).toEqual([true, 3])
})

test('each round over a list begins without the last one’s results, and keeps what the flow builds up', async () => {
  const services = flowServices()
  // The comment echoes the user message, which is the item's id, so every text tells which round
  // it was made in.
  await connectModel(services, ({ body }) => `评语${body.messages[1]!.content}`)
  // Departments 1 and 3 have a report and are sent to the model; 2 and 4 go past it, and it is
  // there that something left over from the round before would show.
  const departments = [1, 2, 3, 4].map(id => ({ id, hasReport: id % 2 === 1 ? 1 : 0 }))
  const nodes = [
    setting('before', 'verdict', '未评审'),
    node('each', 'loop', { list: JSON.stringify(departments), collect: 'all' }),
    branchOn('has', '{{item.hasReport}}'),
    node('ask', 'llm', { prompt: '{{item.id}}', outputVar: 'verdict' }),
    setting('sum', 'seen', '{{seen}}{{item.id}}{{verdict}};'),
    toolNode('write', services.echo.id, {
      inputs: [fixed('text', '{{verdict}}'), taking('more', 'ask')],
      store: { file: { path: '{{item.id}}.txt', contentPath: 'text' } },
    }),
  ]
  // The way into the model step alone. The first run adds the exit for departments without a
  // report and the steps behind it; the second run uses it as it stands.
  const body = links('before>each', 'each>has', 'has>ask')
  const joined = await services.runOnce(nodes, [...body, ...links('ask>sum', 'has.no>sum', 'sum>write')])
  const files = [1, 2, 3, 4].map(id => readFileSync(join(services.out, `${id}.txt`), 'utf8'))
  // In rounds 2 and 4 verdict has the value from before the loop again. Without the reset, file 2
  // would hold 评语1.
  expect(files).toEqual(['评语1', '未评审', '评语3', '未评审'])
  // The step reads seen before it writes it, so this variable counts as built up and isn't reset
  // between rounds, unlike verdict.
  expect(joined.vars!.seen).toBe('1评语1;2未评审;3评语3;4未评审;')
  // The stored result of the model step is forgotten as well, so an input that takes it finds
  // nothing in rounds 2 and 4.
  expect((joined.vars!.all as { more: string }[]).map(({ more }) => more)).toEqual(['评语1', '', '评语3', ''])
  // Here rounds 2 and 4 end at the branch and leave no result, and a round without one adds
  // nothing to the collection.
  expect((await services.runOnce(nodes, body)).vars!.all).toEqual(['评语1', '评语3'])
})

// What counts as the list in a record. Next to plain fields like ok and total, the one list is
// meant. Several lists are groups, and each is an item; so is a list that is alone in its record.
// A null among nothing but plain fields stands for a list without items. Otherwise the values of
// the record are the items.
test.each([
  [{ ok: true, total: 2, rows: ['甲', '乙'] }, ['甲', '乙']],
  [{ 行政: ['甲', '乙'], 销售: ['丙'] }, [['甲', '乙'], ['丙']]],
  [{ 行政: ['甲', '乙'] }, [['甲', '乙']]],
  [{ code: 0, message: 'ok', data: null }, []],
  [{ 甲: { id: 1 }, 乙: { id: 2 } }, [{ id: 1 }, { id: 2 }]],
])('a loop over %j goes through %j', async (collection, items) => {
  const services = flowServices()
  const nodes = [node('each', 'loop', { list: '{{given}}', collect: 'all' }), setting('a', 'x', '{{item}}')]
  const { vars } = await services.runOnce(nodes, links('each>a'), { given: collection })
  // Each round collects what its last step has set, a record with x, so the collection shows both
  // the items and their order.
  expect(vars!.all).toEqual(items.map(x => ({ x })))
})

test('a list is finished however long it is, and what a limit leaves out is told', async () => {
  const services = flowServices()
  const server = await connectModel(services, () => '好')
  // Far more items than the 40 questions a run may ask, so the run can finish only if each round
  // has that limit anew.
  const inputs = { items: Array.from({ length: 260 }, (_, index) => index) }
  const nodes = (limits: object) => [
    node('each', 'loop', { list: 'items', collect: 'all', ...limits }),
    setting('a', 'x', '{{item}}'),
    node('ask', 'llm', { prompt: '问{{x}}' }),
  ]
  const run = (limits: object) => services.runOnce(nodes(limits), links('each>a', 'a>ask'), inputs)
  const whole = await run({})
  // The requests are counted here, before the later runs put further questions to the same server.
  expect([whole.ok, (whole.vars!.all as []).length, server.requests.length]).toEqual([true, 260, 260])
  expect(whole.summary).toContain('全部成功')
  const first = await run({ maxIter: 20 })
  // 260 items less the 20 that are wanted leave 240. These stand in the trace as well as in the
  // summary, and the run no longer counts as a full success.
  expect(first.trace!.at(-1)).toMatchObject({ rounds: 20, total: 20, leftOut: 240 })
  expect(first.summary).toMatch(/还有 240 项没有处理/)
  expect(first.summary).not.toContain('全部成功')

  // Rounds that merely repeat share one count of questions. The 41st is refused, and the 40
  // answers collected until then stay in the variable, although the run has failed.
  const endless = await run({ mode: 'times', times: 60 })
  expect(endless).toMatchObject({ ok: false, vars: { all: Array(40).fill('好') } })
  expect(endless.summary).toMatch(/问了 40 次模型.*已收集的 40 条结果保留在变量「all」/)
  // The condition is a fixed value that holds at all times, so it is the limit of 3 rounds that
  // ends the loop, and the summary has to say so.
  const refined = await run({ mode: 'while', maxIter: 3, cond: { left: '1' } })
  expect(refined.summary).toMatch(/做满了 3 轮的上限，条件仍然成立/)
})

/**
 * The question that asks for a judgement is told from the node's own by how its system message
 * begins. The scripts below use this to answer the two differently.
 */
const isSecondQuestion = ({ body }: ModelRequest) => body.messages[0]!.content.startsWith('你只做判断')

/** One question and the branch that goes by its answer. */
async function judged(script: Script, { prompt = '这封邮件紧急吗？', cond = {}, more = [] as object[] } = {}) {
  const services = flowServices()
  const server = await connectModel(services, script)
  const asking = node('ask', 'llm', { prompt, outputVar: 'answer' })
  const branch = node('b', 'branch', { label: '紧急吗', cond: { left: '{{answer}}', op: 'truthy', ...cond } })
  const ends = [setting('sms', 'went', '短信'), setting('file', 'went', '归档')]
  // Further steps stand between question and branch. They are linked under the id m, so whatever
  // is handed in as more must have that id.
  const way = more.length > 0 ? links('ask>m', 'm>b') : links('ask>b')
  // Both ends set the same variable, so went names the way that was taken, and stays undefined if
  // neither was.
  const run = await services.runOnce([asking, ...more, branch, ...ends], [...way, ...links('b.yes>sms', 'b.no>file')])
  return { run, went: run.vars!.went, questions: server.requests.map(({ body }) => body.messages) }
}

test('a model is asked for a yes or no with its answer, knows what follows from it, and the text stays its own', async () => {
  // The verdict comes in the same reply, so one request is enough. Its line is cut from the
  // variable, since that text may be sent on to somebody.
  const { run, went, questions } = await judged(() => '不紧急，下周处理即可。\n\n**【判断】否**')
  expect([went, run.vars!.answer, questions.length]).toEqual(['归档', '不紧急，下周处理即可。', 1])
  // The model is told which step follows from yes and which from no. This stands in the system
  // message, so that the user message stays exactly the node's prompt.
  expect(questions[0]![0]!.content).toContain('是＝接着做「sms」；否＝接着做「file」')
  expect(questions[0]![1]!.content).toBe('这封邮件紧急吗？')
  // The verdict 否 makes a condition with falsy hold, so the run leaves by the yes exit.
  const opposite = await judged(() => '不紧急。【判断】否', { cond: { op: 'falsy' } })
  expect(opposite.went).toBe('短信')
})

test.each([
  ['不紧急。', '否', '归档'],
  ['没有重复条目。', '否。', '归档'],
  ['客户今天就要答复。', '是，客户在等。', '短信'],
])('an answer without it, "%s", is asked about once more', async (answer, verdict, end) => {
  const { went, questions } = await judged(request => (isSecondQuestion(request) ? verdict : answer))
  // Two requests: the node's own question and the one for the missing verdict. That second reply
  // may have a full stop or a reason behind its first word.
  expect([went, questions.length]).toEqual([end, 2])
  // The second question has to carry the first answer, as the model has nothing else to judge by.
  expect(questions[1]![1]!.content).toContain(answer)
})

/**
 * It opens and closes like chatter around a text, yet every line belongs to the message. So the
 * look of the lines alone can't decide what to cut.
 */
const MESSAGE = '好的，您的地址已改为滨江路 8 号。\n预计 2-3 个工作日送达。\n如有疑问，请随时联系我。'

// The second reply names lines by number, blank ones included: in the first case 3-5 runs from the
// heading to 周三停水。 In the last case the reply is no range of lines, and then the whole text has to
// stay.
test.each([
  ['好的，以下是说明：\n\n# 通知\n\n周三停水。\n\n希望对您有帮助！', '3-5', '# 通知\n\n周三停水。'],
  [MESSAGE, '1-3', MESSAGE],
  [MESSAGE, MESSAGE, MESSAGE],
])('%j goes on without what its model only says around it, which is "%s"', async (answer, lines, text) => {
  const services = flowServices()
  // Request 0 is the node's own question; whatever comes after it asks for the lines.
  await connectModel(services, ({ index }) => (index === 0 ? answer : lines))
  const { vars } = await services.runOnce([node('a', 'llm', { prompt: '写给客户', outputVar: 'note' })], [])
  expect(vars!.note).toBe(text)
})

test('an answer that is compared with something is asked for no yes or no', async () => {
  // 65 is less than 70, so the condition holds. The answer is a number already, and one request
  // has to do.
  const { went, questions } = await judged(() => '65', { prompt: '打几分？', cond: { op: '<', right: '70' } })
  expect([went, questions.length]).toEqual(['短信', 1])
  expect(questions[0]![0]!.content).not.toContain('【判断】')
})

// Cases from readable to hopeless. "**45**" can be read without help, hence no second figure. The
// others are asked about: 1.2万 comes back as 12,000, which is more than 60. A second reply without
// digits leaves no number to compare.
test.each([
  ['四十五分', '45', '归档'],
  ['85/100', '85', '短信'],
  ['得分：1.2万', '12,000', '短信'],
  ['**45**', undefined, '归档'],
  ['四十五分', '四十五', undefined],
  ['—', '无', undefined],
])('of "%s" the model is asked for the number, and without one neither way is gone', async (answer, figure, end) => {
  const cond = { op: '>=', right: '60' }
  // The figure is missing just in the case that must not ask a second time, so the script isn't
  // expected to need it there.
  const { run, went, questions } = await judged(request => (isSecondQuestion(request) ? figure! : answer), { cond })
  expect([went, run.ok, questions.length]).toEqual([end, end !== undefined, figure === undefined ? 1 : 2])
  // The error quotes the model's first answer and not its second, because that is the text the
  // flow was to compare.
  if (!end) expect(run.error).toContain(`「${answer}」不是明确的数字，没法和「60」比大小`)
})

// The second entry is the reply to the question whether the first was a refusal. A refusal to
// answer even that counts as one. An apology can also be the message itself, as in the fourth
// case, and a plain text such as 周五见。 is not asked about at all.
test.each([
  ['抱歉，我无法协助完成这项请求。', 'refused', undefined],
  ["I'm sorry, but I can't help with that.", 'refused（拒绝）', undefined],
  ['抱歉，我无法评分。', '抱歉，我无法协助。', undefined],
  ['抱歉让您久等了，您的货今天发出。', 'done', '抱歉让您久等了，您的货今天发出。'],
  ['周五见。', undefined, '周五见。'],
])('"%s" goes to a customer only where it is an answer', async (answer, second, sent) => {
  const services = flowServices()
  // The replies are given in order, one for each request; the last case has a single one, since no
  // second request is expected.
  await connectModel(services, [answer, ...(second ? [second] : [])])
  const nodes = [node('write', 'llm', { prompt: '写给客户', outputVar: 'text' }), setting('send', 'sent', '{{text}}')]
  const { ok, vars, error } = await services.runOnce(nodes, links('write>send'))
  // After a refusal the sending step must not have run, so its variable is undefined and not an
  // empty text.
  expect([ok, vars!.sent]).toEqual([sent !== undefined, sent])
  if (!ok) expect(error).toContain(answer)
})

/**
 * The tag places the name at the right edge in Word. It is there to show where tags are kept and
 * where they are taken out.
 */
const REPORT = '# 周报\n\n- 打印机卡纸\n\n<p align="right">王芳</p>'

// The marks settle what belongs to the file, even in bold and among talk. Without them the model
// is asked for the lines: 3-7 runs from the heading to the signature. The answer none means there
// is no document, so the step fails instead of saving a question or a mere claim as the report.
test.each<[what: string, reply: (begin: string, end: string) => string, second?: string]>([
  ['between marks, among talk', (begin, end) => `好的：\n**${begin}**\n${REPORT}\n${end}\n如需修改请告诉我。`],
  ['without marks', () => `好的：\n\n${REPORT}`, '3-7'],
  ['nowhere, since it asks back', () => '请提供本周的工单，我再写周报。', 'none'],
  ['nowhere, since it claims the file', () => '已生成周报.docx，请查收。', 'none'],
])('a model’s text becomes a Word file: it stands %s', async (_what, reply, second) => {
  const services = flowServices()
  await connectModel(services, ({ body }) => {
    // The marks hold a number that isn't known beforehand, so the script reads them from the
    // system message. A request without marks must be the question about the lines, and gets the
    // second reply.
    const [, begin = '', end = ''] = /(【交付\d+】).*(【完\d+】)/s.exec(body.messages[0]!.content) ?? []
    return begin ? reply(begin, end) : second!
  })
  const run = await services.runOnce([node('a', 'llm', { prompt: '写周报', file: { path: '周报.docx' } })])
  const written = readdirSync(services.out).map(name => paragraphsOf(join(services.out, name)))
  // A later step may send the text as a message, which places nothing.
  const sendable = '# 周报\n\n- 打印机卡纸\n\n王芳'
  // One answer in two forms: the file gets the paragraphs with their placing, the variable the
  // text without the tag. In the failing cases there is neither a variable nor a file.
  expect([run.ok, run.vars!.aiText, written]).toEqual(
    second === 'none' ? [false, undefined, []] : [true, sendable, [['周报', '打印机卡纸', '王芳']]],
  )
})

test('a field that a model has left out or named otherwise is asked for', async () => {
  const services = flowServices()
  // The model names its field 得分 while the branch reads score. The answer is asked about again,
  // and 85 is not below 60, so the run leaves by the no exit.
  await connectModel(services, request => (isSecondQuestion(request) ? '85' : '{"得分": 85}'))
  const nodes = [
    node('ask', 'llm', { prompt: '打分', format: 'json', outputVar: 'r' }),
    branchOn('b', '{{r.score}}', '<', '60'),
    setting('bad', 'went', '补考'),
    setting('good', 'went', '通过'),
  ]
  const run = await services.runOnce(nodes, links('ask>b', 'b>bad', 'b.no>good'))
  expect(run.vars!.went).toBe('通过')
})

test.each([
  ['[{"name":"甲","paid":6200}]', [{ name: '甲', paid: 6200 }]],
  ['抱歉，我无法改写。', '| name | paid |\n|---|---|\n| 甲 | 6200 |'],
])('a table in the place of JSON is asked for once more, and stays where "%s" comes', async (second, rows) => {
  const services = flowServices()
  const table = '| name | paid |\n|---|---|\n| 甲 | 6200 |'
  // A request that contains the table must be the one that wants it rewritten, as the first prompt
  // has no table in it.
  await connectModel(services, request => (JSON.stringify(request.body).includes('| 甲 |') ? second : table))
  const run = await services.runOnce([node('ask', 'llm', { prompt: '整理', format: 'json', outputVar: 'rows' })], [])
  // If the second try brings no JSON, the variable holds the first reply word for word, and not
  // the refusal.
  expect(run.vars!.rows).toEqual(rows)
})

test.each<[left: string, op: string, right: string, end: string]>([
  ['{{sum}}', '>', '2000', '「sum」没有值（步骤「t」的结果里没有 total）'],
  ['{{copy}}', '>', '2000', '「copy」没有值'],
  ['{{last.total}}', '!=', '2000', '「last.total」没有值'],
  ['{{sum}}', 'truthy', '', '「sum」没有值'],
  ['{{never}}', 'truthy', '', '「never」没有值，前面没有哪一步给出它'],
  ['{{amount}}', '>', '{{limit}}', '「limit」没有值'],
  ['{{amount}}', '>', '2000', 'yes'],
  ['{{amount}}', '>', '{{blank}}', 'yes'],
  ['{{blank}}', '>', '2000', 'no'],
  ['{{sum}}', 'isEmpty', '', 'yes'],
  ['{{never}}', 'notEmpty', '', 'no'],
  // A tool speaks of an error only where there was one.
  ['{{error}}', 'truthy', '', 'no'],
  ['{{t.isLate}}', 'truthy', '', 'no'],
])('a branch on %s %s %s ends with %s', async (left, op, right, end) => {
  const services = flowServices()
  // The tool gives sum and no total, which the next lines use: the variable sum reads the missing
  // field total, while amount reads the field that is there.
  const tool = addScript(services, '合计', "return { sum: '2,279' }")
  const vars = Object.entries({ t: '', sum: 'total', amount: 'sum', error: 'error' }).map(([name, path]) => ({
    name,
    path,
  }))
  const nodes = [
    toolNode('t', tool.id, { store: { vars } }),
    setting('v', 'copy', '{{sum}}'),
    branchOn('b', left, op, right),
  ]
  // The input blank is an empty text. That is a value, so it can be compared, unlike a name that
  // nothing has set.
  const { trace, error } = await services.runOnce(nodes, links('t>v', 'v>b'), { blank: '' })
  // A branch that has decided says which way it picked; one that couldn't leaves the error of the
  // run to look at.
  expect(trace!.at(-1)!.picked ?? error).toContain(end)
})

test('what a step on another way would have set isn’t set, and what a later one sets is missing', async () => {
  const services = flowServices()
  const nodes = [
    branchOn('big', '{{sum}}', '>', '2000'),
    setting('mark', 'needsBoss', '是'),
    branchOn('b', '{{needsBoss}}', '==', '是'),
    setting('boss', 'went', '主管'),
    setting('clerk', 'went', '经办'),
  ]
  // On the way for small sums the marking step is passed over, but it still comes before the
  // second branch in the drawing. That makes the missing value a normal one.
  const ways = links('big.yes>mark', 'big.no>b', 'mark>b', 'b.yes>boss', 'b.no>clerk')
  const went = async (edges: object[], sum: string) => {
    const { vars, error } = await services.runOnce(nodes, edges, { sum })
    return error || vars!.went
  }
  // With 300 nothing sets needsBoss, so the comparison with 是 simply doesn't hold and the clerk
  // gets it.
  expect([await went(ways, '2,279'), await went(ways, '300')]).toEqual(['主管', '经办'])
  // Now the step that sets the name comes after the branch that reads it. It could not have set it
  // in time, so the run stops instead of taking the no exit.
  expect(await went(links('big.no>b', 'b.no>mark'), '300')).toContain('「needsBoss」没有值')
})

test('a cell that a table leaves out is blank, and a column that no row has is missing', async () => {
  const services = flowServices()
  // The second row has no paid at all, neither null nor an empty text, and the first row shows
  // that the column exists.
  const rows = [{ name: '甲', paid: 50 }, { name: '乙' }]
  const went = async (left: string) => {
    const nodes = [
      node('l', 'loop', { list: JSON.stringify(rows), collect: 'all' }),
      branchOn('b', left, '<', '20'),
      setting('yes', 'x', '催'),
      setting('no', 'x', ''),
    ]
    const { vars, error } = await services.runOnce(nodes, links('l>b', 'b>yes', 'b.no>no'))
    return error || (vars!.all as { x: string }[]).map(({ x }) => x)
  }
  // 50 is not below 20, so the first row sets an empty text. The blank cell of the second row does
  // count as below 20.
  expect(await went('{{item.paid}}')).toEqual(['', '催'])
  // No row has this column, so blank would be the wrong reading: with it, every row would be taken
  // as unpaid because of a misspelt name.
  expect(await went('{{item.已付}}')).toContain('「item.已付」没有值')
})

/** What a service answers, and a flow that goes through its orders and then decides by what only the loop sets. */
async function dayOf(answer: string, [left, op, right] = ['{{item.memo}}', '==', '加急']) {
  const services = flowServices()
  // The server gives the same body to every request, so the answer handed in is exactly what the
  // tool gets to read.
  const baseUrl = await serve((_request, response) => void response.end(answer))
  const http = { baseUrl, method: 'GET', path: '/orders' } as const
  const read = services.tools.install({ name: '订单', desc: '说明', runtime: 'http', http })
  const nodes = [
    toolNode('read', read.id, { store: { vars: [{ name: '订单', path: 'orders' }] } }),
    node('each', 'loop', { list: '{{订单}}', collect: '结果' }),
    branchOn('urgent', left!, op, right),
    setting('boss', '通知', '{{item.id}}'),
    setting('clerk', '备注', '{{item.id}}'),
    branchOn('any', '{{通知}}'),
    setting('tell', '汇总', '请经理看 {{通知}}'),
    setting('sum', '汇总', '共 {{订单.length}} 单'),
  ]
  // The round has one end for urgent orders and one for the others, and each sets another
  // variable. So 通知 exists after the loop only if an order was urgent.
  const round = links('each>urgent', 'urgent>boss', 'urgent.no>clerk')
  return services.runOnce(nodes, [...links('read>each', 'each.done>any', 'any>tell', 'any.no>sum'), ...round])
}

test.each([
  ['an empty list', '{"orders":[],"total":0}', '共 0 单'],
  ['null', '{"orders":null}', '共  单'],
  ['an empty text', '{"orders":""}', '共 0 单'],
])('a day whose orders are %s is a day like any other', async (_what, answer, told) => {
  const run = await dayOf(answer)
  // With null there is no length to fill in, which leaves the two blanks in 共  单; an empty list
  // and an empty text have the length 0.
  expect(run).toMatchObject({ ok: true, vars: { 结果: [], 汇总: told } })
  // A loop without items is told as a remark at the end and doesn't keep the summary from
  // reporting full success.
  expect(run.summary).toMatch(/步全部成功.*。循环「each」没有要处理的内容，已跳过$/)
})

test('a list that can’t be made out stops the run, and a field that a service leaves out doesn’t', async () => {
  // The first answer has its list under another name, and the second has a number in its place. To
  // take either for an empty day would hide that the orders weren't read.
  for (const answer of ['{"rows":[{"id":1}]}', '{"orders":7}']) {
    expect(await dayOf(answer)).toMatchObject({ ok: false, failedAt: 'each' })
  }
  const { ok, vars } = await dayOf('{"orders":[{"id":1},{"id":2}]}')
  // No order has a memo here, and the service may well leave that field out. The comparison with
  // 加急 then doesn't hold, and both orders go to the clerk.
  expect([ok, vars!.结果]).toEqual([true, [{ 备注: 1 }, { 备注: 2 }]])
  // An amount under a name that no order has would let all of them pass.
  expect((await dayOf('{"orders":[{"id":1},{"id":2}]}', ['{{item.total}}', '>', '1000'])).error).toContain(
    '「item.total」没有值',
  )
  const urgent = await dayOf('{"orders":[{"id":1,"memo":"加急"},{"id":2}]}')
  // One order with the field is enough to make it a known one, so the second order simply isn't
  // urgent.
  expect(urgent.vars!.结果).toEqual([{ 通知: 1 }, { 备注: 2 }])
})

// A value that is missing because its step failed is neither more nor less than anything, so > and
// < both end with no. The misspelt 库村 is another matter: no step gives that name, and the run
// stops.
test.each([
  ['{{库存}}', '>', '0', 'no'],
  ['{{库存}}', '<', '5', 'no'],
  ['{{库存}}', '==', '充足', 'no'],
  ['{{库存.件数}}', 'truthy', '', 'no'],
  ['{{库存}}', 'falsy', '', 'yes'],
  ['{{库村}}', '==', '充足', '「库村」没有值，前面没有哪一步给出它'],
])('where a step that may fail has failed, a branch on %s %s %s ends with %s', async (left, op, right, end) => {
  const services = flowServices()
  // The tool throws, and its step is set to continue. So the variable is one that a step would
  // normally give, but that has no value this time.
  const failing = addScript(services, '查库存', "throw new Error('连不上')")
  const store = { vars: [{ name: '库存', path: '' }] }
  const nodes = [toolNode('t', failing.id, { onError: 'continue', store }), branchOn('b', left, op, right)]
  // Within a round, too, a name may be one that was to be set before the loop.
  const loop = node('l', 'loop', { list: '["甲"]' })
  for (const [more, edges] of [
    [[], links('t>b')],
    [[loop], links('t>l', 'l>b')],
  ] as const) {
    const { trace, error } = await services.runOnce([...nodes, ...more], [...edges])
    // Inside the loop the last entry of the trace belongs to the loop, so the branch is looked up
    // by its id.
    expect(error || trace!.find(({ nodeId }) => nodeId === 'b')!.picked).toContain(end)
  }
})

test('what is still unclear then ends the run, and neither way is gone', async () => {
  // The script gives the same vague reply to both questions. After the second one the branch fails
  // instead of asking on.
  const { run, went, questions } = await judged(() => '要看情况。')
  expect([run.ok, run.failedAt, went, questions.length]).toEqual([false, 'b', undefined, 2])
  // The summary names the branch and quotes the reply, so that people can see what the model was
  // undecided about.
  expect(run.summary).toMatch(/紧急吗.*不是明确的“是”或“否”.*要看情况/)
})

// In both cases the condition doesn't read the answer itself. In the first the step m copies it to
// another variable; in the second m has nothing to do with it, and the words around the answer
// stand in the condition.
test.each([
  ['a copy', [setting('m', 'copy', '{{answer}}')], '{{copy}}'],
  ['a text around it', [setting('m', 'x', '1')], '结论：{{answer}}'],
])('%s of an answer is judged by the model too', async (_what, more, left) => {
  const { went } = await judged(request => (isSecondQuestion(request) ? '否' : '不紧急。'), { more, cond: { left } })
  expect(went).toBe('归档')
})

test('the same words may be a yes in one round and a no in the next', async () => {
  const services = flowServices()
  // Without the verdict line the text is 已核对。 in all three rounds. A verdict looked up by that
  // text alone could come from the wrong round.
  await connectModel(services, ({ index }) => `已核对。\n【判断】${index % 2 ? '是' : '否'}`)
  const nodes = [
    node('l', 'loop', { list: 'in', collect: 'all' }),
    node('ask', 'llm', { prompt: '{{item}} 有重复吗？' }),
    node('b', 'branch', { cond: { left: '{{aiText}}', op: 'truthy' } }),
    setting('yes', 'x', '有'),
    setting('no', 'x', '没有'),
  ]
  const edges = links('l>ask', 'ask>b', 'b.yes>yes', 'b.no>no')
  const { vars } = await services.runOnce(nodes, edges, { in: ['甲', '乙', '丙'] })
  // Requests 0, 1 and 2 answer no, yes and no, and each round has to go by its own.
  expect(vars!.all).toEqual([{ x: '没有' }, { x: '有' }, { x: '没有' }])
})

test('a loop goes on as long as the model says so, and what no model has said costs no question', async () => {
  const services = flowServices()
  // Requests 0 and 1 say yes and request 2 says no, so three drafts are made, well below the limit
  // of nine.
  const server = await connectModel(services, ({ index }) => `第 ${index + 1} 稿\n【判断】${index < 2 ? '是' : '否'}`)
  const again = { mode: 'while', maxIter: 9, cond: { left: '{{more}}', op: 'truthy' } }
  const nodes = [
    setting('start', 'more', '开始'),
    node('l', 'loop', again),
    node('ask', 'llm', { prompt: '再改一稿，还要改吗？', outputVar: 'more' }),
  ]
  const { ok, vars, trace } = await services.runOnce(nodes, links('start>l', 'l>ask'))
  expect([ok, vars!.more, trace!.at(-1)!.rounds, server.requests.length]).toEqual([true, '第 3 稿', 3, 3])
})

test.each([20, 50, 200])(
  'a loop that was stored with %i rounds sends so many messages, and tells of the rest',
  async rounds => {
    const services = flowServices()
    const sent: unknown[] = []
    // push answers the new length, so the first message gets the reply 1, the second 2 and so on,
    // which makes the collected replies easy to check.
    const baseUrl = await serve(({ url }, response) => void response.end(String(sent.push(url))))
    const http = { baseUrl, method: 'POST', path: '/{to}' } as const
    const send = services.tools.install({ name: '发送', desc: '说明', runtime: 'http', params: [{ name: 'to' }], http })
    const common = memoryCommon()
    // The stored form of a loop over a list, with its limit under maxIter.
    const loop = { mode: 'for', list: '{{to}}', itemVar: 'item', indexVar: 'index', maxIter: rounds, collect: 'sent' }
    const sending = toolNode('t', send.id, { kind: 'tool', inputs: [fixed('to', '{{item}}')], store: { vars: [] } })
    const stored = { id: 'old', name: '通知', nodes: [node('l', 'loop', loop), sending], edges: links('l.body>t') }
    // The flow is written straight into the store, without save, so that it stays in its stored
    // form. This has to happen before the service is made.
    common.storeWrite(common.secretProtector(), 'flows:__guest__', { registry: [stored] })
    const means = { getAi: () => undefined, getUserDataDir: () => services.folder, emit: () => {}, log: () => {} }
    const flows = new FlowsService({ ...services, ...common, ...means })
    const { vars, summary } = await flows.test('old', { to: Array.from({ length: 300 }, (_, index) => index) })
    // The number of real requests is checked next to the collected replies, as a message that was
    // sent can't be taken back.
    expect([sent.length, vars!.sent]).toEqual([rounds, Array.from(sent, (_, index) => index + 1)])
    expect(summary).toContain(`还有 ${300 - rounds} 项没有处理`)
    // Saving moves the limit to maxItems, with the same number as before.
    expect(flows.save(flows.existing('old')).nodes[0]).toMatchObject({ maxItems: rounds })
  },
)

test('a path leads out of the folder only where the user has typed it so', async () => {
  const services = flowServices()
  const { folder, out, echo } = services
  // Both values would lead out of the output folder, one by going up and the other as an absolute
  // path. They come from a tool, so they must not decide where a file goes.
  const answer = addScript(services, 'answer', `return { up: '../up', root: ${JSON.stringify(join(folder, 'root'))} }`)
  const written = async (path: string, inputs = {}) => {
    const nodes = [
      toolNode('a', answer.id, { store: { vars: [{ name: 'root', path: 'root' }] } }),
      setting('v', 'copied', '{{last.up}}'),
      setting('t', 'typed', '{{dir}}/typed'),
      toolNode('w', echo.id, { inputs: [fixed('text', 'x')], store: { file: { path } } }),
    ]
    const run = await services.runOnce(nodes, links('a>v', 'v>t', 't>w'), inputs)
    return run.ok ? run.trace!.at(-1)!.wroteFile : run.error
  }
  // The third and fourth paths begin harmlessly, with a fixed folder or one that the user has
  // given, and leave it through the tool's part.
  for (const path of ['{{root}}.txt', '{{copied}}.txt', 'r/{{copied}}.txt', '{{dir}}/{{copied}}', '{{vars.root}}']) {
    expect(await written(path, { dir: folder })).toContain('让文件离开了')
  }
  // The error alone wouldn't show that nothing was written, so the folder itself must hold no new
  // entry.
  expect(readdirSync(folder).sort()).toEqual(['data', 'dsh', 'out'].filter(name => existsSync(join(folder, name))))
  // Behind the leading ./ the absolute path becomes a chain of folders below the output folder, so
  // the file doesn't leave it.
  expect(await written('./{{root}}.txt')).toBe(join(out, folder, 'root.txt'))
  // From here on the way out comes from the user: written in the flow, given as an input, or built
  // from that input by a step.
  expect(await written('../typed.txt')).toBe(join(folder, 'typed.txt'))
  expect(await written('{{dir}}/a.txt', { dir: '..' })).toBe(join(folder, 'a.txt'))
  expect(await written('{{typed}}/b.txt', { dir: folder })).toBe(join(folder, 'typed', 'b.txt'))
})

test('a number with signs that no name may have still names its file, and later steps find it', async () => {
  const services = flowServices()
  const { out, echo } = services
  // Both values have a slash. In no it is part of a number within a file name; dir fills a whole
  // part of the path.
  const answer = addScript(services, 'answer', "return { no: 'DH/06:1', dir: '12/30' }")
  const path = '{{dir}}/报告{{no}}.txt'
  const nodes = [
    toolNode('a', answer.id, { store: { vars: ['no', 'dir'].map(name => ({ name, path: name })) } }),
    toolNode('w', echo.id, { inputs: [fixed('text', 'x')], store: { file: { path } } }),
    toolNode('r', echo.id, { inputs: [fixed('text', path)] }),
  ]
  const { ok, trace } = await services.runOnce(nodes, links('a>w', 'w>r'))
  // DH/06:1 becomes DH-06-1 within the name, while 12/30 stays two folders, one in the other.
  expect([ok, trace![1]!.wroteFile]).toEqual([true, join(out, '12', '30', '报告DH-06-1.txt')])
  // The last step has the same template as its text, and gets the name that the file really has,
  // not the one the template would give.
  expect(JSON.stringify(trace![2])).toContain('报告DH-06-1.txt')
})

test('a text that a step stores as a Word file is one', async () => {
  const services = flowServices()
  // The ending of the path decides on the format. The text itself is plain Markdown, whose heading
  // sign is gone in the document.
  const store = { file: { path: '通知.docx', contentPath: 'text' } }
  await services.runOnce([
    toolNode('w', services.echo.id, { inputs: [fixed('text', '# 停水通知\n\n周三停水。')], store }),
  ])
  expect(paragraphsOf(join(services.out, '通知.docx'))).toEqual(['停水通知', '周三停水。'])
})

test('yesterday’s result stays under the name of its day, and today’s has the one that later steps read', async () => {
  const services = flowServices()
  const day = async (text: string, path: string) => {
    const store = { file: { path, contentPath: 'text' } }
    const run = await services.runOnce([toolNode('w', services.echo.id, { inputs: [fixed('text', text)], store })])
    // The file's time is set back after each run, so the next run finds a file from an earlier
    // day.
    const [file, yesterday] = [join(services.out, path), new Date(2026, 11, 28, 23)]
    utimesSync(file, yesterday, yesterday)
    return run.summary
  }
  const named = (path: string) => readdirSync(services.out).filter(name => name.startsWith(path))
  await day('# 周一', '汇总.docx')
  // The copy is named after the day of the old file, not after the day of the run, and the step
  // still counts as a success.
  expect(await day('# 周二', '汇总.docx')).toMatch(/全部成功.*原来的内容没有丢，已另存为「.*汇总_2026-12-28.docx」/)
  expect(paragraphsOf(join(services.out, '汇总.docx'))).toEqual(['周二'])
  expect(paragraphsOf(join(services.out, '汇总_2026-12-28.docx'))).toEqual(['周一'])
  await day('# 周三', '汇总.docx')
  // The third run sets aside another file of the same day. Its copy gets a number, so that the
  // first one isn't overwritten.
  expect(named('汇总').sort()).toEqual(['汇总.docx', '汇总_2026-12-28.docx', '汇总_2026-12-28_2.docx'])
  // A list to which each day adds something has all of the days before.
  await day('周一\n', '台账.md')
  // The new text begins with all of the old one, so nothing would be lost and no copy is made.
  expect(await day('周一\n周二\n', '台账.md')).not.toContain('另存')
  expect(named('台账')).toEqual(['台账.md'])
})

test('two items of one name have a file each, and a list that grows has one', async () => {
  const services = flowServices()
  const written = async (text: string, path: string, items = ['李伟', '王芳', '李伟']) => {
    const writing = { inputs: [fixed('text', text)], store: { file: { path, contentPath: 'text' } } }
    const nodes = [
      node('l', 'loop', { list: 'in' }),
      setting('a', 'all', '{{all}}{{item}}\n'),
      toolNode('w', services.echo.id, writing),
    ]
    const { notes } = await services.runOnce(nodes, links('l>a', 'a>w'), { in: items })
    const texts = readdirSync(services.out).map(name => `${name}=${readFileSync(join(services.out, name), 'utf8')}`)
    // The folder is emptied after each case, so that files of one case don't change the names in
    // the next.
    for (const name of readdirSync(services.out)) rmSync(join(services.out, name))
    return [...texts.sort(), ...notes!]
  }
  // Round 3 has the same name as round 1 but other contents, so it gets a number instead of
  // replacing the first file.
  expect(await written('{{index}}', '{{item}}.txt')).toEqual(['李伟.txt=1', '李伟_2.txt=3', '王芳.txt=2'])
  const nameless = ['未命名.txt=1', '未命名_2.txt=2', '「{{item}}.txt」的名称没有值，已存成「未命名.txt」']
  expect(await written('{{index}}', '{{item}}.txt', ['', ' '])).toEqual(nameless)
  // All three rounds write to one path, but each text contains the one before it, so a single file
  // is enough and no note is needed.
  expect(await written('{{all}}', '{{typed}}名单.txt')).toEqual(['名单.txt=李伟\n王芳\n李伟\n'])
  // The path is the same in every round and the texts don't build on each other. The last one
  // stays, and a note tells that the file was written more than once.
  expect(await written('{{index}}', '进度.txt')).toEqual(['进度.txt=3', expect.stringContaining('写了不止一次')])
})

test('a step whose file can’t be written has failed, and last month’s isn’t sent', async () => {
  const services = flowServices()
  // A folder under the file's name makes the write fail, while the tool itself succeeds.
  mkdirSync(join(services.out, '月报.csv'))
  const sent: string[] = []
  const baseUrl = await serve(async (request, response) => void response.end(`"${sent.push(await text(request))}"`))
  const send = services.tools.install({
    name: 'send',
    desc: '发送',
    runtime: 'http',
    http: { baseUrl, method: 'POST' },
  })
  const run = await services.runOnce([
    toolNode('sum', services.echo.id, { inputs: [fixed('text', '1')], store: { file: { path: '月报.csv' } } }),
    toolNode('send', send.id),
  ])
  expect(run).toMatchObject({ ok: false, failedAt: 'sum', error: expect.stringContaining('月报.csv') })
  // Checked at the receiving end: the sending step must not have made a single request.
  expect(sent).toEqual([])
})

// A plain text is no workbook, so it is saved with the ending csv, while a table in HTML may keep
// xls.
test.each([
  ['1', '汇总.xlsx', '汇总.csv'],
  // Excel opens that.
  ['<table><tr><td>1</td></tr></table>', '汇总.xls', '汇总.xls'],
])('a later step is handed what was saved, also under another ending: %s as %s', async (given, path, saved) => {
  const services = flowServices()
  // An older file already lies under the asked name. A later step that went by that name could
  // pick it up instead of the new one.
  writeFileSync(join(services.out, path), '上月')
  const run = await services.runOnce([
    toolNode('sum', services.echo.id, {
      inputs: [fixed('text', given)],
      store: { file: { path, contentPath: 'text' } },
    }),
    toolNode('send', services.echo.id, { inputs: [fixed('text', path)] }),
  ])
  // The second step was given the asked path as a fixed text; its input has to be changed to the
  // name that was saved.
  expect(run.trace!.at(-1)!.params).toEqual({ text: saved })
})

test('a stored file that somebody else has changed isn’t used; what a step makes of its own file is', async () => {
  const services = flowServices()
  const path = join(services.out, '汇总.txt')
  // Changes the stored file from within a step of the run, which is allowed: the file is still the
  // run's own work.
  const change = addScript(services, 'change', `require('fs').appendFileSync(params.file, '+'); return 1`, [
    { name: 'file' },
  ])
  const read = addScript(services, 'read', `return require('fs').readFileSync(params.file, 'utf8')`, [{ name: 'file' }])
  const file = { param: 'file', from: 'file', path: '汇总.txt' }
  const nodes = (steps: object[]) => [
    toolNode('sum', services.echo.id, {
      inputs: [fixed('text', '我的')],
      store: { file: { path: '汇总.txt', contentPath: 'text' } },
    }),
    ...steps,
    toolNode('send', read.id, { inputs: [file] }),
  ]
  const own = await services.runOnce(nodes([toolNode('c', change.id, { inputs: [file] })]))
  expect(own.result).toBe('我的+')

  // The model's reply is a convenient moment for somebody else's change: it falls after the file
  // was stored and before it is sent, and no step of the run makes it.
  await connectModel(services, () => {
    writeFileSync(path, '同事的')
    return '好'
  })
  const other = await services.runOnce(nodes([node('ask', 'llm', { prompt: '问' })]), links('sum>ask', 'ask>send'))
  // The sending step fails and names the file, instead of handing on contents that the run hasn't
  // made.
  expect(other).toMatchObject({ ok: false, failedAt: 'send', error: expect.stringMatching(/汇总\.txt.*被别人改过/) })
})
