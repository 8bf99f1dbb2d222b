/** Calls under way, each by its tool's way to run. The quit ends them all. */
import type { ToolInvokeResult, ToolRecord, ToolValues } from '../../shared/tools'
import { failure, type InvokeContext } from './call'
import { callHttp } from './http-call'
import { callMcp, type McpInvoke } from './mcp-call'
import { declaredValues, underOwnNames } from './param-schema'
import { refuseWiderDeletion } from './required-values'
import { callScript, type ScriptSurroundings } from './script-call'

interface CallMeans {
  mcpInvoke(): McpInvoke | undefined
  surroundings(): ScriptSurroundings
}

export class RunningCalls {
  private _hasQuit = false
  /** Scripts and requests, each with what ends it. The connections of plug-ins are others' to end. */
  private readonly _running = new Map<AbortController, Promise<unknown>>()

  constructor(private readonly _means: CallMeans) {}

  /** Fails for a call that must not leave as it is. */
  async run(tool: ToolRecord, given: ToolValues, context: InvokeContext): Promise<ToolInvokeResult> {
    // In the test bench a person sees which fields are empty.
    if (context.source !== 'test') refuseWiderDeletion(tool, underOwnNames(tool.params, given))
    const params = declaredValues(tool, given)
    const { workDir, filesDir, signal } = context
    if (tool.runtime === 'mcp') {
      return callMcp(tool, params, this._means.mcpInvoke(), { folder: workDir || filesDir, signal })
    }
    if (tool.runtime === 'http')
      return this._untilQuit(signal, stop => callHttp(tool, params, { ...context, signal: stop }))
    if (tool.runtime !== 'node') return failure(`未知的工具运行方式：${tool.runtime}`)
    return this._untilQuit(signal, stop =>
      callScript(tool, params, { ...context, signal: stop }, this._means.surroundings()),
    )
  }

  /** Ends every script and request, and starts none any more. */
  async end(): Promise<void> {
    this._hasQuit = true
    for (const stop of this._running.keys()) stop.abort()
    await Promise.allSettled(this._running.values())
  }

  private _untilQuit(
    signal: AbortSignal | undefined,
    start: (stop: AbortSignal) => Promise<ToolInvokeResult>,
  ): Promise<ToolInvokeResult> {
    const ending = new AbortController()
    const end = () => ending.abort()
    if (this._hasQuit || signal?.aborted) end()
    // Flows make hundreds of calls a second, and `AbortSignal.any` would be half of what a round of theirs costs.
    signal?.addEventListener('abort', end)
    const call = start(ending.signal)
    this._running.set(ending, call)
    return call.finally(() => {
      signal?.removeEventListener('abort', end)
      this._running.delete(ending)
    })
  }
}
