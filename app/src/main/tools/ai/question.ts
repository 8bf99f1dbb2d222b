/** One question to a model in the words of the tool dialogs. */

import type { ModelConfig } from '../../../shared/connections/chat-models'
import { today } from '../../../system/user-language'
import type { BackendClient } from '../../connections/backend/dsh-client'
import { limitHint, refusalWords } from '../../connections/chat-models/error-messages'
import { AskError, askModel, type QuestionTexts } from '../../connections/question'

const TOOL_AI_TIMEOUT = 130_000
const SECONDS = TOOL_AI_TIMEOUT / 1000

const NO_SESSION = '无法在后台创建生成会话：'

const TEXTS: QuestionTexts = {
  failed: reason => reason,
  refused(status, refusal) {
    const hint = status === 401 ? '密钥未被识别：请检查该模型密钥是否完整、无空格' : limitHint(status, refusal)
    const words = refusalWords(status, refusal)
    return `模型接口返回 HTTP ${status}${hint && `（${hint}）`}${words && `：${words}`}`
  },
  timedOut: `模型响应超时（${SECONDS} 秒），请重试或换一个更快的模型`,
  notAnAnswer: () => '模型返回的不是标准 JSON，请重试一次',
  empty: '模型没有返回内容，请重试一次或换一个模型',
  onlyThoughts: '模型没有返回内容，只有思考过程，请重试一次或换一个模型',
  backend: {
    missing: '平台后台未连接：这个模型是「后台同步」类型，请改用「独立直连」模型生成',
    noSession: NO_SESSION,
    noModel: NO_SESSION,
    noSessionId: `${NO_SESSION}未返回会话号`,
    failed: '后台生成失败：',
    timedOut: `后台模型响应超时（${SECONDS} 秒），请重试或换独立直连模型`,
    empty: '后台模型没有返回内容，请重试一次或改用独立直连模型',
  },
}

export interface Question {
  config: ModelConfig
  system: string
  user: string
  signal?: AbortSignal
}

/** A model of the backend may write into `cwd`. */
export async function ask({ config, system, ...texts }: Question, dsh?: BackendClient, cwd?: string): Promise<string> {
  const { standalone = false, provider } = config
  if (!standalone && dsh && !provider) throw new Error('该后台模型缺少 provider 信息，请到大模型设置里重新选择一次')
  // What the user has made standalone is called directly, also where the backend knows the same model.
  const modelConfig = { ...config, standalone, fromHarness: !standalone }
  const question = {
    ...texts,
    system: `${system}\n\n${today()}`,
    modelConfig,
    dsh,
    cwd,
    timeoutMs: TOOL_AI_TIMEOUT,
    temperature: 0.2,
    texts: TEXTS,
  }
  try {
    return await askTwice(question)
  } catch (error) {
    texts.signal?.throwIfAborted()
    // Otherwise only the backend itself stops a question.
    const wasStopped = error instanceof AskError && error.cancelled
    throw wasStopped ? new Error(`${TEXTS.backend.failed}回答被中断，没有写完`) : error
  }
}

/** Some models say nothing at first. */
async function askTwice(question: Parameters<typeof askModel>[0]): Promise<string> {
  const { text } = await askModel(question).catch(error => {
    if (error instanceof AskError && error.retryable) return askModel(question)
    throw error
  })
  return text
}
