/** What the user says to a team, in each of its states, over models that behave as models do. */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { callTools, type Reply } from '../../../../test/support/model-server'
import { type Answer, handsIn, json, planOf, REFUSES, STALLS, saves } from '../../../../test/support/team-models'
import { teamAtWork } from '../../../../test/support/team-round'

const GOAL = '编制投标文件，分三章'

// The question is heard as an order and leaves the round interrupted. "新建" brings no goal of its
// own, so the second round takes over the old text and is planned once more, which makes two calls
// of the planner.
test('after a restart, a question about the progress gives nothing up, and "新建" begins the old goal anew', async () => {
  const team = await teamAtWork({ plan: planOf('甲'), 甲: ({ turn }) => (turn ? ['写下的正文'] : STALLS) })
  await team.interruptAt('甲', GOAL)
  await team.say('请汇报当前各主业务Agent的进展。')
  expect(team.chat()).toMatch(/因中断未完成：\n· 甲：pending/)
  expect(team.get().round?.status).toBe('interrupted')
  await team.say('「新建」')
  expect(await team.ended(2)).toMatchObject({ status: 'done', userText: GOAL })
  expect(team.askedOf('plan')).toHaveLength(2)

  // With the round done, none of these words may reach a model or start anything. "新建" too has
  // nothing left to begin, so the count of calls stays as it is.
  const before = team.asked.length
  for (const words of ['请停止本轮执行。', 'how far are you?', '好的', '新建']) await team.say(words)
  expect(team.chat()).toMatch(
    /没有正在执行的任务。\n.*\n本群当前没有正在执行的任务。上一轮「编制投标文件，分三章」已完成/,
  )
  expect([team.asked.length, team.get().running]).toEqual([before, false])
})

// Remarks made while the round is interrupted are collected in `heldGoals`, joined by line breaks,
// and reach the member when the round goes on.
test('in doubt the user is asked before a round is given up, and what was said goes along', async () => {
  const team = await teamAtWork({ plan: planOf('甲'), 甲: ({ turn }) => (turn ? ['写下的正文'] : STALLS) })
  await team.interruptAt('甲', GOAL)
  await team.say('封面换成蓝色')
  expect(team.chat()).toContain('这条要求是接着做它吗？')
  await team.say('附件二作废')
  await team.say('继续润色并重新排版')
  await team.say('继续执行')
  expect(await team.ended()).toMatchObject({ status: 'done' })
  // Call 0 is the one that the interruption cut off, so the remarks must be in call 1.
  expect(team.askedOf('甲')[1]!.text).toMatch(/封面换成蓝色\n附件二作废\n继续润色并重新排版/)
})

// Both states count as busy without a running round: one has a round left unfinished, the other
// just a goal in `heldGoals`, because the pre-review found something missing.
test.each(['interrupted', 'held back'])(
  'a mere question about work that is %s is answered and joins nothing, and a wish in the form of one does',
  async state => {
    const team = await teamAtWork(
      {
        plan: planOf('甲'),
        preReview: json({ ok: state === 'interrupted', problem: '没有说明地点' }),
        // Only the interrupted case needs a first call that hangs. In the other one 甲 isn't asked
        // before the goal is opened.
        甲: ({ turn }) => (turn === 0 && state === 'interrupted' ? STALLS : ['写下的正文']),
        adjust: ['我看看。\n{"action": "question", "summary": "还差一章"}'],
      },
      { preReview: true },
    )
    await (state === 'interrupted' ? team.interruptAt('甲', GOAL) : team.say(GOAL))
    await team.say('甲那边还顺利吗')
    expect(team.chat()).toMatch(/甲那边还顺利吗\n答：还差一章$/)
    // The manager judges the question by what there is at that moment: the members' states for a
    // round, the finding of the pre-review for a held goal.
    expect(team.askedOf('adjust')[0]!.text).toMatch(state === 'interrupted' ? /· 甲：pending/ : /没有说明地点/)
    // The next sentence is a question in form as well. The verdict `adjust` alone makes it a wish,
    // so `tellAsked` answers nothing and the text goes on to the work.
    team.answers.adjust = json({ action: 'adjust', summary: '可以' })
    await team.say('能不能写三号楼')
    // A wish for an interrupted round is held back until the user chooses. For a held goal it is
    // the awaited answer and opens the round at once.
    if (state === 'interrupted') await team.say('继续执行')
    const { userText } = await team.ended()
    expect(userText).toBe(`${GOAL}\n【用户补充要求】能不能写三号楼`)
  },
)

// `tellAsked` compares before and after the judging: the team was busy and no longer is, so the
// words get a progress answer. Without that check they would go on to `begin` and open a round of
// their own.
test('a wish that is still being judged when its interrupted round is given up begins nothing', async () => {
  const { promise: isJudged, resolve: judge } = Promise.withResolvers<void>()
  const adjust = () => isJudged.then(() => json({ action: 'adjust' }))
  const team = await teamAtWork({ plan: planOf('甲'), 甲: STALLS, adjust })
  await team.interruptAt('甲', GOAL)
  // Not awaited, because it can't end before `judge` is called. The stop must come while the
  // verdict is still open.
  const wish = team.say('能不能写三号楼')
  await team.hasAsked('adjust')
  await team.say('停止')
  judge()
  await wish
  expect(team.chat()).toMatch(/能不能写三号楼\n本群当前没有正在执行的任务/)
  expect(team.get().running).toBe(false)
})

