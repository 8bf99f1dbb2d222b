/** Orders to a management group, and answers to what it or its teams ask: in words, as a phone sends them. */

import type { ManagerTeamConfirm } from '../../../shared/teams/managers'
import { projectRootDir } from '../../tasks/files/output-folders'
import type { TeamContext } from '../context'
import { quotedNames, voicesOf } from '../managers/chat'
import { managerPendingTeamConfirms } from '../managers/records'
import { confirmsFirst, type Heard, isWholeGoal, mayAsk, resumes } from '../orders'
import { isFromAnother, projectOf, type Sender } from '../round'
import { isElsewhere, sayToRound } from '../rounds/adjustment'
import { withCaution } from '../rounds/typed-paths'
import { answerTeam } from './confirmations'
import { interruptedRounds, isAtWork, namesOf, progressOfGroup, stopGroup } from './group-work'
import { awaitAgain, goOnAfterStop, resumeTeam, unfinishedRounds } from './resuming'
import { acceptSplit, sendSplitBack } from './splitting'

/**
 * The confirmation that comes with Heard has three cases that the steps tell apart: undefined is
 * no yes at all, an empty string a mere yes, and any other text a yes with a wish attached.
 */
interface Message extends Heard {
  said: string
  sender?: Sender | undefined
}

interface Led extends Message {
  projectDir: string
}

/** Answers whether that was all that there was to do. */
type Step = (context: TeamContext, groupId: string, heard: Led) => boolean

/** Answers whether that was all that the text wanted. Otherwise it is a goal. */
export function lead(context: TeamContext, groupId: string, message: Message): boolean {
  const { order } = message
  const heard = { ...message, projectDir: projectRootDir(context.deps) }
  // These three mean the same whatever waits.
  const isOrder = order === 'stop' || order === 'progress' || order === 'new'
  // The order decides who gets the text: a waiting split before waiting teams, those before
  // interrupted work, that before stopped work. obeyOrder comes last, so an order to resume that
  // finds nothing to resume is answered with the progress.
  const steps: Step[] = isOrder ? [obeyOrder] : [answerSplit, answerTeams, goOnAfterInterruption, goOn, obeyOrder]
  // Stops at the first step that returns true. A step must therefore write nothing to the chat
  // before it returns false, or the user's words would appear twice.
  return steps.some(step => step(context, groupId, heard))
}

/**
 * The steps call hear once they know that the text is theirs, and before they answer, so that the
 * chat shows the user's words above the reply.
 */
function speakers(context: TeamContext, groupId: string, { said, sender }: Led) {
  const { user, manager } = voicesOf(context, groupId, sender)
  return {
    hear: () => user('task', said),
    answer: (text: string) => manager('inspect', text, { zeroToken: true }),
  }
}

const answerSplit: Step = (context, groupId, heard) => {
  const pending = context.managerPending.get(groupId)
  if (!pending) return false
  const { said, sender, confirmation } = heard
  // Any confirmation passes, whatever the project, but a wish from another project is turned down.
  // It throws before hear, so the text doesn't enter the chat as a task.
  if (confirmation === undefined && isElsewhere(heard, pending.projectDir)) {
    throw new Error(
      `本管理群的拆解方案还在等你确认，它属于另一个项目（${pending.projectDir}），这条要求不会并入那里。` +
        '请先回复「确认执行」或「停止」；要修改方案，请先切换回那个项目；要派发新目标，请以「新建任务：」开头发送',
    )
  }
  speakers(context, groupId, heard).hear()
  // Only a mere yes accepts the plan as it stands. A yes with a wish goes back as an order: unless
  // the new analysis decides otherwise, split then hands out without asking again.
  const next =
    confirmation === ''
      ? acceptSplit(context, groupId)
      : sendSplitBack(context, groupId, said, { asksAgain: true, isOrder: confirmation !== undefined, sender })
  // Its failure is in the chat.
  next.catch(() => {})
  return true
}

/** In the window, each team's card takes what the user has to say to it. */
const answerTeams: Step = (context, groupId, heard) => {
  const waiting = managerPendingTeamConfirms(context, groupId)
  const isToThem = () => confirmsFirst(heard.said) || namedIn(heard.said, waiting).length > 0
  // Text that comes with a sender is an answer whenever a team waits. Without one it has to be a
  // confirmation that opens with the yes or names a waiting team; anything else is left to the
  // later steps.
  const isAnswer = heard.sender !== undefined || (heard.confirmation !== undefined && isToThem())
  if (waiting.length === 0 || !isAnswer) return false
  const { hear, answer } = speakers(context, groupId, heard)
  hear()
  const meant = meantBy(heard, waiting)
  const names = quotedNames((meant.length > 0 ? meant : waiting).map(({ teamName }) => teamName))
  if (meant.length === 0) {
    answer(`${names}都在等你确认。请写明意见给哪个群；全部同意就回复「确认执行」，派发新目标请以「新建任务：」开头。`)
  } else {
    answer(heard.confirmation === undefined ? `已把你的意见转告${names}。` : `✅ 已确认${names}的方案，开始执行。`)
    for (const { teamId } of meant) passOn(context, teamId, heard)
  }
  return true
}

