/** What a definition has to be before it is saved. The first rule that it breaks is thrown. */
import { Script } from 'node:vm'
import { isWebAddress, typedAddress } from '../../shared/addresses'
import { isRecord } from '../../shared/json'
import {
  DESC_MAX,
  HTTP_METHODS,
  type HttpBinding,
  type HttpMethod,
  type McpBinding,
  PARAM_PLACES,
  PARAM_TYPES,
  PARAMS_MAX,
  RUNTIMES,
  TOOL_NAME_MAX,
  type ToolDefinition,
  type ToolParam,
  type ToolRecord,
} from '../../shared/tools'
import { asText, errorText, trimmed } from '../../system/util'

export const DEFAULT_ENTRY = 'main.js'

/**
 * One letter or underscore and up to 39 more characters, so 40 at most.
 */
const PARAM_NAME_RE = /^[A-Za-z_]\w{0,39}$/
const CODE_MIN = 20
const CODE_MAX = 200_000
const DEFAULT_TIMEOUT_MS = 60_000
const MAX_TIMEOUT_MS = 600_000

/**
 * The optional fields follow the runtime: code and entry come with node, http with http, mcp with
 * mcp. The code is empty where a definition brings files instead, or where its lack was allowed.
 */
export interface ValidDefinition
  extends Pick<ToolRecord, 'name' | 'desc' | 'runtime' | 'params' | 'returns' | 'timeoutMs'> {
  code?: string
  entry?: string
  http?: HttpBinding
  mcp?: McpBinding
}

/**
 * Returns a new object in stored form and leaves the given one as it is. The parameters are
 * checked before the part that belongs to the runtime, so their faults are told first. With
 * allowNoCode a script may lack its code, but code that is there is still checked.
 */
export function validate(definition: ToolDefinition, { allowNoCode = false } = {}): ValidDefinition {
  const name = trimmed(definition.name)
  if (!name) throw new Error('请填写工具名称')
  if (name.length > TOOL_NAME_MAX) throw new Error(`工具名称最多 ${TOOL_NAME_MAX} 个字`)
  if (/[\u0000-\u001f]/.test(name)) throw new Error('工具名称含非法控制字符')
  const desc = trimmed(definition.desc || definition.description)
  if (!desc) throw new Error('请填写工具说明（大模型靠这段说明决定什么时候调它）')
  if (desc.length > DESC_MAX) throw new Error(`工具说明最多 ${DESC_MAX} 字`)
  // An unknown runtime counts as node, and so has to meet the rules for scripts.
  const runtime = RUNTIMES.find(known => known === definition.runtime) ?? 'node'
  return {
    name,
    desc,
    runtime,
    params: validParams(Array.isArray(definition.params) ? definition.params : []),
    returns: asText(definition.returns).slice(0, 300),
    timeoutMs: timeoutOf(definition),
    ...(runtime === 'node' && validScript(definition, allowNoCode)),
    ...(runtime === 'http' && { http: validHttp(definition.http ?? {}) }),
    ...(runtime === 'mcp' && { mcp: validMcp(definition.mcp ?? {}) }),
  }
}

/**
 * Between one second and ten minutes: 1 gives 1000, 900,000 gives 600,000, and a missing value, 0
 * or text that is no number gives 60,000. Running a script uses it too, so a stored value outside
 * the range is also brought into it.
 */
export const timeoutOf = ({ timeoutMs }: { timeoutMs?: unknown }): number =>
  Math.min(MAX_TIMEOUT_MS, Math.max(1000, Number(timeoutMs) || DEFAULT_TIMEOUT_MS))

/**
 * Case doesn't matter: "post" gives POST. What isn't in the list becomes GET and raises no error.
 */
export const methodOf = (method: unknown): HttpMethod =>
  HTTP_METHODS.find(known => known === asText(method).toUpperCase()) ?? 'GET'

export const hasFiles = ({ files }: ToolDefinition): boolean => Array.isArray(files) && files.length > 0

function validParams(given: Partial<ToolParam>[]): ToolParam[] {
  if (given.length > PARAMS_MAX) throw new Error(`参数最多 ${PARAMS_MAX} 个`)
  // The stored form comes first, so names are compared trimmed. A null entry becomes a parameter
  // without a name and is reported by its position.
  const params = given.map(param => paramOf(param ?? {}))
  for (const [index, { name }] of params.entries()) {
    if (!name) throw new Error(`第 ${index + 1} 个参数没填参数名`)
    if (!PARAM_NAME_RE.test(name)) {
      throw new Error(`参数名「${name}」不合法：只能用英文字母、数字、下划线，且不能以数字开头`)
    }
    // Finds the first parameter of that name. With a, b, a the third has index 2 and the first
    // match is 0, so it is a repeat; a name's first use finds itself. Upper and lower case differ.
    if (params.findIndex(other => other.name === name) < index) throw new Error(`参数名「${name}」重复`)
  }
  return params
}

