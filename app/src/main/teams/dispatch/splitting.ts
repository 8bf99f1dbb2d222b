/** Which team does which part of a goal. A split over several teams waits for the user. */

import { basename } from 'node:path'
import { errorText, truncate } from '../../../system/util'
import type { TeamContext } from '../context'
import type { ManagerDispatch, ManagerPendingPlan } from '../manager-state'
import { voicesOf } from '../managers/chat'
import {
  changeEntry,
  dropEntry,
  emitManagerState,
  managerPendingTeamConfirms,
  requireManager,
  takePending,
} from '../managers/records'
import { mayAsk } from '../orders'
import { isFromAnother, type Sender } from '../round'
import { previousRound } from '../rounds/follow-up'
import { historyOf } from '../rounds/opening'
import { findTeam } from '../team-store'
import { managerAnalyze, normalizeManagerDispatches } from './analysis'
import { authorizeManagerTeamConfirms } from './confirmations'
import { stopGroup } from './group-work'
import { handOut } from './handing-out'

type Goal = Pick<ManagerPendingPlan, 'text' | 'historyId' | 'sender' | 'projectDir'>

interface Wishes {
  /** What the user has said to the split before. */
  feedback?: string
  /** Whether the user sees the next one too, unless what he has said is also an order to begin. */
  asksAgain?: boolean
  isOrder?: boolean
  /** What stays as it is if that was a mere question, or said by somebody else of something else. */
  waiting?: ManagerPendingPlan
  isFromAnother?: boolean
  /** What the teams do, where the goal may be a mere question about that. */
  work?: string
}

export async function split(context: TeamContext, groupId: string, goal: Goal, wishes: Wishes = {}) {
  const { feedback = '', asksAgain = feedback === '', isOrder = false, waiting, work } = wishes
  const { isFromAnother: isOthers = false } = wishes
  // As they are now: one that is deleted during the analysis fails its dispatch, and isn't passed over in silence.
  const { teams } = context
  const { manager } = voicesOf(context, groupId)
  try {
    const plans = waiting ? [] : managerPendingTeamConfirms(context, groupId)
    const remark = { feedback, split: waiting?.dispatches, isFromAnother: isOthers, work, plans }
    const analysis = await managerAnalyze(context, requireManager(context, groupId), goal, remark)
    if (!analysis) {
      changeEntry(context, groupId, goal.historyId, { status: 'failed' })
      return { status: 'stopped' as const }
    }
    if (analysis.isStop) {
      if (waiting) context.managerPending.set(groupId, waiting)
      else dropEntry(context, groupId, goal.historyId)
      manager('inspect', stopGroup(context, groupId, feedback || goal.text))
      return { status: 'stopped' as const }
    }
    if (analysis.agreed === 'split' && waiting) {
      context.managerPending.set(groupId, waiting)
      return await acceptSplit(context, groupId)
    }
    if (Array.isArray(analysis.agreed)) {
      dropEntry(context, groupId, goal.historyId)
      authorizeManagerTeamConfirms(context, groupId, analysis.agreed)
      return { status: 'answered' as const }
    }
    if (waiting && analysis.isOtherMatter) return keepWaiting(context, groupId, waiting, refusalOf(waiting, feedback))
    if (analysis.answer) {
      const answer = `答：${analysis.answer}`
      if (waiting) return keepWaiting(context, groupId, waiting, answer)
      manager('inspect', answer, { generated: 'model' })
      dropEntry(context, groupId, goal.historyId)
      return { status: 'answered' as const }
    }
    const { mode, plan, dispatches: items, isOneFile, begins = isOrder ? 'yes' : 'no' } = analysis
    manager('plan', `【目标拆解】${plan || '（无）'}`, { generated: 'model' })
    const made = {
      ...goal,
      plan,
      isOneFile,
      ...normalizeManagerDispatches(teams, requireManager(context, groupId), items),
    }
    const isToConfirm = mode !== 'direct' && asksAgain && begins === 'no' && made.dispatches.length > 1
    return isToConfirm ? propose(context, groupId, made) : await handOutAtOnce(context, groupId, made)
  } catch (error) {
    context.log(`管理者处理异常: ${errorText(error)}`)
    if (waiting && isOthers) return keepWaiting(context, groupId, waiting, refusalOf(waiting, feedback))
    manager('error', `管理者处理失败：${errorText(error)}`)
    changeEntry(context, groupId, goal.historyId, { status: 'failed' })
    throw error
  }
}

