/*
 * Drives whole rounds through a team's services against scripted models. teamAtWork takes answers
 * keyed by who is asked, either a stage such as plan or merge or a member's name, and a function
 * among them gets the turn, counted from 0. In planOf, 乙<甲 means that 乙 waits for 甲. A test speaks
 * through run, say or decide and then checks history, chat and the requests made. STALLS keeps a
 * request open so that a stop, remark or restart can fall into the middle of it.
 */
import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { callTools } from '../../../../test/support/model-server'
import { type Asked, json, planOf, REFUSES, STALLS, saves } from '../../../../test/support/team-models'
import { teamAtWork } from '../../../../test/support/team-round'
import { chatRecordName } from '../chat-logs'
import { changeTeam } from '../team-store'

/**
 * Five characters, which clears the minimum of four in the pre-review's length rule.
 */
const GOAL = '写一份说明'

/** What stands for a merge may be reviewed, which isn't the matter here. */
const beforeReview = (asked: readonly Asked[]): string[] => asked.flatMap(({ who }) => (who === 'review' ? [] : who))

// 乙 waits for 甲 and 丙 for 乙, so one refusal travels two links down, while 丁 depends on nobody.
// That makes one done, one failed and two skipped of four, and the round still counts as done.
test('a failed member’s dependants are skipped along the chain, and the rest run', async () => {
  const team = await teamAtWork({ plan: planOf('甲 乙<甲 丙<乙 丁'), 甲: REFUSES })
  const { pmCalls, ...row } = await team.run(GOAL)
  expect(row).toMatchObject({ status: 'done', memberCount: 4 })
  // One call for the plan and one for the merge, plus however many reviews there were.
  expect(pmCalls).toBe(2 + team.askedOf('review').length)
  // Sorted because 甲 and 丁 run independently and may be asked in either order. 乙 and 丙 are
  // missing, as a skipped member costs no request.
  expect(beforeReview(team.asked).sort()).toEqual(['merge', 'plan', '丁', '甲'])
  expect(team.chat()).toMatch(
    /✘ 甲 第 1 步失败[\s\S]*执行失败：[\s\S]*@乙 的前置成员未成功完成[\s\S]*@丙 的前置成员未成功完成/,
  )
  expect(team.chat()).toContain('完成 1 / 失败 1 / 共 4')
  expect(team.askedOf('merge')[0]!.text).toMatch(
    /甲 未完成（failed）：.*invalid api key.*；乙 未完成（skipped）；丙 未完成（skipped）/,
  )
  expect(team.live.findLast(({ memberName }) => memberName === '丁')).toMatchObject({
    text: expect.stringContaining('已保存'),
    done: true,
  })
  const roles = team.services().run.tasks.map(({ teamId, teamRole }) => teamId === team.id && teamRole)
  // Plan, the two members that were asked, then merge. Reviews may follow, so the rest is cut off.
  expect(roles.slice(0, 4)).toEqual(['pm', 'member', 'member', 'pm'])
})

// The four answers serve two rounds. The first gets prose and then an empty assignment list, and
// fails after two calls. The second gets prose and then a plan in which 甲 and 乙 wait for each
// other.
test('a broken plan is asked for once more, not twice; a cycle is run all the same', async () => {
  const team = await teamAtWork({
    plan: ({ turn }) => [['我想想'], ['{"assignments": []}'], ['再想想'], planOf('甲<乙 乙<甲')][turn]!,
  })
  expect(await team.run(GOAL)).toMatchObject({ status: 'failed', pmCalls: 2, finalFile: null })
  // The retry quotes the reply that couldn't be used.
  expect(team.asked[1]!.text).toMatch(/【重要更正】[\s\S]*我想想/)
  expect(team.chat()).toContain('本轮编排失败：项目经理拆解结果无法解析为有效 JSON')
  const { status, pmCalls } = await team.run(GOAL, { forceNew: true })
  // Broken plan, retry and merge make three, with any reviews on top.
  expect([status, pmCalls]).toEqual(['done', 3 + team.askedOf('review').length])
  expect(team.chat()).toMatch(/1\. 甲 —— 🔗 串联（依赖：乙 的成果）[\s\S]*⚠️ 检测到依赖关系异常[\s\S]*完成 2 \/ 失败 0/)
})

