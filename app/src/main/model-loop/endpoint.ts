/**
 * Gets answers from endpoints of which little is known: they may take a shorter conversation than others, and tell so
 * only when they refuse a request.
 */
import { estimateTokens } from '../../system/util'
import type { ChatAnswer } from '../connections/chat-models/chat-stream'
import { cutAnswerMessage, httpErrorMessage } from '../connections/chat-models/error-messages'
import { kindOfRefusal, ModelFailure } from '../connections/chat-models/failure'
import type { ChatRequest } from '../connections/chat-models/refusals'
import { ctxLimitFromErrorText, learnContextWindow } from './context-window'
import { messagesTokens, shrinkMessages, type ToolResult } from './messages'
import type { StepRun } from './step-run'
import type { FunctionDefinition } from './work'

/** Above the first share of the window older content is shortened, above the second no request is sent. */
const [FULL, OVERFLOWING] = [0.85, 0.95]
const MAX_LEARNED_WINDOWS = 2

/** How an answer is asked for that may hold calls. */
export const withTools = (tools: readonly FunctionDefinition[]): Partial<ChatRequest> => ({
  tools,
  tool_choice: 'auto',
  stream: true,
  stream_options: { include_usage: true },
})

interface Offer {
  /** In tokens. */
  window: number
  /** None for a model that only answers. */
  tools?: readonly FunctionDefinition[]
  /** What calls of these have brought so far. */
  results?: readonly ToolResult[]
}

export class Endpoint {
  private _window: number
  private _learnedWindows = 0
  private _wasSilent = false
  private readonly _parameters: Partial<ChatRequest>
  private readonly _toolsTokens: number
  private readonly _results: readonly ToolResult[]

  constructor(
    private readonly _run: StepRun,
    { window, tools = [], results = [] }: Offer,
  ) {
    this._window = window
    this._results = results
    this._toolsTokens = tools.length > 0 ? estimateTokens(JSON.stringify(tools)) : 0
    this._parameters = tools.length > 0 ? withTools(tools) : { stream: true }
  }

  /** The model's answer to the conversation as it stands. */
  async ask(): Promise<ChatAnswer> {
    for (;;) {
      this._makeRoom()
      const response = await this._run.post(this._parameters)
      if (response.ok) {
        const answer = await this._run.read(response).catch(error => this._run.waitIfBusy(error))
        if (!answer || this._isSilence(answer)) continue
        // Of calls that were cut, those that are complete can still be carried out.
        if (answer.calls.length === 0 || answer.finishReason !== 'length') this._run.failIfCut(answer)
        return answer
      }
      await this._adapt(response.status, await response.text())
    }
  }

  /** Some models say nothing now and then, also in the middle of their work. They are asked once more. */
  private _isSilence({ text, calls, finishReason }: ChatAnswer): boolean {
    const isSilent = text.trim() === '' && calls.length === 0 && !cutAnswerMessage(finishReason)
    this._wasSilent = isSilent && !this._wasSilent
    return this._wasSilent
  }

  /** Learns from a refusal what the endpoint wants, or fails with it. */
  private async _adapt(status: number, refusal: string): Promise<void> {
    const { work } = this._run
    const { modelConfig } = work
    const limit = status === 400 || status === 413 ? ctxLimitFromErrorText(refusal) : 0
    if (!limit || this._learnedWindows === MAX_LEARNED_WINDOWS) {
      const { baseURL } = modelConfig
      const withTools = this._toolsTokens > 0
      const message = httpErrorMessage({ status, body: refusal || '请求失败', baseURL, withTools, window: limit })
      throw new ModelFailure(message, limit ? 'refused' : kindOfRefusal(status, refusal))
    }
    this._learnedWindows++
    this._window = learnContextWindow(work, modelConfig, limit) || limit
    // Numbers weigh more than estimates say. What was refused must shrink, even if it seems to fit.
    const used = this._used()
    const room = used > this._window ? this._window : 0.7 * used
    await this._run.recompose()
    const folded = this._shrink(room)
    this._run.notify(
      `\n（接口提示上下文超限：已自动识别该模型真实窗口为 ${this._window} token，本步已按其重算预算` +
        `${folded > 0 ? `、折叠 ${folded} 条较早的工具结果` : ''}，正在重试…）\n`,
    )
  }

  /** A request that is bound to be refused is never sent. */
  private _makeRoom(): void {
    if (this._used() > FULL * this._window) {
      const folded = this._shrink()
      if (folded > 0) {
        this._run.notify(
          `\n（上下文已接近该模型窗口上限：已折叠 ${folded} 条较早的工具结果以腾出空间，最近的结果仍然保留）\n`,
        )
      }
    }
    const left = this._used()
    if (left <= OVERFLOWING * this._window) return
    throw new Error(
      `本步上下文已达该模型（${this._run.work.modelConfig.model}）窗口上限：约 ${left} token / 上限 ${this._window} token，` +
        '即使折叠历史工具结果也不够，继续发送只会被接口拒绝。' +
        '请改用上下文窗口更大的模型，或把任务拆成更小的步骤分次执行；长文档建议先放入本地知识库，用检索方式引用关键片段（不要整篇塞进任务输入）。',
    )
  }

  private _used(): number {
    return messagesTokens(this._run.messages, this._toolsTokens)
  }

  private _shrink(window = this._window): number {
    return shrinkMessages(this._run.messages, this._results, window)
  }
}
