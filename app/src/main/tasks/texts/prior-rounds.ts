/** What a continued task tells its next round about the earlier ones. */
import { basename, dirname, extname, relative } from 'node:path'
import { pathKey } from '../../../system/paths'
import { estimateTokens } from '../../../system/util'
import { truncateToBudget, withoutMiddle } from '../../model-loop/cut-texts'
import { isResultFile, type MissingResult } from '../files/earlier-files'
import { outsideCallsText } from '../outside-calls'
import type { LiveStep, LiveTask } from '../records'

const REQUEST_TOKENS = 2200
/** With less than this, a result says nothing. */
const MIN_RESULT_TOKENS = 150
const SEPARATOR = '\n\n---\n\n'
const NOTHING_LEFT = '（没有留下执行结果）'
const OMISSION_NOTE = '…（更早的内容过长，已省略）'

/** Files that are told with their paths and rounds. Of more, only the names. */
const MAX_LISTED_FILES = 40

interface Piece {
  round: number
  text: string
}

type EarlierRounds = Pick<LiveTask, 'round' | 'steps' | 'roundMsgs' | 'message' | 'archived'>

/**
 * Empty for a new task. `room` is in tokens. What was done and which files there are comes before the results: a model
 * that doesn't know it does everything once more.
 */
export function priorRoundsText(
  task: LiveTask,
  files: readonly string[],
  room: number,
  missing: readonly MissingResult[] = [],
): string {
  if (task.round < 2) return ''
  const earlierSteps = task.steps.filter(({ round }) => (round ?? 1) < task.round)
  const calls = outsideCallsText([task, ...earlierSteps], room / 4)
  const listed = earlierFilesText(task, files, room / 4)
  const gone = missing.slice(0, MAX_LISTED_FILES).map(missingLine).join('\n')
  const after = [
    calls && `${DONE_OUTSIDE}\n${calls}`,
    listed && `${FILES_HEADING}\n${listed}`,
    gone && `${MISSING_HEADING}\n${gone}`,
  ].filter(Boolean)
  const left = room - estimateTokens(HEADING) - after.reduce((sum, text) => sum + estimateTokens(text), 0)
  const summary = buildPriorContext(task, left)
  return summary || after.length > 0 ? [`${HEADING}\n${summary}`, ...after].join('\n\n') : ''
}

const HEADING =
  '【此前各轮执行背景（续接修改任务：用户正基于此前的产出继续。' +
  '请先通读下面各轮要求与执行结果，理解已完成内容与现状，在此基础上完成本轮新要求；' +
  '除非新要求明确要求重做，否则不要从头重复已完成的工作）】'

export const DONE_OUTSIDE =
  '【此前已经执行过、改变了外部数据的操作（发送、提交、写入其它系统等）：严禁重复执行，除非用户在本轮明确要求再做一次，或下面注明可以重做；尚未做的照常继续】'

const FILES_HEADING =
  '【此前各轮已生成的文件（都已存在，不要重新生成）：要修改其中某个文件时，打开原文件修改，并覆盖保存到【同路径同文件名】，不要另存副本；' +
  '任务要求的文件若不在此列，说明还没有做，照常新建】'

const MISSING_HEADING =
  '【此前生成、现在不在原处的文件（用户可能移动、改名或删除了）：已改名的在新文件上修改；本轮要修改而找不到的，不要凭空重写，如实说明找不到哪个文件，请用户告知它在哪里】'

const missingLine = ({ path, nowAt }: MissingResult): string => `- ${path}${nowAt && ` → 现在是 ${nowAt}`}`

/** The requests and results of the rounds before this one. When they are too long, the oldest results go first. */
export function buildPriorContext(task: EarlierRounds, room: number): string {
  const pieces = Array.from({ length: task.round - 1 }, (_, index) => piecesOf(task, index + 1)).flat()
  const headings = new Map(pieces.map(({ round }) => [round, roundHeading(round, requestOf(task, round))]))

  let left = room
  const kept: Piece[] = []
  for (const piece of pieces.toReversed()) {
    // A round's heading comes with the first of its results that is kept.
    const heading = kept[0]?.round === piece.round ? '' : SEPARATOR + headings.get(piece.round)
    left -= estimateTokens(heading)
    if (left < MIN_RESULT_TOKENS && kept.length > 0) break
    // Its end tells how far the work has come.
    const text = withoutMiddle(piece.text, Math.max(left, MIN_RESULT_TOKENS))
    kept.unshift({ ...piece, text })
    left -= estimateTokens(text)
  }
  const blocks = [...Map.groupBy(kept, ({ round }) => round)].map(
    ([round, results]) => headings.get(round) + results.map(({ text }) => text).join('\n\n'),
  )
  if (kept.length < pieces.length) blocks.unshift(OMISSION_NOTE)
  return blocks.join(SEPARATOR)
}

