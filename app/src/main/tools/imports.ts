/** The definitions of tools that come from elsewhere: from a plug-in, from a document, or as a bare declaration. */

import { isWebAddress, withoutEndSlash } from '../../shared/addresses'
import { isRecord } from '../../shared/json'
import { DESC_MAX, TOOL_NAME_MAX, type ToolDefinition, type ToolParam, type ToolRecord } from '../../shared/tools'
import { bilingual } from '../../system/user-language'
import { asText, trimmed } from '../../system/util'
import { readPasted, schemaToParams } from './outside-params'
import { STUB_MARKS } from './records'
import { methodOf } from './validation'

/**
 * No field is demanded by the type. `mcpDefinition` itself refuses input without a plug-in id or a
 * tool name, and falls back for the name, the description and the schema.
 */
export interface McpImport {
  pluginId?: string
  pluginName?: string
  toolName?: string
  name?: string
  description?: string
  schema?: unknown
  isReadOnly?: boolean
}

/**
 * `server` wins over `baseUrl` and `desc` over `description`, where an empty one counts as absent.
 * `params`, `headers`, `resultPath`, `bodyType` and `answer` go into the definition as they come.
 */
export interface OpenApiImport {
  baseUrl?: string
  method?: string
  path?: string
  name?: string
  desc?: string
  description?: string
  params?: ToolParam[]
  headers?: Record<string, string>
  resultPath?: string
  bodyType?: string
  answer?: Record<string, unknown>
  server?: string
  basePath?: string
}

/**
 * Builds and checks only; saving is up to `ToolsService`. It throws where ids are missing or the
 * tool is already in `registry`.
 */
export function mcpDefinition(input: McpImport, registry: readonly ToolRecord[]): ToolDefinition {
  const pluginId = trimmed(input.pluginId)
  const toolName = trimmed(input.toolName)
  if (!pluginId || !toolName) throw new Error('请选择 MCP 插件与要导入的工具')
  // Plug-in and tool name together decide, not the name shown to the user. So a renamed import
  // still counts as a duplicate, and a tool of the same name in another plug-in doesn't.
  if (
    registry.some(({ runtime, mcp }) => runtime === 'mcp' && mcp?.pluginId === pluginId && mcp.toolName === toolName)
  ) {
    throw new Error(`该工具（${toolName}）已经导入过了，不用重复导入`)
  }
  const inputSchema = isRecord(input.schema) ? input.schema : { type: 'object', properties: {} }
  // A name of nothing but blanks gets past the inner `||` and is empty once trimmed; the outer one
  // then takes the tool's own name.
  return {
    name: trimmed(input.name || toolName).slice(0, TOOL_NAME_MAX) || toolName,
    desc: descSummary(input.description, toolName, input.pluginName).slice(0, DESC_MAX),
    runtime: 'mcp',
    params: schemaToParams(inputSchema),
    mcp: { pluginId, toolName, inputSchema, isReadOnly: input.isReadOnly },
    kind: 'external',
    source: 'import-mcp',
    note: `从 MCP 插件「${input.pluginName || pluginId}」导入`,
  }
}

/** A word or two don't tell a model when to call the tool. */
function descSummary(description: unknown, toolName: string, pluginName?: string): string {
  // Runs of blanks shrink before the length is taken, so padding doesn't count. 「查库存」 has 3
  // characters and is put in brackets behind a sentence that names plug-in and tool; an empty text
  // leaves no brackets.
  const text = trimmed(description).replace(/\s+/g, ' ')
  if (text.length >= 12) return text
  return `调用外部 MCP 插件「${pluginName || '未命名插件'}」的工具 ${toolName}${text && `（${text}）`}`
}

export function openApiDefinition(input: OpenApiImport): ToolDefinition {
  const { params, headers, resultPath, bodyType, answer } = input
  // An operation's own server beats the address given for the whole document.
  const address = trimmed(input.server || input.baseUrl)
  if (!isWebAddress(address)) throw new Error('请填写以 http:// 或 https:// 开头的接口基地址')
  const baseUrl = withBasePath(address, input.basePath)
  const method = methodOf(input.method)
  const path = asText(input.path || '/')
  return {
    // A summary may run over several lines, and a name may not.
    name: trimmed(input.name || `${method} ${path}`)
      .replace(/(?<!\s)\s*[\r\n\t]\s*/g, ' ')
      .slice(0, TOOL_NAME_MAX),
    desc: (trimmed(input.desc || input.description) || `调用 ${method} ${path}`).slice(0, DESC_MAX),
    runtime: 'http',
    params,
    http: { baseUrl, method, path, headers, resultPath, bodyType, answer },
    kind: 'external',
    source: 'import-http',
    note: `从 OpenAPI 文档导入（${method} ${path}）`,
  }
}

/** Whoever has typed or chosen the address may have written the path there, or the beginning of it. */
function withBasePath(address: string, basePath = ''): string {
  const pathOf = (url: string) => withoutEndSlash(URL.parse(url, 'http://localhost')?.pathname ?? '')
  const path = pathOf(basePath)
  // From the longest to the empty one: `/api/v1` gives `/api/v1`, `/api` and an empty text, so the
  // first match is the longest overlap.
  const beginnings = path.split('/').map((_, index, parts) => parts.slice(0, parts.length - index).join('/'))
  const known = beginnings.find(beginning => pathOf(address).endsWith(beginning)) ?? ''
  return withoutEndSlash(address) + path.slice(known.length)
}

export function declaredDefinition(text: unknown): ToolDefinition {
  const document = readPasted(text)
  if (!isRecord(document)) throw new Error('请粘贴工具定义 JSON')
  // A declaration may come bare or wrapped in `function`; both are read alike.
  const declared = isRecord(document.function) ? document.function : document
  const name = trimmed(declared.name)
  const desc = trimmed(declared.description || declared.desc)
  if (!name) throw new Error('工具定义里缺少 name 字段')
  if (!desc) throw new Error('工具定义里缺少 description 字段（大模型靠它判断何时调用）')
  // `invoke` looks at `needsImpl` before `enabled`, so switching the tool on isn't enough to run
  // the stub.
  return {
    name: name.slice(0, TOOL_NAME_MAX),
    desc: desc.slice(0, DESC_MAX),
    runtime: 'node',
    params: schemaToParams(declared.parameters),
    // Behind a line break of any kind, the rest of the name would be code.
    code: placeholderCode(name.replace(/\s/g, ' ')),
    kind: 'external',
    source: 'import-json',
    needsImpl: true,
    enabled: false,
    note: '从外部工具定义 JSON 导入（待补实现）',
  }
}

/**
 * The result is a whole script whose `run` throws. The name stands in a line comment only, which
 * is why it has to be a single line.
 */
const placeholderCode = (name: string): string => `'use strict'
${bilingual(
  `// 工具「${name}」是从外部定义导入的，还缺实现。
// 把下面 run 函数里的内容换成真实业务逻辑（或用「实现方式」改成 HTTP 接口），再保存并启用。`,
  `// The tool "${name}" was imported as a definition, and doesn't do anything yet.
// Write into run what it is to do, or make it an HTTP interface. Then save and enable it.`,
)}
async function run(params, ctx) {
  throw new Error('${bilingual(
    `这个工具${STUB_MARKS[0]}，还没有实现业务函数：请编辑工具补充代码，或改成 HTTP 接口`,
    `${STUB_MARKS[1]}: edit the tool and write its code, or make it an HTTP interface`,
  )}')
}

module.exports = { run }
`
