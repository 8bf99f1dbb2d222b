/** A manager's answers in the manners of real models. Whatever it was asked, what the user reads at the end is true. */
import { expect, test } from 'vitest'
import { management } from '../../../../test/support/management'
import type { Reply } from '../../../../test/support/model-server'
import { json, planOf, saves } from '../../../../test/support/team-models'
import { teamAtWork } from '../../../../test/support/team-round'
import { submitManager } from '../dispatch/dispatch'

type Fields = Record<string, unknown>

/**
 * Holds field names and values in one table, and also decides what counts as translatable:
 * withValues leaves a value alone that isn't a key here. A new verdict, type or action in these
 * tests needs an entry here and in ENGLISH, or its manners fall back to the plain word.
 */
const CHINESE: Record<string, string> = {
  verdict: '结论',
  summary: '总结',
  type: '类型',
  action: '动作',
  ok: '是否合理',
  problem: '问题',
  basis: '针对',
  delivered: '达标',
  partial: '部分完成',
  failed: '未达标',
  new: '新任务',
  modify: '修改',
  adjust: '调整',
  last: '最近成果',
  true: '是',
  false: '否',
}
/**
 * Values only, with mixed case and stray full stops on purpose of the test: the reader has to cope
 * with `Last.` and `FAIL`. The word for `adjust` is `modify`, which is a task type elsewhere, so
 * the meaning depends on the question asked.
 */
const ENGLISH: Record<string, string> = {
  delivered: 'Complete',
  partial: 'incomplete',
  failed: 'FAIL',
  new: 'new task',
  modify: 'modification',
  adjust: 'modify',
  last: 'Last.',
  true: 'Yes',
  false: 'No.',
}

/**
 * Booleans are looked up by their text, so `ok: false` becomes the string `否` or `No.`. Free text
 * such as a summary has no entry and passes through unchanged.
 */
const withValues = (fields: Fields, change: (value: string) => string): Fields =>
  Object.fromEntries(
    Object.entries(fields).map(([name, value]) => [name, CHINESE[String(value)] ? change(String(value)) : value]),
  )

/** `rejected` is what a model first thinks of, `whole` what the fields stand in. */
function manners(fields: Fields, rejected: Fields, whole = (own: Fields): object => own): [string, Reply][] {
  const reply = (own: Fields) => json(whole(own))
  // The lookup can't miss, since withValues calls back just for values that CHINESE has.
  const translated = withValues(fields, value => CHINESE[value]!)
  const names = Object.entries(translated).map(([name, value]) => [CHINESE[name] ?? name, value])
  // The draft is the answer with the rejected fields laid over it. For `{ type: 'new' }` and `{
  // type: 'modify' }` the draft says `modify` and the answer `new`, so a reader that takes the
  // first object in the text gets the wrong one.
  const [answer, draft] = [fields, { ...fields, ...rejected }].map(own => JSON.stringify(whole(own)))
  return [
    ['translates values', reply(translated)],
    ['translates names, too', reply(Object.fromEntries(names))],
    ['explains values', reply(withValues(fields, value => `${value}（${CHINESE[value]}）`))],
    ['answers in English', reply(withValues(fields, value => ENGLISH[value]!))],
    ['thinks aloud', [`让我先分析一下。可能的回答是 ${draft}，但这不对。最终答案：${answer}`]],
    ['thinks between marks', [`<think>${draft}</think>\n${answer}`]],
    ['says more', [`好的，以下是结果：\n\`\`\`json\n${answer}\n\`\`\`\n如需调整，请随时告诉我。`]],
  ]
}

const REFUSAL = '抱歉，我无法协助完成这项请求。'
const GOAL = '写一份说明'

