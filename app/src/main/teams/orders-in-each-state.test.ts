/** What people say to stop means the same to a team and to a management group, whatever these are doing, and asks no model. */
import { expect, test } from 'vitest'
import { management, splitOver } from '../../../test/support/management'
import { type Answer, json, planOf, STALLS } from '../../../test/support/team-models'
import { teamAtWork } from '../../../test/support/team-round'
import { isActive } from '../../shared/teams'
import { submitManager } from './dispatch/dispatch'
import { managerHistory } from './managers/records'

const GOAL = '编制投标文件'

const chatOf = (...group: Parameters<typeof managerHistory>): string =>
  managerHistory(...group)
    .map(({ text }) => text)
    .join('\n')

/** Who is at work in each state. */
const STATES: Record<string, string> = {
  idle: '',
  'being planned': 'plan',
  'waiting for the user': 'awaiting',
  running: '甲',
  'put together': 'merge',
  interrupted: '甲',
}

/**
 * Each state gives a row for a team and one for a group. The words are picked by the state's
 * index, so both lists need an entry for each of STATES, in its order; the `!` hides a missing one
 * from the type check.
 */
const ROWS = Object.entries(STATES).flatMap(([state, at], index) => [
  { state, at, words: ['不要继续了', '停一停', '先别写', '不要执行', '停止', '别弄了'][index]!, of: 'team' },
  { state, at, words: ['先别写', '不要继续了', '停一停', '先停一下', '不要执行', '停一停'][index]!, of: 'group' },
])

test.each(ROWS)('a $of that is $state stops at "$words"', async ({ state, at, words, of }) => {
  const answers: Record<string, Answer> = { plan: planOf('甲'), manager: splitOver('一', 'direct') }
  // Whoever `at` names gets STALLS, so that the round stays in the state under test. 'awaiting'
  // names nobody: that state comes from autoConfirmPlan being false.
  if (at && at !== 'awaiting') answers[at] = STALLS
  const policy = { preReview: false, autoConfirmPlan: at !== 'awaiting' }
  const team = await teamAtWork(answers, policy)
  const { managerId } = management(team.services(), policy)
  // Fetched anew at each use, because a restart may come in between and the checks must read the
  // rounds as they are after it.
  const context = () => team.services().teams.context
  const say = async (text: string) => {
    if (of === 'team') await team.say(text)
    else submitManager(context(), managerId, text)
  }
  const rounds = () => [...context().rounds.values()]
  if (at) {
    await say(GOAL)
    if (at === 'awaiting') await expect.poll(() => rounds()[0]?.status).toBe('awaiting_confirm')
    else await team.hasAsked(at)
  }
  if (state === 'interrupted') await team.restart()
  // Counted after the set-up and the restart, so that the last check sees only requests that the
  // words themselves set off.
  const asked = team.asked.length
  await say(words)
  // No polling here: the stop must have taken effect once say() returns, for a group too, where
  // submitManager is not awaited.
  expect(rounds().filter(round => isActive(round) || round.status === 'interrupted')).toEqual([])
  // The record may come later, so the chat is read only after it. With no rounds at all, every()
  // holds at once.
  await expect.poll(() => rounds().every(round => round._recorded)).toBe(true)
  const chat = of === 'team' ? team.chat() : chatOf(context(), managerId)
  // Looks behind the user's words, so that an earlier message can't pass for the reply.
  expect(chat.split(words)[1] ?? chat).toMatch(/停止|终止|放弃|没有正在执行/)
  expect(team.asked.length).toBe(asked)
})

const STOP = json({ stop: true })