// The reviewer would object every time, yet the answer to its finding opens the round, since
// `openHeld` is reached without another review. Both additions end up in the goal in the order in
// which they were said.
test('the answer to what the pre-review has found joins its goal, and so does that to a plan after a restart', async () => {
  const team = await teamAtWork(
    { plan: planOf('甲'), preReview: json({ ok: false, problem: '没有说明地点' }) },
    { preReview: true, autoConfirmPlan: false },
  )
  await team.say('写停水通知')
  await team.say('地点是三号楼')
  await team.awaiting()
  await team.restart()
  await team.say('时间按两天')
  // A bare yes confirms the plan and adds nothing, so the goal ends with the sentence before it.
  await team.say('是的')
  const { userText } = await team.ended()
  expect(userText).toMatch(/^写停水通知\n.*地点是三号楼\n.*时间按两天$/)
})

// Three kinds of message come while the plan waits: a question about progress, which plans
// nothing, an answer, which leads to a second plan, and the confirmation.
test('a plan is confirmed by typing, an answer reaches plan and members, and no question is asked twice', async () => {
  const questions = { openQuestions: ['工期按多少天？'] }
  const team = await teamAtWork({ plan: planOf('甲', questions) }, { autoConfirmPlan: false })
  await team.say(GOAL)
  await team.awaiting()
  expect(team.chat()).toContain('回复「确认执行」即继续')
  await team.say('现在什么进度')
  await team.say('按二百四十天')
  await team.hasAsked('plan', 2)
  await team.awaiting()
  // The scripted planner puts the same question into its second plan too. The empty list shows
  // that a question which has been answered is dropped.
  expect(team.get().round?.openQuestions).toEqual([])
  await team.say('✅ 确认执行')
  expect(await team.ended()).toMatchObject({ status: 'done' })
  for (const who of ['甲', 'merge']) expect(team.askedOf(who)[0]!.text).toContain('按二百四十天')
  expect(team.askedOf('plan')[1]!.text).toMatch(/按二百四十天[\s\S]*【上一版计划.*】\n1\. 甲：写甲章/)
  // None of these messages needed the manager's judgement.
  expect(team.askedOf('adjust')).toEqual([])
})

// The message holds an answer and an order to begin. After the second plan a further call,
// `again`, says what the order is worth now. The last column lists who is asked, in any order, as
// both sides are sorted.
test.each([
  ['goes to the members as it is', 'go', ['plan', 'again', '乙', '甲', 'merge']],
  ['changes who does what', 'replan（换人）', ['plan', 'again', 'plan', '丙', 'merge']],
  ['waits for something', 'wait', ['plan', 'again', 'plan']],
])('behind an answer, an order to begin is obeyed without a second wait: what %s', async (_what, word, expected) => {
  // The second plan has a new open question. With `go` and `replan` the round goes on in spite of
  // it; with `wait` the user is asked again.
  const plans = [planOf('甲 乙', { openQuestions: ['预算多少？'] }), planOf('丙', { openQuestions: ['几页？'] })]
  const team = await teamAtWork({ plan: ({ turn }) => plans[turn]!, again: [word] }, { autoConfirmPlan: false })
  await team.say(GOAL)
  await team.awaiting()
  await team.say('上限3万元，直接开始')
  if (word === 'wait') {
    await team.hasAsked('plan', 2)
    return team.awaiting()
  }
  // The amount must be followed by a line break or the end, so the words "，直接开始" may not become
  // part of the goal.
  expect(await team.ended()).toMatchObject({ status: 'done', userText: expect.stringMatching(/上限3万元(\n|$)/) })
  const asked = team.asked.map(({ who }) => who).filter(who => who !== 'review')
  expect(asked.toSorted()).toEqual(expected.toSorted())
  // The last but one is a member at work, 甲 for `go` and 丙 for `replan`.
  expect(team.askedOf(expected.at(-2)!)[0]!.text).toContain('上限3万元')
})

// No answer for `again` is scripted here. The planner itself reports the order, through `begin` in
// its second plan, and the round starts without a confirmation.
test('an order to begin in words that no table knows is found by whoever plans anew', async () => {
  const plan: Answer = ({ turn }) => planOf('甲', { begin: turn > 0 })
  const team = await teamAtWork({ plan }, { autoConfirmPlan: false })
  await team.say(GOAL)
  await team.awaiting()
  await team.say('三万封顶，撸起袖子干起来')
  expect(await team.ended()).toMatchObject({ status: 'done' })
  expect(team.askedOf('plan')).toHaveLength(2)
})

