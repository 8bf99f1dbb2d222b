/** The user's own tools: functions that agents and flows can call. */

import { addressBelow } from './addresses'
import type { ModelConfig, ModelList } from './connections/chat-models'
import type { Refusal } from './refusals'

export const RUNTIMES = ['node', 'http', 'mcp'] as const
export const PARAM_TYPES = ['string', 'number', 'boolean', 'object', 'array'] as const
export const PARAM_PLACES = ['path', 'query', 'header', 'cookie', 'field', 'body'] as const
export const HTTP_METHODS = ['GET', 'POST', 'PUT', 'DELETE', 'PATCH'] as const

export const TOOL_NAME_MAX = 40
export const DESC_MAX = 600
export const PARAMS_MAX = 30

export type ToolRuntime = (typeof RUNTIMES)[number]
export type ParamType = (typeof PARAM_TYPES)[number]
export type HttpMethod = (typeof HTTP_METHODS)[number]
export type ToolValues = Record<string, unknown>

export interface ToolParam {
  /** What the model and the tool's code call it. */
  name: string
  /** What the interface or the plug-in calls it, where that differs. */
  orig?: string
  type: ParamType
  desc: string
  required: boolean
  /** Stands in the page, and in a call that lacks the value though it needs it. */
  default?: unknown
  options?: string[]
  /** What its type alone doesn't say, such as the items of a list, in JSON Schema. */
  schema?: Record<string, unknown>
  /** Where an imported interface takes it. Without one it goes where the method sends everything. */
  place?: ParamPlace
  /** The interface demands it, and takes null for it: so it is sent when it was left out. */
  orNull?: boolean
  /** The tool is given a path, and the interface what lies there. */
  isFile?: boolean
  /** How lists and records are written there, in the words of OpenAPI. */
  style?: string
  explode?: boolean
}

/** A "field" is one of the body's; "body" is all of it. */
export type ParamPlace = (typeof PARAM_PLACES)[number]

export interface HttpBinding {
  baseUrl: string
  method: HttpMethod
  path: string
  headers: Record<string, string>
  bodyTemplate: string
  /** Of an imported interface, whose parameters have places: the content type of its body, empty where it takes none. */
  bodyType?: string
  /** The part of the reply that is the result, such as "data.items". */
  resultPath: string
  /** What an imported interface answers, in JSON Schema. */
  answer?: Record<string, unknown>
}

export interface McpBinding {
  pluginId: string
  toolName: string
  inputSchema: Record<string, unknown> | null
  /** Whether it changes nothing, where its plug-in says so or the contrary. */
  isReadOnly?: boolean
}

export interface ToolRecord {
  id: string
  name: string
  desc: string
  runtime: ToolRuntime
  params: ToolParam[]
  returns: string
  timeoutMs: number
  /** The code's file in the tool's folder. */
  entry: string
  /** What models call it. A new name of the tool doesn't change it. */
  fnName: string
  kind: 'builtin' | 'external' | 'skill'
  source: 'platform' | 'import-mcp' | 'import-http' | 'import-json' | 'skill-script'
  /** These two may be left from a time when the tool had that runtime. */
  http: HttpBinding | null
  mcp: McpBinding | null
  version: string
  /** Only declared so far. */
  needsImpl: boolean
  enabled: boolean
  calls: number
  lastCallAt: number
  createdAt: number
  updatedAt: number
  note: string
}

/** A tool as the registry hands it out. */
export interface ToolView extends ToolRecord {
  paramCount: number
  /** Whether its code file is there. */
  exists: boolean
  entryPath: string
  usable: boolean
}

/** What is saved. */
export interface ToolDefinition extends Partial<Omit<ToolRecord, 'params' | 'http' | 'mcp'>> {
  params?: Partial<ToolParam>[]
  http?: Partial<HttpBinding> | null
  mcp?: Partial<McpBinding> | null
  description?: string
  /** The tool as the dialog has shown it that this comes from. What was changed elsewhere since then stays. */
  opened?: ToolRecord | null
  code?: string
  files?: { path: string; content: string }[]
}

