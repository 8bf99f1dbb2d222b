/** A tool of a plug-in is called over the connection that the runner's steps use. */
import type { ToolInvokeResult, ToolRecord, ToolValues } from '../../shared/tools'
import type { McpCallResult } from '../connections/external/mcp/sessions'
import { cut, failure } from './call'

export type McpInvoke = (pluginId: string, tool: string, params: ToolValues, folder?: string) => Promise<McpCallResult>

export async function callMcp(
  tool: ToolRecord,
  params: ToolValues,
  invoke: McpInvoke | undefined,
  folder: string | undefined,
): Promise<ToolInvokeResult> {
  if (!invoke) return failure('MCP 工具调用通道未就绪（请在【其他接口】确认该 MCP 插件测试连接通过后重试）')
  const outsideName = (key: string) => tool.params.find(({ name }) => name === key)?.orig ?? key
  const args = Object.fromEntries(Object.entries(params).map(([key, value]) => [outsideName(key), value]))
  const answer = await invoke(tool.mcp?.pluginId ?? '', tool.mcp?.toolName ?? '', args, folder)
  if (answer.success !== false) return { success: true, result: answer.result ?? answer }
  return failure(answer.error || cut(answer.result ?? '') || 'MCP 工具调用失败')
}