function piecesOf(task: EarlierRounds, round: number): Piece[] {
  const steps = task.steps.filter(step => (step.round ?? 1) === round)
  if (steps.length > 0) return steps.map(step => ({ round, text: describeStep(step) }))
  // The round ended before its first step, or the task was archived, which leaves its last result.
  const result = task.archived?.round === round ? task.archived.output : ''
  return requestOf(task, round) || result ? [{ round, text: result || NOTHING_LEFT }] : []
}

const roundHeading = (round: number, request: string): string =>
  `〔第 ${round} 轮〕用户要求：${truncateToBudget(request, REQUEST_TOKENS)}\n〔第 ${round} 轮〕执行结果：\n`

function requestOf({ roundMsgs, message }: Pick<LiveTask, 'roundMsgs' | 'message'>, round: number): string {
  const requests = roundMsgs?.length ? roundMsgs : [message]
  return requests[round - 1] ?? (round === 1 ? message : '')
}

/** The last answer alone is the result that people read and export. */
const UNFINISHED_TEXT = '\n（↑ 这段正文没有写完。要继续写它时，请从头写出完整正文，已有的部分照抄）'

function describeStep({ agentName, status, error, output, isTextOnly }: LiveStep): string {
  const heading = `【${agentName || '步骤'}】`
  const result = output.trim() ? `\n${output}` : ''
  if (status !== 'done' && error) {
    return `${heading}该步未成功（${status === 'stopped' ? '已停止' : '失败'}）：${error}${result}${result && isTextOnly ? UNFINISHED_TEXT : ''}`
  }
  return heading + (result || '（无文本输出）')
}

/** Results that more rounds have worked on come first. Of hundreds of files, each folder's names stand in one line. */
export function earlierFilesText(
  { projectDir, artifactsByRound }: Pick<LiveTask, 'projectDir' | 'artifactsByRound'>,
  files: readonly string[],
  room: number,
): string {
  const rounds = new Map<string, number[]>()
  for (const [round, artifacts] of Object.entries(artifactsByRound ?? {})) {
    for (const { path } of artifacts) {
      const key = pathKey(path ?? '')
      rounds.set(key, [...new Set([...(rounds.get(key) ?? []), Number(round)])])
    }
  }
  const roundsOf = (path: string) => rounds.get(pathKey(path)) ?? []
  const sorted = files.toSorted((a, b) => roundsOf(b).length - roundsOf(a).length || a.localeCompare(b, 'zh'))
  const results = sorted.filter(isResultFile)
  const lines = results.length <= MAX_LISTED_FILES ? results.map(path => `- ${path}${roundsNote(roundsOf(path))}`) : []
  return [
    ...lines,
    ...namesByFolder(projectDir, lines.length > 0 ? sorted.filter(path => !isResultFile(path)) : sorted, room),
  ].join('\n')
}

const roundsNote = ([first, ...later]: number[]): string =>
  first ? ` （第 ${first} 轮生成${later.length > 0 ? `，第 ${later.join('/')} 轮更新` : ''}）` : ''

function namesByFolder(root: string, files: readonly string[], room: number): string[] {
  const groups = [...Map.groupBy(files, path => `${dirname(path)}\n${extname(path)}`).values()]
  const share = room / Math.max(1, groups.length)
  return groups.map(paths => {
    const [first = ''] = paths
    const ending = extname(first)
    const names = paths.map(path => basename(path, ending)).sort((a, b) => a.localeCompare(b, 'zh', { numeric: true }))
    const shown = firstWithin(names, share)
    const omitted = names.length - shown.length
    const folder = relative(root, dirname(first)) || '输出目录'
    return (
      `- ${folder} 中的 ${names.length} 个 ${ending || '无扩展名'} 文件：${shown.join('、')}` +
      (omitted > 0 ? `…另有 ${omitted} 个（需要时列出该目录核对）` : '')
    )
  })
}

function firstWithin(names: readonly string[], room: number): readonly string[] {
  let left = room
  const end = names.findIndex(name => {
    left -= estimateTokens(name) + 1
    return left < 0
  })
  return end < 0 ? names : names.slice(0, end)
}
