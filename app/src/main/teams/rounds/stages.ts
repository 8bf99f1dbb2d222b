/** A confirmed plan, carried out stage by stage. A resumed round passes over what it has finished. */
import type { TeamPolicy } from '../../../shared/teams'
import { errorText } from '../../../system/util'
import { flushLog } from '../chat-logs'
import type { TeamContext } from '../context'
import { cleanupProcessFiles, postDeliverCheck } from '../delivery/clean-up'
import { keepEarlier, takeAttached } from '../delivery/earlier-version'
import { pmMergeFinal } from '../delivery/final-merge'
import { detMergeFinal } from '../delivery/unreviewed-merge'
import { labelled, lines } from '../prompts/lines'
import { memberName, memberOf, newAssignment, type TeamAssignment, type TeamPlan, type TeamRound } from '../round'
import { pmSays, pmTells, setStatus, showState, systemSays } from '../round-chat'
import { teamOf } from '../round-home'
import { saveRound } from './checkpoint'
import { memberRunFirst } from './contract'
import { reopenCorrected, runAssignment } from './member-run'
import { pmRunFirst } from './pm-first'
import { oweRow } from './rows'
import { runAssignmentsScheduled } from './scheduler'

/** Leaves the round in the status that it ends with. */
export async function executePlan(context: TeamContext, round: TeamRound, plan: TeamPlan, policy: TeamPolicy) {
  await takeAttached(round, plan)
  await keepEarlier(round)
  // With _pmFirstFile set the step is passed over, so a resumed round does not repeat it. If it is
  // not passed, the round ends here, before its assignments are taken from the plan.
  if (plan.pmFirst?.task && !round._pmFirstFile && !(await pmRunFirst(context, round, plan.pmFirst))) {
    return endStopped(context, round, '前置成果未通过确认，本轮已停止（未派发主业务Agent）。')
  }
  round.assignments = assignmentsFor(plan, round.assignments)
  const names = round.assignments.map(
    ({ memberId }, index) => `${index + 1}. ${memberName(teamOf(context, round), memberId)}`,
  )
  const begins = plan.isSmall ? '这是一处小改动，不另做计划，马上开始。' : '计划已确认，开始执行。'
  pmSays(context, round, 'assign', `✅ ${begins}分工：${names.join('、')}。`)
  saveRound(context, round)

  if (plan.memberFirst && !round._contractFile) {
    if (!(await memberRunFirst(context, round, plan.memberFirst, policy))) {
      return endStopped(context, round, '前置契约未通过审核，本轮已停止（未派发其余业务Agent）。')
    }
    saveRound(context, round)
  }
  // Told only after the contract step, so that an assignment which is done by then gets no
  // message.
  for (const assignment of round.assignments) if (assignment.status !== 'done') assign(context, round, assignment)
  setStatus(context, round, 'running')
  await runMembers(context, round, policy)
  // The members' run also ends normally after a stop, once those that were running have ended. So
  // the flag decides here which delivery follows.
  await (round.stopped ? deliverWhatIsThere : deliver)(context, round)
}

/**
 * The first outcome wins: after a user's stop, _outcome already holds that notice and stays, while
 * the notice given here is still told in the chat.
 */
export function endStopped(context: TeamContext, round: TeamRound, notice: string): void {
  round.status = 'stopped'
  round._outcome ??= notice
  systemSays(context, round, notice)
}

/**
 * What was done before an interruption stays done, also a contract that the plan had no assignment for. What was begun
 * goes on in its task, which knows how far it has come, and with what the user has wished for meanwhile.
 */
function assignmentsFor(plan: TeamPlan, earlier: readonly TeamAssignment[]): TeamAssignment[] {
  // Matching is by id, and the earlier object itself is kept with all it holds. Earlier [K, A] and
  // a plan of [A, B] give [K, A, B]. What the plan lacks comes first, and this order counts, as
  // the scheduler runs two assignments of one member in it.
  const planned = plan.assignments.map(entry => earlier.find(({ id }) => id === entry.id) ?? newAssignment(entry))
  const assignments = [...earlier.filter(assignment => !planned.includes(assignment)), ...planned]
  for (const assignment of assignments) {
    // Failed and skipped ones become pending again too, so a resumed round tries them once more.
    if (assignment.status !== 'done') Object.assign(assignment, { status: 'pending', _isAskedAgain: false })
  }
  return assignments
}

/**
 * Only tells the member in the chat; the scheduler decides when the work begins. For somebody who
 * is no longer in the team nothing is told.
 */