// `乙<甲` means that 乙 builds on 甲. While 乙 is held, 甲 has finished and 丙 waits for 乙, so one
// correction meets all three states.
test('a correction reaches members that work, wait or have finished, and the merge', async () => {
  const adjust = json({ action: 'adjust', targetMemberIds: ['甲', '丙'], correction: '金额改用万元' })
  let release = () => {}
  const isReleased = new Promise<void>(resolve => {
    release = resolve
  })
  const team = await teamAtWork({
    plan: planOf('甲 乙<甲 丙<乙'),
    adjust,
    乙: async ({ turn }) => {
      // Just the first call is held. The second, which the change of 甲 brings about, may answer at
      // once.
      if (turn === 0) await isReleased
      return saves('乙.md', '乙写的正文')
    },
  })
  await team.sayUntil('乙', GOAL)
  await team.say('甲和丙的金额改用万元')
  // 乙 may not finish before the correction has been taken up, or 丙 could start without it.
  await expect.poll(team.chat).toContain('过程调整：已收到')
  release()
  expect(await team.ended()).toMatchObject({ status: 'done' })
  // 甲 does its work again with the correction, 乙 again because what it builds on has changed, and
  // 丙 once, with the correction as a remark in its first request.
  expect(team.askedOf('甲')).toHaveLength(2)
  expect(team.askedOf('甲')[1]!.text).toContain('【具体修改意见（必须逐条落实）】金额改用万元')
  expect(team.askedOf('乙')[1]!.text).toContain('「甲」已按用户要求修改其成果')
  expect(team.askedOf('丙')[0]!.text).toContain('【备注】金额改用万元')
  expect(team.askedOf('merge')[0]!.text).toContain('甲和丙的金额改用万元')
})

// Three gates fix the order: the remark is made while 甲 restates its task, 甲 then starts its work,
// and the verdict that aims at 甲 comes after that.
test('who begins while the manager judges a correction has read it, and isn’t stopped for it', async () => {
  const { promise: isSaid, resolve: begin } = Promise.withResolvers<void>()
  const { promise: isJudged, resolve: judge } = Promise.withResolvers<void>()
  const { promise: isTold, resolve: finish } = Promise.withResolvers<void>()
  // `甲?` is the call in which 甲 restates its task. It is made because the assignment has a scope.
  const team = await teamAtWork({
    plan: planOf('甲', {}, { 甲: { scope: '只写一章' } }),
    adjust: () => isJudged.then(() => json({ action: 'adjust', targetMemberIds: ['甲'], correction: '改用万元' })),
    '甲?': () => isSaid.then(() => json({ ack: '写一章' })),
    甲: () => isTold.then(() => saves('甲.md', '甲写的正文')),
  })
  await team.sayUntil('甲?', GOAL)
  await team.sayUntil('adjust', '金额改用万元')
  begin()
  await team.hasAsked('甲')
  judge()
  await expect.poll(team.chat).toContain('由这些成员落实：甲。')
  finish()
  expect(await team.ended()).toMatchObject({ status: 'done' })
  // One single call, which held the user's words from the start. A second would mean that 甲 was
  // stopped or asked again for something it had read.
  expect(team.askedOf('甲').map(({ text }) => text)).toEqual([expect.stringContaining('金额改用万元')])
})

// 乙 hands in its draft while the correction is still being judged. 丙 depends on it and must not
// start before the verdict, or it would build on a draft that is about to change.
test('a correction for everybody opens finished work first, and nobody reviews a draft that is to be changed', async () => {
  const { promise: isJudged, resolve: judge } = Promise.withResolvers<void>()
  const { promise: isWritten, resolve: write } = Promise.withResolvers<void>()
  const team = await teamAtWork({
    plan: planOf('甲 乙<甲 丙<乙', {}, { 甲: { scope: '只写一章' } }),
    '甲?': json({ ack: '写一章' }),
    adjust: async () => {
      await isJudged
      // No target stands for everybody, as the list of three names in the chat shows.
      return json({ action: 'adjust', summary: '都改成 6.5 米', targetMemberIds: [], correction: '基坑深 6.5 米' })
    },
    乙: async ({ turn }) => {
      if (turn === 0) await isWritten
      return saves('乙.md', '乙写的正文')
    },
  })
  await team.sayUntil('乙', GOAL)
  await team.sayUntil('adjust', '基坑深度是6.5米，不是5米')
  write()
  // Judging goes on only after the draft of 乙 is there, so that 甲 and 乙 have both finished when
  // the correction arrives.
  await expect.poll(team.chat).toContain('产出文件：乙.md')
  judge()
  expect(await team.ended()).toMatchObject({ status: 'done' })
  expect(team.chat()).toContain('过程调整：都改成 6.5 米\n由这些成员落实：甲、乙、丙。')
  const asked = team.asked.map(({ who }) => who).filter(who => '甲?乙丙'.includes(who))
  // 甲 and 乙 work twice, in the order of their dependence, and 丙 once, on the corrected drafts. 甲
  // isn't asked to restate its task a second time.
  expect(asked.join(' ')).toBe('甲? 甲 乙 甲 乙 丙')
})

// `classify` may name the member and the task along with its verdict. If the id fits a member, no
// planner is needed; if it fits nobody, the change goes through a plan.
test.each([
  [
    'which the manager gives to one member, is made at once',
    { memberId: '乙', task: '改成九点', changes: ['时间'] },
    ['乙'],
  ],
  ['which it gives to nobody, is planned', { memberId: '名册里的成员 id', task: '具体的修改指令' }, ['plan', '甲']],
])('a small change, %s, without a contract of its own', async (_what, assignment, expected) => {
  // The planner asks for a contract here, and no call for one may follow. That is why the expected
  // calls are compared as a whole and in order.
  const contract = { memberFirst: { memberId: '甲' } }
  const team = await teamAtWork({ plan: planOf('甲') })
  const { finalFile } = await team.run(GOAL)
  const changed = handsIn('甲写的正文，九点')
  const plan = planOf('甲', contract, { 甲: { makes: 'chapter' } })
  Object.assign(team.answers, { classify: json({ type: 'modify', assignment }), plan, 甲: changed, 乙: changed })
  // Confirmation is required in the case without a plan, where `expected` has one entry. The round
  // must end all the same, as there is no plan to confirm.
  team.services().teams.setPolicy(team.id, { autoConfirmPlan: expected.length > 1 })
  const before = team.asked.length
  expect(await team.run('时间改成上午九点')).toMatchObject({ status: 'done', finalFile })
  expect(team.asked.slice(before).map(({ who }) => who)).toEqual(['classify', ...expected, 'review'])
})