/**
 * 甲 writes an outline that 乙 and 丙 must follow. The promised name has an addition in brackets that
 * the saved file lacks, so the tests using it also cover finding a file by a similar name.
 */
const CONTRACT = {
  plan: planOf('乙<甲 丙<甲', { memberFirst: { memberId: '甲', deliverable: '大纲（含目录）' } }),
  // The version in the text is the turn plus one, which shows whose content a later request
  // carries: turn 1 writes 第 2 版契约.
  甲: ({ turn }: Asked) => saves('大纲.txt', `第 ${turn + 1} 版契约`),
  contractReview: json({ summary: '已覆盖', openQuestions: ['用哪版封面？'] }),
}

test('what comes first is confirmed first, and reaches every later member', async () => {
  const first = { pmFirst: { task: '先列框架', deliverable: '框架草稿.md' }, openQuestions: ['要几页？'] }
  const plan = planOf('乙<甲 丙<甲', { ...first, memberFirst: { memberId: '甲', deliverable: '大纲（含目录）' } })
  const team = await teamAtWork({ ...CONTRACT, plan, pmFirst: saves('框架草稿.md', '框架') })
  await team.say('写一份锁定的说明')
  await team.awaiting()
  expect(team.get().round?.openQuestions).toEqual(['要几页？'])
  // Three decisions meet three different waits. The plan is accepted with an answer. The manager's
  // own file is refused with a remark, which goes on regardless. The contract is refused, which
  // sends 甲 back to work.
  await team.decide(true, '三页')
  await team.decide(false, '加一节总则')
  await team.decide(false, '太粗了')
  await team.awaiting()
  // The contract review raises a question of its own, which replaces the plan's answered one.
  expect(team.get().round?.openQuestions).toEqual(['用哪版封面？'])
  expect(team.askedOf('甲')[1]!.text).toMatch(/【修改要求】.*太粗了/)
  expect(team.askedOf('contractReview')[1]!.text).toContain('第 2 版契约')
  // Nobody who builds on the contract may start before it is accepted.
  expect(team.askedOf('乙')).toEqual([])
  await team.decide(true, '蓝色的')
  expect(await team.ended()).toMatchObject({ status: 'done', memberCount: 3 })
  // 甲 works in a subfolder of the round's folder. The contract stays in there, while the manager's
  // file lies directly in the round's folder.
  const folder = dirname(team.askedOf('甲')[0]!.folder)
  for (const { text } of [...team.askedOf('乙'), ...team.askedOf('丙')]) {
    expect(text).toContain(`禁止自行发挥）】${join(folder, '甲', '大纲.txt')}\n【契约审核调整意见】蓝色的`)
    expect(text).toContain(`${join(folder, '框架草稿.md')}\n【前置成果调整意见】加一节总则`)
    expect(text).toContain('【用户确认时的补充答复】三页')
    expect(existsSync(join(folder, '框架草稿.md'))).toBe(true)
  }
})

// 甲 stalls at first so that the remark arrives while the contract is being written.
test('an adjustment redoes the contract, and one rejection too many stops the round', async () => {
  const 甲 = (asked: Asked) => (asked.turn === 0 ? STALLS : CONTRACT.甲(asked))
  const team = await teamAtWork({ ...CONTRACT, 甲, adjust: json({ action: 'adjust' }) }, { maxRevisions: 1 })
  await team.sayUntil('甲', GOAL)
  await team.say('再细一点')
  await team.decide(false)
  await team.decide(false)
  expect((await team.ended()).status).toBe('stopped')
  // The stalled try, the one after the remark and the one after the first rejection. The remark
  // hasn't used up the single revision allowed; the second rejection goes beyond it and stops the
  // round.
  expect(team.askedOf('甲')).toHaveLength(3)
  expect(team.askedOf('乙')).toEqual([])
  expect(team.chat()).toContain('契约已达纠偏上限（1 次），本轮停止。\n前置契约未通过审核')
})

