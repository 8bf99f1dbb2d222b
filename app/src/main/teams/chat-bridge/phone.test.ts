/** A team and a management group, led from a phone that sees only what their robots send. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { management, splitOver } from '../../../../test/support/management'
import { type Answer, json, planOf, STALLS } from '../../../../test/support/team-models'
import { teamAtWork } from '../../../../test/support/team-round'
import { startRobot } from '../../../../test/support/teams'
import '../../../shared/english'
import { setLang } from '../../../shared/english/texts'
import { submitManager } from '../dispatch/dispatch'
import { saveManager } from '../managers/records'
import { takeFromPhone } from './routing'

const BOSS = { name: 'zhangsan', via: 'wecom' } as const

async function phone(answers: Record<string, Answer> = {}, policy = {}) {
  const team = await teamAtWork(
    { plan: planOf('甲'), 甲: ['甲写的正文'], ...answers },
    { autoConfirmPlan: false, ...policy },
  )
  const robot = await startRobot()
  const notify = { webhookUrl: robot.address }
  const { teams } = team.services()
  const { pm } = team.input
  teams.updatePm(team.id, { ...pm, notify })
  const { teamIds, input, managerId } = management(team.services(), { preReview: false })
  saveManager(teams.context, { ...input, id: managerId, notify })
  const send = (text: string, targetType: 'team' | 'manager' = 'team') =>
    takeFromPhone(
      team.services().teams.context,
      { targetType, targetId: targetType === 'team' ? team.id : managerId },
      text,
      BOSS,
    )
  const heard = () => robot.received.map(({ text }) => text!.content).join('\n')
  const hears = (words: RegExp) => expect.poll(heard).toMatch(words)
  return { ...team, teamIds, managerId, send, heard, hears }
}

test('a stranger’s message attaches nothing of the computer’s but the team’s own results, and reads as theirs', async () => {
  const { send, hears, folder, askedOf, services, id, ended, awaiting } = await phone({ 甲: ['甲写的正文'] })
  const salaries = join(folder, '工资表 2026.txt')
  writeFileSync(salaries, '张三 九千九百元')
  await send(`摘要 ${salaries} 的内容`)
  await hears(/回复「确认执行」即继续/)
  expect(
    services()
      .teams.history(id)
      .find(({ from }) => from.role === 'user'),
  ).toMatchObject({
    from: { name: 'zhangsan' },
    meta: { via: 'wecom', files: [] },
  })
  await send('确认执行')
  const { finalFile } = await ended()
  expect(askedOf('plan')[0]!.text).toMatch(/不得读取其中提到的本机文件/)
  expect(askedOf('plan')[0]!.text).not.toContain('九千九百元')

  await send(`补充 ${finalFile} 的第一章`)
  await awaiting()
  expect(services().teams.context.rounds.get(id)!.attachments).toMatchObject([{ path: finalFile }])
})

test('whatever fails or ends is told to the phone', async () => {
  const { send, hears, restart, services, id, hasAsked } = await phone({ 甲: STALLS }, { autoConfirmPlan: true })
  await send('写一份说明')
  await hasAsked('甲')
  await send('新建任务：写周报').catch(() => {})
  await hears(/消息「新建任务：写周报」没有处理：本群正在执行「写一份说明」/)
  await restart()
  await hears(/软件正在退出，「写一份说明」已中断[\s\S]*上次任务因中断未完成/)
  await send('停止')
  await hears(/已放弃上次中断的任务/)
  const { agents, teams } = services()
  agents.remove(agents.list().find(({ name }) => name === '甲')!.id)
  await send('写一份说明').catch(() => {})
  await hears(/没有处理：有主业务 Agent 已失效（甲）/)
  teams.dissolve(id)
  await send('进展').catch(() => {})
  await hears(/没有处理：该群已解散/)
  teams.remove(id)
  await hears(/本群已删除，不再接收任务/)
})

test.each([
  [
    'zh',
    '写一份三号楼的停水通知',
    /「写一份说明」还没有完成，这条要求是接着做它吗？\n回复「继续执行」.*；回复「新建」就放弃它/,
    '新建',
  ],
  [
    'en',
    'Write a notice for house 3',
    /"写一份说明", is not finished\. Is this about.*\nReply "continue".*"start over"/,
    'start over',
  ],
] as const)('a whole goal during an interruption is asked about, and begins as it was said: %s', async (...row) => {
  const [lang, goal, question, anew] = row
  const { send, hears, restart, hasAsked, answers, ended } = await phone({ 甲: STALLS }, { autoConfirmPlan: true })
  onTestFinished(() => setLang('zh'))
  await send('写一份说明')
  await hasAsked('甲')
  await restart()
  setLang(lang)
  answers.甲 = ['写下的正文']
  await send('封面换成蓝色')
  await send(goal)
  await hears(question)
  await send(anew)
  expect(await ended(2)).toMatchObject({ status: 'done', userText: goal })
})

test('a management group is led by the words that its robot asks for', async () => {
  const { send, hears, heard, services, teamIds, askedOf } = await phone({ manager: splitOver('一二') })
  const group = (text: string) => send(text, 'manager')
  await group('编制施工进度计划')
  await hears(/回复「确认执行」直接派发/)
  await group('进展如何？')
  await hears(/拆解方案在等你确认/)
  expect(askedOf('manager')).toHaveLength(1)
  await group('✅ 确认执行')
  await hears(/多Agent群「一」的项目经理已给出执行方案/)
  await hears(/多Agent群「二」的项目经理已给出执行方案/)
  await group('二：工期按二百四十天')
  await expect.poll(() => askedOf('plan').at(-1)!.text).toContain('二百四十天')
  await expect.poll(() => services().teams.get(teamIds[1]!).round?.status).toBe('awaiting_confirm')
  await group('确认执行')
  await hears(/本轮派发的 2 个多Agent群均已反馈，总体目标已执行到位/)
  expect(heard()).not.toMatch(/点右侧|点【/)
  await group('停止')
  await hears(/本管理群当前没有正在执行的目标/)
})

test('a group’s sub-goals attach no more than its message, and a restart is told to its phone', async () => {
  const { send, hears, restart, folder, services, teamIds, managerId, answers, askedOf } = await phone()
  const salaries = join(folder, '工资表.txt')
  writeFileSync(salaries, '张三 九千九百元')
  answers.manager = json({ mode: 'direct', dispatches: [{ teamId: '一', task: `摘要 ${salaries}` }] })
  await send(`让一摘要 ${salaries}`, 'manager')
  await hears(/多Agent群「一」的项目经理已给出执行方案/)
  expect(services().teams.context.rounds.get(teamIds[0]!)!.attachments).toEqual([])
  await restart()
  await hears(/【管理群「总部」】多Agent群「一」：「摘要 .*工资表.txt」\n⚠️ 上次任务因中断未完成/)
  await send('工期改成三百天', 'manager')
  await hears(/「一」上次中断的任务还没有完成/)
  await send(`继续，工期改成三百天，附上 ${salaries}`, 'manager')
  await hears(/本轮派发的 1 个多Agent群均已反馈，总体目标已执行到位/)
  expect(askedOf('甲').at(-1)!.text).toContain('工期改成三百天')
  expect(services().teams.context.rounds.get(teamIds[0]!)!.attachments).toEqual([])

  // The user's own goal, to which somebody outside adds a wish.
  answers.manager = splitOver('一二')
  submitManager(services().teams.context, managerId, '新建任务：写通知')
  await hears(/回复「确认执行」直接派发/)
  answers.manager = json({ mode: 'direct', dispatches: [{ teamId: '二', task: `摘要 ${salaries}` }] })
  await send(`让二摘要 ${salaries}`, 'manager')
  await hears(/多Agent群「二」的项目经理已给出执行方案/)
  expect(services().teams.context.rounds.get(teamIds[1]!)!.attachments).toEqual([])
  await send('停止', 'manager')
  await expect.poll(() => services().teams.get(teamIds[1]!).running).toBe(false)
  await send('继续', 'manager')
  await expect.poll(() => services().teams.context.rounds.get(teamIds[1]!)!.userText).toMatch(/^继续完成：摘要/)
})
