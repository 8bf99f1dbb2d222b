/** Orders to a management group, and answers to what it or its teams ask: in words, as a phone sends them. */

import { MISSING_DOCUMENT, MISSING_FOLDER } from '../../../shared/tasks'
import { isActive } from '../../../shared/teams'
import type { ManagerTeamConfirm } from '../../../shared/teams/managers'
import { errorText, truncate } from '../../../system/util'
import { projectRootDir } from '../../tasks/output-folders'
import { stopTeamTask } from '../calls/team-task'
import type { TeamContext } from '../context'
import { quotedNames, voicesOf } from '../managers/chat'
import { changeEntry, managerPendingTeamConfirms, requireManager } from '../managers/records'
import { confirmationIn, orderIn } from '../orders'
import { lines } from '../prompts/lines'
import { projectOf, type Sender, type TeamRound } from '../round'
import { isElsewhere } from '../rounds/adjustment'
import { isForInterrupted } from '../rounds/interrupted'
import { roundStatusText } from '../rounds/progress'
import { stopRound, stopRoundInternal } from '../rounds/stopping'
import { type Submission, submit } from '../rounds/submit'
import { withCaution } from '../rounds/typed-paths'
import { findTeam } from '../team-store'
import { answerTeam } from './confirmations'
import { reportTo } from './handing-out'
import { acceptSplit, sendSplitBack, takePending } from './splitting'

/** Answers whether that was all that the text wanted. Otherwise it is a goal. */
export function lead(context: TeamContext, groupId: string, said: string, sender?: Sender): boolean {
  const order = orderIn(said)
  const confirmation = order === 'resume' ? '' : confirmationIn(said)
  const projectDir = projectRootDir(context.deps)
  const { user, manager } = voicesOf(context, groupId, sender)
  const hear = () => user('task', said)
  const answer = (text: string) => manager('inspect', text, { zeroToken: true })
  const isOrder = order === 'stop' || order === 'progress' || order === 'new'

  const pending = context.managerPending.get(groupId)
  if (pending && !isOrder) {
    if (confirmation === undefined && isElsewhere({ sender, projectDir }, pending.projectDir)) {
      throw new Error(
        `本管理群的拆解方案还在等你确认，它属于另一个项目（${pending.projectDir}），这条要求不会并入那里。` +
          '请先回复「确认执行」或「停止」；要修改方案，请先切换回那个项目；要派发新目标，请以「新建任务：」开头发送',
      )
    }
    hear()
    const next =
      confirmation === undefined
        ? sendSplitBack(context, groupId, said, { asksAgain: true, sender })
        : acceptSplit(context, groupId, confirmation, confirmation ? sender : undefined)
    // Its failure is in the chat.
    next.catch(() => {})
    return true
  }
  const waiting = managerPendingTeamConfirms(context, groupId)
  // In the window, each team's card takes what the user has to say to it.
  if (waiting.length > 0 && !isOrder && (sender || confirmation !== undefined)) {
    hear()
    const named = namedIn(said, waiting)
    const accept = confirmation !== undefined
    const isForAll = waiting.length === 1 || (accept && !confirmation)
    const meant = named.length > 0 ? named : isForAll ? waiting : []
    const names = quotedNames((meant.length > 0 ? meant : waiting).map(({ teamName }) => teamName))
    for (const { teamId } of meant)
      answerTeam(context, teamId, { accept, feedback: withCaution(accept ? confirmation : said, sender) })
    if (meant.length > 0) answer(accept ? `✅ 已确认${names}的方案，开始执行。` : `已把你的意见转告${names}。`)
    else
      answer(`${names}都在等你确认。请写明意见给哪个群；全部同意就回复「确认执行」，派发新目标请以「新建任务：」开头。`)
    return true
  }
  const interrupted = isOrder || isAtWork(context, groupId) ? [] : interruptedRounds(context, groupId)
  const resumed = interrupted.filter(round => order || isForInterrupted(round, said) === true)
  if (resumed.length > 0) {
    hear()
    answer(`收到，${namesOf(context, resumed)}接着做上次的任务。`)
    awaitAgain(context, groupId, resumed)
    for (const { teamId } of resumed) void resumeTeam(context, groupId, teamId, { text: said, sender })
    return true
  }
  if (interrupted.some(round => isForInterrupted(round, said))) {
    hear()
    answer(
      `${namesOf(context, interrupted)}上次中断的任务还没有完成。要接着做并带上这条要求，请以「继续，」开头再发一次；要派发新目标，请以「新建任务：」开头发送。`,
    )
    return true
  }
  if (!order) return false
  hear()
  const goesOn = order === 'resume' && !isAtWork(context, groupId)
  const stopped = (goesOn ? stoppedRounds(context, groupId) : []).filter(
    round => !isElsewhere({ sender, projectDir }, projectOf(round)),
  )
  if (stopped.length > 0) {
    answer(`收到，${namesOf(context, stopped)}接着做上次的任务。`)
    for (const round of stopped) void goOnAfterStop(context, groupId, round, sender)
    return true
  }
  if (order === 'stop') answer(stopGroup(context, groupId, said))
  else if (order === 'new') answer('好的。请把新目标写在「新建任务：」后面发送。')
  else answer(progressOfGroup(context, groupId))
  return true
}

