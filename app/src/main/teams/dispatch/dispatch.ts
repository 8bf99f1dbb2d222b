/** A goal's way through a management group: analysed, confirmed where it was split, and handed to the teams. */
import type { ManagerHistoryEntry } from '../../../shared/teams/managers'
import { errorText, randomHex, trimmed, truncate } from '../../../system/util'
import type { TeamContext } from '../context'
import type { ManagerDispatch, ManagerDispatchRound, ManagerPendingPlan } from '../manager-state'
import { voicesOf } from '../managers/chat'
import { changeEntry, changeManager, emitManagerState, findManager, requireManager } from '../managers/records'
import { closeIfAllReported } from '../managers/relays'
import { MAX_HISTORY } from '../records'
import type { Decision } from '../round'
import { submit } from '../rounds/submit'
import { findTeam } from '../team-store'
import { managerAnalyze, normalizeManagerDispatches } from './analysis'

type Goal = Pick<ManagerPendingPlan, 'text' | 'historyId'>
type Dispatched = ManagerDispatch & ({ ok: true } | { error: string })

/** Answers at once. What follows is told in the group's chat. */
export function submitManager(context: TeamContext, groupId: unknown, goal: unknown): { status: 'analyzing' } {
  const group = requireManager(context, groupId)
  const text = trimmed(goal)
  if (!text) throw new Error('请输入要派发给管理者 Agent 的目标')
  const entry: ManagerHistoryEntry = {
    id: `h_${randomHex(10)}`,
    userText: truncate(text, 120),
    status: 'running',
    dispatchedCount: 0,
    plan: '',
    at: Date.now(),
  }
  context.managerGoals.add(entry.id)
  changeManager(context, group, { history: [entry, ...group.history].slice(0, MAX_HISTORY) })
  const { user, manager } = voicesOf(context, group.id)
  user('task', text, { generated: 'user' })
  manager('ack', '收到，我先分析你的任务目标，再拆解派发到各多Agent群项目经理执行。', { zeroToken: true })
  // Its failure is in the chat.
  runManagerDispatch(context, group.id, { text, historyId: entry.id }, '').catch(() => {})
  return { status: 'analyzing' }
}

export async function confirmManagerPlan(context: TeamContext, groupId: unknown, decision: Partial<Decision>) {
  const { id } = requireManager(context, groupId)
  const split = context.managerPending.get(id)
  if (!split) throw new Error('当前没有待确认的拆解方案')
  context.managerPending.delete(id)
  emitManagerState(context, id)
  const { user, manager } = voicesOf(context, id)
  if (decision.accept) {
    manager('ack', '收到确认，立即按方案派发到各多Agent群项目经理。', { zeroToken: true })
    return dispatchManager(context, id, split)
  }
  const feedback = trimmed(decision.feedback) || '请重新拆解'
  user('task', `修改意见：${feedback}`, { generated: 'user' })
  manager('ack', '收到修改意见，我重新拆解后派发。', { zeroToken: true })
  return runManagerDispatch(context, id, split, feedback)
}

async function runManagerDispatch(context: TeamContext, groupId: string, { text, historyId }: Goal, feedback: string) {
  const { manager } = voicesOf(context, groupId)
  // As they are now: one that is deleted during the analysis fails its dispatch, and isn't passed over in silence.
  const { teams } = context
  try {
    const {
      mode,
      plan,
      dispatches: items,
    } = await managerAnalyze(context, requireManager(context, groupId), text, feedback)
    const dispatches = normalizeManagerDispatches(teams, requireManager(context, groupId), items)
    const split = { text, historyId, plan, dispatches }
    manager('plan', `【目标拆解】${plan || '（无）'}`, { generated: 'model' })
    if (mode === 'direct' || feedback || dispatches.length <= 1) return await dispatchManager(context, groupId, split)

    context.managerPending.set(groupId, split)
    emitManagerState(context, groupId)
    const lines = dispatches.map(({ teamName, task }, index) => `${index + 1}. 「${teamName}」项目经理：${task}`)
    manager('plan', lines.join('\n'), { generated: 'model', pending: true })
    manager('system', '请确认以上拆解方案（点右侧「✅ 确认执行」直接派发；或「✏️ 修改后重来」并补充意见）。', {
      pending: true,
    })
    return { status: 'awaiting_confirm' as const, plan, dispatches }
  } catch (error) {
    context.log(`管理者处理异常: ${errorText(error)}`)
    manager('error', `管理者处理失败：${errorText(error)}`)
    changeEntry(context, groupId, historyId, { status: 'failed' })
    throw error
  }
}

async function dispatchManager(
  context: TeamContext,
  groupId: string,
  { plan, dispatches, historyId }: ManagerPendingPlan,
) {
  const round: ManagerDispatchRound = {
    historyId,
    awaited: new Set(),
    teamCount: dispatches.length,
    unfinished: [],
    isDispatching: true,
  }
  context.managerRound.set(groupId, round)
  const dispatched: Dispatched[] = []
  for (const dispatch of dispatches) {
    try {
      await handOver(context, groupId, dispatch, round)
      dispatched.push({ ...dispatch, ok: true })
    } catch (error) {
      round.unfinished.push(dispatch.teamName)
      dispatched.push({ ...dispatch, error: errorText(error) })
    }
  }

  const { manager } = voicesOf(context, groupId)
  const dispatchedCount = dispatched.filter(each => 'ok' in each).length
  const lines = dispatched.map(each =>
    'ok' in each ? `已派发到「${each.teamName}」项目经理：${each.task}` : `派发「${each.teamName}」失败：${each.error}`,
  )
  if (lines.length > 0) manager('assign', lines.join('\n'), { generated: 'model' })
  if (dispatchedCount === 0) {
    const group = findManager(context, groupId)
    const isAnyKnown = group && normalizeManagerDispatches(context.teams, group, dispatches).length > 0
    const reason = isAnyKnown ? '' : '（管理者未能把任务对应到本群任何一个多Agent群，请检查群成员名册/管理者模型输出）'
    manager('error', `没有成功派发任何多Agent群，请检查名册与拆解结果。${reason}`)
    changeEntry(context, groupId, historyId, { plan, status: 'failed' })
  } else {
    manager('system', `已派发 ${dispatchedCount} 个多Agent群，各群完成后会在此反馈进展，我会全程监督并汇总最终结果。`)
    changeEntry(context, groupId, historyId, { plan, dispatchedCount })
    round.isDispatching = false
    closeIfAllReported(context, groupId)
  }
  return { plan, dispatched }
}

async function handOver(
  context: TeamContext,
  groupId: string,
  { teamId, task }: ManagerDispatch,
  { awaited }: ManagerDispatchRound,
) {
  const team = findTeam(context, teamId)
  if (!team) throw new Error('该多Agent群不存在')
  await submit(context, teamId, {
    text: task,
    skipPreReview: true,
    onTaken(roundId) {
      context.managerDispatch.set(roundId, groupId)
      awaited.add(roundId)
      voicesOf(context, groupId).team(team)('ack', `收到任务，我马上组织本群执行：${task}`, { zeroToken: true })
    },
  })
}