// The plan's keys are Chinese, and still its question is read into `openQuestions` and its task
// reaches 甲.
test('who plans knows which members can search a knowledge base, and may name fields in its own language', async () => {
  const plan = { 思路: '分头写', 任务: [{ 成员: '甲', 任务: '写甲章', 交付物: ['甲.md'] }], 问题: ['读不到知识库'] }
  const team = await teamAtWork({ plan: json(plan) })
  await team.say('按知识库里的3号楼工程概况写方案')
  await team.awaiting()
  expect(team.askedOf('plan').map(({ text }) => text)).toEqual([expect.stringContaining('本群成员都不能检索知识库')])
  expect(team.get().round).toMatchObject({ openQuestions: ['读不到知识库'] })
  const { agents, teams } = team.services()
  // The knowledge base must be given to the agent and allowed for the team. After that the second
  // request to the planner names 乙.
  agents.save({ ...agents.list().find(({ name }) => name === '乙')!, kbIds: ['kb1'] })
  teams.setPolicy(team.id, { kbEnabled: true })
  await team.say('已经打开了')
  await team.hasAsked('plan', 2)
  expect(team.askedOf('plan')[1]!.text).toContain('只有这些成员能检索知识库：乙。')
  // The second plan has the same question as the first. It has been answered, so the round doesn't
  // wait for it again.
  expect(await team.ended()).toMatchObject({ status: 'done', memberCount: 1 })
})

// 甲 is held so that the round is active when the question comes. The merge is asked last and gets
// the user's additions, so it would show a question that had slipped in among them.
test('a question that no list knows is answered by the manager, and joins no goal', async () => {
  const { promise: isReleased, resolve: release } = Promise.withResolvers<void>()
  const team = await teamAtWork({
    plan: planOf('甲'),
    甲: () => isReleased.then(() => ['写下的正文']),
    adjust: json({ action: 'question', summary: '甲写到第三节' }),
  })
  await team.sayUntil('甲', GOAL)
  await team.say('甲那边还顺利吗')
  await expect.poll(team.chat).toContain('过程调整：甲写到第三节')
  release()
  await team.ended()
  expect(team.askedOf('merge')[0]!.text).not.toContain('还顺利吗')
})

// The second round is caught at three points: while the message is classified, while the plan is
// made, and while the plan waits for the user.
test.each(['classify', 'plan', 'confirmation'])(
  'at "%s", a mere question is answered and changes nothing, and a wish in the form of one counts',
  async stage => {
    const { promise: isReleased, resolve: release } = Promise.withResolvers<void>()
    const answers: Record<string, Reply> = { classify: json({ type: 'modify' }), plan: planOf('甲') }
    const team = await teamAtWork({ ...answers, adjust: json({ action: 'question', summary: '甲一个人写' }) })
    await team.run(GOAL)
    const { teams } = team.services()
    teams.setPolicy(team.id, { autoConfirmPlan: stage !== 'confirmation' })
    // Set after the first run, so that only calls of the second round hang.
    if (stage !== 'confirmation') team.answers[stage] = () => isReleased.then(() => answers[stage]!)
    await team.say('补充一章')
    // The planner was asked once in the first round, so its second call belongs to this one.
    // `classify` has not been asked before.
    await (stage === 'confirmation' ? team.awaiting() : team.hasAsked(stage, stage === 'plan' ? 2 : 1))
    await team.say('甲那边还顺利吗')
    await expect.poll(team.chat).toContain('答：甲一个人写')
    // Chatter before the object must not hide it. `acknowledge` isn't `question`, so the sentence
    // counts as a wish.
    team.answers.adjust = ['好的，我看看。\n{"action": "acknowledge"}']
    const plans = team.askedOf('plan').length
    await team.say('工期能不能写三百天')
    release()
    if (stage === 'confirmation') {
      await team.hasAsked('plan', plans + 1)
      await team.awaiting()
      await team.say('可以')
    }
    await team.ended(2)
    const told = team.asked.filter(({ who }) => who !== 'adjust').map(({ text }) => text)
    // The judge itself is left out, as it has to read the question. No other model may have seen
    // it.
    expect(told.filter(text => text.includes('还顺利吗'))).toEqual([])
    expect(team.askedOf('甲')[1]!.text).toContain('工期能不能写三百天')
    // The first round takes one plan. A wish during `classify` comes before the second plan and
    // fits into it, which makes 2. At the later stages a plan exists or is being made and has to
    // be made again, which makes 3.
    expect(team.askedOf('plan')).toHaveLength(stage === 'classify' ? 2 : 3)
  },
)