test('words that no table knows are an order to stop if a manager says so, whatever it is asked', async () => {
  const WORDS = '这事先缓缓再说吧'
  const team = await teamAtWork({ plan: STOP })
  expect(await team.run(WORDS)).toMatchObject({ status: 'stopped', memberCount: 0 })

  team.answers.plan = planOf('甲')
  await team.run(GOAL)
  // A stop in its other form: isStopFor accepts it in `type` as well as in a `stop` field.
  team.answers.classify = json({ type: 'stop' })
  expect(await team.run(WORDS)).toMatchObject({ status: 'stopped', memberCount: 0 })

  Object.assign(team.answers, { 甲: STALLS, adjust: STOP })
  await team.say(GOAL, { forceNew: true })
  // 甲 was already asked once for the earlier goal, so only a second request shows that the new
  // round is running.
  await team.hasAsked('甲', 2)
  await team.say(WORDS)
  expect(await team.ended(4)).toMatchObject({ status: 'stopped' })

  // What is to be made is no order, whatever a model takes it for.
  Object.assign(team.answers, { 甲: ['写下的正文'], classify: STOP })
  expect(await team.run('写停水通知')).toMatchObject({ memberCount: 1 })

  const { context } = team.services().teams
  const { managerId } = management(team.services(), { preReview: false, autoConfirmPlan: true })
  Object.assign(team.answers, { 甲: STALLS, manager: splitOver('一', 'direct') })
  const asked = team.askedOf('甲').length
  submitManager(context, managerId, GOAL)
  await team.hasAsked('甲', asked + 1)
  // Swapped only once 甲 is at work: the same manager had to split the goal first.
  team.answers.manager = STOP
  submitManager(context, managerId, WORDS)
  await expect.poll(() => chatOf(context, managerId).split(WORDS)[1]).toMatch(/已停止|本轮已结束/)
  expect([...context.rounds.values()].filter(isActive)).toEqual([])
})

const FIRST: [what: string, plan: object][] = [
  ['a first result', { pmFirst: { task: '列框架', deliverable: '框架.md' } }],
  ['a contract', { memberFirst: { memberId: '甲', deliverable: '契约.txt' } }],
]

test.each(FIRST)(
  'while %s waits for the user, a stop in any words starts nothing, and a remark does',
  async (_what, first) => {
    const answers = { plan: planOf('甲 乙<甲', first), contractReview: json({ ok: true, summary: '好' }) }
    const team = await teamAtWork({ ...answers, again: ['是'] })
    await team.say(GOAL)
    await team.awaiting()
    await team.say('这事先缓缓再说吧')
    expect(await team.ended()).toMatchObject({ status: 'stopped' })

    await team.say(GOAL, { forceNew: true })
    await team.decide(false, '停止')
    expect(await team.ended(2)).toMatchObject({ status: 'stopped' })
    expect(team.askedOf('乙')).toEqual([])

    // With '是' the user's words ended the round; '否' lets them through as a remark, and the work
    // goes on.
    team.answers.again = ['否']
    await team.say(GOAL, { forceNew: true })
    await team.decide(false, '工期改为四十五日')
    // After the remark, a contract needs the user's yes once more, while a first result goes on
    // without it.
    if ('memberFirst' in first) await team.decide(true)
    expect(await team.ended(3)).toMatchObject({ status: 'done' })
  },
)

test('a remark to a first result survives a kill while it is looked at', async () => {
  const team = await teamAtWork({ plan: planOf('甲', FIRST[0]![1]), again: STALLS })
  await team.say(GOAL)
  await team.awaiting()
  await team.say('工期改为四十五日')
  await team.hasAsked('again')
  await team.restart()
  await team.say('继续')
  await team.ended()
  // This is the first request that 甲 gets, so the remark must have been kept across the restart.
  expect(team.askedOf('甲')[0]!.text).toContain('【前置成果调整意见】工期改为四十五日')
})

test('a stop that joins a goal in its pre-review is known by whoever plans it', async () => {
  const { promise: isReleased, resolve: release } = Promise.withResolvers<void>()
  const preReview = async () => {
    await isReleased
    return json({ ok: true })
  }
  const team = await teamAtWork({ preReview, plan: STOP }, { preReview: true })
  // Awaited only after release(): the pre-review is held until then, and waiting here could block
  // the test.
  const said = team.say(GOAL)
  await team.hasAsked('preReview')
  await team.say('这事先缓缓再说吧')
  release()
  await said
  expect(await team.ended()).toMatchObject({ status: 'stopped' })
  // One planning request covers both messages: the stop joined the waiting goal instead of being
  // planned by itself.
  expect(team.askedOf('plan')).toHaveLength(1)
})
