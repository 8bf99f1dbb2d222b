/**
 * One question to a chat model, without tools and without anybody watching the answer grow. Batch work asks this way.
 */

import type { ModelConfig } from '../../shared/connections/chat-models'
import { errorText } from '../../system/util'
import type { BackendClient } from './backend/dsh-client'
import { runBackendTurn, TurnCancelled } from './backend/turn'
import { isCalledDirectly, requestChat, withoutKey } from './chat-models/chat-request'
import { readContent } from './chat-models/content'
import { zhipuErrorHint } from './chat-models/hints'

const DEFAULT_TIMEOUT_MS = 180_000
const DEFAULT_MAX_TOKENS = 2000

interface Question {
  modelConfig: ModelConfig | null
  system?: string
  user?: string
  /** Needed for models that the agent backend calls. */
  dsh?: BackendClient
  timeoutMs?: number
  maxTokens?: number
  temperature?: number
  cwd?: string
  signal?: AbortSignal
}

interface Reply {
  text: string
  usage: Record<string, unknown> | null
  mode: 'direct' | 'harness'
}

interface Call extends Question {
  modelConfig: ModelConfig
  timeoutMs: number
}

/** Marked so that callers know whether to try again. */
class AskError extends Error {
  cancelled?: true
  empty?: true
  retryable?: true

  constructor(message: string, marks: Pick<AskError, 'cancelled' | 'empty' | 'retryable'> = {}) {
    super(message)
    Object.assign(this, marks)
  }
}

const stopped = () => new AskError('已停止', { cancelled: true })

const timedOut = (timeoutMs: number) =>
  new AskError(`模型调用超时（${Math.round(timeoutMs / 1000)} 秒），可减少单次文本量后重试`)

const emptyReply = (reason: string) =>
  new AskError(`${reason}（不是密钥问题，会自动重试一次）`, { empty: true, retryable: true })

export async function askOnce(question: Question): Promise<Reply> {
  const { modelConfig: config } = question
  if (!config?.model) throw new AskError('未选择可用的模型配置，请先在「大模型」页添加并激活一个模型')
  const call = { ...question, modelConfig: config, timeoutMs: Number(question.timeoutMs) || DEFAULT_TIMEOUT_MS }
  if (isCalledDirectly(config)) return askDirectly(call)
  if (config.standalone && !config.apiKey) {
    throw new AskError(
      `模型「${config.name || config.model}」还没填密钥，无法直连调用：请到「设置 → 大模型」补上密钥，或改选其它模型`,
    )
  }
  return askBackend(call)
}

async function askDirectly(call: Call): Promise<Reply> {
  const { modelConfig, system = '', user = '', temperature, maxTokens, timeoutMs, signal } = call
  if (signal?.aborted) throw stopped()
  let timeout = AbortSignal.timeout(timeoutMs)
  const attempt = () => {
    timeout = AbortSignal.timeout(timeoutMs)
    return signal ? AbortSignal.any([signal, timeout]) : timeout
  }
  const request = {
    messages: [
      { role: 'system', content: system },
      { role: 'user', content: user },
    ],
    stream: false,
    temperature: typeof temperature === 'number' ? temperature : 0,
    max_tokens: Number(maxTokens) || DEFAULT_MAX_TOKENS,
  }
  let answer: Response
  let body: string
  try {
    answer = await requestChat(modelConfig, request, { attempt, stop: signal })
    body = await answer.text()
  } catch (error) {
    if (signal?.aborted) throw stopped()
    if (timeout.aborted) throw timedOut(timeoutMs)
    throw new AskError(`模型调用失败：${errorText(error)}`)
  }
  if (!answer.ok) {
    const hint = zhipuErrorHint(modelConfig.baseURL, body) || STATUS_HINTS[answer.status]
    throw new AskError(`接口返回 HTTP ${answer.status}：${body.slice(0, 300)}${hint ? `\n（提示：${hint}）` : ''}`)
  }
  return replyIn(body, modelConfig.apiKey)
}

const STATUS_HINTS: Record<number, string> = {
  401: 'HTTP 401 通常表示密钥未被识别，请检查该模型密钥是否完整、无空格',
  429: '触发限流，请降低并发或稍后重试',
}

function replyIn(body: string, apiKey: string): Reply {
  let answer: ChatCompletion | null
  try {
    answer = JSON.parse(body)
  } catch (error) {
    throw new AskError(`模型返回内容无法解析为 JSON：${withoutKey(errorText(error), apiKey)}`)
  }
  const choice = answer?.choices?.[0]
  const { text, reasoning } = readContent(choice?.message?.content ?? choice?.text)
  if (text.trim()) return { text, usage: answer?.usage ?? null, mode: 'direct' }
  const onlyThought = choice?.finish_reason === 'length' || reasoning || choice?.message?.reasoning_content
  throw emptyReply(onlyThought ? '这次模型的思考内容占满了输出上限，正文没来得及输出' : '这次接口返回了空内容')
}

interface ChatCompletion {
  choices?: Choice[]
  usage?: Record<string, unknown>
}

interface Choice {
  message?: { content?: unknown; reasoning_content?: string }
  text?: unknown
  finish_reason?: string
}

async function askBackend({ dsh, modelConfig, system = '', user = '', cwd, timeoutMs, signal }: Call): Promise<Reply> {
  if (!dsh) throw new AskError('后台模型不可用（未连接 DSH 后台），请改用「独立直连」模型')
  const texts = {
    noSession: '无法创建抽取会话：',
    noSessionId: '抽取会话创建失败（未返回 sessionId）',
    failed: '后台抽取失败：',
    timedOut: timedOut(timeoutMs).message,
    toolCalled: '后台模型试图调用本机工具（已自动中止这次抽取），请改用「独立直连」模型',
  }
  const prompt = `${system}\n\n${user}`
  const text = await runBackendTurn({ dsh, model: modelConfig, prompt, cwd, timeoutMs, signal, texts }).catch(error => {
    throw error instanceof TurnCancelled ? stopped() : new AskError(errorText(error))
  })
  if (text.trim()) return { text, usage: null, mode: 'harness' }
  throw emptyReply('这次后台模型没有输出内容（可能是思考链占满输出、或空响应）')
}
