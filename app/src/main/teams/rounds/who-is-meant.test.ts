/** Whose work a message is about, said at the desk and from phones, over managers that know what was delivered. */
import { expect, onTestFinished, test } from 'vitest'
import { freePort } from '../../../../test/support/free-port'
import { management, splitOver } from '../../../../test/support/management'
import type { Reply } from '../../../../test/support/model-server'
import { type Answer, json, planOf, STALLS, saves } from '../../../../test/support/team-models'
import { teamAtWork } from '../../../../test/support/team-round'
import { FEISHU, WECOM, wecomBody, wecomEncrypted, wecomQuery } from '../../../../test/support/teams'
import { MANAGER_CHAT } from '../../../shared/teams'
import { ChatBridgeService } from '../chat-bridge'
import { takeFromPhone } from '../chat-bridge/routing'
import { chatHistory } from '../chat-logs'
import { submitManager } from '../dispatch/dispatch'

/**
 * The classifier test expects all four headings, joined in this order, so a change to a heading
 * here has to be made in the expectations too.
 */
const CONTRACT =
  '# 施工合同\n\n## 第三条 工期\n\n二百四十天。\n\n## 附件一 报价表\n\nQW-100，单价 4200。\n\n## 附件二 图纸\n\n无。'

/** Such as lists of words get wrong. */
const SENTENCES: Record<string, string> = {
  modify: `把报价表里 QW-100 的单价更新为 4600
合同里统一叫甲方
附件二删了吧
按批注修改合同
写一段结语放在最后
生成一份英文版
编制附件三
停止条款要单独成条
继续教育费用也算进去
新建一个附件四
可以，再加一条保密义务
Call them "the Buyer" throughout
Make a one-page summary`,
  new: `优化营商环境调研报告
按上次的格式，出城南医院的技术标
三号楼停水通知
补充医疗保险方案
Change management handbook`,
  question: `QW-100 的单价是多少
报价含税不含税
How much is QW-100`,
  memory: `今后合同先给我看提纲
From now on use metric units`,
}
/**
 * The order counts: a sentence's index picks the road it takes, and in the first test also says
 * how many classifier requests there must have been by then.
 */
const KINDS = Object.entries(SENTENCES).flatMap(([kind, said]) => said.split('\n').map(text => ({ text, kind })))
/**
 * Only an exact match counts. Other text gives undefined, and JSON.stringify then leaves the type
 * out of the classifier's answer.
 */
const kindOf = (said = '') => KINDS.find(({ text }) => text === said)?.kind

const CONTRACT_TEAM: Record<string, Answer> = {
  plan: planOf('甲'),
  甲: saves('施工合同.md', CONTRACT),
  merge: json({ mergedDoc: CONTRACT, verdict: 'delivered' }),
  // The stub takes the sentence back out of the prompt, up to the end of its line, so the right
  // type comes only if the user's words arrive there unchanged.
  classify: ({ text }) =>
    json({ type: kindOf(/【用户本轮要求】(.+)/.exec(text)?.[1]), answer: '见合同', instruction: '照办' }),
}
/** Whether the plans that a message leads to are about the last deliverable. */
const PLANS: Record<string, boolean[]> = { modify: [true], new: [false] }