// Accepting and refusing aren't the only ways out of the wait: a cancel leaves 甲 with its one
// request, 乙 with none and the round without a file.
test('a round that is cancelled at its contract ends there', async () => {
  const team = await teamAtWork(CONTRACT)
  await team.say(GOAL)
  await team.awaiting()
  team.services().teams.confirmPlan(team.id, { cancel: true })
  expect(await team.ended()).toMatchObject({ status: 'stopped', finalFile: null })
  expect([team.askedOf('甲').length, team.askedOf('乙')]).toEqual([1, []])
})

test('progress costs no request; an adjustment redoes its target in the same task, within the limit', async () => {
  const adjust = json({ action: 'adjust', targetMemberIds: ['甲'], correction: '改用表格' })
  // Holds 甲's second try open until the test lets go, so that another remark can reach it while it
  // is still at work.
  const { promise: isReleased, resolve: release } = Promise.withResolvers<void>()
  const 甲 = ({ turn }: Asked) => (turn === 0 ? STALLS : isReleased.then(() => ['写下的正文']))
  const team = await teamAtWork({ 甲, 乙: STALLS, adjust }, { maxRevisions: 1 })
  await team.say(GOAL)
  await Promise.all([team.hasAsked('甲'), team.hasAsked('乙')])
  // Answered from the round's state. The chat shows each member's status, with 丙 still pending.
  expect(await team.say('请汇报当前各主业务Agent的进展。')).toMatchObject({ adjust: true, status: 'running' })
  expect(team.chat()).toContain('· 乙：running｜任务：写乙章\n· 丙：pending')
  await team.say('甲那章换个写法')
  await team.hasAsked('甲', 2)
  // This one request belongs to the remark about 甲; the question about progress has made none.
  expect(team.askedOf('adjust')).toHaveLength(1)
  expect(team.askedOf('甲')[1]!.text).toContain('【具体修改意见（必须逐条落实）】改用表格')
  expect(team.chat()).toMatch(/@甲 用户提出了新的要求，请在已有成果上落实：\n改用表格[\s\S]*▶ 甲 开始第 2 步/)
  expect(team.chat()).not.toContain('失败')
  await team.say('甲再换个写法')
  // The limit of one is used up, so this remark is answered in the chat and 甲 isn't asked a third
  // time.
  await expect.poll(team.chat).toMatch(/甲再换个写法[\s\S]*@甲 已达本轮纠偏上限（1 次）/)
  release()
  await expect.poll(team.chat).toContain('成果汇报：写下的正文')
  // Redoing 甲 must not disturb 乙, whose first request is still open.
  expect(team.askedOf('乙')[0]!.request.closedAt).toBeNull()
  // 乙 would stall forever. Stopping it lets the round end and also shows that 丙, which depends on
  // it, is skipped.
  team.services().teams.stopMember(team.id, team.memberId('乙'))
  await team.ended()
  expect(team.askedOf('甲')).toHaveLength(2)
  expect(team.chat()).toMatch(/@丙 的前置成员未成功完成[\s\S]*丙 未完成（skipped）/)
})