/** "二组：用蓝色" is for 二组 alone, whatever else it names; and who names 二组 doesn't mean 组. */
function namedIn(said: string, waiting: readonly ManagerTeamConfirm[]): ManagerTeamConfirm[] {
  const longestFirst = waiting.toSorted((one, other) => other.teamName.length - one.teamName.length)
  const text = said.replace(/^[\s@]+|[「」]/g, '')
  const addressed = longestFirst.find(
    ({ teamName }) => text.startsWith(teamName) && /^\s*[：:，,]/.test(text.slice(teamName.length)),
  )
  if (addressed) return [addressed]
  let rest = text
  return longestFirst.filter(({ teamName }) => {
    const isNamed = rest.includes(teamName)
    rest = rest.replaceAll(teamName, '\n')
    return isNamed
  })
}

const roundsOf = (context: TeamContext, groupId: string): TeamRound[] =>
  [...context.rounds.values()].filter(round => context.managerDispatch.get(round.id) === groupId && isActive(round))

const isAtWork = (context: TeamContext, groupId: string): boolean =>
  context.managerAnalyses.has(groupId) || roundsOf(context, groupId).length > 0

/** All that the group does, at whatever stage. */
function stopGroup(context: TeamContext, groupId: string, said: string): string {
  const analysis = context.managerAnalyses.get(groupId)
  const rounds = roundsOf(context, groupId)
  const hasPending = context.managerPending.has(groupId)
  if (hasPending) changeEntry(context, groupId, takePending(context, groupId).historyId, { status: 'failed' })
  if (analysis) {
    analysis.isStopped = true
    void stopTeamTask(context, analysis.taskId)
  }
  for (const dispatch of context.managerRounds) if (dispatch.groupId === groupId) dispatch.isStopped = true
  for (const { teamId } of rounds) stopRoundInternal(context, teamId, `用户要求终止：${said}`)
  if (rounds.length > 0) return `已停止 ${rounds.length} 个多Agent群的执行。`
  // A team's own interrupted work isn't the group's to give up.
  const isOwn = ({ id }: TeamRound) => context.managerDispatch.get(id) === groupId
  const interrupted = hasPending || analysis ? [] : interruptedRounds(context, groupId).filter(isOwn)
  for (const { teamId } of interrupted) stopRound(context, teamId)
  if (interrupted.length > 0) return `已放弃${namesOf(context, interrupted)}上次中断的任务。`
  return hasPending || analysis ? '已停止，目标没有派发。' : '本管理群当前没有正在执行的目标。'
}

