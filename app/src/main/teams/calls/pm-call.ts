/** One request to a team's project manager. Calls and tokens are counted, not limited. */
import type { HandedIn } from '../../../shared/handed-in'
import type { Attachment } from '../../../shared/tasks'
import { ableTeam } from '../able-members'
import type { TeamContext } from '../context'
import { pmPrompt } from '../prompts/pm-frame'
import { addTokens, type TeamFile, type TeamRound, userWordsOf } from '../round'
import { teamOf } from '../round-home'
import type { TaskEnd } from '../round-state'
import { replyOf, safeGetTask, startTeamTask } from './team-task'

interface PmCall {
  /** Names the call when it fails. */
  purpose: string
  body: string
  /** The same for a model without tools, where it is to write a file. */
  textBody?: string
  /** Of the marks that it names. */
  sign?: string
  attachments?: Attachment[]
  /** False for an answer in words. */
  json?: boolean
  /** It needs none of the team's rules. */
  isBare?: boolean
}

interface PmReply {
  text: string
  files: TeamFile[]
  /** What stood between marks. */
  handedIn: HandedIn[]
}

const TIMEOUT_HINT = '｜提示：多为后台/模型接口无响应或该步输入过大，可拆小任务、换更快的模型，或检查后台是否正常'

export async function pmTask(context: TeamContext, round: TeamRound, call: PmCall): Promise<PmReply> {
  const { purpose, body, textBody, sign, attachments = [], json, isBare } = call
  if (round.stopped) throw failure(purpose, { status: 'stopped', error: '' })
  const team = teamOf(context, round)
  const { modelConfigId, skillIds, pluginId, pluginIds } = team.pm
  round.pmCalls++
  const requestOf = (text: string) => (isBare ? text : pmPrompt(ableTeam(context, team), text, json))
  const { id, ended } = startTeamTask(context, {
    params: {
      mode: 'manual',
      modelConfigId,
      skillIds,
      pluginId,
      pluginIds,
      message: requestOf(body),
      outDir: round.outDir,
      attachments,
    },
    textRequest: textBody && requestOf(textBody),
    sign,
    timeoutMs: team.policy.taskTimeoutMs,
    userWords: userWordsOf(round),
    purpose,
    by: { teamId: team.id, round, role: 'pm' },
    owner: { round },
  })
  round.pmTaskIds.push(id)
  const end = await ended
  const task = safeGetTask(context, id)
  // A call that came to nothing has cost something all the same.
  if (task) addTokens(round.pmTokens, task.totalTokens)
  if (end.status !== 'done' || !task) throw failure(purpose, end, task && replyOf(task))
  return { text: replyOf(task), files: task.artifacts, handedIn: task.steps.at(-1)?.handedIn ?? [] }
}

/** What the manager had written when its call failed. */
export class CallFailure extends Error {
  constructor(
    message: string,
    readonly soFar: string,
  ) {
    super(message)
  }
}

const failure = (purpose: string, { status, error }: TaskEnd, soFar = ''): CallFailure =>
  new CallFailure(
    `项目经理${purpose}未正常完成（${status}${error && `：${error}`}）${status === 'timeout' ? TIMEOUT_HINT : ''}`,
    soFar,
  )
