/**
 * Whether a goal is new or goes on with the last. What goes on is a question about the finished round, a rule for the
 * future, or a change to its result.
 */
import { dirname } from 'node:path'
import type { TeamHistoryEntry } from '../../../shared/teams'
import { statOf } from '../../../system/lenient-files'
import { inWords, readObject, UNFINISHED_REPLY } from '../../../system/model-replies'
import { isBelow, samePath } from '../../../system/paths'
import { errorText, truncate } from '../../../system/util'
import { pmTask } from '../calls/pm-call'
import type { TeamContext } from '../context'
import { readArtifactText } from '../delivery/texts'
import { declines, goesOn } from '../orders'
import { followUpRequest } from '../prompts/planning'
import type { TeamRound } from '../round'
import { pmSays, systemSays } from '../round-chat'
import { appendMemory } from '../round-home'
import { awaitPlanConfirm } from './decisions'

/** What the project manager takes the message for. Each kind has a text of its own, which may be empty. */
interface FollowUpClass {
  type: 'question' | 'modify' | 'memory' | 'new'
  answer: string
  memoryRule: string
  instruction: string
}

const GOES_ON: FollowUpClass = { type: 'modify', answer: '', memoryRule: '', instruction: '' }

const REFERS_BACK =
  /改|补充|调整|增加|加上|加一|删|去掉|换成|替换|润色|完善|优化|更新|重新|重做|继续|接着|上次|上一|上轮|刚才|之前|原来|这份|这个|该|此|其中|它|第.{1,3}[章节页条]|为什么|为何|[吗呢？?]|以后|今后|记住|版本|\b(?:it|its|this|that|these|those|previous|last|same|again|instead|change|add|remove|update|revise|shorter|longer|why|always|from now on)\b/i
const MAKES_ANOTHER =
  /^(?:请|帮我|给我|再|另外?)*(?:编制|编写|撰写|起草|制作|生成|写|做|编|画|拟)[^，。]{0,12}?一[份个篇封套张则段]|^(?:please )?(?:write|draft|create|prepare|make|compose|produce)\b.{0,12}?\b(?:an?|another|one)\b/i

/** Whether a goal plainly isn't about what the team has delivered before. */
export const isPlainlyNew = (goal: string): boolean => MAKES_ANOTHER.test(goal) && !REFERS_BACK.test(goal)

/** Whether a goal speaks of something that is there already. */
export const refersBack = (goal: string): boolean => REFERS_BACK.test(goal)

/**
 * The round that a new goal follows up, with the deliverable as it stands. The task list begins with the newest. Another
 * project's rounds count as none: no model may even read their texts.
 */
export function previousRound(
  all: readonly TeamHistoryEntry[],
  goal: string,
  projectDir: string,
): TeamHistoryEntry | null {
  // A round that was stopped before it made anything has changed nothing, unless it is to go on.
  const counts = ({ status, finalFile }: TeamHistoryEntry) => status !== 'stopped' || finalFile || goesOn(goal)
  const history = roundsOf(projectDir, all).filter(counts)
  const [newest] = history
  const isOver = newest?.status === 'done' || newest?.status === 'failed'
  if (!newest || isPlainlyNew(goal) || !(isOver || (newest.status === 'stopped' && goesOn(goal)))) return null
  // Only a question or a rule gets done without members, and neither touches the deliverable.
  const delivering = history.find(entry => entry.finalFile || entry.status !== 'done' || entry.memberCount > 0)
  return { ...newest, id: (delivering ?? newest).id, finalFile: delivering?.finalFile ?? null }
}

/** A project's own, the newest first. */
export const roundsOf = (projectDir: string, all: readonly TeamHistoryEntry[]): TeamHistoryEntry[] =>
  all.filter(({ outDir, finalFile }) =>
    outDir ? samePath(dirname(outDir), projectDir) : isBelow(projectDir, finalFile ?? ''),
  )

/** Answers whether that was all there was to do. Otherwise the round goes on to a plan. */
export async function followUp(context: TeamContext, round: TeamRound, previous: TeamHistoryEntry): Promise<boolean> {
  const said = round.userText
  // Of a stopped one, only who wants to go on with it comes here.
  const asked = previous.status === 'stopped' ? GOES_ON : pmClassify(context, round, previous)
  const kind = await Promise.resolve(asked).catch(error => {
    context.log(`需求分类失败: ${errorText(error)}`)
  })
  if (!kind || round.stopped) return false
  if (kind.type === 'new') {
    round.prevHistory = null
    pmSays(context, round, 'inspect', '这是一项新任务，与上一轮的成果无关：另写新文件，上一轮的文件保持不变。')
    return false
  }
  if (kind.type === 'question') {
    const answer = kind.answer || '（已按上一轮任务情况回复）'
    pmSays(context, round, 'inspect', `答：${answer}`, { generated: 'model', adjust: true })
  } else if (kind.type === 'memory') await confirmMemory(context, round, kind.memoryRule || said)
  // What the user has said since the question is still to be done.
  if (kind.type === 'modify' || round.userText !== said) {
    const { finalFile } = previous
    if (finalFile && !(await statOf(finalFile))) {
      systemSays(context, round, missingText(finalFile))
      round.prevHistory = { ...previous, finalFile: null }
    }
    round._modifyNote = kind.instruction || round.userText
    return false
  }
  round.status = 'done'
  return true
}

const missingText = (path: string): string =>
  `⚠️ 上一轮的交付文件不在原处：${path}。可能在文件管理器里被移动、改名或删除了。本轮会重新编写；要在它的基础上修改，请发送「停止」，把文件放回原处后再发送要求。`

async function pmClassify(context: TeamContext, round: TeamRound, previous: TeamHistoryEntry): Promise<FollowUpClass> {
  const result = await readArtifactText(previous.finalFile ?? '')
  const body = followUpRequest(round.userText, previous, result)
  const { text } = await pmTask(context, round, { purpose: '需求分类', body })
  const { object, cut } = readObject(text, 'last')
  const { type, answer, memoryRule, instruction } = object ?? cut ?? {}
  return {
    type: type === 'question' || type === 'memory' || type === 'new' ? type : 'modify',
    answer: inWords(answer) || (cut ? UNFINISHED_REPLY : ''),
    memoryRule: inWords(memoryRule),
    instruction: inWords(instruction),
  }
}

async function confirmMemory(context: TeamContext, round: TeamRound, rule: string): Promise<void> {
  const proposal = `建议把这条记入本群项目经理的永久记忆（只记方法，不记文件路径）：\n${rule}`
  pmSays(context, round, 'plan', proposal, { generated: 'model', awaiting: true, memory: true })
  const { accept, feedback, cancel } = await awaitPlanConfirm(context, round, 'memory', rule)
  if (!accept || cancel) {
    if (feedback && !declines(feedback)) round._afterwards.push(feedback)
    return systemSays(context, round, '已忽略这条记忆调整。')
  }
  appendMemory(context, round, [rule])
  systemSays(context, round, `✅ 已记入永久记忆：${truncate(rule, 80)}`)
}
