/** Holds back a goal with an obvious flaw, before a whole round is spent on it. Trouble of its own lets the goal pass. */
import type { TeamRecord } from '../../../shared/teams'
import { type Choice, clearChoice, wordsFor } from '../../../system/choices'
import { readObject, withoutThoughts } from '../../../system/model-replies'
import { errorText } from '../../../system/util'
import { askAside } from '../calls/aside'
import { secondQuestion } from '../calls/asking-back'
import type { TeamContext } from '../context'
import { preReviewRequest } from '../prompts/planning'
import { type Goal, isFromAnother, titleOf } from '../round'
import { pmAnswers, userSays } from '../round-chat'
import type { Review } from '../round-state'
import { findTeam } from '../team-store'
import { addedToGoal, isElsewhere, type SubmitAnswer } from './adjustment'
import { REVIEW_STOPPED } from './stopping'

/** Flaws that need no model. The user can have such a goal carried out all the same. */
const PRE_REVIEW_HARD_RULES: [holds: (goal: string) => boolean, feedback: string][] = [
  [goal => goal.length < 4, '任务要求过短，请补充具体要做什么、要交付什么。'],
  [
    goal => /并行|同时|一起执行/.test(goal) && /串行|依次|接着|然后|先.{0,8}后/.test(goal),
    '任务里同时出现「并行」与「先后/串行」的要求，逻辑可能冲突。请明确：哪些步骤可以并行、哪些步骤有先后依赖。',
  ],
]

/** Answers why the goal is held back, if it is. What the user says meanwhile joins the goal, or stops it. */
export async function reviewGoal(context: TeamContext, team: TeamRecord, goal: Goal): Promise<string> {
  const say = (text: string) => pmAnswers(context, team, text, 'preReview')
  userSays(context, team, goal)
  // joinReview replaces this entry whenever the goal grows, and the end of the review removes it.
  context.heldGoals.set(team.id, { ...goal, isInReview: true })
  say('🧪 正在预审你的任务（先本地硬规则 0 token 判断，再做小模型语义预检）…')
  // The review shares the goal object with the caller. What joinReview adds to it is therefore in
  // the goal that is held, or started, after the verdict.
  const review: Review = { goal, taskId: null, isStopped: false }
  // Registered before the first await, so that a message or a stop arriving during the model call
  // finds the review.
  context.reviews.set(team.id, review)
  const { problem, isUnclear } = await preReviewTask(context, team, review).finally(() => {
    // Runs on failure too. If another review has taken this team's place meanwhile, its entries
    // are left alone.
    if (context.reviews.get(team.id) !== review) return
    context.reviews.delete(team.id)
    context.heldGoals.delete(team.id)
  })
  // A stop outranks the verdict, which is then not spoken. A team that was deleted meanwhile gets
  // no message either.
  if (review.isStopped) return REVIEW_STOPPED
  if (!findTeam(context, team.id)) return ''
  // Copied after the await, so it includes the additions. Without the isInReview mark and with a
  // problem, the goal now waits for the user's word.
  if (problem) context.heldGoals.set(team.id, { ...goal, problem })
  say(
    problem
      ? `⚠️ 任务预审发现问题，先跟你确认后再执行：\n${problem}\n\n请修改任务要求后重新发送；若确认无误，请回复「按原要求执行」。`
      : isUnclear
        ? '任务预审没有得出明确结论，已照原样交给项目经理开始拆解执行。'
        : '✅ 任务预审通过，已交给项目经理开始拆解执行。',
  )
  return problem
}

/**
 * Both refusals come before the first change, so a message that belongs elsewhere leaves goal and
 * chat as they were. An accepted one joins the goal without restarting the check, whose question
 * keeps the text it began with.
 */
export function joinReview(context: TeamContext, team: TeamRecord, { goal }: Review, added: Goal): SubmitAnswer {
  if (isElsewhere(added, goal.projectDir)) {
    throw new Error(`本群正在预审另一个项目（${goal.projectDir}）的任务，这条要求不会并入那里。请等预审完成后再发送`)
  }
  if (isFromAnother(goal, added)) {
    throw new Error(`本群正在预审「${titleOf({ userText: goal.text })}」，这条消息不会并入那里。请稍后再发送一次`)
  }
  userSays(context, team, added)
  goal.text += addedToGoal(added.text)
  goal.attachments = [...goal.attachments, ...added.attachments]
  // Once asked for, a new start stays asked for, whatever is added later.
  goal.forceNew ||= added.forceNew
  context.heldGoals.set(team.id, { ...goal, isInReview: true })
  const feedback = '收到，这条要求已并入正在预审的任务。'
  pmAnswers(context, team, feedback)
  return { preReview: true, feedback }
}

interface Found {
  /** What the user should mend; nothing when the goal may pass. */
  problem: string
  /** Nobody has said that it is in order. */
  isUnclear?: boolean
}

const OK: Choice<'yes' | 'no'> = {
  field: 'ok|结论|结果',
  words: {
    yes: '是|对|合理|没有问题|没问题|无问题|没有明显问题|通过|true|pass',
    no: '否|不|不是|不合理|有问题|存在问题|不通过|未通过|false|fail',
  },
}

async function preReviewTask(context: TeamContext, team: TeamRecord, review: Review): Promise<Found> {
  const { text: goal } = review.goal
  // The first rule that holds decides. "同时写，然后改" is long enough for the length rule, but has both
  // 同时 and 然后, so the second one answers. These rules apply even where the policy switches the
  // model check off.
  const broken = PRE_REVIEW_HARD_RULES.find(([holds]) => holds(goal))
  if (broken) return { problem: broken[1] }
  // Only an explicit false switches it off; a policy without the setting is still checked.
  if (team.policy.preReview === false) return { problem: '' }
  const ask = (message: string) => preReviewCall(context, team, review, message)
  try {
    const text = await ask(preReviewRequest(team, goal))
    const { object: reply, cut } = readObject(text, 'last')
    // A reply that was cut short can't be relied on for its verdict, so the goal passes as
    // unclear.
    if (cut) return { problem: '', isUnclear: true }
    // Without a readable object, the whole reply minus the model's thoughts stands as the problem.
    const problem = reply ? wordsFor(reply, 'problem') : withoutThoughts(text).trim()
    const askBack = (question: string) => ask(secondQuestion(goal, text, question))
    const { word, isUnclear } = await clearChoice(reply, OK, askBack, { isDoubtful: problem !== '' })
    // A problem holds the goal back only together with a 'no'. A 'yes' with remarks passes, and so
    // does a 'no' without words, since an empty problem means pass.
    return { problem: word === 'no' ? problem : '', isUnclear }
  } catch (error) {
    // A stopped review may end in an error as well, which is no trouble worth logging.
    if (!review.isStopped) context.log(`预审异常（放行）: ${errorText(error)}`)
    return { problem: '', isUnclear: true }
  }
}

function preReviewCall(context: TeamContext, team: TeamRecord, review: Review, message: string): Promise<string> {
  return askAside(context, team, {
    message,
    userWords: review.goal.text,
    purpose: '任务预审',
    modelConfigId: team.policy.preReviewModelConfigId || undefined,
    // Kept on the shared review while the call runs. A second question overwrites it with its own
    // task.
    onStarted(taskId) {
      review.taskId = taskId
    },
  })
}