/** A question, or a remark of somebody else than who has given the goal, is for the team's project manager to judge. */
function passOn(context: TeamContext, teamId: string, { said, sender, confirmation }: Led): void {
  const round = context.rounds.get(teamId)
  // An empty confirmation has to stay empty here: falling back to the whole text would hand the
  // team its own yes as a wish.
  const feedback = withCaution(confirmation ?? said, sender)
  const accept = confirmation !== undefined
  if (!accept && round && (mayAsk(said) || isFromAnother({ sender: round._sender }, { sender }))) {
    sayToRound(context, round, { text: feedback, attachments: [], forceNew: false, sender })
  } else answerTeam(context, teamId, { accept, feedback, isTyped: true })
}

/**
 * With two teams waiting, a remark that names neither gives an empty list, and answerTeams asks
 * whom it is for. With one team waiting it can only be for that one.
 */
function meantBy({ said, confirmation }: Led, waiting: ManagerTeamConfirm[]): ManagerTeamConfirm[] {
  const named = namedIn(said, waiting)
  if (named.length > 0) return named
  // A mere yes is for all of them.
  return waiting.length === 1 || confirmation === '' ? waiting : []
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
  // Needs the longest names first, as each name found is cut out of the rest. For teams 二组 and 组,
  // "二组改蓝色" becomes a line break and "改蓝色", so 组 is no longer found. The break keeps the text on
  // both sides from joining into another name.
  return longestFirst.filter(({ teamName }) => {
    const isNamed = rest.includes(teamName)
    rest = rest.replaceAll(teamName, '\n')
    return isNamed
  })
}

const goOnAfterInterruption: Step = (context, groupId, heard) => {
  const { said, sender, order } = heard
  // While the group is at work the list is empty, so the text goes on to the later steps.
  const interrupted = isAtWork(context, groupId) ? [] : interruptedRounds(context, groupId)
  if (interrupted.length === 0 || (!order && isWholeGoal(said))) return false
  // An order resumes all that was interrupted. Other words resume only the rounds for which the
  // answer is a definite yes; if there are none, the user is asked to say it more clearly.
  const resumed = interrupted.filter(round => order || resumes(said, round.userText) === true)
  const { hear, answer } = speakers(context, groupId, heard)
  hear()
  if (resumed.length === 0) {
    answer(
      `${namesOf(context, interrupted)}上次中断的任务还没有完成。要接着做并带上这条要求，请以「继续，」开头再发一次；要派发新目标，请以「新建任务：」开头发送。`,
    )
    return true
  }
  answer(`收到，${namesOf(context, resumed)}接着做上次的任务。`)
  // Has to come before the teams resume: if one of them fails, resumeTeam looks for the goal's
  // record in managerRounds to drop it.
  awaitAgain(context, groupId, resumed)
  for (const { teamId } of resumed) void resumeTeam(context, groupId, teamId, { text: said, sender })
  return true
}

const goOn: Step = (context, groupId, heard) => {
  if (heard.order !== 'resume' || isAtWork(context, groupId)) return false
  // Work of another project stays where it is. If nothing else is left, false lets obeyOrder
  // reply.
  const left = unfinishedRounds(context, groupId).filter(round => !isElsewhere(heard, projectOf(round)))
  if (left.length === 0) return false
  const { hear, answer } = speakers(context, groupId, heard)
  hear()
  answer(`收到，${namesOf(context, left)}接着做上次的任务。`)
  for (const round of left) void goOnAfterStop(context, groupId, round, heard.sender)
  return true
}

const obeyOrder: Step = (context, groupId, heard) => {
  const { said, order } = heard
  if (!order) return false
  const { hear, answer } = speakers(context, groupId, heard)
  hear()
  // The order is already in the chat by now, so whatever stopping writes there comes below it.
  if (order === 'stop') answer(stopGroup(context, groupId, said))
  else if (order === 'new') answer('好的。请把新目标写在「新建任务：」后面发送。')
  else answer(progressOfGroup(context, groupId))
  return true
}