// Stops the round at one stage after another, from the plan to the merge. 甲? is the short question
// that 甲 answers before working, brought about here by the scope in its assignment.
test.each(['plan', 'pmFirst', '甲?', '甲', 'contractReview', '乙', 'merge'])(
  'a stop at "%s" closes the request and leaves one row, and the next goal runs undisturbed',
  async stage => {
    const first = { pmFirst: { task: '先列框架' }, memberFirst: { memberId: '甲' } }
    const plan = planOf('甲 乙<甲', first, { 甲: { scope: '只写一章' } })
    // The stalling entry stands last, so it overrides the normal answer for the stage under test.
    const team = await teamAtWork({ plan, '甲?': json({ ack: '写一章' }), contractReview: json({}), [stage]: STALLS })
    const { teams } = team.services()
    await team.say(GOAL)
    // Accepts whatever waits on the way, until the stage in question has been asked.
    await vi.waitUntil(() => {
      if (team.get().round?.status === 'awaiting_confirm') teams.confirmPlan(team.id, { accept: true })
      return team.askedOf(stage).length > 0
    })
    const before = team.asked.length
    // Changed before the stop, so that the next goal meets no stall. Its plan has an open question
    // and therefore waits, which leaves a round to restart in the middle of.
    delete team.answers[stage]
    team.answers.plan = planOf('丁', { openQuestions: ['等一下？'] })
    teams.stopRound(team.id)
    await team.say('另写一份说明')
    expect((await team.ended()).status).toBe('stopped')
    // Polled, because the request may close a little after the round has its row.
    await expect.poll(() => team.askedOf(stage)[0]!.request.closedAt).not.toBeNull()
    await team.awaiting()
    expect(team.chat()).not.toContain('本轮编排失败')

    // The late end of the first has left the second's checkpoint alone.
    await team.restart()
    await team.say('继续')
    expect(await team.ended(2)).toMatchObject({ status: 'done', userText: '另写一份说明' })
    // The second round asks for its plan once, although a restart lies between plan and work: the
    // stored plan is used on resuming.
    expect(beforeReview(team.asked.slice(before))).toEqual(['plan', '丁', 'merge'])
  },
)

test('after a quit, what was done stays done; a plan that was sent back is not run', async () => {
  const team = await teamAtWork(
    { ...CONTRACT, 丙: ({ turn }) => (turn ? saves('丙.md', '丙写的正文') : STALLS) },
    { autoConfirmPlan: false },
  )
  // The first plan is refused, the second stalls until the quit, and the third comes after
  // resuming. If the refused one were still stored, 丁 would be given work.
  team.answers.plan = ({ turn }) => [planOf('丁'), STALLS, CONTRACT.plan][turn]!
  await team.say(GOAL)
  await team.decide(false, '换人')
  await team.hasAsked('plan', 2)
  await team.restart()
  expect(await team.say('继续执行')).toMatchObject({ resume: true })
  // The first acceptance is for the plan, the second for the contract.
  await team.decide(true)
  await team.decide(true)
  await team.hasAsked('丙')
  // Waits until 乙's file has been reported, so that 乙 counts as done when the quit comes. 丙 is
  // still stalled then.
  await expect.poll(team.chat).toContain('📎 产出文件：乙.md')
  await team.restart()
  expect([team.get().round?.status, team.get().history]).toEqual(['interrupted', []])
  await team.say('继续')
  expect(await team.ended()).toMatchObject({ status: 'done', memberCount: 3 })
  // 甲 and 乙 aren't asked again after the second restart. 丙 is asked twice because its first try
  // was cut off, and 丁 from the refused plan never.
  expect([...'甲乙丙丁'].map(name => team.askedOf(name).length)).toEqual([1, 1, 2, 0])
  expect(team.chat().match(/上次任务因中断未完成/g)).toHaveLength(1)
  await team.restart()
  expect(team.get().round).toBeNull()
})

// Resuming is refused while a needed agent has a model that can't be reached yet, and the refusal
// must leave the round as it was.
test('an interrupted round is kept while a model that it still needs waits for the backend', async () => {
  const team = await teamAtWork({ plan: planOf('甲 乙<甲'), 乙: ({ turn }) => (turn ? ['乙写的正文'] : STALLS) })
  await team.interruptAt('乙', GOAL)
  const { agents, models } = team.services()
  const direct = models.list().configs[0]!
  await models.save({ name: '后台', provider: 'routed', model: 'r', apiKey: 'sk-routed', baseURL: team.baseURL })
  const routed = models.list().configs.find(({ standalone }) => !standalone)!
  // Gives the named agent another model and keeps the rest of its settings.
  const use = (agent: string, { id }: { id: string }) =>
    agents.save({ ...agents.list().find(({ name }) => name === agent)!, modelConfigId: id })
  for (const name of '甲乙丙') use(name, routed)
  await expect(team.say('继续')).rejects.toThrow('中断的任务仍保留')
  expect(team.get().round?.status).toBe('interrupted')
  // 乙 is the one member with work left. 甲 has finished and 丙 has no part in the plan, so both may
  // keep the routed model.
  use('乙', direct)
  await team.say('继续')
  expect(await team.ended()).toMatchObject({ status: 'done', memberCount: 2 })
})