function assign(context: TeamContext, round: TeamRound, assignment: TeamAssignment): void {
  const { memberId, task, deliverables, note } = assignment
  const team = teamOf(context, round)
  if (!memberOf(team, memberId)) return
  const text = lines(
    `@${memberName(team, memberId)} 请执行：${task}`,
    labelled('交付要求：', deliverables.join('；')),
    labelled('备注：', note),
  )
  pmTells(context, round, memberId, 'assign', text, { assignmentId: assignment.id, generated: 'model' })
}

/**
 * Dependencies count unless the policy sets dependencyScheduling to false; left unset, they are
 * on.
 */
const runMembers = (context: TeamContext, round: TeamRound, policy: TeamPolicy): Promise<void> =>
  runAssignmentsScheduled({
    assignments: round.assignments,
    maxParallel: policy.maxParallel,
    byDependencies: policy.dependencyScheduling !== false,
    // Read anew on each pass of the scheduler, so a stop in the middle of a run keeps further
    // members from starting.
    isStopped: () => round.stopped,
    async run(assignment) {
      await runAssignment(context, round, assignment, policy)
      // What was told as done must outlast a kill.
      saveRound(context, round)
    },
    // The promise in _judged may be replaced while it is awaited. The loop waits again until the
    // one it has awaited is still the current one, and ends at once if there is none. What is
    // returned then goes back among the waiting.
    async reopen(over) {
      // Nobody begins on a draft that the user may just have wanted otherwise.
      for (let judged: unknown; judged !== round._judged; await judged) judged = round._judged
      return reopenCorrected(context, round, over)
    },
    // A skipped assignment counts as not succeeded, so the scheduler goes on to skip those that
    // build on it.
    skip(assignment) {
      assignment.status = 'skipped'
      assignment.skippedReason =
        '前置主业务Agent未成功完成（超时/失败），为避免在其缺失成果上继续导致错误，已跳过本成员。'
      const name = memberName(teamOf(context, round), assignment.memberId)
      systemSays(
        context,
        round,
        `⏭️ @${name} 的前置成员未成功完成，已跳过其执行（避免在缺失成果上继续出错）。项目经理将在最终复核中如实说明该项。`,
      )
      showState(context, round)
    },
    // By now the scheduler has emptied dependsOn of the assignments left, which are the round's
    // own objects, so they no longer wait for others.
    onDeadlock: () =>
      systemSays(
        context,
        round,
        '⚠️ 检测到依赖关系异常（可能引用了未派发的成员），已自动忽略依赖、按并行执行剩余任务。',
      ),
  })

/**
 * The stop is told first, then whatever the merge without a model yields. Without a final file
 * there is no closing message.
 */
async function deliverWhatIsThere(context: TeamContext, round: TeamRound): Promise<void> {
  endStopped(context, round, '本轮已停止（部分主业务Agent可能未完成，最终复核未执行）。')
  const { finalFile, text, results } = await detMergeFinal(context, round, '本轮被停止，未进入模型最终汇总')
  round._finalFile = finalFile
  if (finalFile) pmSays(context, round, 'final', text, { files: results })
}

async function deliver(context: TeamContext, round: TeamRound): Promise<void> {
  saveRound(context, round)
  setStatus(context, round, 'reviewing')
  pmSays(context, round, 'progress', '🔍 成员都已收工，正在检查并交付成果…')
  // A failed merge is replaced by the one without a model, whose result takes the same path below.
  // If that one fails as well, the error goes on to the caller.
  const delivery = await pmMergeFinal(context, round).catch(error => {
    context.log(`最终汇总失败，转确定性兜底合并: ${errorText(error)}`)
    return detMergeFinal(context, round, `最终汇总模型调用失败：${errorText(error)}`)
  })
  // These fields and the status must be set before the row is owed, because the row copies the
  // final file, the status and, for an unfinished round, the outcome.
  round._finalFile = delivery.finalFile
  round._isPartial = delivery.isPartial
  round._outcome = delivery.verdict ?? delivery.text
  await cleanupProcessFiles(context, round, delivery)
  pmSays(context, round, 'final', delivery.text, { generated: 'model', files: delivery.results })
  // A stop during the merge has already set the status to stopped, and a delivery that succeeds
  // after it must not turn that into done.
  if (!round.stopped) round.status = delivery.ok ? 'done' : 'failed'
  // The delivery has been told, and the look through its folder may take a while.
  oweRow(context, round)
  flushLog(context, round.teamId)
  await postDeliverCheck(context, round, delivery)
}
