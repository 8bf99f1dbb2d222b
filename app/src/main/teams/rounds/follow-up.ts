/**
 * Whether a goal is new or goes on with the last. What goes on is a question about the finished round, a rule for the
 * future, or a change to its result.
 */
import { basename, dirname, extname } from 'node:path'
import type { Attachment } from '../../../shared/tasks'
import type { TeamHistoryEntry } from '../../../shared/teams'
import { type Choice, clearChoice, wordsFor } from '../../../system/choices'
import { readObject, UNFINISHED_REPLY, withoutThoughts } from '../../../system/model-replies'
import { isBelow, samePath } from '../../../system/paths'
import { errorText, truncate } from '../../../system/util'
import { ableTeam, readersIn } from '../able-members'
import { askBack } from '../calls/asking-back'
import { pmTask } from '../calls/pm-call'
import type { TeamContext } from '../context'
import { declines, isStopFor, isWholeGoal, resumes } from '../orders'
import { followUpRequest } from '../prompts/planning'
import type { TeamPlan, TeamRound } from '../round'
import { pmSays, systemSays } from '../round-chat'
import { appendMemory, teamOf } from '../round-home'
import { stopByWord } from './adjustment'
import { awaitPlanConfirm } from './decisions'
import { isThere, readResult, withoutOlder } from './last-result'
import { missingDeliverable } from './moved-work'
import { smallPlan } from './plan-reply'

/** What the project manager takes the message for. Each kind has a text of its own, which may be empty. */
interface FollowUpClass {
  type: 'question' | 'modify' | 'memory' | 'new' | 'stop'
  answer: string
  memoryRule: string
  instruction: string
  /** It hasn't said, so the message is taken for a change. */
  isUnclear?: boolean
  /** Of a change that is small enough to be made at once. */
  plan?: TeamPlan | undefined
}

const GOES_ON: FollowUpClass = { type: 'modify', answer: '', memoryRule: '', instruction: '' }

/**
 * The round that a new goal may follow up, with the deliverable as it stands. The task list begins with the newest. Another
 * project's rounds count as none: no model may even read their texts.
 */
export function previousRound(
  all: readonly TeamHistoryEntry[],
  goal: string,
  projectDir: string,
): TeamHistoryEntry | null {
  const isLeft = ({ status, userText }: TeamHistoryEntry) => status === 'stopped' && !resumes(goal, userText)
  // A round that was stopped before it made anything has changed nothing, unless it is to go on.
  const history = roundsOf(projectDir, all).filter(entry => entry.finalFile || !isLeft(entry))
  const [newest] = history
  if (!newest || isLeft(newest)) return null
  const delivering = history.find(entry => entry.finalFile || !leftAllAsItWas(entry))
  return {
    ...newest,
    id: (delivering ?? newest).id,
    finalFile: delivering?.document ?? delivering?.finalFile ?? null,
    // Who wants something else changed hasn't asked for the rest.
    isUnfinished: (newest.isUnfinished || newest.status === 'stopped') && resumes(goal, newest.userText) !== false,
  }
}

/** A question, a rule for the future, or a change that came to nothing: the deliverable is still that of the round before. */
const leftAllAsItWas = ({ status, memberCount, follows }: TeamHistoryEntry): boolean =>
  follows !== undefined || (status === 'done' && memberCount === 0)

/** A project's own, the newest first. */
export const roundsOf = (projectDir: string, all: readonly TeamHistoryEntry[]): TeamHistoryEntry[] =>
  all.filter(({ outDir, finalFile }) =>
    outDir ? samePath(dirname(outDir), projectDir) : isBelow(projectDir, finalFile ?? ''),
  )

/**
 * Answers whether that was all there was to do. Otherwise the round goes on to a plan. No words of the message decide
 * whether it is about the last deliverable, only the project manager, who has seen that. In doubt it is.
 */
export async function followUp(context: TeamContext, round: TeamRound, previous: TeamHistoryEntry): Promise<boolean> {
  const said = round.userText
  const earlier = roundsOf(dirname(round.outDir), teamOf(context, round).history)
  round.attachments.push(...(await namedAgain(round, [previous, ...earlier])))
  const goesOn = previous.isUnfinished && resumes(said, previous.userText) === true
  // What has left no file of its own may have had nothing to do with the one before it.
  const hasOwnFile = !previous.follows?.includes(previous.id)
  const kind = goesOn && hasOwnFile ? GOES_ON : await pmClassify(context, round, previous)
  await round._judged
  // What has been said since wants something again.
  if (kind.type === 'stop' && round.userText === said) stopByWord(context, round, said)
  if (round.stopped) return false
  if (kind.type === 'new') {
    Object.assign(round, { prevHistory: null, _earlierGoals: [] })
    if (goesOn) round.attachments = withLeft(round, previous)
    pmSays(context, round, 'inspect', '这是一项新任务，与上一轮的成果无关：另写新文件，上一轮的文件保持不变。')
    return false
  }
  if (kind.type === 'question') {
    const answer = kind.answer || '（项目经理没有写出回答，请再问一次）'
    pmSays(context, round, 'inspect', `答：${answer}`, { generated: 'model', adjust: true })
  }
  if (kind.type === 'memory') await confirmMemory(context, round, kind.memoryRule || said)
  // What the user has said since the question is still to be done.
  if (kind.type !== 'modify' && round.userText === said) {
    round.status = 'done'
    return true
  }
  await goOnWith(context, round, previous, kind)
  if (round.userText === said) round._plan = kind.plan ?? null
  return false
}

