/**
 * Carries out what the model calls, one call after the other, and writes the real results into the conversation.
 */

import { parseObject } from '../../shared/json'
import { readToolResult } from '../../shared/tasks/tool-results'
import { jsonLike } from '../../system/exact-json'
import { readArguments } from '../../system/model-replies'
import { errorText, truncate } from '../../system/util'
import type { ToolCall } from '../connections/chat-models/chat-stream'
import { salvageToolArgs, type ToolArguments } from './built-in'
import { CancelledError, untilStopped } from './cancelled'
import { clipToolResult } from './cut-texts'
import { WHOLE_RESULT_MAX_CHARS } from './limits'
import type { ToolMessage, ToolResult } from './messages'
import { HOW_TO_READ } from './platform'
import type { StepRun } from './step-run'
import type { CallResult, StepFunctions } from './work'

/** Then the model is told to do something else. Its work may be finished, so only the next one ends the step. */
const MAX_SAME_FAILURES = 3
const PROGRESS_MS = 5000

/** In characters, for each member of a result. More than a script's output ever is. */
const LONGEST_RECORDED = 50_000

const CUT_CALL: CallResult = {
  success: false,
  message:
    '本次调用的参数不完整（通常是输出达到长度上限被截断），未执行。请缩短参数后重新完整调用；较长的内容请先用 save_file 分多次写入文件。',
}

const STOPPED_CALL: CallResult = { success: false, message: '任务已停止，这次调用没有执行' }

interface ReadCall {
  /** Its arguments are valid JSON, as providers want them back. */
  call: ToolCall
  args: ToolArguments
  /** They haven't arrived in full. */
  isCut: boolean
  /** Set when their text was no valid JSON. */
  salvaged?: { rawLen: number; keys: string[] }
}

/** Reads the arguments of a call as far as they arrived. */
export function readCall(call: ToolCall): ReadCall {
  const text = call.function.arguments
  const { object, cut } = readArguments(text || '{}')
  const args = object ?? salvageToolArgs(cut ?? {})
  return {
    call: withArguments(call, args),
    args,
    isCut: !object && text.includes('{'),
    ...(!parseObject(text || '{}') && { salvaged: { rawLen: text.length, keys: Object.keys(args) } }),
  }
}

function withArguments(call: ToolCall, { __salvaged, ...args }: ToolArguments): ToolCall {
  return { ...call, function: { ...call.function, arguments: jsonLike(call.function.arguments, args) } }
}

/** A step's events are saved again and again and sent to the page, and an interface may answer with megabytes. */
function forTheRecord(result: CallResult): CallResult {
  const members = Object.entries(result).map(([name, value]) => {
    const text = typeof value === 'string' ? value : (JSON.stringify(value) ?? '')
    return [name, text.length > LONGEST_RECORDED ? truncate(text, LONGEST_RECORDED) : value]
  })
  return Object.fromEntries(members)
}

export class ToolCalls {
  readonly results: ToolResult[] = []
  private readonly _failures = new Map<string, number>()

  constructor(
    private readonly _run: StepRun,
    private readonly _functions: StepFunctions,
    private readonly _maxResultChars: number,
  ) {}

  async carryOut({ call, args, isCut, salvaged }: ReadCall): Promise<void> {
    const run = this._run
    run.failIfStopped()
    const name = call.function.name || 'unknown'
    const fn = this._functions.callable.get(name)
    if (salvaged) run.push('tool/call-args-salvaged', { name, ...salvaged, isCut })
    const result = await this._recorded(name, args, fn?.changesOutside?.(args) === true, () => {
      if (run.work.signal.aborted) return STOPPED_CALL
      // What arrived of a text is worth saving; half a command isn't worth running.
      return isCut && name !== 'save_file' ? CUT_CALL : this._perform(call, args)
    })
    const failures = this._countFailures(name, args, result)
    const maxChars = fn?.answersWhole?.(args) ? WHOLE_RESULT_MAX_CHARS : this._maxResultChars
    this._writeBack(call.id, name, failures === MAX_SAME_FAILURES ? withWarning(name, result) : result, maxChars)
    if (failures > MAX_SAME_FAILURES) throw new Error(`已停止本步：${repeated(name, failures, result)}`)
  }

