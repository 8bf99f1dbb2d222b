/**
 * A step with tools: the model calls functions round after round, gets the real results, and answers in the end.
 */
import { estimateTokens } from '../../util'
import type { RunContext } from '../context'
import type { FunctionDefinition } from '../dependencies'
import {
  contextLimitFromError,
  getContextWindow,
  learnContextWindow,
  maxToolRounds,
  toolResultCompactAfter,
  toolResultMaxChars,
} from './budget'
import type { ChatAnswer } from './chat-stream'
import { httpErrorMessage } from './error-hints'
import { stepFunctions } from './functions'
import type { StandaloneStep } from './index'
import { foldToolResults, messagesTokens, shrinkMessages } from './messages'
import { closingNote } from './resume'
import { StepRun } from './step-run'
import { readCall, ToolCalls } from './tool-calls'

const NOTHING_OFFERED =
  '本步没有可用的工具，任务无法执行。请到「其他接口 → 插件连接接口（MCP）」用「🔍 测试连接」确认服务可用（HTTP 地址只填 URL，不要带 POST），再重新运行任务。'

/** Above the first share of the window older content is shortened, above the second no request is sent. */
const [FULL, OVERFLOWING] = [0.85, 0.95]
const MAX_LEARNED_WINDOWS = 2
const KEPT_RESULTS = 6

/** What is asked of an endpoint, and what is tried in turn when it refuses a parameter. */
const MODES = [{ stream: true, stream_options: { include_usage: true } }, { stream: true }, {}]
const PARAMETER_REFUSED =
  /stream_options|include_usage|stream|unexpected|unknown|extra field|not support|unsupported|parameter|argument/i

export async function runToolStep(context: RunContext, inputs: StandaloneStep): Promise<string> {
  const run = new StepRun(context, inputs)
  const functions = stepFunctions(context, inputs)
  if (functions.offered.length === 0) throw new Error(NOTHING_OFFERED)
  const loop = new ToolLoop(run, {
    definitions: functions.offered.map(({ definition }) => definition),
    // The limits are read once: a change of the settings doesn't touch a step that runs.
    calls: new ToolCalls(run, functions, toolResultMaxChars(context)),
    maxRounds: maxToolRounds(context),
    foldAfter: toolResultCompactAfter(context),
    window: await getContextWindow(context, inputs.modelConfig),
  })
  for (;;) {
    try {
      const isAnswered = await loop.runRounds()
      if (isAnswered) return finish(run, loop.answer())
      if (!run.canResume()) {
        inputs.step._roundLimitHit = true
        return finish(run, loop.limitReport())
      }
      await run.resume(`因本步工具调用达到单轮上限（${loop.maxRounds} 次）`)
    } catch (error) {
      await run.recover(error, () => timeoutMessage(run.resumes))
    }
  }
}

function finish(run: StepRun, text: string): string {
  const { _roundLimitHit } = run.inputs.step
  if (run.written === '' || _roundLimitHit) run.notify(text)
  run.finish(text)
  return run.resumes > 0 && !_roundLimitHit ? text + closingNote(run.resumes) : text
}

const timeoutMessage = (resumes: number): string =>
  `请求超时（20 分钟）或已中断：本步已自动续接 ${resumes} 次仍未结束，已按超时停止本步。` +
  '（软件已尽力自动继续：每次超时都自动接着跑，无需人工点击；本次仍未跑完，通常是单次要求生成内容过多或接口持续缓慢所致。）' +
  '已保留已生成部分与中间产物，可点击「🔄 续接修改」继续，或拆分为多个小任务分次执行。'

interface Setup {
  definitions: FunctionDefinition[]
  calls: ToolCalls
  maxRounds: number
  foldAfter: number
  window: number
}

class ToolLoop {
  readonly maxRounds: number
  private _window: number
  private _learnedWindows = 0
  private _rounds = 0
  /** Where in the written text the current answer began; it may be continued after an interruption. */
  private _answerStart = 0
  /** What stands before this in the conversation was said before the step. */
  private readonly _begin: number
  private readonly _definitionTokens: number

  constructor(
    private readonly _run: StepRun,
    private readonly _setup: Setup,
  ) {
    this.maxRounds = _setup.maxRounds
    this._window = _setup.window
    this._begin = _run.messages.length
    this._definitionTokens = estimateTokens(JSON.stringify(_setup.definitions))
  }

  /** Answers whether the model has come to an end, within the number of rounds that it has. */
  async runRounds(): Promise<boolean> {
    for (let round = 0; round < this.maxRounds; round++) {
      const answer = await this._ask()
      if (answer.calls.length === 0) return true
      await this._carryOut(answer)
      this._answerStart = this._run.written.length
      this._rounds++
      if (this._setup.foldAfter > 0 && this._rounds > this._setup.foldAfter) {
        foldToolResults(this._setup.calls.results, KEPT_RESULTS)
      }
    }
    this._run.failIfStopped()
    return false
  }