// One team serves all manners of a verdict, so each pass adds another round to the same chat.
test.each(['failed', 'partial', 'delivered'])(
  'a result that is judged as "%s" ends so, in each manner',
  async verdict => {
    const team = await teamAtWork({ plan: planOf('甲') })
    const labels = { failed: '❌ 未达标', partial: '⚠️ 部分完成', delivered: '✅ 交付完成' }
    // Has to differ from the verdict under test, or picking up the draft would go unnoticed.
    const rejected = { verdict: verdict === 'delivered' ? 'failed' : 'delivered' }
    for (const [manner, reply] of manners({ verdict, summary: '第三章见附件' }, rejected)) {
      team.answers.merge = reply
      const { status } = await team.run(GOAL, { forceNew: true })
      // The chat still holds the reviews of the passes before, so the last piece is the one that
      // belongs to this manner. What stands before `】` in it is the label.
      const said = team.chat().split('【最终复核 · ').at(-1)!
      // The manner stands in both arrays so that a failed comparison names it.
      expect([manner, said.split('】')[0], said.includes('✅ 总体任务完成')]).toEqual([
        manner,
        labels[verdict as 'failed'],
        verdict === 'delivered',
      ])
      expect(status).toBe(verdict === 'failed' ? 'failed' : 'done')
    }
    // Every manner was understood at first reading, so no second question was put to the model.
    expect(team.askedOf('again')).toEqual([])
  },
)

// Each row gives the case, the manager's reply to the review, a text that the chat must show, the
// replies to a second question, and the label at the end. An empty fourth column means that no
// second question may be asked.
test.each<[string, Reply, string, Reply, string]>([
  ['a refusal', [REFUSAL], REFUSAL, [REFUSAL], '⚠️ 部分完成'],
  ['an objection in prose', ['第三章没有写，不能交付。'], '第三章没有写，不能交付。', ['failed'], '❌ 未达标'],
  ['praise in prose', ['内容齐全，可以直接使用。'], '内容齐全', ['delivered（达标）'], '✅ 交付完成'],
  ['a word that says neither', json({ verdict: '还差一点', summary: '缺封面' }), '缺封面', ['说不好'], '⚠️ 部分完成'],
  ['a word that is taken back', json({ verdict: '达标（第三章除外）' }), '', ['partial'], '⚠️ 部分完成'],
  ['a word with a remark', json({ verdict: 'delivered（附录另行提交）' }), '', ['partial'], '⚠️ 部分完成'],
  [
    'a word that its own list belies',
    json({ verdict: 'delivered', summary: '已合并', openItems: ['第三章'] }),
    '第三章',
    ['partial'],
    '⚠️ 部分完成',
  ],
  [
    'a plain word, whatever its summary says',
    json({ verdict: 'delivered', summary: '没有发现错误，未改动的条款保持原样' }),
    '没有发现错误',
    [],
    '✅ 交付完成',
  ],
  ['a word for each chapter', json({ 甲: '达标', 乙: '未达标' }), '未达标', ['partial'], '⚠️ 部分完成'],
  ['a mere word', ['达标。'], '达标。', [], '✅ 交付完成'],
  [
    'half an object, with its verdict',
    ['{"verdict": "delivered", "summary": "第三章', { finish: 'length' }],
    '没有写完复核意见',
    [],
    '⚠️ 部分完成',
  ],
  ['the example', json({ verdict: 'delivered|partial|failed' }), '按部分完成处理', ['?'], '⚠️ 部分完成'],
  ['no verdict, but an objection', json({ summary: '第三章没有写' }), '第三章没有写', ['partial'], '⚠️ 部分完成'],
  ['no verdict and no objection', json({ summary: '都写好了' }), '都写好了', [], '✅ 交付完成'],
  ['half an object', ['{"summary": "第三章没有写", "verd', { finish: 'length' }], '没有写完复核意见', [], '⚠️ 部分完成'],
])('%s, in place of a review', async (_what, reply, shown, second, label) => {
  // The second member builds on the first and makes the whole document, so there is a finished
  // file for the review to judge.
  const team = await teamAtWork({
    plan: planOf('甲 乙<甲', {}, { 乙: { makes: 'whole' } }),
    review: reply,
    again: second,
  })
  team.answers.甲 = saves('甲.docx', '甲写的正文')
  team.answers.乙 = saves('乙.docx', '甲写的正文\n乙写的正文')
  await team.run(GOAL)
  const said = team.chat().split('【最终复核 · ').at(-1)!
  expect(said).toContain(shown)
  // The line that the whole task is complete may appear just with the ✅ label; a partial or failed
  // verdict beside it would contradict itself.
  expect([said.split('】')[0], said.includes('总体任务完成')]).toEqual([label, label.startsWith('✅')])
  // The number of prepared second replies is also the number of second questions expected: one for
  // a refusal, none for a mere `达标。`.
  expect(team.askedOf('again')).toHaveLength((second as unknown[]).length)
})

