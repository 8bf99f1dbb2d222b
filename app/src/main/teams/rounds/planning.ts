/** From the goal to a plan that the user has agreed to. */
import type { TeamPolicy } from '../../../shared/teams'
import { answeredChoice, type Choice, choiceIn, YES_OR_NO } from '../../../system/choices'
import { readObject } from '../../../system/model-replies'
import { truncate } from '../../../system/util'
import { ableTeam, readersIn } from '../able-members'
import { askBack } from '../calls/asking-back'
import { pmTask } from '../calls/pm-call'
import type { TeamContext } from '../context'
import { isStopFor } from '../orders'
import { inOurNames } from '../own-names'
import { planRequest, planRetryRequest } from '../prompts/planning'
import { type Decision, memberName, type TeamPlan, type TeamRound } from '../round'
import { pmSays, setStatus } from '../round-chat'
import { teamOf } from '../round-home'
import { stopByWord } from './adjustment'
import { saveRound, saveRoundNow } from './checkpoint'
import { awaitPlanConfirm, LEFT_TO_MANAGER } from './decisions'
import { isPlan, readPlan, unassignedIn, withClearMakes } from './plan-reply'

/** Plans until the user agrees. Nothing when the round was stopped first. */
export async function agreeOnPlan(
  context: TeamContext,
  round: TeamRound,
  policy: TeamPolicy,
): Promise<TeamPlan | null> {
  // A small change of a finished result needs no plan, and whoever has seen that result has said who makes it.
  if (round._plan) return round._plan
  // These outlive each turn of the loop: asked questions pile up in answered, refused holds the
  // latest rejected plan, and isOrdered carries an order to begin into the next turn.
  const wishes: Wishes = { answered: [], refused: [], isOrdered: false }
  while (!round.stopped) {
    setStatus(context, round, 'planning')
    pmSays(context, round, 'progress', '🧠 正在分析任务、拆解子任务并制定执行计划（结合永久记忆里的经验优先指导）…')
    await round._judged
    // Copied after `_judged` has settled, so the comparison below is with the text that
    // pmDecompose plans from. If a remark makes userText longer during the call, the plan is
    // dropped before it is shown or stored, and the loop plans anew.
    const goal = round.userText
    const made = await pmDecompose(context, round, wishes)
    // What was said meanwhile belongs into the plan too.
    await round._judged
    if (!round.stopped && round.userText !== goal) continue
    // No plan is set on the round at this point, so leaving the loop here returns null.
    if (made === 'stop') {
      stopByWord(context, round, lastSaidIn(round))
      break
    }
    const { plan } = made
    wishes.isOrdered ||= made.isOrdered
    round._plan = plan
    // Noted as soon as they are asked, because the next turn hands them to readPlan as already
    // answered.
    wishes.answered.push(...plan.openQuestions)
    round._openQuestions = plan.openQuestions
    saveRound(context, round)
    const hasQuestions = plan.openQuestions.length > 0
    // With autoConfirmPlan on, a plan without questions starts at once and one with a question
    // waits. An order to begin skips the wait in both cases, and open questions are then left to
    // the manager in the goal's own text.
    const awaiting = !wishes.isOrdered && (!policy.autoConfirmPlan || hasQuestions)
    pmSays(context, round, 'plan', plan.report, { generated: 'model', awaiting })
    if (!awaiting) {
      if (hasQuestions) takeDecision(round, { accept: true, feedback: LEFT_TO_MANAGER, cancel: false })
      break
    }

    const decision = await awaitPlanConfirm(context, round, 'plan', plan.report)
    round.stopped ||= decision.cancel
    if (round.stopped) break
    // This must come before meantBy, which compares userText before and after its question: the
    // feedback has to be part of the goal by then, or it would itself count as something new.
    takeDecision(round, decision)
    // Or a resume would run what the user has refused.
    if (!decision.accept) round._plan = null
    saveRoundNow(context, round)
    // A refusal counts as 'wait': plan again and show the result. An acceptance with words may
    // still turn out to change the plan, which meantBy finds out.
    const wanted = decision.accept ? await meantBy(context, round, plan, decision) : 'wait'
    if (wanted === 'go' || round.stopped) break
    // After 'replan' the next plan starts unasked, since the user has already said to begin. After
    // 'wait' it is put to the user again, unless the manager's reply reads the goal as an order to
    // begin.
    wishes.isOrdered = wanted === 'replan'
    wishes.refused = inWords(context, round, plan)
    round._plan = null
    saveRoundNow(context, round)
    pmSays(context, round, 'progress', '已收到你的调整意见，我重新制定执行计划…')
  }
  return round.stopped ? null : round._plan
}

interface Wishes {
  /** Questions that were asked before have had their answer, which is in the goal. */
  answered: string[]
  /** The plan that the user wants otherwise. */
  refused: string[]
  /** The user has bid to begin, and isn't waited for again. */
  isOrdered: boolean
}

const inWords = (context: TeamContext, round: TeamRound, { assignments }: TeamPlan): string[] =>
  assignments.map(({ memberId, task }) => `${memberName(teamOf(context, round), memberId)}：${task}`)

/**
 * Chinese wordings of the three answers that the question in meantBy asks for.
 */
const WANTED: Choice<'go' | 'replan' | 'wait'> = {
  field: '回答',
  words: { go: '照做|照办|直接开始', replan: '改计划|改分工|重新计划', wait: '先不开始|等待|等' },
}