// Once the merge runs, a remark can't be worked in any more. It is kept and becomes the goal of a
// round of its own, and a stop discards it together with the delivery.
test.each([false, true])(
  'what is said during the delivery is done right after it, unless it is stopped: %s',
  async isStopped => {
    const { promise: isReleased, resolve: release } = Promise.withResolvers<void>()
    const team = await teamAtWork({
      plan: planOf('甲'),
      甲: ({ turn }) => saves('甲.md', turn === 0 ? '白色的封面' : '蓝色的封面'),
      merge: async ({ turn }) => {
        // Only the first delivery is held, since the second round has to get through its own.
        if (turn === 0) await isReleased
        return json({ mergedDoc: '正文', verdict: 'delivered' })
      },
    })
    await team.sayUntil('merge', GOAL)
    await team.say('封面改成蓝色')
    expect(team.chat()).toContain('完成后我马上按这条要求继续修改')
    if (isStopped) team.services().teams.stopRound(team.id)
    release()
    const last = await team.ended(isStopped ? 1 : 2)
    expect(last).toMatchObject(isStopped ? { status: 'stopped' } : { status: 'done', userText: '封面改成蓝色' })
    expect(team.askedOf('plan')).toHaveLength(isStopped ? 1 : 2)
  },
)

// After a stop the round is over, so both phrases open a second one. It must carry over the
// attachment and tell the planner what was stopped, even across a restart.
test.each(['继续润色并重新排版', '继续'])('after a stop, "%s" goes on from what is there', async words => {
  const team = await teamAtWork({ plan: planOf('甲 乙<甲'), 乙: STALLS })
  const path = join(team.folder, '招标文件.txt')
  writeFileSync(path, '工期 540 天')
  await team.say(GOAL, { attachments: [{ path, name: '招标文件.txt' }] })
  await team.hasAsked('乙')
  await team.say('停止')
  await team.ended()
  await team.restart()
  team.answers.乙 = ['写下的正文']
  await team.say(words)
  expect(await team.ended(2)).toMatchObject({ status: 'done' })
  expect(team.askedOf('乙')[1]!.text).toContain('工期 540 天')
  expect(team.askedOf('plan')[1]!.text).toMatch(/【上一轮被中途停止】其任务是：编制投标文件/)
  // Only a plain order needs no judge.
  expect(team.askedOf('classify')).toHaveLength(words === '继续' ? 0 : 1)
})

// Four rounds of words in a row: a round that fails as a whole, one that delivers although 甲 has
// failed, one that makes up for 甲, and a last "继续" that finds nothing left to do.
test('"继续" after a failure begins the same goal again, with its attachments, and does what a member has left', async () => {
  const team = await teamAtWork({ plan: REFUSES })
  const path = join(team.folder, '招标文件.txt')
  writeFileSync(path, '工期 540 天')
  expect(await team.run(GOAL, { attachments: [{ path, name: '招标文件.txt' }] })).toMatchObject({ status: 'failed' })
  Object.assign(team.answers, { plan: planOf('甲 乙'), 甲: REFUSES })
  // The round counts as done although 甲 refused, because 乙 has delivered. What is missing is
  // remembered for the next "继续".
  expect(await team.run('继续')).toMatchObject({ status: 'done', userText: `继续完成：${GOAL}` })
  Object.assign(team.answers, { plan: planOf('丙') })
  await team.run('继续')
  const { text } = team.askedOf('plan').at(-1)!
  expect(text).toMatch(
    /【上一轮没有全部完成】其任务是：继续完成：编制投标文件[\s\S]*甲 未完成（failed）：.*invalid api key/,
  )
  // The attachment was given two rounds before and still reaches a member that joins now.
  expect(team.askedOf('丙')[0]!.text).toContain('工期 540 天')
  // The prefix is put on once. Continuing a round that was itself a continuation doesn't stack it.
  expect(team.get().history[0]!.userText).toBe(`继续完成：${GOAL}`)
  await team.say('继续')
  expect(team.chat()).toMatch(/上一轮「继续完成：.*」已完成。/)
})

// "继续" must take up the latest goal and not the latest deliverable. If it were treated as a change
// of the report, both paths would hold the same text.
test('"继续" after a new goal has failed writes that, and leaves the report before it as it was', async () => {
  const team = await teamAtWork({ plan: planOf('甲') })
  const report = await team.run('写一份周报')
  const path = join(team.folder, '来函.txt')
  writeFileSync(path, '停水三天')
  Object.assign(team.answers, { classify: REFUSES, plan: REFUSES })
  await team.run('写停水通知', { attachments: [{ path, name: '来函.txt' }] })
  Object.assign(team.answers, { classify: json({ type: 'new' }), plan: planOf('乙') })
  const { finalFile } = await team.run('继续')
  expect([finalFile, report.finalFile].map(file => readFileSync(file!, 'utf8'))).toEqual([
    '乙写的正文\n',
    '甲写的正文\n',
  ])
  expect(team.askedOf('乙')[0]!.text).toContain('停水三天')
})