// The restart follows the stop at once. The round must come back as a stopped row, not as one to
// resume.
test('a round that was stopped just before the quit has its row', async () => {
  const team = await teamAtWork({ 甲: STALLS })
  await team.sayUntil('甲', GOAL)
  team.services().teams.stopRound(team.id)
  await team.restart()
  expect(team.get()).toMatchObject({ round: null, history: [{ status: 'stopped' }] })
})

test('a kill right after a stop leaves the round its one row, and its folder nothing of the merge', async () => {
  const team = await teamAtWork({ plan: planOf('甲'), 甲: STALLS })
  await team.sayUntil('甲', GOAL)
  const folder = dirname(team.askedOf('甲')[0]!.folder)
  // The first two names are leftovers of a merge and have to go. 甲.tmp looks similar but isn't
  // one, so it has to stay.
  for (const name of ['_dsh_merge_docx.py', '说明.docx.77.1790000000000.tmp', '甲.tmp'])
    writeFileSync(join(folder, name), '')
  team.services().teams.stopRound(team.id)
  // Starts anew from what is stored at this moment, while the first team is still winding up its
  // stop.
  const restarted = team.afterKill()
  expect(restarted.get(team.id)).toMatchObject({ round: null, history: [{ status: 'stopped', userText: GOAL }] })
  expect(restarted.history(team.id).at(-1)?.text).toBe('本轮已由用户手动停止')
  // Polled, as the folder is tidied up after the start. 甲's own folder stays.
  await expect.poll(() => readdirSync(folder)).toEqual(['甲', '甲.tmp'])

  // A row that the user has removed doesn't come back.
  team.services().teams.removeRound(team.id, (await team.ended()).id)
  // Another start from the store must not rebuild the removed row from the round's remains.
  expect(team.afterKill().get(team.id).history).toEqual([])
})

test('a goal, and what is said to it, survive a kill right after the answer', async () => {
  const team = await teamAtWork({ plan: STALLS })
  await team.say(GOAL)
  // Each call starts anew from the store as it is then, and the team under test runs on. The goal
  // can thus be checked once before and once after the remark.
  const restarted = () => team.afterKill().get(team.id).round
  expect(restarted()).toMatchObject({ status: 'interrupted', userText: GOAL })
  await team.hasAsked('plan')
  await team.say('封面用蓝色')
  // The remark is stored as part of the goal, under its label, so a resumed round plans with it.
  expect(restarted()).toMatchObject({ userText: `${GOAL}\n【用户补充要求】封面用蓝色` })
})

// The moment that matters lies between handing over the file and closing the round.
test('a kill right after a delivery leaves a finished round, not one to resume', async () => {
  const team = await teamAtWork({ plan: planOf('甲') })
  const restarted = Promise.withResolvers<ReturnType<typeof team.afterKill>>()
  const { context } = team.services().teams
  // The log line serves as the signal for that moment. Should it come again, the first restart
  // counts, because a promise resolves once.
  context.log = line => line.startsWith('[deliver-check]') && restarted.resolve(team.afterKill())
  const { finalFile } = await team.run(GOAL)
  expect((await restarted.promise).get(team.id)).toMatchObject({
    round: null,
    history: [{ status: 'done', finalFile }],
  })
})