/** Real callbacks of both services, each from somebody of that name. */
async function phones(context: Parameters<typeof takeFromPhone>[0], targetType: string, targetId: string) {
  const port = await freePort()
  const { promise: listens, resolve } = Promise.withResolvers<void>()
  // A queue of waiting senders: each finished route call releases the oldest. Callers therefore
  // send one message at a time, or one could be released by another's work.
  const settled: (() => void)[] = []
  const service = new ChatBridgeService({
    ...context.deps,
    port,
    // The first line that the service logs is taken as the sign that it listens; later calls of
    // resolve do nothing.
    log: () => resolve(),
    route: (target, text, sender) => takeFromPhone(context, target, text, sender).finally(() => settled.shift()?.()),
  })
  onTestFinished(() => service.close())
  service.save({ id: 'f', name: 'f', targetType, targetId, feishu: FEISHU })
  service.save({ id: 'w', name: 'w', type: 'wecom', targetType, targetId, wecom: WECOM })
  await listens
  let messages = 0
  const send = async (path: string, init: RequestInit) => {
    // Queued before the request goes out, because routing may be over before the response is read.
    // The finally that releases it also runs when routing fails, so a failure doesn't leave the
    // sender hanging.
    const isTaken = new Promise<void>(taken => settled.push(taken))
    expect((await fetch(`http://127.0.0.1:${port}/bridge/${path}`, init)).status).toBe(200)
    await isTaken
  }
  return {
    feishu(text: string, name = 'ou_1') {
      // The content is JSON inside JSON, hence stringified twice. Both services draw on one
      // counter, so no message id comes twice.
      const message = { message_id: `om_${messages++}`, content: JSON.stringify({ text }) }
      const event = { sender: { sender_id: { open_id: name } }, message }
      return send('f', { method: 'POST', body: JSON.stringify({ header: { token: FEISHU.verifyToken }, event }) })
    },
    wecom(text: string, name = 'zhangsan') {
      // Query and body are both made from this one ciphertext, so it is encrypted once and kept.
      const encrypted = wecomEncrypted(
        `<xml><FromUserName>${name}</FromUserName><Content><![CDATA[${text}]]></Content><MsgId>${messages++}</MsgId></xml>`,
      )
      return send(`w${wecomQuery(encrypted)}`, wecomBody(encrypted))
    },
  }
}

test('no words decide whether a team goes on with its last deliverable, but its manager, who has seen that', async () => {
  const team = await teamAtWork(CONTRACT_TEAM)
  const { finalFile } = await team.run('编制施工合同，要 Word')
  const { teams } = team.services()
  // Set only after the first delivery, which had to run through. From here on a plan stops at
  // confirmation, and the round can be stopped before members work.
  teams.setPolicy(team.id, { autoConfirmPlan: false })
  const phone = await phones(teams.context, 'team', team.id)
  // Taken in turn by index % 3: sentence 0 is said at the desk, 1 comes through Feishu, 2 through
  // WeCom, 3 at the desk again.
  const roads = [(text: string) => team.say(text), phone.feishu, phone.wecom]
  for (const [index, { text, kind }] of KINDS.entries()) {
    // Requests pile up over the whole loop, so the count before a sentence marks where its own
    // begin.
    const plans = team.askedOf('plan').length
    await roads[index % 3]!(text)
    // Memory sentences wait for confirmation as well, though PLANS has no entry for them: their
    // round gets there without a request to the planner. A question leads to no such wait.
    if (kind !== 'question') {
      await team.awaiting()
      teams.stopRound(team.id)
    }
    // As if each were said right after the delivery.
    teams.removeRound(team.id, (await team.ended(2)).id)
    const asked = team.askedOf('classify')
    // Exactly one classification for each sentence. The first task, given when nothing had been
    // delivered, is not among them.
    expect(asked, text).toHaveLength(index + 1)
    expect(asked.at(-1)!.text).toContain(
      `${finalFile}\n【上一轮成果的各级标题】施工合同；第三条 工期；附件一 报价表；附件二 图纸`,
    )
    const planned = team.askedOf('plan').slice(plans)
    expect(
      planned.map(({ text: request }) => request.includes(finalFile!)),
      text,
    ).toEqual(PLANS[kind] ?? [])
  }
})

// The member stalls and the round is interrupted before the loop. An unchanged status and an empty
// history after each sentence show that the work was neither resumed nor filed as ended.
test('none of these gives interrupted work up', async () => {
  const team = await teamAtWork({ plan: planOf('甲'), 甲: STALLS })
  await team.interruptAt('甲', '编制施工合同')
  for (const { text } of KINDS) {
    await team.say(text)
    expect([team.get().round?.status, team.get().history], text).toEqual(['interrupted', []])
  }
})

