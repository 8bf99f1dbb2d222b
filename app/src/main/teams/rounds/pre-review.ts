/** Holds back a goal with an obvious flaw, before a whole round is spent on it. Trouble of its own lets the goal pass. */
import type { TeamRecord } from '../../../shared/teams'
import { inWords, readObject } from '../../../system/model-replies'
import { errorText } from '../../../system/util'
import { replyOf, startTeamTask, stopTeamTask } from '../calls/team-task'
import type { TeamContext } from '../context'
import { preReviewRequest } from '../prompts/planning'

const TIMEOUT_MS = 120_000

const PRE_REVIEW_HARD_RULES: [holds: (goal: string) => boolean, feedback: string][] = [
  [goal => goal.length < 4, '任务要求过短，请补充具体要做什么、要交付什么。'],
  [
    goal => /并行|同时|一起执行/.test(goal) && /串行|依次|接着|然后|先.{0,8}后/.test(goal),
    '任务里同时出现「并行」与「先后/串行」的要求，逻辑可能冲突。请明确：哪些步骤可以并行、哪些步骤有先后依赖。',
  ],
]

/** Answers what the user should mend; nothing when the goal may pass. */
export async function preReviewTask(context: TeamContext, team: TeamRecord, goal: string): Promise<string> {
  const broken = PRE_REVIEW_HARD_RULES.find(([holds]) => holds(goal))
  if (broken) return broken[1]
  if (team.policy.preReview === false) return ''
  try {
    const { object: verdict } = readObject(await preReviewCall(context, team, goal), 'last')
    return verdict && inWords(verdict.ok) === 'false' ? inWords(verdict.problem) : ''
  } catch (error) {
    context.log(`预审异常（放行）: ${errorText(error)}`)
    return ''
  }
}

async function preReviewCall(context: TeamContext, team: TeamRecord, goal: string): Promise<string> {
  const { run } = context.deps
  const modelConfigId = team.policy.preReviewModelConfigId || team.pm.modelConfigId
  const { id, ended } = startTeamTask(context, {
    params: { mode: 'manual', modelConfigId, message: preReviewRequest(team, goal) },
    timeoutMs: TIMEOUT_MS,
    userWords: goal,
    by: { teamId: team.id, role: 'pm' },
  })
  try {
    const { status } = await ended
    if (status !== 'done') throw new Error(`预审未完成(${status})`)
    return replyOf(run.getTask(id))
  } finally {
    stopTeamTask(context, id)
      .then(() => run.deleteTask(id))
      .catch(() => {})
  }
}
