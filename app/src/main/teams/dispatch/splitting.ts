/** Which team does which part of a goal. A split over several teams waits for the user. */

import { errorText } from '../../../system/util'
import type { TeamContext } from '../context'
import type { ManagerPendingPlan } from '../manager-state'
import { voicesOf } from '../managers/chat'
import { changeEntry, emitManagerState, requireManager } from '../managers/records'
import type { Sender } from '../round'
import { managerAnalyze, normalizeManagerDispatches } from './analysis'
import { handOut } from './handing-out'

type Goal = Pick<ManagerPendingPlan, 'text' | 'historyId' | 'sender' | 'projectDir'>

interface Wishes {
  /** What the user has said to the split before. */
  feedback?: string
  /** Whether the user sees the next one too. */
  asksAgain?: boolean
}

export async function split(context: TeamContext, groupId: string, goal: Goal, wishes: Wishes = {}) {
  const { feedback = '', asksAgain = feedback === '' } = wishes
  const { manager } = voicesOf(context, groupId)
  // As they are now: one that is deleted during the analysis fails its dispatch, and isn't passed over in silence.
  const { teams } = context
  try {
    const analysis = await managerAnalyze(context, requireManager(context, groupId), goal, feedback)
    if (!analysis) {
      changeEntry(context, groupId, goal.historyId, { status: 'failed' })
      return { status: 'stopped' as const }
    }
    const { mode, plan, dispatches: items } = analysis
    const { dispatches, undone } = normalizeManagerDispatches(teams, requireManager(context, groupId), items)
    const made: ManagerPendingPlan = { ...goal, plan, dispatches, undone }
    manager('plan', `【目标拆解】${plan || '（无）'}`, { generated: 'model' })
    const missing = undone.map(({ teamName, task }) => `⚠️ 「${teamName}」不在本管理群，这一部分没有人做：${task}`)
    const waits = mode !== 'direct' && asksAgain && dispatches.length > 1
    if (!waits) {
      if (missing.length > 0) manager('plan', missing.join('\n'))
      return await handOut(context, groupId, made)
    }

    context.managerPending.set(groupId, made)
    emitManagerState(context, groupId)
    const lines = dispatches.map(({ teamName, task }, index) => `${index + 1}. 「${teamName}」项目经理：${task}`)
    manager('plan', [...lines, ...missing].join('\n'), { generated: 'model', pending: true })
    manager('system', '请确认以上拆解方案：回复「确认执行」直接派发；要调整请直接回复意见。', { pending: true })
    return { status: 'awaiting_confirm' as const, plan, dispatches }
  } catch (error) {
    context.log(`管理者处理异常: ${errorText(error)}`)
    manager('error', `管理者处理失败：${errorText(error)}`)
    changeEntry(context, groupId, goal.historyId, { status: 'failed' })
    throw error
  }
}

/** The split that waits, which waits no longer. */
export function takePending(context: TeamContext, groupId: string): ManagerPendingPlan {
  const pending = context.managerPending.get(groupId)
  if (!pending) throw new Error('当前没有待确认的拆解方案')
  context.managerPending.delete(groupId)
  emitManagerState(context, groupId)
  return pending
}

export function acceptSplit(context: TeamContext, groupId: string, added = '', sender?: Sender) {
  const pending = takePending(context, groupId)
  voicesOf(context, groupId).manager('ack', '收到确认，立即按方案派发到各多Agent群项目经理。', { zeroToken: true })
  const dispatches = pending.dispatches.map(each =>
    added ? { ...each, task: `${each.task}\n【用户补充】${added}` } : each,
  )
  return handOut(context, groupId, { ...pending, dispatches, sender: pending.sender ?? sender })
}

/** Once somebody outside has had a say in a goal, it reaches no more of the computer's files than theirs would. */
export function sendSplitBack(
  context: TeamContext,
  groupId: string,
  feedback: string,
  { asksAgain = false, sender }: { asksAgain?: boolean; sender?: Sender } = {},
) {
  const pending = takePending(context, groupId)
  voicesOf(context, groupId).manager('ack', '收到修改意见，我重新拆解后派发。', { zeroToken: true })
  return split(context, groupId, { ...pending, sender: pending.sender ?? sender }, { feedback, asksAgain })
}