function progressOfGroup(context: TeamContext, groupId: string): string {
  if (context.managerAnalyses.has(groupId)) return '正在分析目标，还没有派发。'
  if (context.managerPending.has(groupId)) return '拆解方案在等你确认：回复「确认执行」直接派发；要调整请直接回复意见。'
  const waiting = managerPendingTeamConfirms(context, groupId).map(({ teamId }) => teamId)
  const rounds = roundsOf(context, groupId)
  if (rounds.length > 0) {
    const states = rounds.map(round =>
      lines(
        `【${findTeam(context, round.teamId)?.name}】${waiting.includes(round.teamId) ? '等你确认：回复「确认执行」即开始' : ''}`,
        roundStatusText(context, round),
      ),
    )
    return lines('当前进展（实时，未调模型）：', ...states)
  }
  const interrupted = interruptedRounds(context, groupId)
  if (interrupted.length > 0) {
    return `${namesOf(context, interrupted)}上次的任务因中断未完成。回复「继续执行」从中断处继续，回复「停止」就放弃。`
  }
  const [last] = requireManager(context, groupId).history
  if (!last) return '本管理群当前没有正在执行的目标。'
  const end = last.status === 'done' ? '已完成' : last.status === 'failed' ? '未全部完成' : '因软件中断未完成'
  return `本管理群当前没有正在执行的目标。上一个目标「${truncate(last.userText, 60)}」${end}。`
}

const interruptedRounds = (context: TeamContext, groupId: string): TeamRound[] =>
  requireManager(context, groupId)
    .pmTeams.flatMap(({ teamId }) => context.rounds.get(teamId) ?? [])
    .filter(({ status }) => status === 'interrupted')

/** What the group has given to its teams and the user has stopped since. */
const stoppedRounds = (context: TeamContext, groupId: string): TeamRound[] =>
  requireManager(context, groupId)
    .pmTeams.flatMap(({ teamId }) => context.rounds.get(teamId) ?? [])
    .filter(({ status, _groupId }) => status === 'stopped' && _groupId === groupId)

const namesOf = (context: TeamContext, rounds: readonly TeamRound[]): string =>
  quotedNames(rounds.flatMap(({ teamId }) => findTeam(context, teamId)?.name ?? []))

/** The goal that was cut off ends with its teams, if all that hadn't ended go on. */
function awaitAgain(context: TeamContext, groupId: string, resumed: readonly TeamRound[]): void {
  const [last] = requireManager(context, groupId).history
  const own = resumed.filter(({ _groupId }) => _groupId === groupId)
  if (last?.status !== 'running') return
  const { dispatchedCount, reportedCount = 0, unfinished = [] } = last
  if (own.length + reportedCount !== dispatchedCount) return
  context.managerRounds.add({
    groupId,
    historyId: last.id,
    awaited: new Set(own.map(({ id }) => id)),
    teamCount: dispatchedCount,
    reportedCount,
    unfinished: [...unfinished],
    isDispatching: false,
  })
}

async function goOnAfterStop(
  context: TeamContext,
  groupId: string,
  round: TeamRound,
  sender: Sender | undefined,
): Promise<void> {
  const { teamId, userText } = round
  const team = findTeam(context, teamId)
  if (!team) return
  const { team: voice, manager } = voicesOf(context, groupId)
  try {
    await submit(context, teamId, {
      text: `继续完成：${userText}`,
      skipPreReview: true,
      sender,
      projectDir: projectOf(round),
      onTaken(roundId) {
        reportTo(context, groupId, teamId, roundId)
        voice(team)('ack', '收到，我从中断处继续。', { zeroToken: true })
      },
    })
  } catch (error) {
    manager('error', `派发「${team.name}」失败：${errorText(error)}`)
  }
}

const WHERE_TO_SAY = '。请到该群里发送「继续执行」，在那里指明它现在的位置，或重新开始'

async function resumeTeam(context: TeamContext, groupId: string, teamId: string, said: Submission): Promise<void> {
  const round = context.rounds.get(teamId)
  const team = findTeam(context, teamId)
  if (!round || !team) return
  context.managerDispatch.set(round.id, groupId)
  const { team: voice, manager } = voicesOf(context, groupId)
  try {
    await submit(context, teamId, said)
    voice(team)('ack', '收到，我从中断处继续。', { zeroToken: true })
  } catch (error) {
    // Resumed in its own chat, the group's work still reports here.
    if (round._groupId !== groupId) context.managerDispatch.delete(round.id)
    for (const dispatch of context.managerRounds) {
      if (dispatch.awaited.has(round.id)) context.managerRounds.delete(dispatch)
    }
    const { code } = error as { code?: unknown }
    const isMoved = code === MISSING_FOLDER || code === MISSING_DOCUMENT
    manager('error', `派发「${team.name}」失败：${errorText(error)}${isMoved ? WHERE_TO_SAY : ''}`)
  }
}
