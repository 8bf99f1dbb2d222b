/** The one way in which a team has a model work: as a task of the runner, which is waited for and then read. */
import { rmdir } from 'node:fs/promises'
import type { Attachment, StartTaskParams, TaskDetail } from '../../../shared/tasks'
import { setAwakeTimeout } from '../../../system/awake-time'
import { withLanguageRule } from '../../../system/user-language'
import { errorText, truncate } from '../../../system/util'
import { answerOf } from '../../tasks/step-notes'
import type { TeamContext } from '../context'
import { memberName, type TeamRound } from '../round'
import type { TaskEnd, TaskOwner } from '../round-state'
import { findTeam } from '../team-store'

interface TeamTask {
  params: StartTaskParams
  /** The request for a model without tools, where that must do its work another way. */
  textRequest?: string | undefined
  /** Of the marks between which the request wants texts handed in. */
  sign?: string | undefined
  /** Those that the request names by their paths. */
  namedFiles?: readonly Attachment[]
  timeoutMs: number
  /** What the user has said. The request holds much else, which must neither ask for a recording nor forbid one. */
  userWords: string
  /** What local commands are matched against. Without it none runs: a script can't take a decision. */
  localCommandText?: string
  /** Whose task the record says it is. */
  by: { teamId: string; round?: TeamRound; memberId?: string; role: 'pm' | 'member' }
  /** What the task list says in place of the request, which nobody but a model is to read. */
  purpose: string
  /** With one, its steps and its text show in the team's view. */
  owner?: TaskOwner
}

interface StartedTask {
  id: string
  /** Never fails. A time-out doesn't stop the task. */
  ended: Promise<TaskEnd>
}

/** Fails with the runner's refusal. */
export function startTeamTask(context: TeamContext, task: TeamTask): StartedTask {
  // The application is ending, and the round stays where it is.
  if (context.closing.signal.aborted) return { id: '', ended: new Promise(() => {}) }
  if (context.deps.getScope() !== context.scope) throw new Error('已切换用户')
  const { id, projectDir } = handToRunner(context, task)
  if (task.owner) context.taskOwner.set(id, task.owner)
  const ended = waitTask(context, id, task.timeoutMs)
  // Outside a round only questions are asked, whose folders would stay empty.
  if (!task.params.outDir) void ended.then(() => rmdir(projectDir)).catch(() => {})
  return { id, ended }
}

function handToRunner(
  context: TeamContext,
  { params, textRequest, sign, namedFiles, userWords, localCommandText, by, purpose }: TeamTask,
) {
  // Among so many fixed rules the goal's own language is easily lost.
  const message = withLanguageRule(params.message ?? '')
  // Only members search knowledge bases. Others needn't read that there are none.
  return context.deps.run.startTask(
    { kbEnabled: false, ...params, message },
    {
      plainAttachments: true,
      textRequest: textRequest && withLanguageRule(textRequest),
      ...(sign && { sign }),
      namedFiles,
      skipLocalCommands: localCommandText === undefined,
      localCommandText,
      userWords,
      cutMiddle: true,
      managerName: by.role === 'pm' ? (findTeam(context, by.teamId)?.pm.name ?? '管理群') : undefined,
      team: {
        teamId: by.teamId,
        teamRoundId: by.round?.id,
        teamMemberId: by.memberId,
        teamRole: by.role,
        teamTitle: titleOf(context, by, purpose),
      },
    },
  )
}

function titleOf(context: TeamContext, { teamId, memberId }: TeamTask['by'], purpose: string): string {
  const team = findTeam(context, teamId)
  const who = team ? `「${team.name}」${memberId ? memberName(team, memberId) : team.pm.name}` : '管理群'
  return truncate(`${who}：${purpose}`, 200)
}

/** Time in which the provider was busy doesn't count: others may have pressed the same button. */
function waitTask(context: TeamContext, taskId: string, timeoutMs: number): Promise<TaskEnd> {
  const { waiters } = context
  return new Promise(settle => {
    const resolve = (end: TaskEnd) => {
      cancelTimer()
      waiters.delete(taskId)
      settle(end)
    }
    let stopTimer = () => {}
    const cancelTimer = () => stopTimer()
    const limit = (ms: number, known: number) => {
      stopTimer = setAwakeTimeout(() => {
        const waited = waitedIn(context, taskId)
        if (waited > known) limit(waited - known, waited)
        else resolve({ status: 'timeout', error: '' })
      }, ms)
    }
    limit(timeoutMs, 0)
    waiters.set(taskId, { resolve, cancelTimer })
  })
}

const waitedIn = (context: TeamContext, taskId: string): number =>
  safeGetTask(context, taskId)?.steps.reduce((sum, { waitedMs = 0 }) => sum + waitedMs, 0) ?? 0

/** One that has ended stays as it is. Never fails. */
export async function stopTeamTask({ deps, log }: TeamContext, taskId: string | null): Promise<void> {
  try {
    if (taskId) await deps.run.stopTask(taskId)
  } catch (error) {
    log(`停止子任务失败: ${errorText(error)}`)
  }
}

/** Nothing for a task that the user has deleted. */
export function safeGetTask({ deps }: TeamContext, taskId: string): TaskDetail | undefined {
  try {
    return deps.run.getTask(taskId)
  } catch {
    return undefined
  }
}

/** What the model itself has said. */
export const replyOf = ({ steps }: Pick<TaskDetail, 'steps'>): string =>
  lastAnswer(steps) || steps.map(answerOf).join('\n').trim()

export const lastAnswer = (steps: TaskDetail['steps']): string => steps.slice(-1).map(answerOf).join('').trim()