test('a management group’s manager sees what each team has delivered, and says which of them go on with it', async () => {
  const team = await teamAtWork({
    ...CONTRACT_TEAM,
    manager: ({ text }) => {
      const goal = /【用户任务\/总目标】(.+)/.exec(text)?.[1] ?? ''
      // Questions and memory sentences get "last" too, yet no plan is expected of them. So does
      // the opening weekly report, which is not in KINDS, at a time when there is nothing to go on
      // with.
      const basis = kindOf(goal) === 'new' ? 'new' : 'last'
      return json({ mode: 'direct', dispatches: [{ teamId: '一', task: goal, basis }] })
    },
  })
  const { teams } = team.services()
  const { teamIds, managerId } = management(team.services(), { preReview: false, autoConfirmPlan: true })
  const own = teamIds[0]!
  // Submitting at the desk is not awaited to the end of the round, so the history is polled. Its
  // newest entry comes first, which is why index 0 is the one removed after each sentence.
  const rows = (count: number) => expect.poll(() => teams.get(own).history.length).toBe(count)
  const phone = await phones(teams.context, 'manager', managerId)
  submitManager(teams.context, managerId, '写一份二号工地的周报')
  await rows(1)
  const { finalFile } = teams.get(own).history[0]!
  teams.setPolicy(own, { autoConfirmPlan: false })
  const roads = [async (text: string) => submitManager(teams.context, managerId, text), phone.feishu, phone.wecom]
  for (const [index, { text, kind }] of KINDS.entries()) {
    const plans = team.askedOf('plan').length
    await roads[index % 3]!(text)
    if (kind !== 'question') {
      await expect.poll(() => teams.get(own).round?.status).toBe('awaiting_confirm')
      teams.stopRound(own)
    }
    await rows(2)
    teams.removeRound(own, teams.get(own).history[0]!.id)
    const request = team.askedOf('manager').at(-1)!.text
    // The task is the weekly report but the headings are the contract's, since the stubbed merge
    // delivers that text whatever the goal.
    expect(request).toMatch(
      /最近成果：「.+\.md」（任务：写一份二号工地的周报；标题：施工合同、第三条 工期、附件一 报价表/,
    )
    const planned = team.askedOf('plan').slice(plans)
    expect(
      planned.map(({ text: asked }) => asked.includes(finalFile!)),
      text,
    ).toEqual(PLANS[kind] ?? [])
  }
})

const QUESTION = '你们周末上班吗？我的电话是 13800001111'
const CORRECTION = '报价按税率 13% 算'

// Three of these name a model whose answer is held back. "confirmation" names none: there the
// round is held by the policy, and its entry among the answers is just an empty reply.
test.each(['plan', 'confirmation', '甲', 'merge'])(
  'at "%s", a second customer’s question stays out of the first one’s task and is refused aloud; a colleague’s correction counts',
  async stage => {
    const { promise: isReleased, resolve: release } = Promise.withResolvers<void>()
    // Until release is called the stage stays open, so both phone messages arrive in the middle of
    // it. Afterwards answers come at once.
    const slowly = (answer: Reply) => async () => {
      await isReleased
      return answer
    }
    const usual: Record<string, Reply> = {
      plan: planOf('甲'),
      甲: saves('甲.md', '甲写的正文'),
      merge: json({ mergedDoc: '正文', verdict: 'delivered' }),
    }
    const team = await teamAtWork(
      {
        ...usual,
        [stage]: slowly(usual[stage] ?? []),
        // Only the correction, right behind its label, counts as meant for the task. The JSON sits
        // between two lines of prose, so the reader has to find it there.
        adjust: ({ text }) => {
          const isForTask = text.includes(`【用户过程调整要求】${CORRECTION}`)
          return [
            `我看了一下。\n${JSON.stringify({ isForTask, action: isForTask ? 'adjust' : 'acknowledge' })}\n就这样。`,
          ]
        },
      },
      { autoConfirmPlan: stage !== 'confirmation' },
    )
    const { context } = team.services().teams
    const phone = await phones(context, 'team', team.id)
    await phone.wecom('写一份报价说明', 'zhangsan')
    // The second customer must not write before the stage is reached, or the message would meet an
    // earlier one.
    await (stage === 'confirmation' ? team.awaiting() : team.hasAsked(stage))
    await phone.wecom(QUESTION, 'lisi')
    await expect
      .poll(team.chat)
      .toContain(`「${QUESTION}」没有并入正在执行的任务「写一份报价说明」。请等它完成后再发送一次`)
    await phone.feishu(CORRECTION, 'ou_colleague')
    // The wording depends on the stage, so any one of the four will do.
    await expect
      .poll(team.chat)
      .toMatch(/过程调整：|这条要求会并入正在制定的计划|已收到你的调整意见|完成后我马上按这条要求/)
    // A correction to a waiting plan has it made anew, so there is a second request to the planner
    // and a second confirmation, which may come from somebody else.
    if (stage === 'confirmation') {
      await team.hasAsked('plan', 2)
      await team.awaiting()
      await phone.feishu('确认执行', 'ou_anybody')
    }
    release()
    // During the merge the correction is too late for the current round and is carried out in a
    // following one, hence two ended rounds.
    await team.ended(stage === 'merge' ? 2 : 1)
    // The adjust model is left out because it has to read both messages in order to judge them. No
    // other model may see the question, and at least one must see the correction.
    const told = team.asked.filter(({ who }) => who !== 'adjust').map(({ text }) => text)
    expect([QUESTION, CORRECTION].map(words => told.some(text => text.includes(words)))).toEqual([false, true])
  },
)

