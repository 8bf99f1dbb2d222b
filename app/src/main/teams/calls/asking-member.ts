/** A short question to a member's model, beside its work. */
import type { TeamMember } from '../../../shared/teams'
import type { TeamContext } from '../context'
import { type TeamRound, userWordsOf } from '../round'
import type { TaskEnd } from '../round-state'
import { replyOf, startTeamTask } from './team-task'

const TIMEOUT_MS = 120_000

interface Question {
  /** Names the call when it fails. */
  purpose: string
  message: string
  skillIds?: string[]
}

/** Counts nowhere, but a stop ends it too. Without a reply where the call comes to nothing. */
export async function askMember(
  context: TeamContext,
  round: TeamRound,
  { id: memberId, modelConfigId }: TeamMember,
  { purpose, ...question }: Question,
): Promise<{ status: TaskEnd['status']; reply: string }> {
  const { id, ended } = startTeamTask(context, {
    params: { mode: 'manual', modelConfigId, ...question, outDir: round.outDir },
    timeoutMs: TIMEOUT_MS,
    userWords: userWordsOf(round),
    purpose,
    by: { teamId: round.teamId, round, memberId, role: 'member' },
  })
  round._checks.push({ taskId: id, memberId })
  const { status } = await ended
  return { status, reply: status === 'done' ? replyOf(context.deps.run.getTask(id)) : '' }
}