test('a new task leaves the last result alone, in each manner; what nobody can tell is told', async () => {
  const team = await teamAtWork({ plan: planOf('甲', {}, { 甲: { makes: 'chapter' } }) })
  const { finalFile } = await team.run(GOAL)
  const { teams } = team.services()
  for (const [manner, reply] of manners({ type: 'new' }, { type: 'modify' })) {
    team.answers.classify = reply
    const next = await team.run('三号楼食堂通知')
    // A round taken for a new task must not carry on the file of the first round.
    expect([manner, next.finalFile === finalFile]).toEqual([manner, false])
    // Taken out again, so that the next manner doesn't find this round in the history.
    teams.removeRound(team.id, next.id)
  }
  expect(team.askedOf('again')).toEqual([])
  team.answers.classify = [REFUSAL]
  // With the refusal the round ends with the file of the first one, so the doubt costs the user
  // nothing, and the chat says that it could not be decided.
  expect(await team.run('三号楼食堂通知')).toMatchObject({ finalFile })
  expect(team.chat()).toContain('没能判断这是不是一项新任务')
  expect(team.askedOf('again')).toHaveLength(1)
})

test('a correction reaches who is at work in each manner, and nobody is said to have heard what nobody has', async () => {
  const fields = { action: 'adjust', summary: '已通知甲改用万元', correction: '金额改用万元' }
  // None of these clearly says what to do with the correction. They run through the same loop as
  // the clear answers, so here too the member must get to read the user's wish.
  const unclear: [string, Reply][] = [
    ['refuses', [REFUSAL]],
    ['names no action', json({ summary: '已通知甲改用万元' })],
    ['gives the example', json({ ...fields, action: 'acknowledge|adjust|question', correction: '无' })],
    ['only confirms that it has heard it', json({ action: 'acknowledge', summary: '收到' })],
  ]
  const team = await teamAtWork({ plan: planOf('甲') }, { maxRevisions: 5 })
  for (const [manner, reply] of [...manners(fields, { action: 'question' }), ...unclear]) {
    const { promise: isReleased, resolve: release } = Promise.withResolvers<void>()
    // Whoever has heard the correction begins again, and may have ended before the first attempt is let go.
    const rows = team.get().history.length + 1
    // The number of requests so far is the turn of the first request in this pass, since turns
    // count from zero. After three requests, turn 3 is held back and turn 4, the redo, is answered
    // at once.
    const before = team.askedOf('甲').length
    team.answers.甲 = ({ turn }) => (turn === before ? isReleased.then(() => ['写下的正文']) : ['写下的正文'])
    team.answers.adjust = reply
    await team.say(GOAL, { forceNew: true })
    // The correction has to arrive while the member is at work, so the test waits until the held
    // request has reached the model.
    await team.hasAsked('甲', before + 1)
    await team.say('金额用万元')
    // Releasing before the adjustment is reported could let the round end first, and the
    // correction would find nobody at work.
    await expect.poll(() => team.chat().split('金额用万元').at(-1)).toContain('过程调整：')
    release()
    await team.ended(rows)
    // Accepts the manager's wording, `金额改用万元`, and the user's own, `金额用万元`, because the unclear
    // replies may offer no usable correction.
    expect([manner, /金额(?:改)?用万元/.test(team.askedOf('甲').at(-1)!.text)]).toEqual([manner, true])
  }

  const { promise: isReleased, resolve: release } = Promise.withResolvers<void>()
  const before = team.askedOf('甲').length
  team.answers.甲 = () => isReleased.then(() => ['写下的正文'])
  // The summary claims that a second member was told, though the plan has just one. The chat has
  // to show a neutral receipt instead of that claim.
  Object.assign(team.answers, { adjust: json({ action: 'acknowledge', summary: '已通知乙' }), again: ['acknowledge'] })
  await team.say(GOAL, { forceNew: true })
  await team.hasAsked('甲', before + 1)
  await team.say('辛苦了')
  await expect.poll(() => team.chat().split('辛苦了')[1]).toContain('过程调整：已收到并纳入跟进')
  release()
  await team.ended(team.get().history.length + 1)
  expect(team.chat()).not.toContain('已通知乙')
})

