/** The model call that answers a question about a task. It shares nothing with the task's own conversation. */

import type { ModelConfig } from '../../../shared/connections/chat-models'
import { bilingual, today, wantedLanguage, withLanguageRule } from '../../../system/user-language'
import type { BackendClient } from '../../connections/backend/dsh-client'
import type { OnDelta } from '../../connections/chat-models/chat-stream'
import { refusalMessage } from '../../connections/chat-models/error-messages'
import { askModel } from '../../connections/question'
import { ASK_TIMEOUT_MS } from '../limits'

/**
 * Built anew for each question, since the fourth rule depends on the user's language at that
 * moment.
 */
const askSystemPrompt = (): string =>
  [
    '你是「任务进展助手」，负责向用户解释一个正在执行的自动化任务此刻的进展与原因。',
    '回答规则（必须遵守）：',
    '1. 只依据下面给出的【实时进展快照】回答，绝不编造快照里没有的事实。',
    '2. 先用一句话直接回答“现在在哪一步、正在做什么”，再给出依据（最近的工具调用、已输出字数、已用时间、是否在等待确认），最后说明“你可以怎么做”。',
    '3. 若快照显示长时间没有新动作，给出可能的原因（模型在生成长内容、脚本在执行、接口较慢、确认弹窗在等待）及其依据，并说明这只是根据快照作出的推断。',
    `4. 使用${bilingual('简体中文', '用户所用语言')}，条理清楚，不要客套，不超过 300 字。`,
    '5. 你不能操作任务：不得调用工具，不得读写文件，不得声称“我已经帮你继续/停止”；你只负责解读和建议。',
    '6. 信息不足时，直接说明“快照中看不到”，并告诉用户该点哪里查看。',
  ].join('\n')

/**
 * Used for a 401 only, and only where the refusal brings no hint of its own.
 */
const KEY_HINT =
  'HTTP 401 通常表示密钥未被识别，请检查该模型密钥是否完整、无空格；智谱普通按量地址与编码套餐地址的密钥不可混用'

export interface ProgressQuestion {
  dsh: BackendClient
  model: ModelConfig
  snapshot: string
  question: string
  signal: AbortSignal
  onDelta: OnDelta
}

/**
 * Serves both ways of asking, the direct connection and the backend.
 */
const NO_CONTENT = '模型没有返回任何内容，请重试；若持续如此，请检查该模型的密钥/额度是否正常。'

/** Answers the whole text, which may hold more than was streamed. */
export async function answerQuestion({ model, snapshot, question, ...asked }: ProgressQuestion): Promise<string> {
  // The backend client, the signal and `onDelta` go through untouched in `asked`. The rule about
  // language is given twice, with the system prompt and again after the question, so it also
  // stands behind a long snapshot in whatever language that is.
  const { text } = await askModel({
    ...asked,
    modelConfig: model,
    system: withLanguageRule(`${askSystemPrompt()}\n${today()}`),
    user:
      `【实时进展快照】（由软件从正在执行的任务中直接读取，只读，不打扰任务）\n${snapshot}\n\n【用户提问】\n${question}\n\n` +
      withLanguageRule(`请按规则用${wantedLanguage()}回答（≤300 字，先结论后依据后建议；不要调用任何工具）。`),
    timeoutMs: ASK_TIMEOUT_MS,
    patienceMs: ASK_TIMEOUT_MS,
    texts: {
      // With `hasBegun` set the reason stands alone. Otherwise it is wrapped in a note that the
      // question was a separate call and the task is still running.
      failed: (reason, hasBegun) =>
        hasBegun ? reason : `问答请求失败：${reason}（该问答为独立调用，任务仍在正常执行）`,
      refused: (status, refusal, hint) => refusalMessage(status, refusal, hint || (status === 401 ? KEY_HINT : '')),
      empty: NO_CONTENT,
      onlyThoughts: '模型没有返回任何内容，只有思考过程。请重试，或换一个模型。',
      backend: {
        missing: '平台后台未连接，请改用独立直连模型提问；任务本身不受影响。',
        noSession: '无法创建问答会话：',
        noSessionId: '问答会话创建失败（未返回 sessionId）',
        failed: '后台问答失败：',
        timedOut: `问答超时（${Math.round(ASK_TIMEOUT_MS / 1000)} 秒）：后台模型未在限定时间内返回，请重试或改用独立直连模型。任务本身不受影响。`,
        toolCalled:
          '后台模型试图调用本机工具（已自动中止这次问答）。问进展只做“只读解读”，请改用独立直连模型提问；任务本身不受影响。',
        empty: NO_CONTENT,
      },
    },
  })
  // `runAsk` compares this with what was streamed: if no text came in pieces, it sends the whole
  // as a single one.
  return text
}
