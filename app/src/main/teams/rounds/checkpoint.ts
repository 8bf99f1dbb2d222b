/** A round is stored wherever it gets further, so that neither a crash nor a closed window costs finished work. */
import { hasEnded, isActive, MANAGER_CHAT, type TeamRecord } from '../../../shared/teams'
import { errorText } from '../../../system/util'
import type { TeamContext } from '../context'
import { removeLeftovers } from '../delivery/clean-up'
import { tellPhone } from '../forwarding'
import { newRound, type RoundCheckpoint, type TeamAssignment, type TeamRound, titleOf, workedMs } from '../round'
import { pmAnswers, systemSays } from '../round-chat'
import { isAtHome } from '../round-home'
import { isCurrent } from '../round-state'
import { notBegun } from './progress'
import { hasRow, writeOwedRows } from './rows'

const recordName = (scope: string, teamId: string): string => `teamround:${scope}:${teamId}`

/** Beside the event loop, which many rounds would hold at each of their steps. */
export function saveRound(context: TeamContext, round: TeamRound): void {
  if (!isOnItsWay(context, round)) return
  const { deps } = context
  deps
    .storeWriteLater(deps.secretProtector(), recordName(round.scope, round.teamId), serializeRound(round))
    .catch(error => tellFailure(context, error))
}

/** Before anybody is told that it is taken: what the user has said survives a kill in the next moment. */
export function saveRoundNow(context: TeamContext, round: TeamRound): void {
  if (!isOnItsWay(context, round)) return
  const { deps } = context
  try {
    deps.storeWrite(deps.secretProtector(), recordName(round.scope, round.teamId), serializeRound(round))
  } catch (error) {
    tellFailure(context, error)
  }
}

/** At once: no kill may leave a round that has ended as one to resume. */
export function clearRound(context: TeamContext, round: TeamRound): void {
  if (!hasRecord(context, round)) return
  const { deps } = context
  try {
    deps.storeWrite(deps.secretProtector(), recordName(round.scope, round.teamId), null)
  } catch (error) {
    tellFailure(context, error)
  }
}

const isOnItsWay = (context: TeamContext, round: TeamRound): boolean =>
  isActive(round) && !round.stopped && hasRecord(context, round)

/** Once the team has its next round, the record is that one's. */
const hasRecord = (context: TeamContext, round: TeamRound): boolean =>
  isCurrent(context, round) && isAtHome(context, round)

const tellFailure = ({ log }: TeamContext, error: unknown): void => log(`断点保存失败: ${errorText(error)}`)

function serializeRound(round: TeamRound): RoundCheckpoint {
  const { scope, _team, _checks, _judged, _confirm, _interruptNoticeSent, _recorded, ...kept } = round
  const assignments = kept.assignments.map(({ _correctionPrefix, _goal, ...assignment }) => assignment)
  return { ...kept, assignments, _workedMs: workedMs(round) }
}

/** What the last run has left unfinished waits for the user to resume it or give it up. */
export function recoverRounds(context: TeamContext): void {
  const { deps, log, scope } = context
  writeOwedRows(context)
  for (const team of context.teams.filter(({ id }) => !context.rounds.has(id))) {
    try {
      const stored = deps.storeRead<EarlierCheckpoint | null>(deps.secretProtector(), recordName(scope, team.id), null)
      if (!stored?.id || hasEnded(stored)) continue
      // The kill came between its row and the clearing of this record.
      if (hasRow(team, stored)) {
        deps.storeWrite(deps.secretProtector(), recordName(scope, team.id), null)
        continue
      }
      void removeLeftovers(stored.outDir)
      const known = Object.fromEntries(Object.entries(asStoredNow(stored)).filter(([, value]) => value !== null))
      const round = newRound(team, scope, { ...known, teamId: team.id, status: 'interrupted', stopped: false })
      for (const assignment of round.assignments) if (assignment.status === 'running') assignment.status = 'pending'
      context.rounds.set(team.id, round)
      log(`群「${team.name}」恢复中断轮 ${round.id}（原状态 ${stored.status}）`)
      // Whoever is on the road doesn't see the chat in which it will stand.
      const notice = `「${titleOf(round)}」\n${INTERRUPTED}`
      tellPhone(context, team.id, notice)
      if (!round._groupId) continue
      context.managerDispatch.set(round.id, round._groupId)
      tellPhone(context, MANAGER_CHAT + round._groupId, `多Agent群「${team.name}」：${notice}`)
    } catch (error) {
      log(`恢复中断轮失败: ${errorText(error)}`)
    }
  }
  for (const team of context.teams) tellCutReview(context, team)
}

function tellCutReview(context: TeamContext, team: TeamRecord): void {
  const goal = context.heldGoals.takeCut(team.id)
  // It may have become a round at the last moment.
  if (goal && context.rounds.has(team.id)) context.heldGoals.delete(team.id)
  else if (goal) pmAnswers(context, team, `⚠️ 上次任务的预审被中断了。\n${notBegun(goal)}`)
}

type EarlierCheckpoint = Omit<RoundCheckpoint, 'assignments'> & {
  _prevFinalFile?: string
  assignments: (TeamAssignment & { answerFile?: string })[]
}

/**
 * Earlier versions also kept the last deliverable's path by itself, and only that followed a moved folder. An answer was
 * one file.
 */
function asStoredNow({ _prevFinalFile: finalFile, ...round }: EarlierCheckpoint): RoundCheckpoint {
  const { prevHistory, assignments } = round
  return {
    ...round,
    prevHistory: finalFile && prevHistory ? { ...prevHistory, finalFile } : prevHistory,
    assignments: assignments.map(({ answerFile, ...assignment }) =>
      answerFile ? { ...assignment, answerFiles: [answerFile] } : assignment,
    ),
  }
}

const INTERRUPTED = '⚠️ 上次任务因中断未完成。回复「继续执行」可按已锁定契约从中断处继续；回复「新建」则重新开始。'

/** Once in a run, the chat is told that its round can be resumed. */
export function tellInterrupted(context: TeamContext, teamId: string): void {
  const round = context.rounds.get(teamId)
  if (round?.status !== 'interrupted' || round._interruptNoticeSent) return
  round._interruptNoticeSent = true
  systemSays(context, round, INTERRUPTED)
}
