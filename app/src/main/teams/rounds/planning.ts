/** From the goal to a plan that the user has agreed to. */
import type { TeamPolicy } from '../../../shared/teams'
import { readObject } from '../../../system/model-replies'
import { truncate } from '../../../system/util'
import { ableTeam } from '../able-members'
import { askBack } from '../calls/asking-back'
import { pmTask } from '../calls/pm-call'
import type { TeamContext } from '../context'
import { isStopFor } from '../orders'
import { planRequest, planRetryRequest } from '../prompts/planning'
import { type Decision, memberName, type TeamPlan, type TeamRound } from '../round'
import { pmSays, setStatus } from '../round-chat'
import { teamOf } from '../round-home'
import { stopByWord } from './adjustment'
import { saveRound, saveRoundNow } from './checkpoint'
import { awaitPlanConfirm } from './decisions'
import { isPlan, readPlan, unassignedIn, withClearMakes } from './plan-reply'

/** Plans until the user agrees. Nothing when the round was stopped first. */
export async function agreeOnPlan(
  context: TeamContext,
  round: TeamRound,
  policy: TeamPolicy,
): Promise<TeamPlan | null> {
  const asked: string[] = []
  let refused: string[] = []
  while (!round.stopped) {
    setStatus(context, round, 'planning')
    pmSays(context, round, 'progress', '🧠 正在分析任务、拆解子任务并制定执行计划（结合永久记忆里的经验优先指导）…')
    await round._judged
    const goal = round.userText
    const plan = await pmDecompose(context, round, asked, refused)
    // What was said meanwhile belongs into the plan too.
    await round._judged
    if (!round.stopped && round.userText !== goal) continue
    if (plan === 'stop') {
      stopByWord(context, round, lastSaidIn(round))
      break
    }
    round._plan = plan
    asked.push(...plan.openQuestions)
    round._openQuestions = plan.openQuestions
    saveRound(context, round)
    const awaiting = !policy.autoConfirmPlan || plan.openQuestions.length > 0
    pmSays(context, round, 'plan', plan.report, { generated: 'model', awaiting })
    if (!awaiting) break

    const decision = await awaitPlanConfirm(context, round, 'plan', plan.report)
    round.stopped ||= decision.cancel
    if (round.stopped) break
    takeDecision(round, decision)
    saveRoundNow(context, round)
    if (decision.accept) break
    refused = plan.assignments.map(({ memberId, task }) => `${memberName(teamOf(context, round), memberId)}：${task}`)
    pmSays(context, round, 'progress', '已收到你的调整意见，我重新制定执行计划…')
  }
  return round.stopped ? null : round._plan
}

function takeDecision(round: TeamRound, { accept, feedback }: Decision): void {
  round._openQuestions = []
  if (accept && feedback) round.userText += `\n【用户确认时的补充答复】${feedback}`
  if (accept) return
  round.userText += `\n【用户补充调整】${feedback || '请重新规划'}`
  // Or a resume would run what the user has refused.
  round._plan = null
}

/** Without the goal that it was added to. */
const lastSaidIn = ({ userText }: TeamRound): string => userText.split(/\n【用户[^\n】]{0,20}】/).at(-1)!

/** Questions that were asked before have had their answer, which is in the goal. */
async function pmDecompose(
  context: TeamContext,
  round: TeamRound,
  answered: readonly string[],
  refused: readonly string[],
): Promise<TeamPlan | 'stop'> {
  const ask = async (purpose: string, body: string) => {
    const { text } = await pmTask(context, round, { purpose, body, attachments: round.attachments })
    return { text, reply: readObject(text, 'last').object }
  }
  const request = planRequest(round, refused)
  const team = () => ableTeam(context, teamOf(context, round))
  const first = await ask('任务拆解', request)
  if (isStopFor(first.reply, lastSaidIn(round))) return 'stop'
  const unassigned = isPlan(first.reply) ? unassignedIn(team(), first.reply) : []
  const isUsable = isPlan(first.reply) && unassigned.length === 0
  const second = isUsable ? first : await ask('任务拆解重试', planRetryRequest(request, first.text, unassigned))
  const { text, reply: written } = isPlan(second.reply) ? second : first
  const isAskedTwice = second !== first
  const askAgain = askBack(context, round, '任务拆解', text)
  const isChange = Boolean(round.prevHistory?.finalFile)
  const reply = isPlan(written) && !isAskedTwice ? await withClearMakes(written, askAgain, { isChange }) : written
  const quoted = `原始输出：${truncate(text, 800)}`
  if (!isPlan(reply)) {
    throw new Error(
      '项目经理拆解结果无法解析为有效 JSON（已重试一次仍失败，多为项目经理模型输出格式异常或输出被截断，' +
        `建议在「多Agent团队」里给项目经理换一个更稳的模型，或把任务描述拆小一点）。${quoted}`,
    )
  }
  const plan = readPlan(team(), reply, answered, isChange ? [] : round.attachments)
  if (plan.assignments.length === 0) throw new Error(`项目经理拆解出的子任务没有一条能对应到本群主业务Agent。${quoted}`)
  return plan
}
