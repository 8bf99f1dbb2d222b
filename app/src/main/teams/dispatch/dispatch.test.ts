/*
 * Runs goals through a management group from the first message to the last report, with scripted
 * model answers, and checks the chat, the waiting cards, the histories and the written files. Each
 * test builds its own set-up with `group`, sends text as the user would, and polls until the state
 * it needs is there, because sending returns before the analysis is over. Answers are looked up by
 * the kind of question or by the member's name. A test may replace them midway through `answers`,
 * and has to do so before the message that will use them. `askedOf` shows which questions reached
 * a model, and so also that none did.
 */
import { readFileSync, renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { management, splitOver } from '../../../../test/support/management'
import type { Reply } from '../../../../test/support/model-server'
import { type Answer, json, planOf, REFUSES, STALLS, saves } from '../../../../test/support/team-models'
import { teamAtWork } from '../../../../test/support/team-round'
import { startRobot } from '../../../../test/support/teams'
import { MANAGER_CHAT } from '../../../shared/teams'
import { managerRequests } from '../../requests/teams/managers'
import { chatHistory } from '../chat-logs'
import { submitManager } from './dispatch'

/**
 * The defaults stand before the spread, so a test that passes its own `plan` or 甲 replaces them.
 * The helpers hold on to the services taken here. After a restart a test therefore builds new
 * requests from `services()` instead of using `get` or `send`.
 */
async function group(answers: Record<string, Answer>, policy: object = {}) {
  const work = await teamAtWork({ plan: planOf('甲'), 甲: ['甲写的正文'], ...answers })
  const services = work.services()
  const made = management(services, policy)
  const { managerId } = made
  const ask = managerRequests(services)
  const get = () => ask.managerGet(managerId)
  return {
    ...work,
    ...made,
    ask,
    get,
    teams: services.teams,
    chat: () =>
      ask
        .managerHistory({ managerId })
        .map(({ text }) => text)
        .join('\n'),
    send: (text = '总目标') => ask.managerSubmit({ managerId, text }),
    splitWaits: () => expect.poll(() => get().pendingPlan).toBe(true),
    // Waits for the exact count, whether it rises or falls. A count that holds already passes at
    // once, so after a question it shows that the cards are still there.
    cards: (count: number) => expect.poll(() => get().pendingTeamConfirms.length).toBe(count),
    // New goals are put at the front of the history, so this looks at the newest one and says
    // nothing of those before it.
    endsAs: (status: string) => expect.poll(() => get().history[0]!.status).toBe(status),
  }
}

test('a split waits, its teams ask and report, and the robot hears all but the user', async () => {
  const { ask, send, splitWaits, cards, endsAs, chat, teams, teamIds, managerId, input, askedOf } = await group({
    manager: splitOver('一二三一'),
  })
  const robot = await startRobot()
  // The address is saved before the goal is sent, so that the robot can hear the round from its
  // start.
  ask.managerSave({ ...input, id: managerId, notify: { webhookUrl: robot.address } })
  send()
  await splitWaits()
  // While the split waits for the user, no team has been set to planning.
  expect(askedOf('plan')).toEqual([])
  await ask.managerConfirmPlan({ managerId, accept: true })
  // The split names 一 twice, yet three cards come: both parts for one team go into a single round.
  await cards(3)
  // Answered in the team's own group, not in the management group, and its card goes there as
  // well. That takes the count from 3 to 2, which is what the authorisation then confirms.
  teams.confirmPlan(teamIds[0]!, { accept: true })
  await cards(2)
  expect(ask.managerAuthorizeConfirms({ managerId })).toEqual({ confirmed: 2 })
  await endsAs('done')
  expect(chat()).toMatch(/本轮派发的 3 个多Agent群均已反馈，总体目标已执行到位/)
  expect([askedOf('preReview'), teams.get(teamIds[3]!).round]).toEqual([[], null])
  const heard = () => robot.received.map(({ text }) => text!.content).join('\n')
  await expect.poll(heard).toMatch(/【管理群「总部」】总监：本轮派发/)
  await expect.poll(heard).toMatch(/】二：多Agent群「二」本轮已完成/)
  // An absence can't be polled for. It is checked after the robot has received the late messages,
  // when a line of the user's would have had its chance to arrive.
  expect(heard()).not.toContain('】我：')
})

test('an order that is typed beside a split or a plan, in place of a remark, is obeyed without a model', async () => {
  const { ask, send, splitWaits, cards, chat, get, managerId, teamIds, askedOf } = await group({
    manager: splitOver('一二'),
  })
  send()
  await splitWaits()
  // The feedback is itself an order, so it takes the path of a chat message and doesn't go back to
  // the manager as a remark.
  await ask.managerConfirmPlan({ managerId, accept: false, feedback: '停止' })
  expect([get().pendingPlan, chat()]).toEqual([false, expect.stringContaining('已停止，目标没有派发。')])
  send()
  await splitWaits()
  // The answer says `accept: false`, but the words agree. The words win, and both teams get their
  // part.
  await ask.managerConfirmPlan({ managerId, accept: false, feedback: '可以' })
  await cards(2)
  ask.managerTeamConfirm({ managerId, teamId: teamIds[0], accept: false, feedback: '停止' })
  ask.managerTeamConfirm({ managerId, teamId: teamIds[1], accept: false, feedback: '按计划来' })
  await expect.poll(chat).toMatch(/「二」本轮已完成[\s\S]*「一」未完成/)
  // Two goals make two questions to the manager, and the two teams of the second goal make one
  // plan each. Had a typed order been taken for a remark, one of these counts would be higher.
  expect([askedOf('manager').length, askedOf('plan').length, askedOf('again').length]).toEqual([2, 2, 0])
})

test('whoever agrees in words of his own is taken so by the manager, for the teams that he means', async () => {
  // One reply for each turn: the split, then agreement to all of it, then agreement for two of the
  // three teams by name.
  const replies = [splitOver('一二三'), json({ confirm: true }), json({ confirm: ['一', '三'] })]
  const { send, splitWaits, cards, chat, get, askedOf } = await group({ manager: ({ turn }) => replies[turn]! })
  send()
  await splitWaits()
  send('这么分挺合适')
  await cards(3)
  send('一组三组的我看过了，挺好')
  await cards(1)
  expect(chat()).toContain('代为确认 2 个多Agent群的方案（「一」、「三」')
  // Neither agreement became a goal, so the history keeps one entry, and the three plans are those
  // first made, one for each team.
  expect([get().history.length, askedOf('plan').length]).toEqual([1, 3])
})

test('a manager that changes a split as it was told to, and calls that agreed too, has its changes handed out', async () => {
  // The reply agrees and also carries new dispatches. Taken as mere agreement it would hand out
  // the old split, with cards for 一 and 二. The one card for 三 shows that the changes count.
  const changed = json({ confirm: true, answer: '', dispatches: [{ teamId: '三', task: '写第三章' }] })
  const replies = [splitOver('一二'), changed]
  const { send, splitWaits, cards, get } = await group({ manager: ({ turn }) => replies[turn]! })
  send()
  await splitWaits()
  send('都交给三组')
  await cards(1)
  expect(get().pendingTeamConfirms.map(({ teamName }) => teamName)).toEqual(['三'])
})

test('a goal ends with the teams that go on after a restart, also where others had ended before', async () => {
  const { send, teamIds, managerId, restart, services, hasAsked, answers, get, afterKill } = await group(
    {
      manager: splitOver('一二', 'direct'),
      // Both teams have a member 甲 and share this answer, so the task in the prompt tells them
      // apart: 二 hangs while 一 finishes.
      甲: ({ text }) => (text.includes('做<b>二') ? STALLS : saves('甲.md', '正文')),
    },
    { autoConfirmPlan: true },
  )
  send()
  // Both waits are needed before the restart: one team has reported, and the second question to 甲
  // shows that the other team's work is under way.
  await expect.poll(() => get().history[0]!.reportedCount).toBe(1)
  await hasAsked('甲', 2)
  const killed = afterKill().context
  expect(
    chatHistory(killed, MANAGER_CHAT + managerId)
      .map(({ text }) => text)
      .join(),
  ).toContain('「一」本轮已完成')
  await restart()
  // From now on 甲 answers for 二 too, so the resumed work can end.
  answers.甲 = saves('甲.md', '正文')
  const ask = managerRequests(services())
  ask.managerSubmit({ managerId, text: '继续执行' })
  await expect.poll(() => ask.managerGet(managerId).history[0]!.status).toBe('done')
  // One finished round each: 二 went on with its own, and 一, which had ended before the restart,
  // wasn't run again. The closing line still counts both.
  expect(teamIds.slice(0, 2).map(id => services().teams.get(id).history.length)).toEqual([1, 1])
  expect(ask.managerHistory({ managerId }).at(-1)!.text).toContain('本轮派发的 2 个多Agent群均已反馈')
})

test('work that was moved since is missed in the group, which goes on with it once it is back', async () => {
  const { send, cards, managerId, restart, services, folder } = await group(
    {
      manager: splitOver('一', 'direct'),
      plan: planOf('甲', { memberFirst: { memberId: '甲' } }),
      甲: saves('契约.txt', '契约'),
      contractReview: json({ summary: '已覆盖' }),
    },
    { autoConfirmPlan: true },
  )
  send()
  await cards(1)
  await restart()
  const ask = managerRequests(services())
  const project = join(folder, '输出')
  // Moved after the restart and before the order to go on, so it is the resuming that finds the
  // folder gone.
  renameSync(project, `${project}-新`)
  ask.managerSubmit({ managerId, text: '继续执行' })
  const last = () => ask.managerHistory({ managerId }).at(-1)!.text
  await expect.poll(last).toMatch(/不在原处.*请到该群里发送「继续执行」/)
  renameSync(`${project}-新`, project)
  // The same order works once the folder is back, so the failed attempt before hasn't used up the
  // round.
  ask.managerSubmit({ managerId, text: '继续执行' })
  await expect.poll(() => ask.managerGet(managerId).pendingTeamConfirms.length).toBe(1)
})

test('a goal that a restart has cut off is told apart from one that is running', async () => {
  const { send, splitWaits, get, managerId, restart, services } = await group({ manager: splitOver('一二') })
  send()
  await splitWaits()
  expect(get().cutGoals).toEqual([])
  await restart()
  const ask = managerRequests(services())
  ask.managerSubmit({ managerId, text: '新目标' })
  const { history, cutGoals } = ask.managerGet(managerId)
  // The status alone can't tell them apart, as both read `running`. `cutGoals` names the older
  // one, which is at index 1 because the newest comes first.
  expect(history.map(({ status }) => status)).toEqual(['running', 'running'])
  expect(cutGoals).toEqual([history[1]!.id])
})

test('a stop ends every goal that is analysed, also before the manager is asked, and then nothing is', async () => {
  const { send, chat, askedOf, endsAs, teams } = await group({ manager: STALLS })
  send()
  await expect.poll(() => askedOf('manager').length).toBe(1)
  // The prefix makes this a goal of its own although another is being analysed. It is cut off
  // before the text is stored, as the chat later calls the goal 「另一个目标」.
  send('新建任务：另一个目标')
  send('进展')
  expect(chat()).toContain('正在分析目标，还没有派发')
  send('停止')
  await endsAs('failed')
  // Ending the goal isn't enough: the request that hangs at the model has to be closed, and no
  // analysis may stay registered.
  await expect.poll(() => askedOf('manager')[0]!.request.closedAt).not.toBeNull()
  await expect.poll(() => teams.context.managerAnalyses.size).toBe(0)
  send('进展')
  expect(chat()).toMatch(
    /已停止，目标没有派发。[\s\S]*本管理群当前没有正在执行的目标。上一个目标「另一个目标」未全部完成/,
  )
  // Just the first goal got as far as the manager. The second was stopped before its question went
  // out, and 进展 is answered without a model.
  expect(askedOf('manager')).toHaveLength(1)
})

test('a stop while a goal is handed out reaches the teams that are still to get their part', async () => {
  const { send, endsAs, teams, teamIds, chat } = await group({ manager: splitOver('一二', 'direct') })
  const { deps } = teams.context
  const { emit } = deps
  // Wrapped so that the stop falls at a fixed moment: within the event by which 一 takes its task,
  // before 二 is given its own. Sent from outside, it might come too late.
  deps.emit = (...event) => {
    emit(...event)
    const [name, message] = event
    if (name === 'teamMessage' && 'text' in message && message.text === '收到任务，我马上组织本群执行：做<b>一')
      send('停止')
  }
  send()
  await endsAs('failed')
  // 一 had a round to stop. 二 has none, hence `undefined`, and the chat names it as a failed
  // dispatch.
  expect(teamIds.slice(0, 2).map(id => teams.get(id).round?.status)).toEqual(['stopped', undefined])
  expect(chat()).toContain('派发「二」失败：目标已停止')
})

test('a mere question about a split, or about a team’s plan, leaves both waiting as they are', async () => {
  const { managerId, splitWaits, cards, chat, answers, askedOf, teams } = await group({
    manager: splitOver('一二'),
    adjust: json({ action: 'question', summary: '大约两小时' }),
  })
  const say = (text: string) => submitManager(teams.context, managerId, text, { name: 'zhangsan', via: 'wecom' })
  say('总目标')
  await splitWaits()
  // An answer with no dispatches and no agreement, so there is nothing in it to change the split
  // or hand it out.
  answers.manager = ['这只是个问题。\n{"answer": "二组更熟悉造价"}']
  say('为什么二也要做？')
  await expect.poll(chat).toContain('答：二组更熟悉造价')
  await splitWaits()
  say('确认执行')
  await cards(2)
  say('二能在周五前写好吗')
  await expect.poll(chat).toContain('「二能在周五前写好吗」答：大约两小时')
  await cards(2)
  // Two plans, one for each team, so the question made none anew. The manager was asked for the
  // goal and for the first question; the second was answered through `adjust`, and 确认执行 needed no
  // model.
  expect([askedOf('plan').length, askedOf('manager').length]).toEqual([2, 2])
})

test('typed while the teams work, a mere question is answered and is no goal, and a wish in the form of one is', async () => {
  const { send, cards, chat, answers, askedOf, get } = await group({ manager: splitOver('一', 'direct') })
  send()
  await cards(1)
  answers.manager = ['都好。\n{"answer": "一组的计划在等你确认", "dispatches": []}']
  send('一那边还顺利吗')
  await expect.poll(chat).toContain('答：一组的计划在等你确认')
  expect(askedOf('manager')[1]!.text).toMatch(/【各群现在的情况】[\s\S]*【「一」在等用户确认】\n[\s\S]*分头写/)
  // `submitManager` enters the text in the history before the manager has judged it. One entry
  // here means that it was taken out again once it proved to be a question.
  expect(get().history.map(({ userText, status }) => [userText, status])).toEqual([['总目标', 'running']])
  // Worded as a question again, but this time the manager dispatches something, and that makes it
  // a goal.
  answers.manager = splitOver('二', 'direct')
  send('二能不能写一份周报')
  await cards(2)
  expect(get().history.map(({ userText }) => userText)).toEqual(['二能不能写一份周报', '总目标'])
})

test('sent back, a split is analysed again and dispatched unasked; a second failure ends the goal', async () => {
  const { ask, send, splitWaits, cards, endsAs, managerId, askedOf, answers, services } = await group({
    manager: splitOver('一二'),
  })
  send()
  await splitWaits()
  await ask.managerConfirmPlan({ managerId, accept: false, feedback: '先做二' })
  // The manager sees its former split, numbered, together with the remark, so that it can change
  // it and needn't start afresh.
  expect(askedOf('manager')[1]!.text).toMatch(/【上一版拆解方案】\n1\. 「一」：做<b>一\n2\. 「二」：[\s\S]*先做二/)
  // The cards come without a second confirmation of the split.
  await cards(2)
  send()
  await splitWaits()
  answers.manager = REFUSES
  // With neither `accept` nor feedback this counts as sent back, with a standard remark in place
  // of the user's. The refusal reaches the caller and also ends the goal.
  await expect(ask.managerConfirmPlan({ managerId })).rejects.toThrow('管理者分析未完成（failed：')
  await endsAs('failed')
  // By this the page knows the tasks that a chat tells of.
  expect(
    services()
      .run.listTasks()
      .filter(({ teamId }) => !teamId),
  ).toEqual([])
})

test.each([
  ['fails', /「二」本轮已失败（failed）\n本轮编排失败：.*invalid api key/],
  ['gets only questions', /「二」本轮已失败（failed）\n[\s\S]*甲 未完成（failed）：.*只回复了：请提供合同全文/],
  ['is dissolved', /「二」本轮已结束（stopped）\n本群已解散/],
  ['is deleted', /「二」本轮已结束（stopped）\n本群已删除/],
  ['was dissolved before', /派发「二」失败：该群已解散/],
  ['goes during the analysis', /派发「二」失败：该多Agent群不存在/],
])('a goal isn’t done when one of its teams %s, and the group reads why', async (fate, why) => {
  // The teams share the answers by kind, so the task text in the prompt decides: what concerns 二
  // gets the special answer, and the others the usual one.
  const forTwo =
    (answer: Answer, usual: Answer): Answer =>
    ({ text }) =>
      (text.includes('做<b>二') ? answer : usual) as Reply
  const { ask, send, cards, endsAs, chat, teams, teamIds, managerId } = await group({
    manager: splitOver('一二三', 'direct'),
    ...(fate === 'fails' && { plan: forTwo(REFUSES, planOf('甲')) }),
    ...(fate.startsWith('gets') && { 甲: forTwo(['请提供合同全文。'], saves('甲.md', '正文')), lines: ['none'] }),
  })
  if (fate.startsWith('was')) teams.dissolve(teamIds[1]!)
  send()
  // Sending returns while the manager is still being asked, so the team is there when the goal is
  // given and gone when its part is handed out.
  if (fate.startsWith('goes')) teams.remove(teamIds[1]!)
  if (fate.startsWith('is')) {
    await cards(3)
    teams[fate === 'is deleted' ? 'remove' : 'dissolve'](teamIds[1]!)
  }
  // A team that gets only questions fails in its work, after its plan, so all three cards come. In
  // the other cases 二 has no card by now, which leaves two.
  await cards(fate.startsWith('gets') ? 3 : 2)
  ask.managerAuthorizeConfirms({ managerId })
  await endsAs('failed')
  expect(chat()).toMatch(why)
  // A team that got its part counts among those that reported, so 3 with 其中. One that couldn't be
  // given its part isn't counted: 2, and it is named apart.
  const [count, among] = /^(?:is|fails|gets)/.test(fate) ? [3, '其中'] : [2, '']
  expect(chat()).toContain(`本轮派发的 ${count} 个多Agent群均已反馈，${among}「二」未完成`)
})

test('a contract and a rule for the memory are answered on cards, with the contract’s open questions in sight', async () => {
  const { ask, get, send, endsAs, teams, teamIds, managerId, answers } = await group({
    manager: splitOver('一'),
    plan: planOf('甲', { memberFirst: { memberId: '甲' } }),
    甲: saves('契约.txt', '契约'),
    contractReview: json({ summary: '已覆盖', openQuestions: ['用哪版封面？'] }),
    classify: json({ type: 'memory', memoryRule: '都用宋体' }),
  })
  const teamId = teamIds[0]!
  const accept = async (kind: string, text: RegExp) => {
    // The array has to match as a whole, so this also demands that no other card waits beside the
    // expected one.
    await expect.poll(() => get().pendingTeamConfirms).toMatchObject([{ kind, text: expect.stringMatching(text) }])
    ask.managerTeamConfirm({ managerId, teamId, accept: true })
  }
  send()
  await accept('plan', /分头写/)
  await accept('contract', /已覆盖[\s\S]*用哪版封面？/)
  await endsAs('done')
  // The second goal builds on the last result. Its message is then classified as a rule to
  // remember, which brings a card of the third kind.
  answers.manager = splitOver('一', 'direct', 'last')
  send('以后都用宋体')
  await accept('memory', /都用宋体/)
  await endsAs('done')
  expect(teams.get(teamId).memory).toEqual(['都用宋体'])
})

test('a busy team takes its sub-goal as a message, and only the user’s own are relayed', async () => {
  const { send, chat, teams, teamIds, endsAs } = await group({ manager: splitOver('一'), adjust: ['{}'] })
  // The team is busy with a task of its own before the goal arrives, so its part comes in as a
  // message to a running round.
  await teams.submit(teamIds[0]!, { text: '自己的事', skipPreReview: true })
  send()
  await expect.poll(chat).toContain('已派发 1 个')
  // The manager's own message in the team's group mustn't be reported back as the user's. The stop
  // below is typed by the user, and so it is relayed.
  expect(chat()).not.toContain('用户已在群里')
  await teams.submit(teamIds[0]!, { text: '停止' })
  await endsAs('failed')
  expect(chat()).toContain('用户已在群里要求停止本轮（「停止」）')
})

test('a goal stays in the project in which it was given, and joins no work of another', async () => {
  const { ask, send, splitWaits, cards, chat, teams, teamIds, managerId, services, folder } = await group({
    manager: splitOver('一二'),
  })
  const { projects } = services()
  const open = (name: string) => projects.switchProject(projects.list().projects.find(each => each.name === name)!.id)
  // 一 starts a round of its own in the first project, which later stands in the way of its part of
  // the goal.
  await teams.submit(teamIds[0]!, { text: '写原告的起诉状', skipPreReview: true })
  await expect.poll(() => teams.get(teamIds[0]!).round?.status).toBe('awaiting_confirm')

  projects.create({ baseDir: folder, name: '被告' })
  open('被告')
  send('写答辩状')
  await splitWaits()
  // From here the open project differs from the one in which the goal was given. A remark on the
  // split is refused, while confirming it still works.
  open('输出')
  expect(() => send('起诉状用宋体')).toThrow('这条要求不会并入那里')
  await ask.managerConfirmPlan({ managerId, accept: true })
  // One card, for 二. 一 is still at work in the other project, so its part waits and isn't mixed
  // into that round. Once its plan is accepted below, the second card comes.
  await cards(1)
  expect(chat()).toContain('本群正在执行上一项任务')
  expect(teams.get(teamIds[0]!).round?.userText).toBe('写原告的起诉状')
  teams.confirmPlan(teamIds[0]!, { accept: true })
  await cards(2)
  const round = (index: number) => teams.context.rounds.get(teamIds[index]!)!
  // Both folders lie in 被告 although 输出 is open now: the project is fixed when the goal is given,
  // not when it is handed out.
  expect([0, 1].map(index => dirname(round(index).outDir))).toEqual(Array(2).fill(join(folder, '被告')))

  // What is stopped there doesn't go on from here.
  send('停止')
  await cards(0)
  send('继续')
  expect([0, 1].map(index => round(index).status)).toEqual(['stopped', 'stopped'])
  open('被告')
  send('继续')
  await cards(2)
  expect([0, 1].map(index => dirname(round(index).outDir))).toEqual(Array(2).fill(join(folder, '被告')))
})

test.each([
  ['an answer without JSON', ['我不会'], '管理者处理失败：管理者拆解结果无法解析。原始输出：我不会'],
  ['a refused key', REFUSES, '管理者处理失败：管理者分析未完成（failed：'],
  ['an empty roster', splitOver('一'), '没有成功派发任何多Agent群，请检查名册与拆解结果。（管理者未能'],
])('%s ends the goal as failed', async (_, manager, sentence) => {
  const { ask, send, endsAs, chat, teamIds, managerId } = await group({ manager })
  // Done for each row, but it matters to the last one alone, whose split names a team that is no
  // longer there. The other two fail before any team is looked up.
  for (const teamId of teamIds.slice(0, 3)) ask.managerRemovePmTeam({ managerId, teamId })
  send()
  await endsAs('failed')
  expect(chat()).toContain(sentence)
})

test('while a team waits, what ends with an order to begin is for it only if it says so', async () => {
  const { send, cards, get, askedOf, answers, chat } = await group({ manager: splitOver('二', 'direct') })
  send()
  await cards(1)
  answers.manager = splitOver('三', 'direct')
  // It ends with an order to begin, but doesn't name the waiting team. It becomes a goal for 三,
  // and the card of 二 stays: two cards, two goals.
  send('再出个周报，直接开始')
  await cards(2)
  expect(get().history).toHaveLength(2)
  answers.again = ['go']
  // Here the team is named in front, so the limit and the order go to its plan. Its card goes, and
  // the manager isn't asked a third time.
  send('二：上限3万元，直接开始')
  await cards(1)
  expect(chat()).toContain('已确认「二」的方案')
  expect(askedOf('manager')).toHaveLength(2)
})

test.each([
  ['by its number', { task: '接上另一份', files: [1, 2] }],
  ['by its name', { task: '接上「二-最终交付汇总.md」' }],
])('a goal that wants one file ends with those of its teams, and one gets that of the other %s', async (_how, part) => {
  const parts = [...'一二'].map(name => ({ teamId: name, task: `做<b>${name}` }))
  const replies = [
    json({ mode: 'direct', dispatches: parts, oneFile: true }),
    json({ mode: 'direct', dispatches: [{ teamId: '一', basis: 'last', ...part }] }),
  ]
  const { send, endsAs, chat, teams, teamIds, askedOf, answers } = await group(
    {
      manager: ({ turn }) => replies[turn]!,
      // Each team writes different text, so that the joined file can be checked for both parts.
      甲: ({ text }) => saves('甲.md', text.includes('做<b>二') ? '第二章\n演练三道题' : '第一章\n处理六步'),
      classify: json({ type: 'modify', assignment: { memberId: '甲', task: '接上另一份', changes: [] } }),
    },
    { autoConfirmPlan: true },
  )
  send('写一份指南，交一份文件')
  await endsAs('done')
  const [first, second] = teamIds.slice(0, 2).map(id => teams.get(id).history[0]!.finalFile!)
  expect(chat()).toContain('各部分都已写好，但还没有合成一份文件')
  // The teams may finish in either order, so the expected file lines are sorted by where they
  // first appear in the chat.
  expect(chat().split('\n').slice(-3)).toEqual([
    ...[`📄 「一」：${first}`, `📄 「二」：${second}`].toSorted(
      (one, other) => chat().indexOf(one) - chat().indexOf(other),
    ),
    '以上 2 份文件是分开的。要合并成一份，请在这里回复「合并成一份」。',
  ])
  // 甲 now delivers the second part only. If the first is still in the file at the end, the file
  // was added to and not replaced.
  answers.甲 = saves('甲.md', '第二章\n演练三道题')
  send('合并成一份')
  await expect.poll(() => teams.get(teamIds[0]!).history.length).toBe(2)
  expect(askedOf('manager')[1]!.text).toMatch(/【各群已交付的文件】\n1\. 「一」交付的「.+\n2\. 「二」交付的「/)
  // The first two questions to 甲 belong to the first goal, one for each team, so index 2 is the
  // merging. It must be given the path of the other team's file.
  expect(askedOf('甲')[2]!.text).toContain(`臆造内容）】${second}\n`)
  expect(readFileSync(first!, 'utf8')).toMatch(/处理六步[\s\S]*演练三道题/)
})

test.each([
  ['按周报的格式写，直接开始', undefined, 2],
  ['按周报的格式写', undefined, 0],
  ['按周报的格式写，干起来', true, 2],
])('an answer to a split, "%s", is worked into it, and hands it out if it bids to: %s', async (words, begin, count) => {
  const split = { mode: 'decompose', dispatches: [...'一二'].map(name => ({ teamId: name, task: `做<b>${name}` })) }
  const { send, splitWaits, cards, askedOf, get } = await group({
    // The first turn is the split itself, so `begin` comes with the reworked one at the earliest.
    // In the first row the model leaves it out and the user's words suffice; in the third the
    // model says it.
    manager: ({ turn }) => json({ ...split, ...(turn > 0 && { begin }) }),
  })
  send()
  await splitWaits()
  send(words)
  await expect.poll(() => askedOf('manager').length).toBe(2)
  await (count > 0 ? cards(count) : splitWaits())
  expect(get().pendingPlan).toBe(count === 0)
})

test('each part of a goal reaches a team or is named, and a second goal waits for the first', async () => {
  const { ask, send, endsAs, cards, chat, get, answers, askedOf, teams, teamIds } = await group({
    manager: json({
      mode: 'direct',
      dispatches: [
        { teamId: '一', task: '写停水通知' },
        { teamId: '「一」（经理一）', task: '写停电通知' },
        { teamId: '财务组', task: '算造价' },
      ],
    }),
  })
  send()
  await cards(1)
  // The two spellings of 一 lead to the same team, and its tasks reach it as one numbered list in a
  // single plan.
  expect(askedOf('plan')[0]!.text).toContain('1. 写停水通知\n2. 写停电通知')
  expect(chat()).toContain('「财务组」不在本管理群，这一部分没有人做：算造价')

  answers.manager = json({ mode: 'direct', dispatches: [{ teamId: '一', task: '写周报' }] })
  send('写一份周报')
  await expect.poll(chat).toContain('本群正在执行上一项任务')
  ask.managerAuthorizeConfirms({ managerId: get().id })
  // Newest first: the second goal still runs, and the first has failed although 一 did its part,
  // because nobody was there for 「财务组」.
  await expect.poll(() => get().history.map(({ status }) => status)).toEqual(['running', 'failed'])
  expect(chat()).toContain('本轮派发的 1 个多Agent群均已反馈，「财务组」未完成')
  await cards(1)
  expect(teams.get(teamIds[0]!).round?.userText).toBe('写周报')
  ask.managerAuthorizeConfirms({ managerId: get().id })
  await endsAs('done')
})

test('another project’s goal leaves the files of the last as they are, and a change goes on with the newest', async () => {
  const { send, teams, teamIds, get, answers, askedOf, chat } = await group(
    {
      manager: splitOver('一二', 'direct'),
      // The turn is part of the text, so each writing differs and a file that was overwritten
      // can't look unchanged.
      甲: ({ turn }) => saves('施工方案.md', `第${turn}次写的正文`),
      // In doubt, models take a goal for a change.
      classify: json({ type: 'modify' }),
    },
    { autoConfirmPlan: true },
  )
  const run = async (goal: string) => {
    const goals = get().history.length
    send(goal)
    // Waits for the earlier goals as well as the new one, so the files read next belong to
    // finished rounds.
    await expect.poll(() => get().history.map(({ status }) => status)).toEqual(Array(goals + 1).fill('done'))
    return teamIds.slice(0, 2).map(teamId => teams.get(teamId).history[0]!.finalFile!)
  }
  const files = await run('编制城东医院的施工方案')
  const texts = () => files.map(file => readFileSync(file, 'utf8'))
  for (const goal of ['编制城西小学改造项目的施工方案，月底之前交', '城北老旧小区更新，其中含加装电梯，出施工方案']) {
    const before = texts()
    files.push(...(await run(goal)))
    expect(texts().slice(0, before.length)).toEqual(before)
    // Two new paths for each goal: after the first repeat there are 4 files, after the second 6,
    // none of them shared.
    expect(new Set(files).size).toBe(before.length + 2)
  }
  const before = texts()
  answers.manager = splitOver('一', 'direct', 'last')
  const [changed] = await run('把刚才的施工方案改短一点')
  // `files` holds pairs in the order 一, 二, so `at(-2)` is the newest file of 一, and the change was
  // made in that same file.
  expect(changed).toBe(files.at(-2))
  const results = /最近成果：「.+」（任务：做<b>一；.*\n.*最近成果：「.+」（任务：做<b>二；/
  // The first goal had no results to show the manager. The three later prompts list the latest one
  // of each team.
  expect(askedOf('manager').map(({ text }) => results.test(text))).toEqual([false, true, true, true])
  expect(chat()).toMatch(/📌 「二」：另写新文件，上次的成果「.+」保持不变[\s\S]*📌 「一」：针对上次的成果「.+」/)
  // Of the six files only index 4 differs, the newest of 一. Its older ones and those of 二 keep
  // their text.
  expect(texts().map((text, index) => text === before[index])).toEqual([true, true, true, true, false, true])
})