/** What is added to an order to begin goes to the members as it is, unless it changes who does what. */
async function meantBy(
  context: TeamContext,
  round: TeamRound,
  plan: TeamPlan,
  { feedback, isTyped }: Decision,
): Promise<'go' | 'replan' | 'wait'> {
  // An acceptance without words of the user's own costs no model call.
  if (!feedback || feedback === LEFT_TO_MANAGER) return 'go'
  setStatus(context, round, 'planning')
  pmSays(context, round, 'ack', '收到，我先看一下。', { zeroToken: true })
  const goal = round.userText
  const shown = [...inWords(context, round, plan), ...plan.openQuestions].join('\n')
  const ask = askBack(context, round, '任务拆解', shown, feedback)
  const question =
    '上面是你的计划，和用户看过后补充的话；他同时要求开始执行。这句补充会不会改变由谁做什么？请只回答下面其中一个词：' +
    'go（不改变：现在就开始，把这句话转告成员即可）、replan（要改变：换人、增减任务，或改变先后顺序；改好就开始）' +
    (isTyped ? '、wait（这句话其实没有要求现在就开始，例如还要等某件事）' : '')
  // A failed call or an unreadable answer counts as 'go', because the user has already accepted
  // the plan.
  const answer = answeredChoice(await ask(question).catch(() => ''), WANTED) ?? 'go'
  await round._judged
  // Something was said while the question was out. The plan doesn't know of it, so the answer no
  // longer matters.
  if (round.userText !== goal) return 'replan'
  // 'wait' is offered for typed decisions alone; if a model gives it for another, the acceptance
  // stands.
  return answer === 'wait' && !isTyped ? 'go' : answer
}

/**
 * Adds the decision to the goal under a label that begins with 【用户. lastSaidIn splits at such
 * labels of up to 20 further characters, so "写一份说明\n【用户补充要求】封面用蓝色" yields "封面用蓝色". A label of
 * another form would make it return more than the last remark.
 */
function takeDecision(round: TeamRound, { accept, feedback }: Decision): void {
  round._openQuestions = []
  if (!accept) round.userText += `\n【用户补充调整】${feedback || '请重新规划'}`
  else if (feedback) round.userText += `\n【用户确认时的补充答复】${feedback}`
}

/** Without the goal that it was added to. */
const lastSaidIn = ({ userText }: TeamRound): string => userText.split(/\n【用户[^\n】]{0,20}】/).at(-1)!

/**
 * Asks for a plan at most twice. A stop is looked for in the first reply alone, before a retry is
 * spent on it.
 */
async function pmDecompose(
  context: TeamContext,
  round: TeamRound,
  { answered, refused, isOrdered }: Wishes,
): Promise<{ plan: TeamPlan; isOrdered: boolean } | 'stop'> {
  const ask = async (purpose: string, body: string) => {
    const { text } = await pmTask(context, round, { purpose, body, attachments: round.attachments })
    return { text, reply: inOurNames(readObject(text, 'last').object) }
  }
  // A function, so that who can work is looked up again after the model calls.
  const team = () => ableTeam(context, teamOf(context, round))
  const request = planRequest(round, { readers: readersIn(context, team()), refused, isOrdered })
  const first = await ask('任务拆解', request)
  if (isStopFor(first.reply, lastSaidIn(round))) return 'stop'
  const unassigned = isPlan(first.reply) ? unassignedIn(team(), first.reply) : []
  const isUsable = isPlan(first.reply) && unassigned.length === 0
  const second = isUsable ? first : await ask('任务拆解重试', planRetryRequest(request, first.text, unassigned))
  // If the retry is no plan, the first reply is used after all, even with the gaps that caused the
  // retry. If neither is one, the error quotes the first.
  const { text, reply: written } = isPlan(second.reply) ? second : first
  const isAskedTwice = second !== first
  const askAgain = askBack(context, round, '任务拆解', text)
  const isChange = Boolean(round.prevHistory?.finalFile)
  // A plan that needed a retry isn't questioned further.
  const reply = isPlan(written) && !isAskedTwice ? await withClearMakes(written, askAgain, { isChange }) : written
  const quoted = `原始输出：${truncate(text, 800)}`
  if (!isPlan(reply)) {
    throw new Error(
      '项目经理拆解结果无法解析为有效 JSON（已重试一次仍失败，多为项目经理模型输出格式异常或输出被截断，' +
        `建议在「多Agent团队」里给项目经理换一个更稳的模型，或把任务描述拆小一点）。${quoted}`,
    )
  }
  const plan = readPlan(team(), reply, answered, isChange ? [] : round.attachments)
  // A well-formed plan may still name nobody in the team, and a round without assignments would
  // have nothing to run.
  if (plan.assignments.length === 0) throw new Error(`项目经理拆解出的子任务没有一条能对应到本群主业务Agent。${quoted}`)
  // Nobody else would write by it.
  if (isChange && plan.assignments.every(({ memberId }) => memberId === plan.memberFirst?.memberId)) {
    plan.memberFirst = null
  }
  // The reply's word to begin counts after a refusal alone. On a first plan refused is empty, so a
  // 'yes' there changes nothing.
  return { plan, isOrdered: refused.length > 0 && choiceIn(reply.begin, YES_OR_NO) === 'yes' }
}