/** Gives a parameter its stored form, whatever its name is. */
export function paramOf(given: Partial<ToolParam>): ToolParam {
  // Nothing is thrown over the name here; validParams does that. An unknown type becomes string,
  // and an unknown place is dropped together with style, explode, orNull and isFile, which are
  // stored only beside a place.
  const name = trimmed(given.name)
  const orig = asText(given.orig).slice(0, 80)
  const place = PARAM_PLACES.find(known => known === given.place)
  const { schema, style, explode, orNull, isFile } = given
  return {
    name,
    // With a place of its own it stays the same parameter, whatever the user calls it.
    ...(orig && (orig !== name || place) && { orig }),
    type: PARAM_TYPES.find(known => known === given.type) ?? 'string',
    desc: asText(given.desc).slice(0, 300),
    required: Boolean(given.required),
    // A file is named by whoever calls: the author of a document could have any of the user's sent to him.
    default: isFile ? '' : (given.default ?? ''),
    options: Array.isArray(given.options) ? given.options.map(String).filter(Boolean) : [],
    ...(isRecord(schema) && { schema }),
    ...(place && {
      place,
      ...(style && { style: asText(style) }),
      ...(explode !== undefined && { explode }),
      ...(orNull && { orNull }),
      ...(isFile && { isFile }),
    }),
  }
}

function validScript(definition: ToolDefinition, allowNoCode: boolean): { code: string; entry: string } {
  const code = asText(definition.code)
  if (code) checkCode(code)
  else if (!hasFiles(definition) && !allowNoCode) throw new Error('请填写业务函数代码（或在开发方式里让大模型生成）')
  // Leading slashes go, so "/main.js" becomes "main.js"; a slash further in, as in "lib/main.js",
  // is refused.
  const entry = asText(definition.entry || DEFAULT_ENTRY).replace(/^[/\\]+/, '')
  if (!/^[\w.-]+$/.test(entry)) throw new Error('入口文件名只能用英文、数字、下划线和点')
  return { code, entry }
}

function checkCode(code: string): void {
  // The length is checked before compiling, so an oversized text is never parsed.
  if (code.length < CODE_MIN) throw new Error('业务函数代码太短，至少写一个 run 函数')
  if (code.length > CODE_MAX) throw new Error('业务函数代码过大（超过 200KB）')
  try {
    // Compiled, never run.
    new Script(code, { filename: 'tool-main.js' })
  } catch (error) {
    // The code is parsed as a classic script, so import and export statements end up here as
    // syntax errors.
    throw new Error(`业务函数代码有语法错误：${errorText(error)}`)
  }
  // This looks for the word alone. A run that is defined but not exported passes, and fails only
  // when the tool is called.
  if (!/\brun\b/.test(code)) throw new Error('业务函数里必须导出一个 run 函数，例如 module.exports = { run }')
}

function validHttp(given: Partial<HttpBinding>): HttpBinding {
  if (!isWebAddress(trimmed(given.baseUrl))) throw new Error('HTTP 工具需要填写以 http:// 或 https:// 开头的基地址')
  // The address is checked here because httpOf accepts whatever it is given.
  return httpOf(given)
}

/** Gives an interface its stored form, whatever its address is. */
export function httpOf(given: Partial<HttpBinding>): HttpBinding {
  // An empty path becomes "/" and "users" becomes "/users". A bodyType is stored only if given,
  // since usualPlace tells a missing one from an empty one: a PUT without it puts values in the
  // body, one with "" in the query.
  const path = asText(given.path)
  return {
    baseUrl: typedAddress(asText(given.baseUrl)),
    method: methodOf(given.method),
    path: path.startsWith('/') ? path : `/${path}`,
    headers: isRecord(given.headers) ? given.headers : {},
    bodyTemplate: asText(given.bodyTemplate).slice(0, 8000),
    ...(given.bodyType !== undefined && { bodyType: asText(given.bodyType) }),
    resultPath: asText(given.resultPath).slice(0, 200),
    ...(isRecord(given.answer) && { answer: given.answer }),
  }
}

function validMcp({ pluginId, toolName, inputSchema, isReadOnly }: Partial<McpBinding>): McpBinding {
  if (!pluginId || !toolName) throw new Error('MCP 工具需要指定插件与该插件下的工具名')
  // Kept only if the plug-in said it either way, so that silence isn't stored as false.
  const said = typeof isReadOnly === 'boolean' && { isReadOnly }
  return { pluginId: String(pluginId), toolName: String(toolName), inputSchema: inputSchema ?? null, ...said }
}