// 甲 writes the contract and a chapter, so its first request has to list both files, `大纲.txt` and
// `甲.md`.
test('a contract’s author is told its name; members go by their agents’ present names; a full folder is named', async () => {
  const plan = planOf('甲 乙<甲', { memberFirst: { memberId: '甲', deliverable: '大纲.txt' } })
  const team = await teamAtWork({ plan, 甲: saves('大纲.txt', '大纲') })
  const { agents } = team.services()
  agents.save({ ...agents.list().find(({ name }) => name === '乙')!, name: '造价师' })
  // The plan has to use the new name, since members are found by the present name of their agent.
  team.answers.plan = planOf('甲 造价师<甲', { memberFirst: { memberId: '甲', deliverable: '大纲.txt' } })
  const folder = join(team.folder, '简历')
  mkdirSync(folder)
  // 40 files are more than the 31 that a folder may bring, so the goal gets a note with the
  // folder's name in place of attachments.
  for (let index = 0; index < 40; index++) writeFileSync(join(folder, `${index}.txt`), '')
  await team.say(`给 ${folder} 里的人写信`)
  await team.decide(true)
  await team.ended()
  expect(team.askedOf('甲')[0]!.text).toContain('【交付物（必须交付）】大纲.txt；甲.md')
  expect(team.askedOf('造价师')[0]!.text).toContain(`「${folder}」里的文件没有全部附上`)
  expect(team.chat()).toContain('@造价师 请执行')
})

// The planner gives the same answer twice. The first time it hears which name is unknown; after
// the second the plan is shown with the gap pointed out, so the planner isn't asked without end.
test('an assignment for nobody is sent back once, then shown to the user', async () => {
  const plan = planOf('甲 会计')
  const team = await teamAtWork({ plan })
  await team.say(GOAL)
  await team.awaiting()
  expect(team.askedOf('plan')[1]!.text).toMatch(/不在名册中.*「会计」/)
  expect(team.chat()).toContain('「会计」不是本群现在能工作的成员，这项任务没有人做：写会计章')
  // The name has an addition in brackets and must still be resolved to 乙, which makes two members
  // at work.
  team.answers.plan = planOf('甲 乙（造价）')
  await team.say('让乙做')
  expect(await team.ended()).toMatchObject({ status: 'done', memberCount: 2 })
})

// Four goals are sent one after another and the review of each hangs: turns 0 to 3. They end by a
// stop of the round, by the team's being dissolved, by a typed stop, and by a stop of the review's
// task alone.
test('a stop or a remark during the pre-review finds its goal', async () => {
  const team = await teamAtWork(
    { preReview: ({ turn }) => (turn < 4 ? STALLS : json({ ok: true })) },
    { preReview: true },
  )
  const stopped = team.say('写一份周报')
  await team.hasAsked('preReview')
  team.services().teams.stopRound(team.id)
  expect(await stopped).toMatchObject({ preReview: true })

  // `begin` looks the team up again when the review is over. A team that was dissolved meanwhile
  // must end in this error and not in a new round.
  const dissolved = team.say('写一份月报')
  await team.hasAsked('preReview', 2)
  team.services().teams.dissolve(team.id)
  await expect(dissolved).rejects.toThrow('该群已解散')
  expect(team.chat()).not.toContain('已交给项目经理')
  team.services().teams.restore(team.id)

  // Typed orders are heard during a review too: the progress is told without ending it, and the
  // stop leaves no round behind.
  const first = team.say('写一份说明')
  await team.hasAsked('preReview', 3)
  await team.say('进度如何？')
  await team.say('停止')
  expect(await first).toMatchObject({ preReview: true })
  expect(team.get().round).toBeNull()
  expect(team.chat()).toMatch(/任务正在预审[\s\S]*已停止，任务没有开始执行。$/)

  const { run } = team.services()
  const second = team.say('写一份说明')
  await team.hasAsked('preReview', 4)
  await team.say('用宋体')
  // Stopping just the task of the review gives up the check and not the goal, so the round begins,
  // with the remark that was made meanwhile.
  await run.stopTask(run.listTasks().find(({ status }) => status === 'running')!.id)
  await second
  expect(await team.ended()).toMatchObject({ userText: '写一份说明\n【用户补充要求】用宋体' })
})

// The goal and the remark have to be stored while the review still runs, as a kill leaves no time
// for it.
test.each(['按原要求执行', '继续执行', '再加一页附录'])(
  'a goal whose pre-review a kill has cut off is there after the start, and "%s" begins it',
  async words => {
    const team = await teamAtWork({ preReview: STALLS, plan: planOf('甲') }, { preReview: true })
    // Not awaited, since the review hangs and the restart cuts it off.
    void team.say('写一份说明')
    await team.hasAsked('preReview')
    await team.say('用宋体')
    // `afterKill` shows what a new start would find. Restarting before the remark is stored would
    // test something else.
    await expect.poll(() => team.afterKill().context.heldGoals.get(team.id)?.text).toContain('用宋体')
    await team.restart()
    expect(team.chat()).toMatch(/^写一份说明\n[\s\S]*用宋体[\s\S]*「写一份说明」还没有开始执行。/)
    await team.restart()
    // The second start finds the same goal and must not announce it again.
    expect(team.chat().match(/还没有开始执行/g)).toHaveLength(1)
    await team.say(words)
    const { userText } = await team.ended()
    expect(userText).toMatch(/^写一份说明\n【用户补充要求】用宋体/)
    // The two orders just open the goal and stay out of its text. The third phrase is a wish and
    // is added to it.
    expect(userText.includes(words)).toBe(words.startsWith('再'))
  },
)