  /** The model's answer; when it had nothing more to say, its last remark or result. */
  answer(): string {
    const result = this._setup.calls.results.at(-1)?.message.content
    return this._run.written.slice(this._answerStart) || this._lastRemark() || result || '（模型未输出文本）'
  }

  limitReport(): string {
    const remark = this._lastRemark()
    return (
      `（\u26A0\uFE0F 任务执行到第 ${this.maxRounds} 轮工具调用（共执行 ${this._setup.calls.results.length} 次工具操作）时达到单步工具调用次数上限（${this.maxRounds} 次），任务可能尚未全部完成。` +
      '已生成/处理到哪一步、中间产物位于哪个目录，请查看上方过程记录；本步已判定失败（见红字错误），可点击「🔄 续接修改」让本步继续完成剩余工作，或把任务拆成更小的步骤后重试。）' +
      (remark ? `\n\n（模型最后说明：${remark.slice(-400)}）` : '')
    )
  }

  private _lastRemark(): string {
    const ownMessages = this._run.messages.slice(this._begin)
    const remark = ownMessages.findLast(message => message.role === 'assistant' && message.content)
    return remark?.content ?? ''
  }

  private async _carryOut({ text, calls, finishReason }: ChatAnswer): Promise<void> {
    const read = calls.map(readCall)
    this._run.messages.push({ role: 'assistant', content: text || null, tool_calls: read.map(({ call }) => call) })
    for (const call of read) await this._setup.calls.carryOut(call, finishReason === 'length')
  }

  /** Gets the model's next answer, also from endpoints that take less than is known of them. */
  private async _ask(): Promise<ChatAnswer> {
    for (;;) {
      this._makeRoom()
      const { response, refusal } = await this._send()
      if (response.ok) {
        const answer = await this._run.read(response)
        if (answer.calls.length === 0 || answer.finishReason !== 'length') this._run.failIfCut(answer)
        return answer
      }
      this._adapt(response.status, refusal)
    }
  }

  private async _send(): Promise<{ response: Response; refusal: string }> {
    const offer = { tools: this._setup.definitions, tool_choice: 'auto' }
    for (let mode = 0; ; mode++) {
      const response = await this._run.post({ ...offer, ...MODES[mode] })
      if (response.ok) return { response, refusal: '' }
      const refusal = await response.text().catch(() => '')
      const isParameter = [400, 422].includes(response.status) && PARAMETER_REFUSED.test(refusal)
      if (!isParameter || mode === MODES.length - 1) return { response, refusal }
    }
  }

  /** Learns the real window from a refusal, or fails with it. */
  private _adapt(status: number, refusal: string): void {
    const { context, inputs } = this._run
    const { modelConfig } = inputs
    const limit = status === 400 || status === 413 ? contextLimitFromError(refusal) : 0
    if (!limit || this._learnedWindows === MAX_LEARNED_WINDOWS) {
      const { baseURL } = modelConfig
      throw new Error(
        httpErrorMessage({ status, body: refusal || '请求失败', baseURL, withTools: true, window: limit }),
      )
    }
    this._learnedWindows++
    this._window = learnContextWindow(context, modelConfig, limit) || limit
    const folded = this._shrink()
    this._run.notify(
      `\n（接口提示上下文超限：已自动识别该模型真实窗口为 ${this._window} token，本步已按其重算预算` +
        `${folded > 0 ? `、折叠 ${folded} 条较早的工具结果` : ''}，正在重试…）\n`,
    )
  }

  /** A request that is bound to be refused is never sent. */
  private _makeRoom(): void {
    const used = () => messagesTokens(this._run.messages, this._definitionTokens)
    if (used() > FULL * this._window) {
      const folded = this._shrink()
      if (folded > 0) {
        this._run.notify(
          `\n（上下文已接近该模型窗口上限：已折叠 ${folded} 条较早的工具结果以腾出空间，最近的结果仍然保留）\n`,
        )
      }
    }
    const left = used()
    if (left <= OVERFLOWING * this._window) return
    throw new Error(
      `本步上下文已达该模型（${this._run.inputs.modelConfig.model}）窗口上限：约 ${left} token / 上限 ${this._window} token，` +
        '即使折叠历史工具结果也不够，继续发送只会被接口拒绝。' +
        '请改用上下文窗口更大的模型，或把任务拆成更小的步骤分次执行；长文档建议先放入本地知识库，用检索方式引用关键片段（不要整篇塞进任务输入）。',
    )
  }

  private _shrink(): number {
    return shrinkMessages(this._run.messages, this._setup.calls.results, this._window)
  }
}
