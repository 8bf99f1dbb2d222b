/*
 * Runs chains of agents to a failure or a rejected step, continues the same task, and reads from
 * the agents' names which steps ran again. A chain that broke off must go on at the step that
 * wasn't finished, with the last good result before it as input; one that came to its end must
 * start from its first agent.
 */
import { expect, test } from 'vitest'
import { documentTasks, LONG_TEXT, saves } from '../../../test/support/document-tasks'
import { startModelServer } from '../../../test/support/model-server'
import { taskRunner } from '../../../test/support/task-runner'

test('a chain that failed goes on where it failed, with what was done before; another one begins anew', async () => {
  let hasKey = false
  // 乙 alone is refused until hasKey is set, so the test decides in which round the chain gets past
  // it.
  await using server = await startModelServer(({ body }) => {
    const name = /你是「(.)」/.exec(body.messages[0]!.content)![1]
    return name === '乙' && !hasKey ? { status: 401, error: 'invalid api key' } : `${name}的成果`
  })
  const agents = ['甲', '乙', '丙'].map(name => ({ id: name, name, modelConfigId: 'm1', description: '' }))
  const { finish, eventsOf } = taskRunner({ ...server, agents })
  const chain = { mode: 'multi' as const, agentIds: ['甲', '乙', '丙'] }
  const { id } = await finish({ ...chain, message: '写标书' })
  const failedAgain = await finish({ ...chain, message: '继续', continueTaskId: id })
  expect(failedAgain.steps.map(({ agentName }) => agentName).join('')).toBe('甲乙乙')
  hasKey = true
  const { steps, status } = await finish({ ...chain, message: '继续', continueTaskId: id })
  expect([status, steps.map(({ agentName }) => agentName).join('')]).toEqual(['done', '甲乙乙乙丙'])
  // The last 乙 gets the answer that 甲 gave two rounds earlier, since the round before it held only
  // a failed 乙.
  expect(steps.at(-2)!.input).toBe('甲的成果')
  expect(eventsOf(id).findLast(({ stepStart }) => stepStart)!.stepStart!.localIndex).toBe(3)

  // The round before ended with 丙 done, so no position is left to go on from.
  const again = await finish({ ...chain, message: '全部改短', continueTaskId: id })
  expect(
    again.steps
      .slice(5)
      .map(({ agentName }) => agentName)
      .join(''),
  ).toBe('甲乙丙')
})

test('a step whose work the user didn’t like is done again', async () => {
  const drafts = () => saves({ '方案.内容.md': `# 总则\n${LONG_TEXT}` })
  const { run, start, nextCheck, through, seen } = await documentTasks({
    编写: drafts,
    审核: () => '好',
    校对: () => '好',
  })
  const task = start()
  await nextCheck(task.id)
  run.confirmStep(task.id, 'continue')
  await nextCheck(task.id)
  // The second check is that of 审核. Its rejected work counts as not done, so the next round begins
  // there and leaves 编写 alone.
  run.confirmStep(task.id, 'stop')
  await seen(task.id, 'taskEnd')
  const { checks } = await through({ continueTaskId: task.id, message: '审得细一点' })
  expect(checks.map(({ agentName }) => agentName)).toEqual(['审核', '校对'])
})
