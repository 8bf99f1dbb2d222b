/** One attempt through an outside agent backend: the model puts its files into replies, and is asked for what is missing. */
import { join } from 'node:path'
import type { BackendState } from '../../../shared/connections/backend'
import type { BackendClient } from '../../connections/backend/dsh-client'
import type { BackendEvent } from '../../connections/backend/session-history'
import { type Ask, inBackendSession, TurnCancelled } from '../../connections/backend/turn'
import { ModelFailure } from '../../connections/chat-models/failure'
import { firstPrompt, laterPrompt } from './brief'
import { execSaveFile } from './executors'
import { type FileBlock, parseFileBlocks } from './file-blocks'
import { hasSkillFile, shortcomingsOf, skillFilesIn } from './output-folder'
import { type Attempt, STOPPED } from './session'

const MAX_BACKEND_ROUNDS = 10
const MOST_EMPTY_REPLIES = 2
/**
 * The timeout text in runViaBackend names these 30 minutes and has to change along with them.
 */
const BACKEND_ROUND_TIMEOUT = 30 * 60_000

export interface Backend {
  dsh?: BackendClient
  backendManager?: BackendState
}

export async function runViaBackend(attempt: Attempt, { dsh, backendManager }: Backend): Promise<void> {
  if (!dsh) throw new Error('平台后台客户端不可用，无法执行技能开发。')
  if (backendManager && backendManager.status !== 'running') {
    throw new ModelFailure(
      '所选模型为「后台同步」类型，需本机平台后台运行才能生成技能，但后台当前未运行。请先启动/连接平台后台，或改用「独立直连」模型。',
      'backend away',
    )
  }
  const { session, signal } = attempt
  const texts = {
    noSession: '无法创建后台会话：',
    noSessionId: '后台会话创建失败（未返回 sessionId）',
    noModelAdvice: '。请确认该模型的密钥已在本机平台后台配置。',
    failed: '后台 Agent 执行失败：',
    timedOut: '后台执行超时（30 分钟）',
  }
  const prompt = await firstPrompt(attempt)
  let heard = ''
  // Keeps the streamed text of the running turn only, in case it breaks off. Other events fall
  // back to an empty object, so they add nothing.
  const onEvent = ({ type, data }: BackendEvent) => {
    const { type: kind, text = '' } = (type === 'assistant/chunk' && data?.chunk) || {}
    if (kind === 'text-delta') heard += text
    // From here on, the reply is taken from the record.
    if (type === 'turn/end') heard = ''
  }
  const setup = { dsh, model: session.cfg, timeoutMs: BACKEND_ROUND_TIMEOUT, signal, texts, onEvent }
  // On failure, the blocks heard so far are written first, so that a later attempt can go on from
  // them. Then an abort takes precedence over the error, and a turn cancelled without one is
  // reported as stopped.
  await inBackendSession(setup, ask => runRounds(attempt, prompt, ask)).catch(async error => {
    // What came of an interrupted reply stays.
    if (session.status === 'running') await writeBlocks(attempt, parseFileBlocks(heard).blocks)
    signal.throwIfAborted()
    throw error instanceof TurnCancelled ? new Error(STOPPED) : error
  })
}

/**
 * Ends when nothing is missing and the model says so or adds nothing more, after two replies in a
 * row that add nothing, or after ten rounds. It can therefore return normally with files still
 * missing.
 */
async function runRounds(attempt: Attempt, first: string, ask: Ask): Promise<void> {
  const { session, signal, push } = attempt
  const { cfg, dir } = session
  let emptyReplies = 0
  for (let round = 1; ; round++) {
    const prompt = round === 1 ? first : await laterPrompt(session)
    signal.throwIfAborted()
    push('status', { text: `第 ${round} 轮：请求 ${cfg.model}（经后台）…` })
    const turn = await ask(prompt)
    // Not the streamed text, among which stand notices of the backend.
    const reply = (await turn.recordedReply()).trim()
    signal.throwIfAborted()
    if (reply) push('delta', { kind: 'text', text: reply })
    const { blocks, isDone } = parseFileBlocks(named(reply, [...session.cutFiles.keys()]))
    const written = await writeBlocks(attempt, blocks)

    const isWhole = (await shortcomingsOf(session)).length === 0
    if (isWhole && isDone) return push('status', { text: '✅ 模型已确认全部文件输出完成。' })
    // Stands before the check for progress, or a model that writes something in each round would
    // never be stopped.
    if (round === MAX_BACKEND_ROUNDS) {
      const paths = (await skillFilesIn(session)).map(({ path }) => path)
      return push('status', { text: `⚠️ 已达最大续传轮数（${round}），已写入：${paths.join('、') || '无'}。` })
    }
    if (written > 0) {
      emptyReplies = 0
      continue
    }
    // Blocks that could not be saved don't count as written either. They make the round an empty
    // one, but not this error.
    if (blocks.length === 0 && !(await hasSkillFile(dir))) {
      throw new Error(
        '模型未按约定格式输出技能文件（未检测到 ###FILE 块）。请重新生成；如仍失败，可换用「独立直连」模型。',
      )
    }
    // Some models never write the mark, and some insist that nothing is missing. The result says what is.
    if (isWhole || ++emptyReplies === MOST_EMPTY_REPLIES) return
  }
}

/** Some go on with the one file that was cut without naming it again. */
function named(reply: string, cutFiles: string[]): string {
  const [end, start] = [reply.indexOf('###END'), reply.indexOf('###FILE:')]
  // With c.py as the one cut file, a reply of `4)`, a line break and `###END` has its end at index
  // 3 and no start, so it gets the header. With two cut files it would be unclear which one is
  // meant, and the reply stays as it is.
  return cutFiles.length === 1 && end >= 0 && (start < 0 || end < start) ? `###FILE: ${cutFiles[0]}\n${reply}` : reply
}

/** Answers how many were written. */
export async function writeBlocks({ session, push }: Attempt, blocks: FileBlock[]): Promise<number> {
  let written = 0
  for (const { rel, content, isCut } of blocks) {
    // A failed save is reported and not counted, and the remaining blocks are still written.
    const saved = await execSaveFile({ path: join(session.dir, rel), content }, session, isCut)
    const args = saved.success ? { path: saved.rel, bytes: saved.bytes } : { path: rel, error: saved.message }
    push('tool', { name: '写入文件', args })
    if (saved.success) written++
  }
  return written
}