// The last column is a sign, in the chat or in the live output, that the wanted state has been
// reached. In the third case 甲 has no open work, so `handOver` passes on the finished one.
test.each<[string, Answer, sign: string]>([
  ['is still at work', STALLS, '写到一半'],
  ['has failed', REFUSES, '@乙 的前置成员未成功完成'],
  ['has finished', saves('甲.md', '甲写的正文'), '乙.md'],
])('what a member that %s was to do is done by another, if the user wants that', async (_state, answer, sign) => {
  const { promise: isTold, resolve: tell } = Promise.withResolvers<void>()
  const team = await teamAtWork({
    plan: planOf('甲 乙<甲 丁'),
    甲: answer,
    丙: saves('甲.md', '丙写的正文'),
    // 丁 keeps the round from being delivered before the change of hands.
    丁: () => isTold.then(() => saves('丁.md', '丁写的正文')),
    adjust: json({
      action: 'adjust',
      summary: '改由丙来写',
      targetMemberIds: ['甲'],
      newMemberId: '丙',
      correction: '由你来写',
    }),
  })
  await team.sayUntil('甲', GOAL)
  await team.hasAsked('丁')
  await expect.poll(() => team.chat() + JSON.stringify(team.live)).toContain(sign)
  await team.say('换个人做')
  await expect.poll(team.chat).toContain('过程调整：改由丙来写')
  tell()
  const { status, finalFile } = await team.ended()
  // The work of 丙 stands where that of 甲 was planned, ahead of 乙, which now depends on 丙.
  expect([status, readFileSync(finalFile!, 'utf8')]).toEqual(['done', '丙写的正文\n\n乙写的正文\n\n丁写的正文\n'])
  // Whatever its state, 甲 isn't asked again after losing the work.
  expect(team.askedOf('甲')).toHaveLength(1)
  expect(team.askedOf('丙')[0]!.text).toMatch(/写甲章[\s\S]*由你来写/)
  // The file keeps its planned name although another member writes it, so 乙 still finds what it
  // builds on.
  expect(team.askedOf('乙').at(-1)!.text).toContain('甲.md')
})

// In `handOver` the work of 甲 is left without anybody but 甲 to pass it to, so it answers nothing.
// The message then counts as a plain correction, and the open work of 丁 isn't taken instead.
test('who is named as its own successor takes over nobody’s work', async () => {
  const { promise: isTold, resolve: tell } = Promise.withResolvers<void>()
  const adjust = json({ action: 'adjust', summary: '甲重写', targetMemberIds: ['甲'], newMemberId: '甲' })
  const team = await teamAtWork({
    plan: planOf('甲 丁'),
    // 丁 is held, so it is the one open assignment while 甲 has finished, just what a successor
    // could be given by mistake.
    丁: () => isTold.then(() => saves('丁.md', '丁写的正文')),
    adjust,
  })
  await team.sayUntil('丁', GOAL)
  await expect.poll(team.chat).toContain('产出文件：甲.md')
  await team.say('让甲重写')
  await expect.poll(team.chat).toContain('过程调整：甲重写')
  tell()
  await team.ended()
  expect([team.askedOf('甲').length, team.askedOf('丁').length]).toEqual([2, 1])
})

// No target is named, but a single assignment is open, so `handOver` takes that one. Its
// `formerMembers` grow from 甲 to 甲 and 乙, and 丙 must still hear of a script that 甲 ran.
test('a letter that was sent before its work has changed hands twice is known to who has it now', async () => {
  const newMember = (name: string) => json({ action: 'adjust', summary: `改由${name}来做`, newMemberId: name })
  const team = await teamAtWork({ plan: planOf('甲'), 乙: STALLS, afterTool: STALLS, adjust: newMember('乙') })
  const script = join(team.folder, 'letters.py')
  writeFileSync(script, 'import smtplib')
  team.answers.甲 = callTools(['run_script', { script }])
  await team.say(GOAL)
  // When the last message is the tool's result, the script has run and the model's next answer
  // hangs. Changing hands earlier could come before the script.
  await expect.poll(() => team.requests.at(-1)?.body.messages.at(-1)?.role).toBe('tool')
  await team.say('换乙做')
  await team.hasAsked('乙')
  team.answers.adjust = newMember('丙')
  await team.say('换丙做')
  await team.hasAsked('丙')
  expect(team.askedOf('丙')[0]!.text).toContain('letters.py')
})

// The change is worded as one to the last work, yet that belongs to the first project. So
// `classify` isn't asked at all, and the second round starts with a plan of its own.
test('a goal in another project begins anew, and no model reads the first project’s text', async () => {
  const team = await teamAtWork({ plan: planOf('甲'), 甲: handsIn('起诉金额是三百万的秘密') })
  const first = await team.run('写起诉状')
  const { projects } = team.services()
  const home = projects.list().currentProjectId!
  projects.create({ baseDir: team.folder, name: '另一位客户' })
  const before = team.asked.length
  const second = await team.run('改成答辩状')
  expect(team.asked.slice(before, before + 3).map(({ who }) => who)).toEqual(['plan', '甲', 'merge'])
  expect(JSON.stringify(team.asked.slice(before).filter(({ who }) => who === 'plan'))).not.toContain('起诉')
  expect(second.finalFile).toContain(join(team.folder, '另一位客户'))
  expect(readFileSync(first.finalFile!, 'utf8')).toContain('三百万')

  team.answers.甲 = STALLS
  await team.say('再补充一节')
  // One call for each of the two finished rounds, and the third is the one that now hangs.
  await team.hasAsked('甲', 3)
  projects.switchProject(home)
  // A running round takes no request from another project. An order such as the stop below is
  // obeyed wherever the user is.
  await expect(team.say('金额改成五百万')).rejects.toThrow('另一个项目')
  await team.say('停止')
  await team.ended(3)
  team.answers.甲 = ['写下的正文']
  // Back in the first project, its own last deliverable is changed again, though the other project
  // had rounds since.
  expect(await team.run('补充证据目录')).toMatchObject({ finalFile: first.finalFile })
  expect(existsSync(first.finalFile!)).toBe(true)
})

