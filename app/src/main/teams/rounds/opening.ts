/** How a round begins, and how an interrupted one goes on. */
import { basename } from 'node:path'
import { takesWork } from '../../../shared/connections/backend'
import { isActive, type TeamHistoryEntry, type TeamRecord } from '../../../shared/teams'
import { errorText } from '../../../system/util'
import { movedProjectNote, refuseProjectAway } from '../../tasks/files/moved-work'
import { makeTaskFolder, projectRootDir } from '../../tasks/files/output-folders'
import { requireAbleMembers, requireAbleTeam } from '../able-members'
import type { TeamContext } from '../context'
import { orderIn } from '../orders'
import { type Goal, newRound, projectOf, type TeamRound } from '../round'
import { pmSays, systemSays, userSays } from '../round-chat'
import { isCurrent } from '../round-state'
import { requireTeam } from '../team-store'
import { addToGoal, isElsewhere, type OnTaken, type SubmitAnswer, sayToRound } from './adjustment'
import { earlierGoals } from './earlier-goals'
import { previousRound, roundsOf } from './follow-up'
import { resumeInterrupted, runRound } from './lifecycle'
import { findDeliverable, findRound } from './moved-work'
import { historyEntryOf } from './rows'

/** Asked again after every wait: the team may be gone by then. */
export function workingTeam(context: TeamContext, teamId: string): TeamRecord {
  const team = requireTeam(context, teamId)
  if (team.status === 'dissolved') throw new Error('该群已解散，请先重新启用后再派发任务')
  return team
}

/** With the row of a round that is over and still tidying up. */
export function historyOf(context: TeamContext, teamId: string): TeamHistoryEntry[] {
  const { history } = requireTeam(context, teamId)
  const last = context.rounds.get(teamId)
  // The unrecorded round goes in front because the newest row comes first. Once _recorded is set,
  // its row is expected in the stored history, so it isn't added twice.
  return last && !last._recorded ? [historyEntryOf(last), ...history] : history
}

/**
 * Checks the team, gathers what earlier rounds left, puts the new round into context.rounds and
 * starts it without waiting for its end. The words in said go to the chat and may differ from the
 * goal's text; null writes none.
 */
export function open(
  context: TeamContext,
  teamId: string,
  goal: Goal,
  { onTaken, said = goal }: { onTaken?: OnTaken; said?: Goal | null } = {},
): SubmitAnswer {
  const { text, attachments, forceNew, sender } = goal
  const { deps, rounds } = context
  const team = workingTeam(context, teamId)
  requireAbleTeam(context, team)
  // Another message may have opened a round during the pre-review.
  const current = rounds.get(teamId)
  if (current && isActive(current)) return sayToRound(context, current, goal, onTaken)

  refuseProjectAway(deps)
  const projectNote = movedProjectNote(deps)
  const { projectDir = projectRootDir(deps) } = goal
  // Must be read before rounds.set below: historyOf looks at context.rounds, and the new round
  // would otherwise appear as its own predecessor.
  const history = historyOf(context, teamId)
  const previous = previousRound(history, text, projectDir)
  // findDeliverable throws when the last deliverable is gone and the user hasn't said where it is.
  // It runs before makeTaskFolder and before the round is registered, so a refusal leaves no new
  // folder and keeps the held goal. The folder is named after the text before the first added
  // section: "写合同\n【用户补充要求】加目录" gives "写合同".
  const round = newRound(team, context.scope, {
    userText: text,
    attachments,
    forceNew,
    _sender: sender,
    prevHistory: forceNew ? null : findDeliverable(context, teamId, previous, goal),
    _earlierGoals: forceNew ? [] : earlierGoals(history, previous, text),
    outDir: makeTaskFolder(projectDir, text.split(/\n【(?:用户补充要求|来自手机的消息|文件夹)】/, 1).join()),
  })
  rounds.set(teamId, round)
  context.heldGoals.delete(teamId)
  // Has to come before runRound, since it removes the tasks of every round of this team, and the
  // new round has none yet.
  forgetTasks(context, teamId)
  if (said) userSays(context, round, said)
  onTaken?.(round.id)
  const [newest] = roundsOf(projectDir, history)
  // Without a previous round to build on, a file left by the newest round of this project is only
  // mentioned, so that the user knows it stays untouched.
  if (!previous && !forceNew && newest?.finalFile) {
    const left = `上一轮已停止，这条要求按新任务处理；上一轮留下的「${basename(newest.finalFile)}」保持不变。`
    pmSays(context, round, 'inspect', left, { zeroToken: true })
  }
  if (projectNote) systemSays(context, round, `⚠️ ${projectNote}`)
  // The caller gets its answer at once. Whatever was said too late for this round is looked at by
  // goOn after runRound has finished.
  void runRound(context, round).then(() => goOn(context, round))
  return { roundId: round.id, status: round.status }
}

