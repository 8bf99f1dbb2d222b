/** What a team's model is asked outside any round. The task list keeps nothing of it. */
import type { TeamRecord } from '../../../shared/teams'
import type { TeamContext } from '../context'
import { replyOf, startTeamTask, stopTeamTask } from './team-task'

const TIMEOUT_MS = 120_000

interface Aside {
  message: string
  userWords: string
  /** Names the call when it fails. */
  purpose: string
  modelConfigId?: string
  onStarted?: (taskId: string) => void
}

export async function askAside(
  context: TeamContext,
  { id: teamId, pm }: TeamRecord,
  { message, userWords, purpose, modelConfigId = pm.modelConfigId, onStarted }: Aside,
): Promise<string> {
  const { run } = context.deps
  const { id, ended } = startTeamTask(context, {
    params: { mode: 'manual', modelConfigId, message },
    timeoutMs: TIMEOUT_MS,
    userWords,
    purpose,
    by: { teamId, role: 'pm' },
  })
  onStarted?.(id)
  try {
    const { status } = await ended
    if (status !== 'done') throw new Error(`${purpose}未完成(${status})`)
    return replyOf(run.getTask(id))
  } finally {
    stopTeamTask(context, id)
      .then(() => run.deleteTask(id))
      .catch(() => {})
  }
}