/**
 * "再改标签合同" speaks of a file that an earlier round was given, or has changed. The newest of its name is meant, and
 * the last result needs no attachment.
 */
async function namedAgain(
  { userText, attachments }: TeamRound,
  [previous, ...earlier]: readonly TeamHistoryEntry[],
): Promise<Attachment[]> {
  const files = [previous!, ...earlier].flatMap(({ finalFile, attachments: given = [] }) => [
    ...(finalFile ? [{ name: basename(finalFile), path: finalFile }] : []),
    ...given,
  ])
  const known = [basename(previous!.finalFile ?? ''), ...attachments.map(({ name }) => name)]
  const named = files.filter(
    ({ name }, index) =>
      !known.includes(name) && isNamedIn(userText, name) && files.findIndex(file => file.name === name) === index,
  )
  const areThere = await Promise.all(named.map(({ path }) => isThere(path)))
  return named.filter((_file, index) => areThere[index])
}

const wordsOf = (text: string): string =>
  ` ${(text.toLowerCase().match(/\p{Script=Han}|(?:(?!\p{Script=Han})[\p{L}\p{N}])+/gu) ?? []).join(' ')} `

/** People leave out the ending. But "1" may be any number, and "写一份安全报告" wants a new one. */
function isNamedIn(text: string, name: string): boolean {
  const stem = basename(name, extname(name))
  const isShort = /\p{L}{2}/u.test(stem) && !isWholeGoal(text)
  return wordsOf(text).includes(wordsOf(isShort ? stem : name))
}

/** Whoever goes on with unfinished work needs what was given for it. */
function withLeft(
  { attachments }: TeamRound,
  { isUnfinished, attachments: before = [] }: TeamHistoryEntry,
): Attachment[] {
  const left = isUnfinished ? before.filter(({ path }) => !attachments.some(file => file.path === path)) : []
  return [...left, ...attachments]
}

async function goOnWith(
  context: TeamContext,
  round: TeamRound,
  previous: TeamHistoryEntry,
  kind: FollowUpClass,
): Promise<void> {
  const { finalFile } = previous
  // Its disk may have fallen silent since the round began.
  if (finalFile && !(await isThere(finalFile))) throw missingDeliverable(finalFile)
  if (finalFile) pmSays(context, round, 'inspect', goingOnText(finalFile, kind))
  round.attachments = await withoutOlder(withLeft(round, previous), finalFile)
  round._modifyNote = kind.instruction || round.userText
}

const goingOnText = (path: string, { isUnclear }: FollowUpClass): string =>
  `${isUnclear ? '没能判断这是不是一项新任务，先当作对上一轮成果的要求' : '这条要求针对上一轮的成果'}：在「${basename(path)}」的基础上继续。` +
  '要做全新的任务，请发送「停止」，再以「新建任务：」开头发送。'

async function pmClassify(context: TeamContext, round: TeamRound, previous: TeamHistoryEntry): Promise<FollowUpClass> {
  try {
    const team = ableTeam(context, teamOf(context, round))
    const result = await readResult(previous.finalFile)
    const body = followUpRequest(round, previous, result, readersIn(context, team))
    const { text } = await pmTask(context, round, { purpose: '需求分类', body })
    const { object, cut } = readObject(text, 'last')
    const reply = object ?? cut
    if (isStopFor(reply, round.userText)) return { ...GOES_ON, type: 'stop' }
    const ask = askBack(context, round, '需求分类', text)
    const { word } = await clearChoice(reply, TYPE, ask, { isDoubtful: !reply })
    const said = (field: string) => (reply ? wordsFor(reply, field) : '')
    return {
      type: word ?? 'modify',
      answer: said('answer') || (cut ? UNFINISHED_REPLY : reply ? '' : withoutThoughts(text)),
      memoryRule: said('memoryRule'),
      instruction: said('instruction'),
      isUnclear: !word,
      plan: word === 'modify' && previous.finalFile && !previous.isUnfinished ? smallPlan(team, object) : undefined,
    }
  } catch (error) {
    if (!round.stopped) context.log(`需求分类失败: ${errorText(error)}`)
    return { ...GOES_ON, isUnclear: true }
  }
}

const TYPE: Choice<Exclude<FollowUpClass['type'], 'stop'>> = {
  field: 'type|类型|类别',
  words: {
    question: '提问|询问|疑问|问题|询问过程|询问结果',
    modify: '修改|修订|调整|纠正|更正|改动|modification|modified|change|edit|revision|revise|update|adjust',
    memory: '记忆|记忆规则|规则|改变记忆|rule',
    new: '新任务|新的任务|全新任务|全新|新建|新需求|新项目|新文件|另一件事|new task|new request|new project',
  },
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