test('what the user has said, and how a round has ended, is stored before any timer', async () => {
  const team = await teamAtWork({ plan: planOf('甲') }, { autoConfirmPlan: false })
  const { deps, scope } = team.services().teams.context
  // Delayed writes do nothing from here on, so whatever the test finds in the store was written at
  // once.
  vi.spyOn(deps, 'storeWriteLater').mockResolvedValue()
  // Reads the chat record from the store itself, past anything kept in memory.
  const stored = () => JSON.stringify(deps.storeRead(deps.secretProtector(), chatRecordName(scope, team.id), []))
  await team.say(GOAL)
  expect(stored()).toContain(GOAL)
  await team.say('进度如何')
  expect(stored()).toContain('进度如何')
  await team.decide(true)
  await team.ended()
  expect(stored()).toMatch(/总体任务完成.*本轮结束/)
})

test('who can’t work is named and gets no work; without its project manager a team doesn’t start', async () => {
  // The plan depends on whether the request lists 甲 as available. If 甲 were still offered, it
  // would be given work and the member count would be 2.
  const team = await teamAtWork({ plan: ({ text }) => planOf(text.includes('：甲｜') ? '甲 乙' : '乙') })
  const { teams, agents } = team.services()
  const { pm, members } = team.get()
  agents.save({ ...agents.get(members[0]!.agentId)!, modelConfigId: 'elsewhere' })
  expect(await team.run(GOAL)).toMatchObject({ status: 'done', memberCount: 1 })
  expect(team.chat()).toMatch(/「甲」现在不能工作，本轮不给它派任务。「甲」：所选模型.*重新选择模型/)
  const asked = team.asked.length
  changeTeam(teams.context, team.id, { pm: { ...pm, modelConfigId: 'elsewhere' } })
  await expect(team.say(GOAL)).rejects.toThrow(/项目经理「经理」：所选模型/)
  // The refusal comes before any model is asked.
  expect(team.asked).toHaveLength(asked)
})

// Two ways to lose a round: giving it up leaves a stopped row with its old goal, while deleting
// the team leaves neither row nor chat.
test('an interrupted round is given up for a new start, and a deleted team’s round writes nothing', async () => {
  const team = await teamAtWork({ 甲: STALLS })
  await team.interruptAt('甲', GOAL)
  await team.say('重新写')
  expect(team.get().history).toMatchObject([{ status: 'stopped', userText: GOAL }])
  await team.hasAsked('甲', 2)
  const { teams } = team.services()
  // Fetched before the removal, as the test still has to watch this round come to its end
  // afterwards.
  const round = teams.context.rounds.get(team.id)!
  teams.remove(team.id)
  await expect.poll(() => round._recorded).toBe(true)
  expect([teams.list(), teams.context.bus.history(team.id)]).toEqual([[], []])
})

test.each(['按原要求执行', '"Run as is"'])(
  'a goal that is held back runs as it was when the user says %s, also after a kill',
  async words => {
    const team = await teamAtWork({ preReview: json({ ok: false, problem: '页数不合理' }) }, { preReview: true })
    const attachments = [{ name: '要求.txt', path: join(team.folder, '要求.txt') }]
    writeFileSync(attachments[0]!.path, '附件里的要求')
    // Caught by the rule on parallel and sequential work, so no model is asked. The next goal
    // takes its place as the held one.
    expect(await team.say('同时写，然后改')).toMatchObject({ feedback: expect.stringContaining('逻辑可能冲突') })
    expect(await team.say('写九万页', { attachments })).toEqual({ preReview: true, feedback: '页数不合理' })
    expect(team.get().round).toBeNull()
    // Polled, since the held goal may reach the store a little after the answer.
    await expect.poll(() => team.afterKill().context.heldGoals.get(team.id)?.text).toBe('写九万页')
    await team.restart()
    expect(await team.run(words)).toMatchObject({ status: 'done', userText: '写九万页' })
    // One check, for 写九万页. Running it as it is must not send it through the review again.
    expect(team.askedOf('preReview')).toHaveLength(1)
    // The attachment is kept along with the held goal, through the restart and into the member's
    // request.
    expect(team.askedOf('甲')[0]!.text).toContain('附件里的要求')
  },
)