  /** The step's process has the call and its result. Of what can't be undone both are on the disk before anything follows. */
  private async _recorded(
    name: string,
    args: ToolArguments,
    changesOutside: boolean,
    work: () => CallResult | Promise<CallResult>,
  ): Promise<CallResult> {
    const stored = async () => changesOutside && (await this._run.work.report.stored?.())
    this._run.push('tool/call', { name, arguments: args, ...(changesOutside && { changesOutside }) })
    await stored()
    const result = await work()
    this._run.push('tool/result', forTheRecord(result))
    await stored()
    return result
  }

  private async _perform(
    { function: { name, arguments: written } }: ToolCall,
    args: ToolArguments,
  ): Promise<CallResult> {
    const fn = this._functions.callable.get(name)
    if (!fn) return { success: false, message: unknownFunction(name, this._functions) }
    try {
      return await (fn.label ? this._toolWithHeartbeat(fn.label, () => fn.run(args, written)) : fn.run(args, written))
    } catch (error) {
      if (error instanceof CancelledError) throw error
      // A call without a result would spoil the conversation.
      return { success: false, error: errorText(error) }
    }
  }

  /** Shows that a long call is still at work, and lets a stop end the wait for it. */
  private async _toolWithHeartbeat(label: string, work: () => Promise<CallResult>): Promise<CallResult> {
    let elapsed = 0
    const timer = setInterval(() => {
      elapsed += PROGRESS_MS / 1000
      this._run.push('tool/progress', { name: label, elapsed })
    }, PROGRESS_MS).unref()
    try {
      return await untilStopped(work(), this._run.work.signal)
    } finally {
      clearInterval(timer)
    }
  }

  private _writeBack(id: string, name: string, result: CallResult, maxChars: number): void {
    const content = clipToolResult(JSON.stringify(result), maxChars)
    const message: ToolMessage = { role: 'tool', tool_call_id: id, content }
    this._run.messages.push(message)
    this.results.push({ message, name, chars: content.length, folded: false })
  }

  /** How often this very call has failed since one has succeeded. */
  private _countFailures(name: string, args: ToolArguments, result: CallResult): number {
    if (!readToolResult(result).failed) {
      this._failures.clear()
      return 0
    }
    const key = `${name}|${JSON.stringify(args)}`
    const count = (this._failures.get(key) ?? 0) + 1
    this._failures.set(key, count)
    return count
  }
}

const repeated = (name: string, count: number, { message, error }: CallResult): string =>
  `「${name}」用完全相同的参数连续失败 ${count} 次（同样的调用重试不会有不同结果），继续重试只会消耗 token。` +
  `最后一条真实报错：${(message || error || '（无报错文本）').slice(0, 400)}。` +
  '请如实把这条报错交给用户，并换一种完全不同的做法（例如改用 run_script 执行现成脚本、改用输出目录内的其它路径、' +
  '把 .doc 另存为 .docx/.pdf 后再处理），不要再次重复同一调用。'

const withWarning = (name: string, result: CallResult): CallResult & { warning: string } => ({
  ...result,
  warning: `${repeated(name, MAX_SAME_FAILURES, result)}再次重复会终止本步；若本步成果已经完成，请直接给出回答。`,
})

const unknownFunction = (name: string, { offered }: StepFunctions): string => {
  const names = offered.map(({ definition }) => definition.function.name)
  return (
    `未知工具「${name}」：本步没有这个名字的函数；read_file、read、write_file 等凭记忆写出的名字在这里都不存在。` +
    `本步可用工具：${(names.length > 0 ? names : ['save_file', 'run_script']).join(' / ')}。` +
    '参数说明：save_file 为 path、content 与可选的 append；run_script 只有 script（本机已存在脚本的绝对路径）、args 与 cwd；call_http_api 为 method、path 与 body。' +
    `${HOW_TO_READ}。请立即改用正确的函数名与参数，不要再用不存在的名字重试。`
  )
}
