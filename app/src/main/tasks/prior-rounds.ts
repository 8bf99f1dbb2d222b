/** What a continued task tells its next round about the earlier ones. */
import { existsSync } from 'node:fs'
import { extname } from 'node:path'
import { isBelow, pathKey } from '../../system/paths'
import { estimateTokens } from '../../system/util'
import { truncateToBudget } from '../model-loop/budget'
import type { LiveStep, LiveTask } from './records'

const SUMMARY_TOKENS = 6000
/**
 * Limits each request and each result by itself. A heading with a long request and one long result
 * come to about 4400, which leaves the newest result room within the 6000.
 */
const TEXT_TOKENS = 2200
const SEPARATOR = '\n\n---\n\n'
const NOTHING_LEFT = '（没有留下执行结果）'
const OMISSION_NOTE = '…（更早的内容过长，已省略）'

const MAX_LISTED_FILES = 12
const RESULT_ENDINGS = ['.docx', '.doc', '.pptx', '.ppt', '.xlsx', '.xls', '.pdf', '.md', '.txt']

interface Piece {
  round: number
  text: string
}

type EarlierRounds = Pick<LiveTask, 'round' | 'steps' | 'roundMsgs' | 'message' | 'summary'>

/** Empty for a new task. */
export function priorRoundsText(task: LiveTask): string {
  // Empty in the first round, which also spares a new task the instructions about continuing.
  const summary = buildPriorContext(task)
  if (!summary) return ''
  const artifacts = priorArtifactText(task)
  return (
    '【此前各轮执行背景（续接修改任务：用户正基于上一轮产出继续修改完善。' +
    '请先通读下面各轮要求与执行结果，理解已完成内容与现状，在此基础上完成本轮新要求；' +
    `除非新要求明确要求重做，否则不要从头重复已完成的工作）】\n${summary}` +
    (artifacts &&
      '\n\n【上一轮已生成成果文件（本轮续接必须【原地修改】下列文件：直接打开原文件添加/更新内容后，' +
        `覆盖保存到【同路径同文件名】；严禁另存新文件、严禁改名加序号）】\n${artifacts}`)
  )
}

/** The requests and results of the rounds before this one. When they are too long, the oldest results go first. */
export function buildPriorContext(task: EarlierRounds): string {
  // Round 3 asks for rounds 1 and 2; round 1 asks for none, and the answer is then an empty
  // string.
  const pieces = Array.from({ length: task.round - 1 }, (_, index) => piecesOf(task, index + 1)).flat()
  const headings = new Map(pieces.map(({ round }) => [round, roundHeading(round, requestOf(task, round))]))

  let left = SUMMARY_TOKENS
  const kept: Piece[] = []
  // Goes from the newest piece to the oldest, while `unshift` puts the kept ones back in order of
  // time.
  for (const piece of pieces.toReversed()) {
    // A round's heading comes with the first of its results that is kept.
    const heading = kept[0]?.round === piece.round ? '' : SEPARATOR + headings.get(piece.round)
    left -= estimateTokens(heading + piece.text)
    // The newest piece stays even if it alone exceeds the budget. The loop ends at the first that
    // doesn't fit instead of trying shorter ones before it, so what is kept has no gaps.
    if (left < 0 && kept.length > 0) break
    kept.unshift(piece)
  }
  // The groups come in the order in which their rounds first appear, and the pieces are already
  // sorted by time.
  const blocks = [...Map.groupBy(kept, ({ round }) => round)].map(
    ([round, results]) => headings.get(round) + results.map(({ text }) => text).join('\n\n'),
  )
  if (kept.length < pieces.length) blocks.unshift(OMISSION_NOTE)
  return blocks.join(SEPARATOR)
}

function piecesOf(task: EarlierRounds, round: number): Piece[] {
  // A step that carries no round counts for the first.
  const steps = task.steps.filter(step => (step.round ?? 1) === round)
  if (steps.length > 0) return steps.map(step => ({ round, text: describeStep(step) }))
  // The round ended before its first step, or the task was archived, which leaves the beginning of its last result.
  const summary = task.steps.length === 0 && round === task.round - 1 ? task.summary : ''
  // A round with neither steps, request nor summary yields no piece, and so no heading either.
  return requestOf(task, round) || summary ? [{ round, text: summary || NOTHING_LEFT }] : []
}

const roundHeading = (round: number, request: string): string =>
  `〔第 ${round} 轮〕用户要求：${truncateToBudget(request, TEXT_TOKENS)}\n〔第 ${round} 轮〕执行结果：\n`

/**
 * Without a list of requests the task's message stands for round 1, and later rounds have an empty
 * request.
 */
function requestOf({ roundMsgs, message }: Pick<LiveTask, 'roundMsgs' | 'message'>, round: number): string {
  const requests = roundMsgs?.length ? roundMsgs : [message]
  return requests[round - 1] ?? (round === 1 ? message : '')
}

function describeStep({ agentName, status, error, output }: LiveStep): string {
  const heading = `【${agentName || '步骤'}】`
  const result = output.trim() ? `\n${truncateToBudget(output, TEXT_TOKENS)}` : ''
  // A step that isn't done but has no error text is told like a finished one.
  if (status !== 'done' && error) {
    return `${heading}该步未成功（${status === 'stopped' ? '已停止' : '失败'}）：${error}${result}`
  }
  return heading + (result || '（无文本输出）')
}

/** The result files of earlier rounds that still exist, those that more rounds have worked on first. */
export function priorArtifactText({ projectDir, artifactsByRound }: LiveTask): string {
  if (!projectDir || !artifactsByRound) return ''
  const files = new Map<string, { path: string; rounds: number[] }>()
  // Keys that are whole numbers come in ascending order, so the first round noted for a file is
  // the earliest that lists it.
  for (const [round, artifacts] of Object.entries(artifactsByRound)) {
    for (const { path } of artifacts) {
      if (!path || !RESULT_ENDINGS.includes(extname(path).toLowerCase())) continue
      if (!isBelow(projectDir, path) || !existsSync(path)) continue
      const key = pathKey(path)
      const file = files.get(key) ?? { path, rounds: [] }
      // A file listed twice in the same round counts once, or it would rise in the order below.
      if (!file.rounds.includes(Number(round))) file.rounds.push(Number(round))
      files.set(key, file)
    }
  }
  const sorted = [...files.values()].sort(
    (a, b) => b.rounds.length - a.rounds.length || a.path.localeCompare(b.path, 'zh'),
  )
  // Rounds 1, 2 and 3 read as made in round 1 and updated in 2/3.
  const lines = sorted.slice(0, MAX_LISTED_FILES).map(({ path, rounds: [first, ...later] }) => {
    return `- ${path} （第 ${first} 轮生成${later.length > 0 ? `，第 ${later.join('/')} 轮更新` : ''}）`
  })
  // Counted before the note is added: of 14 files 12 are listed, and the note speaks of 2.
  const unlisted = sorted.length - lines.length
  if (unlisted > 0) lines.push(`…另有 ${unlisted} 个文件（不一一列出，如需更新请以实际扫描结果为准）`)
  return lines.join('\n')
}