test('a silent pre-review lets the goal pass after two minutes, and a silent member runs out of time', async () => {
  const team = await teamAtWork(
    { preReview: STALLS, plan: planOf('甲'), 甲: STALLS },
    { preReview: true, taskTimeoutMs: 300_000 },
  )
  // Timeouts alone are faked, and they also advance with real time, so that polling and network
  // traffic still get on.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  const answer = team.say(GOAL)
  await team.hasAsked('preReview')
  // After one minute the review is still waited for and no round exists. The second minute lets
  // the goal pass unjudged.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(team.get().round).toBeNull()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await answer).toMatchObject({ status: 'planning' })
  await team.hasAsked('甲')
  await expect.poll(() => team.services().run.listTasks()).toHaveLength(2)
  // These are the five minutes of taskTimeoutMs, which the message in the chat names.
  await vi.advanceTimersByTimeAsync(300_000)
  await team.ended()
  expect(team.chat()).toContain('@甲 的任务超过 5 分钟仍未结束')
})

test('local commands and the recording gate hear the assignment and the user, not what is quoted around them', async () => {
  // 甲's task matches the local command. 乙's assignment and its short answer both mention
  // recording, but merely to forbid it.
  const plan = planOf('甲 乙', {}, { 甲: { task: '跑转换脚本' }, 乙: { forbidden: ['不得真实录屏'] } })
  const team = await teamAtWork({ plan, '乙?': json({ ack: '我不得真实录屏' }) })
  const [script, recorder] = [join(team.folder, 'convert.js'), join(team.folder, 'record_screen.py')]
  writeFileSync(script, 'require("fs").writeFileSync("甲.md", "转换好了")')
  writeFileSync(recorder, 'print("录好了")')
  team.services().settings.set({ localCommands: [{ pattern: '跑转换脚本', script }] } as never)
  team.answers.乙 = callTools(['save_file', { path: '乙.md', content: '说明' }], ['run_script', { script: recorder }])
  // The latest tool result among the messages of all requests, which is what the model was told
  // about its script.
  const lastToolResult = () =>
    team.requests.flatMap(({ body }) => body.messages).findLast(({ role }) => role === 'tool')?.content
  await team.run('跑转换脚本，再写说明')
  // 甲 is missing here: its script did the work without a model.
  expect(beforeReview(team.asked)).toEqual(['plan', '乙?', '乙', 'merge'])
  expect(team.chat()).toMatch(/成果汇报（本地直呼 · 0 token）[\s\S]*本地直呼 0-token 步骤 1 个/)
  expect(team.askedOf('乙')[0]!.text).toContain('【务必注意】')
  // The same script is refused in this round and runs in the next. The difference is the user's
  // goal, which asks for a recording the second time.
  expect(lastToolResult()).toContain('本次任务没有要求录屏')
  await team.run('请开始录屏做教程', { forceNew: true })
  expect(lastToolResult()).toContain('录好了')
})

test('an agent that works in another team is named, in the later team only', async () => {
  const team = await teamAtWork({ plan: planOf('甲'), 甲: STALLS })
  const { teams } = team.services()
  // Made from the same input, so both teams share their agents. 甲 is already busy there when this
  // team gets its goal.
  await teams.submit(teams.save({ ...team.input, name: '别组' }).id, { text: GOAL })
  await team.hasAsked('甲')
  await team.say(GOAL)
  await expect.poll(team.chat).toContain('主业务Agent「甲」同时在其它群执行任务（别组（甲））')
})

// Under the other scope no team is listed, and 甲's open request has to close.
test('a change of scope ends the running round in its own', async () => {
  const team = await teamAtWork({ 甲: STALLS })
  await team.sayUntil('甲', GOAL)
  const { teams } = team.services()
  const scope = vi.spyOn(teams.context.deps, 'getScope').mockReturnValue('somebody')
  expect(teams.list()).toEqual([])
  await expect.poll(() => team.askedOf('甲')[0]!.request.closedAt).not.toBeNull()
  scope.mockRestore()
  // Back in the first scope, the round has its stopped row there and nothing is left to resume.
  expect(team.get()).toMatchObject({ round: null, history: [{ status: 'stopped' }] })
})