function propose(context: TeamContext, groupId: string, made: ManagerPendingPlan) {
  const { plan, dispatches } = made
  context.managerPending.set(groupId, made)
  emitManagerState(context, groupId)
  const { manager } = voicesOf(context, groupId)
  const parts = dispatches.map(({ teamName, task }, index) => `${index + 1}. 「${teamName}」项目经理：${task}`)
  manager('plan', [...parts, ...notesOn(context, made)].join('\n'), { generated: 'model', pending: true })
  manager('system', '请确认以上拆解方案：回复「确认执行」直接派发；要调整请直接回复意见。', { pending: true })
  return { status: 'awaiting_confirm' as const, plan, dispatches }
}

function handOutAtOnce(context: TeamContext, groupId: string, made: ManagerPendingPlan) {
  const notes = notesOn(context, made)
  if (notes.length > 0) voicesOf(context, groupId).manager('plan', notes.join('\n'))
  return handOut(context, groupId, made)
}

/** What nobody does, and which files the teams go on with. */
const notesOn = (context: TeamContext, made: ManagerPendingPlan): string[] => [
  ...made.undone.map(({ teamName, task }) => `⚠️ 「${teamName}」不在本管理群，这一部分没有人做：${task}`),
  ...made.dispatches.flatMap(dispatch => basisInWords(context, dispatch, made) ?? []),
]

/** What somebody else has said has nothing to do with it, or nobody could tell. */
const refusalOf = ({ text }: ManagerPendingPlan, said: string): string =>
  `「${truncate(said, 60)}」没有并入正在等确认的目标「${truncate(text, 60)}」。请等它完成后再发送一次。`

function keepWaiting(context: TeamContext, groupId: string, waiting: ManagerPendingPlan, answer: string) {
  const { plan, dispatches } = waiting
  context.managerPending.set(groupId, waiting)
  emitManagerState(context, groupId)
  voicesOf(context, groupId).manager('inspect', answer)
  return { status: 'awaiting_confirm' as const, plan, dispatches }
}

/** Whatever the manager takes a goal for, the user sees it before any file has changed. */
function basisInWords(
  context: TeamContext,
  { teamId, teamName, basis }: ManagerDispatch,
  { text, projectDir }: Goal,
): string | undefined {
  if (basis === 'running') return `📌 「${teamName}」：并入它正在执行的任务。`
  const history = findTeam(context, teamId) ? historyOf(context, teamId) : []
  const { finalFile } = previousRound(history, text, projectDir) ?? {}
  if (!finalFile) return undefined
  const name = basename(finalFile)
  return basis === 'last'
    ? `📌 「${teamName}」：针对上次的成果「${name}」。`
    : `📌 「${teamName}」：另写新文件，上次的成果「${name}」保持不变；要在它的基础上修改，请写明文件名再发送一次。`
}

export function acceptSplit(context: TeamContext, groupId: string) {
  const pending = takePending(context, groupId)
  voicesOf(context, groupId).manager('ack', '收到确认，立即按方案派发到各多Agent群项目经理。', { zeroToken: true })
  return handOut(context, groupId, pending)
}

/** Once somebody outside has had a say in a goal, it reaches no more of the computer's files than theirs would. */
export function sendSplitBack(
  context: TeamContext,
  groupId: string,
  feedback: string,
  { sender, ...asked }: Pick<Wishes, 'asksAgain' | 'isOrder'> & { sender?: Sender } = {},
) {
  const pending = takePending(context, groupId)
  const isOthers = isFromAnother(pending, { sender })
  const receipt = isOthers
    ? '收到。我先看这条消息是不是针对这个目标。'
    : mayAsk(feedback)
      ? '收到，我先看一下。'
      : '收到修改意见，我重新拆解后派发。'
  voicesOf(context, groupId).manager('ack', receipt, { zeroToken: true })
  const goal = { ...pending, sender: pending.sender ?? sender }
  return split(context, groupId, goal, {
    feedback,
    asksAgain: false,
    ...asked,
    waiting: pending,
    isFromAnother: isOthers,
  })
}
