/** A message after a finished round is a question about it, a rule for the future, or a change to its result. */
import type { TeamHistoryEntry } from '../../../shared/teams'
import { inWords, readObject, UNFINISHED_REPLY } from '../../../system/model-replies'
import { errorText, truncate } from '../../../system/util'
import { pmTask } from '../calls/pm-call'
import type { TeamContext } from '../context'
import { readArtifactText } from '../delivery/texts'
import { followUpRequest } from '../prompts/planning'
import type { TeamRound } from '../round'
import { pmSays, systemSays } from '../round-chat'
import { appendMemory } from '../round-home'
import { awaitPlanConfirm } from './decisions'

const QUOTED_CHARS = 6000

/** What the project manager takes the message for. Each kind has a text of its own, which may be empty. */
interface FollowUpClass {
  type: 'question' | 'modify' | 'memory'
  answer: string
  memoryRule: string
  instruction: string
}

/** The round that a new goal follows up, with the deliverable as it stands. The task list begins with the newest. */
export function previousRound(history: readonly TeamHistoryEntry[]): TeamHistoryEntry | null {
  const [newest] = history
  if (newest?.status !== 'done' && newest?.status !== 'failed') return null
  // Only a question or a rule gets done without members, and neither touches the deliverable.
  const delivering = history.find(entry => entry.finalFile || entry.status !== 'done' || entry.memberCount > 0)
  return { ...newest, finalFile: delivering?.finalFile ?? null }
}

/** Answers whether that was all there was to do. Otherwise the round goes on to a plan. */
export async function followUp(context: TeamContext, round: TeamRound, previous: TeamHistoryEntry): Promise<boolean> {
  const kind = await pmClassify(context, round, previous).catch(error => {
    context.log(`需求分类失败: ${errorText(error)}`)
  })
  if (!kind || round.stopped) return false
  if (kind.type === 'question') {
    const answer = kind.answer || '（已按上一轮任务情况回复）'
    pmSays(context, round, 'inspect', `答：${answer}`, { generated: 'model', adjust: true })
  } else if (kind.type === 'memory') await confirmMemory(context, round, kind.memoryRule || round.userText)
  else {
    round._modifyNote = kind.instruction || round.userText
    round._prevFinalFile = previous.finalFile ?? ''
    return false
  }
  round.status = 'done'
  return true
}

async function pmClassify(context: TeamContext, round: TeamRound, previous: TeamHistoryEntry): Promise<FollowUpClass> {
  const result = (await readArtifactText(previous.finalFile ?? '')).slice(0, QUOTED_CHARS)
  const body = followUpRequest(round.userText, previous, result)
  const { text } = await pmTask(context, round, { purpose: '需求分类', body })
  const { object, cut } = readObject(text, 'last')
  const { type, answer, memoryRule, instruction } = object ?? cut ?? {}
  return {
    type: type === 'question' || type === 'memory' ? type : 'modify',
    answer: inWords(answer) || (cut ? UNFINISHED_REPLY : ''),
    memoryRule: inWords(memoryRule),
    instruction: inWords(instruction),
  }
}

async function confirmMemory(context: TeamContext, round: TeamRound, rule: string): Promise<void> {
  const proposal = `建议把这条记入本群项目经理的永久记忆（只记方法，不记文件路径）：\n${rule}`
  pmSays(context, round, 'plan', proposal, { generated: 'model', awaiting: true, memory: true })
  const { accept, cancel } = await awaitPlanConfirm(context, round, 'memory', rule)
  if (!accept || cancel) return systemSays(context, round, '已忽略这条记忆调整。')
  appendMemory(context, round, [rule])
  systemSays(context, round, `✅ 已记入永久记忆：${truncate(rule, 80)}`)
}
