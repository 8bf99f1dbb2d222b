/** Every message of the user comes in here. It opens a round, resumes one, or is said to the one that runs. */

import { listOf } from '../../../shared/json'
import { isActive, type RoundStatus, type TeamRecord } from '../../../shared/teams'
import { errorText, trimmed, tryEnsureDir } from '../../../system/util'
import { newTaskFolder, projectRootDir } from '../../tasks/output-folders'
import { post, postSys } from '../chat-logs'
import type { TeamContext } from '../context'
import { relayUserAdjustmentToManager } from '../managers/relays'
import { type Goal, newRound, type TeamRound } from '../round'
import { pmOf, userSays } from '../round-chat'
import { requireTeam } from '../team-store'
import { handleAdjustment, isStopRequest } from './adjustment'
import { previousRound } from './follow-up'
import { isResumeIntent, resumeInterrupted, runRound } from './lifecycle'
import { preReviewTask } from './pre-review'
import { historyEntryOf } from './rows'
import { abandon } from './stopping'
import { collectLocalFiles } from './typed-paths'

export interface Submission extends Partial<Goal> {
  skipPreReview?: boolean
  /** For a management group's sub-goal: told which round takes it, before that round can say or do anything. */
  onTaken?(roundId: string): void
}

type SubmitAnswer =
  | { roundId: string; status: RoundStatus; adjust?: true }
  | { roundId: string; status: 'resuming'; resume: true }
  | { preReview: true; feedback: string }

/** The pre-review's notice promises these words, in either language, and people copy them with their brackets. */
const AS_IT_WAS = /^[「“"]?(?:按原要求执行|run as is)[」”"]?[。.！!]?$/i

/** Answers when the pre-review is over. The round goes on by itself. */
export async function submit(context: TeamContext, teamId: string, message: Submission): Promise<SubmitAnswer> {
  const { id } = workingTeam(context, teamId)
  const text = trimmed(message.text)
  if (!text) throw new Error('请输入要派发给项目经理的任务内容')
  const given = listOf(message.attachments)
  const attachments = [...given, ...(await collectLocalFiles(text, given))]
  const forceNew = Boolean(message.forceNew)
  const goal = { text, attachments, forceNew }
  const { onTaken } = message

  const team = workingTeam(context, id)
  const current = context.rounds.get(id)
  if (current && isActive(current)) return adjust(context, current, goal, onTaken)
  if (current?.status === 'interrupted') {
    if (!forceNew && isResumeIntent(text)) {
      requireBackend(context, team, current)
      onTaken?.(current.id)
      resumeInterrupted(context, current)
      return { roundId: current.id, status: 'resuming', resume: true }
    }
    abandon(context, current, forceNew ? undefined : '已放弃上次中断的任务，按本次新要求处理。')
  }

  const held = context.heldGoals.get(id)
  if (held && AS_IT_WAS.test(text)) {
    const added = attachments.filter(({ path }) => !held.attachments.some(file => file.path === path))
    return open(
      context,
      id,
      {
        ...held,
        attachments: [...held.attachments, ...added],
        forceNew: held.forceNew || forceNew,
      },
      onTaken,
    )
  }
  context.heldGoals.delete(id)
  if (!message.skipPreReview && (forceNew || historyOf(context, id).length === 0)) {
    const feedback = await preReview(context, team, goal)
    if (feedback) return { preReview: true, feedback }
  }
  return open(context, id, goal, onTaken)
}

/** Asked again after every wait: the team may be gone by then. */
function workingTeam(context: TeamContext, teamId: string): TeamRecord {
  const team = requireTeam(context, teamId)
  if (team.status === 'dissolved') throw new Error('该群已解散，请先重新启用后再派发任务')
  return team
}

/**
 * A round is resumed just after a start, when the backend may not be up yet. Every routed task would be refused, and
 * the failed round would take its contract and its finished work with it.
 */