test('in a management group too, somebody else’s question neither sends a split back nor joins a team’s work', async () => {
  const toFirst = json({ mode: 'direct', dispatches: [{ teamId: '一', task: QUESTION, basis: 'last' }] })
  const team = await teamAtWork({
    plan: planOf('甲'),
    甲: STALLS,
    // Answers by turn: the split, then the verdict on the question while the split waits, then the
    // dispatch once the teams run. One more request to the manager in between would shift them.
    manager: ({ turn }) => [splitOver('一二'), json({ isForGoal: false }), toFirst][turn] ?? [],
    adjust: json({ isForTask: false }),
  })
  const { context } = team.services().teams
  const { teamIds, managerId } = management(team.services(), { preReview: false })
  const phone = await phones(context, 'manager', managerId)
  // What a robot passes on to phones.
  const heard = () =>
    chatHistory(context, MANAGER_CHAT + managerId)
      .flatMap(({ from, text }) => (from.role === 'pm' ? text : []))
      .join('\n')
  // Only the first two teams are looked at, as the split names just 一 and 二.
  const are = (status: string) =>
    expect.poll(() => teamIds.slice(0, 2).map(id => context.rounds.get(id)?.status)).toEqual([status, status])
  await phone.wecom('编制投标文件', 'zhangsan')
  await expect.poll(heard).toContain('请确认以上拆解方案')
  await phone.wecom(QUESTION, 'lisi')
  await expect.poll(heard).toContain(`「${QUESTION}」没有并入正在等确认的目标「编制投标文件」`)
  await phone.wecom('确认执行', 'lisi')
  await are('awaiting_confirm')
  // The prefix addresses team 一 itself, so its own adjust model refuses the question and the
  // manager's turns are not used up.
  await phone.wecom(`一：${QUESTION}`, 'lisi')
  await expect.poll(heard).toContain(`「一：${QUESTION}」没有并入正在执行的任务「做<b>一」`)
  await phone.wecom('确认执行', 'lisi')
  await are('running')
  // Without a prefix the manager decides, and passes the question on to the running team 一. What
  // is checked at the end is that it still reaches neither planner nor member.
  await phone.wecom(QUESTION, 'lisi')
  await expect.poll(heard).toContain(`已派发到「一」项目经理：${QUESTION}`)
  expect(team.askedOf('manager').at(-1)!.text).toContain('正在执行（由另一个人下达）：做<b>一')
  await phone.wecom('停止', 'lisi')
  await expect.poll(heard).toContain('已停止 2 个多Agent群的执行')
  const told = [...team.askedOf('plan'), ...team.askedOf('甲')]
  expect(told.filter(({ text }) => text.includes(QUESTION))).toEqual([])
})