// The project is fixed when the goal is given. Neither a review that ends later nor an order typed
// elsewhere may move the round to the project that is open then.
test('what waits for the user stays in its project, whichever is open', async () => {
  const team = await teamAtWork(
    { preReview: ({ turn }) => (turn === 0 ? STALLS : json({ ok: false, problem: '没有页数' })), plan: planOf('甲') },
    { preReview: true },
  )
  const { projects, run } = team.services()
  const home = projects.list().currentProjectId!
  const other = projects.create({ baseDir: team.folder, name: '另一位客户' }).currentProjectId!
  projects.switchProject(home)
  const first = team.say('写起诉状')
  await team.hasAsked('preReview')
  projects.switchProject(other)
  await expect(team.say('金额是三百万')).rejects.toThrow('预审另一个项目')
  await run.stopTask(run.listTasks().find(({ status }) => status === 'running')!.id)
  await first
  const { outDir } = await team.ended()
  expect(outDir).not.toContain('另一位客户')

  projects.switchProject(home)
  // `forceNew` brings a review although the team has a history, and its finding leaves the goal
  // held in the first project.
  expect(await team.say('写证据目录', { forceNew: true })).toMatchObject({ feedback: '没有页数' })
  projects.switchProject(other)
  const held = await team.run('按原要求执行')
  // Both output folders lie in the same parent, so the held goal was begun in the project where it
  // was given.
  expect([held.userText, dirname(held.outDir!)]).toEqual(['写证据目录', dirname(outDir!)])
})

// The request is kept apart from the round. "继续执行" resumes the old goal without a word of it and
// writes to the old folder, although the other project is open.
test('an interrupted round takes no request of another project', async () => {
  const team = await teamAtWork({ plan: planOf('甲'), 甲: STALLS })
  await team.interruptAt('甲', '写起诉状')
  const { projects } = team.services()
  projects.create({ baseDir: team.folder, name: '另一位客户' })
  await team.say('补充答辩意见')
  expect(team.chat()).toContain('这条要求不会并入那里')
  team.answers.甲 = ['写下的正文']
  await team.say('继续执行')
  expect(await team.ended()).toMatchObject({ userText: '写起诉状', outDir: expect.not.stringContaining('另一位客户') })
})

// Where the manager gives no usable verdict, the message is treated as a change of the last file,
// and the notice says that this was not decided.
test.each<[string, Answer, boolean, string]>([
  ['is about something else', json({ type: 'new' }), false, '这是一项新任务'],
  ['is a change', json({ type: 'modify' }), true, '这条要求针对上一轮的成果'],
  ['is something, in words that nobody can read', ['这个嘛'], true, '没能判断这是不是一项新任务'],
  ['is nothing, for want of a key', REFUSES, true, '没能判断这是不是一项新任务'],
])('when the manager says that a message %s, the user hears whether it goes into the last file', async (...row) => {
  const [, classify, isChange, notice] = row
  const team = await teamAtWork({ plan: planOf('甲'), classify })
  const first = await team.run('编制投标文件')
  const second = await team.run('二号工地的周报')
  // The same path means that the second round wrote into the first one's file.
  expect(second.finalFile === first.finalFile).toBe(isChange)
  expect(team.chat()).toContain(notice)
})

// The failed round in between has delivered nothing. The planner must still be given the file of
// the round before it, and not an empty place.
test('after a change that came to nothing, the next one still finds the deliverable', async () => {
  const team = await teamAtWork({ plan: planOf('甲'), classify: json({ type: 'modify' }) })
  const { finalFile } = await team.run('编制投标文件')
  team.answers.plan = ['我想想']
  expect(await team.run('工期改成三百天')).toMatchObject({ status: 'failed' })
  team.answers.plan = planOf('甲')
  await team.run('工期改成三百天')
  expect(team.askedOf('plan').at(-1)!.text).toContain(finalFile)
})

// All members have ended when the verdict arrives, so the merge would be next. It has to wait,
// because 甲 is given the correction and works once more.
test('a correction that is still being judged when the last member ends holds the delivery up', async () => {
  const { promise: isReleased, resolve: release } = Promise.withResolvers<void>()
  const { promise: isJudged, resolve: judge } = Promise.withResolvers<void>()
  const team = await teamAtWork({
    plan: planOf('甲'),
    甲: async ({ turn }) => {
      if (turn === 0) await isReleased
      return ['写下的正文']
    },
    adjust: async () => {
      await isJudged
      return json({ action: 'adjust', targetMemberIds: ['甲'], correction: '改用表格' })
    },
  })
  await team.sayUntil('甲', GOAL)
  await team.sayUntil('adjust', '甲改用表格')
  release()
  // The draft must have been reported before the verdict falls, or the correction would meet a
  // member that is still at work.
  await expect.poll(team.chat).toContain('成果汇报：写下的正文')
  judge()
  expect(await team.ended()).toMatchObject({ status: 'done' })
  expect(team.askedOf('甲')[1]!.text).toContain('改用表格')
})