/** Of the team's rounds before. */
function forgetTasks({ taskOwner, liveBuf }: TeamContext, teamId: string): void {
  for (const [taskId, owner] of taskOwner) {
    if (owner.round.teamId !== teamId) continue
    taskOwner.delete(taskId)
    liveBuf.delete(taskId)
  }
}

/**
 * Opens the held goal with its own text; what the user says now goes to the chat and adds only its
 * attachments and forceNew. If a.docx is held and a.docx and b.docx come now, only b.docx is
 * added, as paths are compared.
 */
export function openHeld(context: TeamContext, teamId: string, held: Goal, said: Goal): SubmitAnswer {
  const { attachments, forceNew } = said
  const added = attachments.filter(({ path }) => !held.attachments.some(file => file.path === path))
  const goal = { ...held, attachments: [...held.attachments, ...added], forceNew: held.forceNew || forceNew }
  return open(context, teamId, goal, { said })
}

/** With whatever else the user says, and what was said before it was clear that the round goes on. */
export function resume(context: TeamContext, team: TeamRecord, round: TeamRound, said: Goal): SubmitAnswer {
  const working = stillWorking(team, round)
  requireAbleTeam(context, team)
  if (round.assignments.length > 0) requireAbleMembers(context, working)
  requireBackend(context, team, working)
  // The checks above throw before anything is changed, and this one throws if files are still
  // lost. The user's words and the held goal are touched only afterwards, so a refused attempt can
  // be repeated.
  findRound(round, said)
  userSays(context, round, said)
  const waiting = context.heldGoals.get(team.id)
  // A held goal that belongs to another project is kept out of this round.
  const held = waiting && isElsewhere(waiting, projectOf(round)) ? undefined : waiting
  context.heldGoals.delete(team.id)
  // The held goal was said earlier, so it is added first. A text that is itself an order is not
  // added as a requirement.
  for (const goal of [held, said]) if (goal && !orderIn(goal.text)) addToGoal(round, goal)
  void resumeInterrupted(context, round).then(() => goOn(context, round))
  return { roundId: round.id, status: 'resuming', resume: true }
}

/**
 * Whoever has only finished assignments is left out, and so is a member without any, because
 * every() is true for an empty list. If A is done, B is pending and C has nothing, only B remains.
 * Before there are assignments, all members count as working.
 */
function stillWorking({ members }: TeamRecord, { assignments }: TeamRound): TeamRecord['members'] {
  const isDone = (id: string) => {
    const own = assignments.filter(({ memberId }) => memberId === id)
    return assignments.length > 0 && own.every(({ status }) => status === 'done')
  }
  return members.filter(({ id }) => !isDone(id))
}

/**
 * A round is resumed just after a start, when the backend may not be up yet. Every routed task would be refused, and
 * the failed round would take its contract and its finished work with it.
 */
function requireBackend({ deps }: TeamContext, { pm }: TeamRecord, working: TeamRecord['members']): void {
  if (takesWork(deps.backendManager)) return
  const models = [pm, ...working.map(({ agentId }) => deps.agents.get(agentId))].flatMap(
    each => deps.models.get(each?.modelConfigId ?? '') ?? [],
  )
  // One model that isn't standalone is enough to refuse. Agents without a known model were dropped
  // by the flatMap and don't count.
  if (models.some(({ standalone }) => !standalone)) {
    throw new Error('平台后台未运行，暂时无法继续。中断的任务仍保留，请等后台启动后再继续')
  }
}

/** What came while the round was being delivered is the next round's goal. */
function goOn(context: TeamContext, round: TeamRound): void {
  const text = round._afterwards.join('\n')
  // A round that was stopped or replaced by another, or an app that is closing, starts nothing
  // further.
  if (!text || round.status === 'stopped' || !isCurrent(context, round) || context.closing.signal.aborted) return
  // Nobody waits for this call, so an error from open, such as a dissolved team, is told in the
  // chat.
  try {
    const projectDir = projectOf(round)
    const { teamId, attachments, _sender: sender } = round
    // Stays in the project of the round just finished, even if another one has been chosen since.
    open(context, teamId, { text, attachments, forceNew: false, sender, projectDir }, { said: null })
  } catch (error) {
    systemSays(context, round, `过程调整处理异常：${errorText(error)}`, {}, 'error')
  }
}
