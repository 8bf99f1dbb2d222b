/**
 * A step with tools: the model calls functions round after round, gets the real results, and answers in the end.
 */

import { NO_MODEL_TEXT } from '../../shared/connections/chat-models'
import type { ChatAnswer } from '../connections/chat-models/chat-stream'
import { knownWindow } from './context-window'
import { Endpoint } from './endpoint'
import { maxToolRounds, toolResultCompactAfter, toolResultMaxChars } from './limits'
import { foldToolResults } from './messages'
import { offerOf } from './offer'
import { StepRun } from './step-run'
import { readCall, ToolCalls } from './tool-calls'
import type { ModelOutcome, ModelWork, StepFunctions } from './work'

const nothingOffered = (reason: string | undefined): string =>
  `本步没有可用的工具，任务无法执行${reason ? `：${reason}` : ''}。请到「其他接口 → 插件连接接口（MCP）」用「🔍 测试连接」确认服务可用（HTTP 地址只填 URL，不要带 POST），再重新运行任务。`

/**
 * Handed to foldToolResults with the results so far, once the step has gone through more than
 * foldAfter rounds.
 */
const KEPT_RESULTS = 6

/**
 * Each pass of the endless loop runs up to maxRounds rounds and then finishes, reminds the model
 * or resumes. A thrown error goes to recover; where that returns, the next pass goes on with the
 * same run, calls and loop, so results and the round count carry over.
 */
export async function runStandaloneStepWithTools(work: ModelWork, functions: StepFunctions): Promise<ModelOutcome> {
  const run = new StepRun(work)
  const { offered, idlePlugins = [] } = functions
  // Reported before the check for an empty offer, so that the failed connections are on record
  // even when the step ends right there.
  for (const { name, error } of idlePlugins) {
    run.push('tool/call', { name: 'mcp/connect', arguments: { plugin: name } })
    run.push('tool/result', { success: false, error: error || 'MCP 服务未提供任何工具' })
  }
  if (offered.length === 0) throw new Error(nothingOffered(idlePlugins.find(({ error }) => error)?.error))
  const { tools, notice } = offerOf(offered)
  if (notice) run.notify(notice)
  const calls = new ToolCalls(run, functions, toolResultMaxChars(work.settings))
  const loop = new ToolLoop(run, {
    endpoint: new Endpoint(run, {
      window: knownWindow(work, work.modelConfig),
      tools,
      results: calls.results,
    }),
    calls,
    maxRounds: maxToolRounds(work.settings),
    foldAfter: toolResultCompactAfter(work.settings),
  })
  /** Before it was reminded of what is lacking. */
  let answer = ''
  // The reply to the reminder goes only to the report; the outcome is the answer given before it.
  const keepAnswer = () => {
    work.report.reminded?.(run.answer)
    return finish(run, answer)
  }
  for (;;) {
    try {
      const isAnswered = await loop.runRounds()
      // Counts the results of the whole step, so a call in any earlier pass rules out the
      // reminder.
      const isIdle = isAnswered && calls.results.length === 0
      // A non-empty answer means that the reminder has been given, so it is given at most once.
      if (isIdle && answer) return keepAnswer()
      const reminder = isIdle && run.answer && work.reminder?.(run.answer)
      if (reminder) {
        answer = run.answer
        work.report.answered?.(answer)
        run.remind(reminder)
      } else if (isAnswered) return finish(run, loop.answer())
      else if (!run.canResume()) return finish(run, loop.limitReport(), true)
      else await run.resume(`因本步工具调用达到单轮上限（${loop.maxRounds} 次）`)
    } catch (error) {
      try {
        await run.recover(error, () => timeoutMessage(run))
      } catch (failure) {
        // Once the model has answered, a failure after the reminder doesn't cost that answer,
        // unless tools have since run or the step was aborted.
        if (!answer || calls.results.length > 0 || work.signal.aborted) throw failure
        return keepAnswer()
      }
    }
  }
}

/**
 * The text is also notified where nothing was written, as when it falls back on a tool result, and
 * for the limit report, which the model didn't write.
 */
function finish(run: StepRun, text: string, roundLimitHit = false): ModelOutcome {
  if (run.written === '' || roundLimitHit) run.notify(text)
  return run.finish(text, roundLimitHit)
}

const timeoutMessage = ({ reachedLimit, resumes }: StepRun): string =>
  `${reachedLimit}：本步已自动续接 ${resumes} 次仍未结束，已按超时停止本步。` +
  '（软件已尽力自动继续：每次超时都自动接着跑，无需人工点击；本次仍未跑完，通常是单次要求生成内容过多或接口持续缓慢所致。）' +
  '已保留已生成部分与中间产物，可点击「🔄 续接修改」继续，或拆分为多个小任务分次执行。'

interface Setup {
  endpoint: Endpoint
  calls: ToolCalls
  maxRounds: number
  foldAfter: number
}

class ToolLoop {
  readonly maxRounds: number
  private _rounds = 0
  /** What stands before this in the conversation was said before the step. */
  private readonly _begin: number

  constructor(
    private readonly _run: StepRun,
    private readonly _setup: Setup,
  ) {
    this.maxRounds = _setup.maxRounds
    // Taken before the first round adds messages; _lastRemark relies on it.
    this._begin = _run.messages.length
  }

  /** Answers whether the model has come to an end, within the number of rounds that it has. */
  async runRounds(): Promise<boolean> {
    for (let round = 0; round < this.maxRounds; round++) {
      const answer = await this._setup.endpoint.ask()
      if (answer.calls.length === 0) return true
      await this._carryOut(answer)
      this._rounds++
      // _rounds isn't reset when a pass ends, unlike round. With foldAfter at 8, folding begins
      // after the ninth round with calls and is repeated after each later one; 0 turns it off.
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
    return this._run.answer || this._lastRemark() || result || NO_MODEL_TEXT
  }

  limitReport(): string {
    const remark = this._lastRemark()
    return (
      `（\u26A0\uFE0F 任务执行到第 ${this.maxRounds} 轮工具调用（共执行 ${this._setup.calls.results.length} 次工具操作）时达到单步工具调用次数上限（${this.maxRounds} 次），任务可能尚未全部完成。` +
      '已生成/处理到哪一步、中间产物位于哪个目录，请查看上方过程记录；本步已判定失败（见红字错误），可点击「🔄 续接修改」让本步继续完成剩余工作，或把任务拆成更小的步骤后重试。）' +
      (remark ? `\n\n（模型最后说明：${remark.slice(-400)}）` : '')
    )
  }

  /**
   * Skips assistant messages without content, such as those that bear only calls, and gives ''
   * where none is left.
   */
  private _lastRemark(): string {
    const ownMessages = this._run.messages.slice(this._begin)
    const remark = ownMessages.findLast(message => message.role === 'assistant' && message.content)
    return remark?.content ?? ''
  }

  private async _carryOut(answer: ChatAnswer): Promise<void> {
    const read = answer.calls.map(readCall)
    // The calls join the conversation as readCall returned them, before any is carried out, so the
    // results come after the message that asked for them.
    this._run.addAnswer(
      answer,
      read.map(({ call }) => call),
    )
    // One after another, in the model's order: a later call may build on what an earlier one did.
    for (const call of read) await this._setup.calls.carryOut(call)
  }
}