function requireBackend({ deps }: TeamContext, { pm, members }: TeamRecord, { assignments }: TeamRound): void {
  if (deps.backendManager.status === 'running') return
  const isDone = (id: string) => {
    const own = assignments.filter(({ memberId }) => memberId === id)
    return assignments.length > 0 && own.every(({ status }) => status === 'done')
  }
  const working = members.filter(({ id }) => !isDone(id)).map(({ agentId }) => deps.agents.get(agentId))
  const models = [pm, ...working].flatMap(each => deps.models.get(each?.modelConfigId ?? '') ?? [])
  if (models.some(({ standalone }) => !standalone)) {
    throw new Error('平台后台未运行，暂时无法继续。中断的任务仍保留，请等后台启动后再继续')
  }
}

/** With the row of a round that is over and still tidying up. */
function historyOf(context: TeamContext, teamId: string) {
  const { history } = requireTeam(context, teamId)
  const last = context.rounds.get(teamId)
  return last && !last._recorded ? [historyEntryOf(last), ...history] : history
}

function adjust(
  context: TeamContext,
  round: TeamRound,
  { text, attachments }: Goal,
  onTaken: Submission['onTaken'],
): SubmitAnswer {
  if (onTaken) onTaken(round.id)
  else relayUserAdjustmentToManager(context, round, text, isStopRequest(text))
  handleAdjustment(context, round, text, attachments).catch(error => {
    context.log(`过程调整异常: ${errorText(error)}`)
    postSys(context, round.teamId, `过程调整处理异常：${errorText(error)}`)
  })
  return { roundId: round.id, status: round.status, adjust: true }
}

/** Answers why the goal is held back, if it is. */
async function preReview(context: TeamContext, team: TeamRecord, goal: Goal): Promise<string> {
  const meta = { roundId: null, generated: 'deterministic', zeroToken: true } as const
  const say = (text: string) => post(context, { teamId: team.id, from: pmOf(team), kind: 'preReview', text, meta })
  say('🧪 正在预审你的任务（先本地硬规则 0 token 判断，再做小模型语义预检）…')
  const feedback = await preReviewTask(context, team, goal.text)
  workingTeam(context, team.id)
  if (feedback) context.heldGoals.set(team.id, goal)
  say(
    feedback
      ? `⚠️ 任务预审发现问题，先跟你确认后再执行：\n${feedback}\n\n请修改任务要求后重新发送；若确认无误，可点【新建】或直接说明「按原要求执行」。`
      : '✅ 任务预审通过，已交给项目经理开始拆解执行。',
  )
  return feedback
}

function open(context: TeamContext, teamId: string, goal: Goal, onTaken: Submission['onTaken']): SubmitAnswer {
  const { text, attachments, forceNew } = goal
  const { deps, rounds, taskOwner, liveBuf } = context
  const team = workingTeam(context, teamId)
  const missing = team.members.filter(({ agentId }) => !deps.agents.get(agentId)).map(({ agentName }) => agentName)
  if (missing.length > 0) throw new Error(`有主业务 Agent 已失效（${missing.join('、')}），请先编辑本群重新选择 Agent`)
  // Another message may have opened a round during the pre-review.
  const current = rounds.get(teamId)
  if (current && isActive(current)) return adjust(context, current, goal, onTaken)

  const round = newRound(team, context.scope, {
    userText: text,
    attachments,
    forceNew,
    prevHistory: forceNew ? null : previousRound(historyOf(context, teamId)),
    outDir: tryEnsureDir(newTaskFolder(projectRootDir(deps), text)),
  })
  rounds.set(teamId, round)
  context.heldGoals.delete(teamId)
  for (const [taskId, owner] of taskOwner) {
    if (owner.round.teamId !== teamId) continue
    taskOwner.delete(taskId)
    liveBuf.delete(taskId)
  }
  userSays(context, round, text, attachments)
  onTaken?.(round.id)
  void runRound(context, round)
  return { roundId: round.id, status: round.status }
}
