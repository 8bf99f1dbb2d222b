/** What the user says to a management group. It is led like a team; what is neither order nor answer is a goal. */

import type { ManagerHistoryEntry } from '../../../shared/teams/managers'
import { randomHex, trimmed, truncate } from '../../../system/util'
import { projectRootDir } from '../../tasks/files/output-folders'
import type { TeamContext } from '../context'
import { voicesOf } from '../managers/chat'
import { changeManager, requireManager } from '../managers/records'
import { heardIn, mayAsk, orderIn } from '../orders'
import { MAX_HISTORY } from '../records'
import type { Decision, Sender } from '../round'
import { interruptedRounds, isAtWork, workInWords } from './group-work'
import { lead } from './leading'
import { acceptSplit, sendSplitBack, split } from './splitting'

/** Answers at once. What follows is told in the group's chat. */
export function submitManager(
  context: TeamContext,
  groupId: unknown,
  goal: unknown,
  sender?: Sender,
): { status: 'analyzing' | 'answered' } {
  const group = requireManager(context, groupId)
  const said = trimmed(goal)
  if (!said) throw new Error('请输入要派发给管理者 Agent 的目标')
  const { newGoal, ...heard } = heardIn(said, interruptedRounds(context, group.id).length > 0 ? 'work' : undefined)
  if (!newGoal && lead(context, group.id, { ...heard, said, sender })) return { status: 'answered' }
  const text = newGoal ?? said
  const work = !newGoal && mayAsk(said) && isAtWork(context, group.id) ? workInWords(context, group.id) : undefined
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
  const { user, manager } = voicesOf(context, group.id, sender)
  user('task', said)
  const receipt = work ? '收到，我先看一下。' : '收到，我先分析你的任务目标，再拆解派发到各多Agent群项目经理执行。'
  manager('ack', receipt, { zeroToken: true })
  // Its failure is in the chat.
  const projectDir = projectRootDir(context.deps)
  split(context, group.id, { text, historyId: entry.id, sender, projectDir }, { work }).catch(() => {})
  return { status: 'analyzing' }
}

export function confirmManagerPlan(context: TeamContext, groupId: unknown, decision: Partial<Decision>) {
  const { id } = requireManager(context, groupId)
  if (decision.accept) return acceptSplit(context, id)
  const feedback = trimmed(decision.feedback) || '请重新拆解'
  // Typed beside the split, an order is the same as in the chat.
  if (orderIn(feedback)) return submitManager(context, id, feedback)
  if (context.managerPending.has(id)) voicesOf(context, id).user('task', `修改意见：${feedback}`)
  return sendSplitBack(context, id, feedback)
}
