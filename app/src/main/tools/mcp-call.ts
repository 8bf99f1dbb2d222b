/** A tool of a plug-in is called over the connection that the runner's steps use. */
import { outsideName, type ToolInvokeResult, type ToolRecord, type ToolValues } from '../../shared/tools'
import { afterSending } from '../../system/lost-answer'
import type { McpCallResult } from '../connections/external/mcp/sessions'
import { pluginRefusal } from '../model-loop/outside-calls'
import { cut, failure, STOPPED } from './call'

/**
 * `callMcp` reads `success: false` as a failure, but doesn't catch a rejection: that one passes on
 * to its caller.
 */
export type McpInvoke = (
  pluginId: string,
  tool: string,
  params: ToolValues,
  folder?: string,
  stop?: AbortSignal,
) => Promise<McpCallResult>

export async function callMcp(
  tool: ToolRecord,
  params: ToolValues,
  invoke: McpInvoke | undefined,
  { folder, signal }: { folder?: string; signal?: AbortSignal },
): Promise<ToolInvokeResult> {
  if (!invoke) return failure('MCP 工具调用通道未就绪（请在【其他接口】确认该 MCP 插件测试连接通过后重试）')
  // Declared keys leave under the service's names. A key that isn't declared is passed on as well,
  // not dropped.
  const nameOf = (key: string) => outsideName(tool.params.find(({ name }) => name === key) ?? { name: key })
  const args = Object.fromEntries(Object.entries(params).map(([key, value]) => [nameOf(key), value]))
  const call = invoke(tool.mcp?.pluginId ?? '', tool.mcp?.toolName ?? '', args, folder, signal)
  const answer = await orStopped(call, signal)
  // Only an explicit `false` is a failure. An answer without `result` is handed on whole.
  if (answer.success !== false) {
    const name = tool.mcp?.toolName ?? ''
    const refusal = pluginRefusal({ ...tool.mcp, name }, answer.result)
    return { success: true, result: answer.result ?? answer, refusal }
  }
  const { error, result = '', mayBeDone } = answer
  return failure(error || cut(result) || 'MCP 工具调用失败', mayBeDone && { mayBeDone })
}

/** A plug-in can't be told to stop, so nobody waits for its answer any longer. */
function orStopped(call: Promise<McpCallResult>, signal: AbortSignal | undefined) {
  const gone = new AbortController()
  const stopped = new Promise<McpCallResult>(resolve => {
    // A stop resolves instead of rejecting, so it takes the same way through `callMcp` as a
    // failure that the plug-in reports.
    const stop = () => resolve({ success: false, ...afterSending('tools/call', STOPPED) })
    // A signal that is already aborted fires no further event.
    if (signal?.aborted) stop()
    signal?.addEventListener('abort', stop, { signal: gone.signal })
  })
  // Takes the listener off the signal, which may outlive this call and would otherwise gather one
  // for each.
  return Promise.race([call, stopped]).finally(() => gone.abort())
}
