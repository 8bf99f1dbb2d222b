/** A plug-in's tools for the import dialog, over the connection that steps use. */
import type { McpToolListing } from '../../shared/connections/external'
import type { RunContext } from './context'

/**
 * The id is checked before the client is asked, so an unknown plug-in or a resource of another
 * kind fails with a message the user can act on.
 */
export async function listMcpTools({ deps, mcpClients }: RunContext, id: string): Promise<McpToolListing> {
  const plugin = deps.external.resolveRef(id)
  if (!plugin) throw new Error('所选 MCP 插件不存在，请先到「其他接口」登记并测试连接')
  if (plugin.kind !== 'mcp') throw new Error('所选资源不是 MCP 插件')
  const tools = await mcpClients.tools(id)
  // Descriptions are cut to 600 UTF-16 units; a plug-in without a transport gets ''.
  return {
    plugin: { id, name: plugin.name, transport: plugin.transport ?? '' },
    tools: tools.map(({ name, description, inputSchema, isReadOnly }) => ({
      name,
      description: description.slice(0, 600),
      schema: inputSchema,
      isReadOnly,
    })),
  }
}