export type ToolInvokeResult = {
  success: boolean
  result?: unknown
  /** What is to be known about a result that isn't what was asked for. */
  note?: string
  /** The other side has answered, and says that it hasn't done what it was asked. */
  refusal?: Refusal | undefined
  error?: string
  /** It has failed, and the other side may have done it all the same. */
  mayBeDone?: true
  /** Of every call that wasn't refused. */
  tool?: string
  toolId?: string
  runtime?: ToolRuntime
  ms?: number
  /** Of a script. */
  exitCode?: number | null
  stdout?: string
  stderr?: string
  stack?: string
  /** Of an interface. */
  status?: number
  raw?: unknown
  bytes?: number
  /** Of a file that an interface has sent, or that nobody can open, and why. */
  path?: string
  reason?: string
  /** What an interface or a plug-in said about its failure. */
  body?: string
}

export interface ToolTestResult {
  ok: boolean
  error: string
  /** A tool that doesn't exist has none of these. */
  ms?: number
  result?: unknown
  note?: string
  /** What the tool itself says of its failure. */
  refusal?: string
  logs?: string
  stderr?: string
  preview?: string
}

/** A line of the audit log. Flows write theirs too, with members of their own. */
export interface ToolAuditEntry {
  at: number
  kind: string
  toolId?: string
  name?: string
  ok?: boolean
  ms?: number
  error?: string
  [member: string]: unknown
}

export interface OpenApiOperation {
  method: HttpMethod
  path: string
  name: string
  description: string
  params: ToolParam[]
  bodyType?: string
  answer?: Record<string, unknown>
  /** The base address, where it isn't that of the others. */
  server?: string
  /** What every address of its service goes on with, where the document doesn't say where that service is. */
  basePath?: string
}

export interface OpenApiListing {
  baseUrl: string
  ops: OpenApiOperation[]
}

export interface ToolDraft {
  name: string
  desc: string
  params: ToolParam[]
  code: string
  note: string
  /** What the user has to see to before saving. */
  problems: string[]
  renamed: { from: string; to: string }[]
  runtime: 'node' | 'http'
  /** Of an interface, as far as the user's words have them. */
  http?: Partial<Pick<HttpBinding, 'method' | 'baseUrl' | 'path' | 'headers'>>
  raw: string
}

/** What a repair is told about a run. */
export interface ToolRunSummary {
  ok?: boolean
  ms?: number
  error?: string
  preview?: string
  stdout?: string
  stderr?: string
}

export interface ToolRepair {
  code: string
  why: string
  rootCause: string
  params: ToolParam[]
  changed: boolean
  model: string
}

export interface UrlProbeResult {
  ok: boolean
  status: number
  ms: number
  finalUrl: string
  contentType: string
  /** A web page or a document, and so no interface. */
  isDocPage: boolean
  error: string
  hint: string
}

export interface ToolCheckRow extends Omit<UrlProbeResult, 'finalUrl' | 'contentType'> {
  id: string
  name: string
  url: string
}

/** What the interface or the plug-in calls it. */
export const outsideName = ({ name, orig }: Pick<ToolParam, 'name' | 'orig'>): string => orig || name

/**
 * With its placeholders as they stand. Some services are one address, such as a robot's, and take none that goes on with a
 * slash. A document means the slash that it has.
 */
export function addressOf({ baseUrl, path, bodyType }: Pick<HttpBinding, 'baseUrl' | 'path' | 'bodyType'>): string {
  const isWhole = bodyType === undefined && /^\/?$/.test(path) && /^\w+:\/\/[^/]+\/./.test(baseUrl)
  return addressBelow(baseUrl, isWhole ? '' : path.replace(/^(?!\/)/, '/'))
}

/** The model that is asked when nobody has chosen one: a standalone one needs no backend. */
export const modelForTools = ({ configs, activeId }: ModelList): ModelConfig | undefined =>
  configs.find(({ standalone }) => standalone) ?? configs.find(({ id }) => id === activeId) ?? configs[0]

export const exportsRun = (code: string): boolean => code.includes('module.exports') && /\brun\b/.test(code)
