/** What batch work asks, such as the extraction of triples: a question (`question.ts`) with its words and limits. */

import type { ModelConfig } from '../../shared/connections/chat-models'
import { isCalledDirectly } from './chat-models/chat-request'
import { refusalMessage } from './chat-models/error-messages'
import { isSpent } from './chat-models/provider-words'
import { AskError, askModel, type Question, type QuestionTexts, type Reply } from './question'

const DEFAULT_TIMEOUT_MS = 180_000
const DEFAULT_MAX_TOKENS = 2000

/**
 * Callers may leave out everything but the model, which may be null. The texts aren't theirs to
 * give.
 */
type BatchQuestion = Partial<Omit<Question, 'modelConfig' | 'texts'>> & { modelConfig: ModelConfig | null }

export async function askOnce(question: BatchQuestion): Promise<Reply> {
  const { modelConfig, system = '', user = '', temperature, maxTokens } = question
  if (!modelConfig?.model) throw new AskError('未选择可用的模型配置，请先在「大模型」页添加并激活一个模型')
  // Only a standalone model needs its own key; a routed one passes and is left to the backend.
  if (modelConfig.standalone && !modelConfig.apiKey && !isCalledDirectly(modelConfig)) {
    throw new AskError(
      `模型「${modelConfig.name || modelConfig.model}」还没填密钥，无法直连调用：请到「设置 → 大模型」补上密钥，或改选其它模型`,
    )
  }
  // Missing, 0 and what isn't a number all give the default, here and for the token limit.
  const timeoutMs = Number(question.timeoutMs) || DEFAULT_TIMEOUT_MS
  // The question is spread first, so that the values settled here replace those that came in raw
  // or undefined.
  return askModel({
    ...question,
    modelConfig,
    system,
    user,
    timeoutMs,
    temperature: typeof temperature === 'number' ? temperature : 0,
    maxTokens: Number(maxTokens) || DEFAULT_MAX_TOKENS,
    texts: textsFor(timeoutMs),
  })
}

/**
 * Used only when the refusal brings no hint of its own and `isSpent` doesn't hold for it. Other
 * statuses get none.
 */
const HINTS: Record<number, string> = {
  401: 'HTTP 401 通常表示密钥未被识别，请检查该模型密钥是否完整、无空格',
  429: '触发限流，请降低并发或稍后重试',
}

/**
 * Closes the three texts about replies without an answer, whose errors are marked as retryable.
 */
const KEY_IS_FINE = '（不是密钥问题，会自动重试一次）'

function textsFor(timeoutMs: number): QuestionTexts {
  // Rounded to whole seconds: 180000 ms read as 180, 600 as 1.
  const timedOut = `模型调用超时（${Math.round(timeoutMs / 1000)} 秒），可减少单次文本量后重试`
  return {
    failed: reason => `模型调用失败：${reason}`,
    refused: (status, refusal, hint) =>
      refusalMessage(status, refusal, hint || (isSpent(refusal) ? '' : HINTS[status])),
    timedOut,
    // The first 300 characters are enough to recognise a web page or a proxy's notice.
    notAnAnswer: body => `模型返回内容无法解析为 JSON：${body.slice(0, 300)}`,
    empty: `这次接口返回了空内容${KEY_IS_FINE}`,
    onlyThoughts: `这次模型的思考内容占满了输出上限，正文没来得及输出${KEY_IS_FINE}`,
    backend: {
      missing: '后台模型不可用（未连接 DSH 后台），请改用「独立直连」模型',
      noSession: '无法创建抽取会话：',
      noSessionId: '抽取会话创建失败（未返回 sessionId）',
      failed: '后台抽取失败：',
      timedOut,
      toolCalled: '后台模型试图调用本机工具（已自动中止这次抽取），请改用「独立直连」模型',
      empty: `这次后台模型没有输出内容（可能是思考链占满输出、或空响应）${KEY_IS_FINE}`,
    },
  }
}