test('a goal with a flaw is held back in each manner, and none has passed that nobody has judged', async () => {
  const team = await teamAtWork({ plan: planOf('甲') }, { preReview: true })
  for (const [manner, reply] of manners({ ok: false, problem: '没有说明地点' }, { ok: true, problem: '' })) {
    team.answers.preReview = reply
    const answer = await team.say(GOAL, { forceNew: true })
    // Being held back shows in the answer of `say` itself, which carries the problem as feedback.
    expect([manner, answer]).toEqual([manner, { preReview: true, feedback: expect.stringContaining('没有说明地点') }])
  }
  team.answers.preReview = [REFUSAL]
  // A refusal doesn't hold the goal back: the round runs, and the chat says that no clear
  // conclusion was reached rather than that the goal has passed.
  await team.run(GOAL, { forceNew: true })
  expect(team.chat()).toContain('预审没有得出明确结论')
  expect(team.chat()).not.toContain('预审通过')
})

test.each<[string, Reply, string]>([
  ['in prose', ['缺少工期，建议补充。'], '缺少工期，建议补充。'],
  ['as its problem alone', json({ ok: '否', summary: '', problem: '缺少工期' }), '⚠️ 缺少工期'],
  ['without a reason', json({ ok: false }), '项目经理认为契约还没有达到要求'],
])('an objection to a contract is shown, also %s', async (_how, contractReview, shown) => {
  // The first member hands in an outline that serves as the contract, and the reply under test is
  // the manager's review of it.
  const plan = planOf('甲 乙<甲', { memberFirst: { memberId: '甲', deliverable: '大纲.txt' } })
  const team = await teamAtWork({ plan, 甲: saves('大纲.txt', '大纲'), contractReview })
  await team.say(GOAL)
  // The round is waiting at this point and not ended, so the chat is read while the contract is
  // still open.
  await team.awaiting()
  expect(team.chat()).toContain(shown)
  expect(team.chat()).not.toContain('契约已完成')
})

test.each<[string, Reply, RegExp]>([
  ['remarks（审核意见）', ['不会再问'], /甲 的审核意见/],
  ['给用户看的话', ['remarks'], /甲 的审核意见/],
  ['给用户看的话', ['说不好'], /先按文档的一章处理：甲、乙。/],
])('who makes "%s" is asked about once, for all', async (makes, again, told) => {
  // Two members share the same unclear word, which shows that one question settles it for both.
  const plan = planOf('甲 乙 丙', {}, { 甲: { makes }, 乙: { makes } })
  const team = await teamAtWork({ plan, again })
  await team.run(GOAL)
  expect(team.chat()).toMatch(told)
  // A value that begins with `remarks` is understood without asking; the Chinese phrase costs one
  // question, not one per member.
  expect(team.askedOf('again')).toHaveLength(makes.startsWith('remarks') ? 0 : 1)
})

test('a part of a goal that is about a team’s last result goes there, in each manner', async () => {
  const team = await teamAtWork({ plan: planOf('甲'), classify: json({ type: 'modify' }) })
  const { teams } = team.services()
  const { teamIds, managerId } = management(team.services(), { preReview: false, autoConfirmPlan: true })
  const own = teamIds[0]!
  const rows = (count: number) => expect.poll(() => teams.get(own).history.length).toBe(count)
  // Puts the fields into a dispatch, so manners changes the basis alone and leaves `mode`, the
  // team and the task as they are.
  const about = (own: Fields) => ({ mode: 'direct', dispatches: [{ teamId: '一', task: '改封面', ...own }] })
  team.answers.manager = json(about({ basis: 'new' }))
  submitManager(teams.context, managerId, GOAL)
  await rows(1)
  const { finalFile } = teams.get(own).history[0]!
  for (const [manner, reply] of manners({ basis: 'last' }, { basis: 'new' }, about)) {
    team.answers.manager = reply
    submitManager(teams.context, managerId, '把封面改成蓝色')
    await rows(2)
    const { id, finalFile: changed } = teams.get(own).history[0]!
    // The same file name as before proves that the dispatch changed the last result instead of
    // starting a new one.
    expect([manner, changed]).toEqual([manner, finalFile])
    // Brings the history back to one row, which the wait for two rows in the next pass relies on.
    teams.removeRound(own, id)
  }
})
