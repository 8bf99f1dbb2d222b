/** Speaks to one MCP server: the handshake, its list of tools, and calls. It never connects a second time. */

import { fieldsOf, isRecord } from '../../../../shared/json'
import type { Log } from '../../../../system/common'
import type { Schema } from '../../../../system/declared-values'
import { asText } from '../../../../system/util'
import { keyMask, maskAddress, maskCommandLine, withoutSecretsOf } from '../masking'
import { type Channel, CLOSED, type McpSettings, type Message } from './channel'
import { HttpChannel } from './http'
import { sanitizeSchema } from './schema'
import { StdioChannel } from './stdio'

const PROTOCOL_VERSION = '2024-11-05'
const CLIENT_INFO = { name: 'quor-vane-agent', version: '1.0.0' }
const DEFAULT_TIMEOUT = 30_000
const CALL_TIMEOUT = 120_000

export interface McpToolInfo {
  name: string
  description: string
  inputSchema: Schema
}

export interface McpToolResult {
  success: boolean
  text: string
  raw: unknown
}

/** The server's own refusal. */
class McpError extends Error {
  constructor(readonly rpcError: NonNullable<Message['error']>) {
    super(`MCP 错误 ${asText(rpcError.code)}: ${rpcError.message || '未知错误'}`)
  }
}

export class McpClient {
  closed = false
  serverInfo: Record<string, unknown> | null = null
  private _channel: Channel | undefined
  private _handshake: Promise<true> | undefined
  private _nextId = 1
  private readonly _withoutKeys: ReturnType<typeof keyMask>

  constructor(
    private readonly _settings: McpSettings,
    private readonly _log: Log = () => {},
  ) {
    this._withoutKeys = keyMask(_settings)
  }

  /** Where the server is, without the keys. */
  get endpoint(): string {
    const { url = '', command = '', args } = this._settings
    return this._isHttp
      ? maskAddress(url)
      : maskCommandLine([command, ...(Array.isArray(args) ? args : [])].map(asText))
  }

  /** Whether it has connected, and neither side has ended that. */
  get isConnected(): boolean {
    return this._channel?.isOpen ?? false
  }

  start(): Promise<true> {
    this._handshake ??= this._connect()
    return this._handshake
  }

  async listTools(): Promise<McpToolInfo[]> {
    await this.start()
    const answer = await this._request('tools/list', {}, DEFAULT_TIMEOUT)
    const tools = member(answer, 'tools') ?? member(member(answer, 'result'), 'tools')
    return (Array.isArray(tools) ? tools : [])
      .filter(tool => tool?.name)
      .map(({ name, description, inputSchema }) => ({
        name: asText(name),
        description: asText(description),
        inputSchema: sanitizeSchema(inputSchema),
      }))
  }

  async callTool(name: string, args: unknown): Promise<McpToolResult> {
    await this.start()
    const answer = await this._request('tools/call', { name, arguments: fieldsOf(args) }, CALL_TIMEOUT)
    // Some servers wrap it twice.
    const raw = member(answer, 'result') ?? answer ?? {}
    return { success: member(raw, 'isError') !== true, text: resultToText(raw), raw }
  }

  /** Settles when the server's process has ended, with all that it had started. */
  async close(): Promise<void> {
    this.closed = true
    await this._channel?.close()
  }

  private get _isHttp(): boolean {
    return this._settings.transport === 'streamable-http'
  }

  private async _connect(): Promise<true> {
    if (this.closed) throw new Error(CLOSED)
    this._channel = this._isHttp ? new HttpChannel(this._settings) : new StdioChannel(this._settings, this._log)
    const greeting = { protocolVersion: PROTOCOL_VERSION, capabilities: {}, clientInfo: CLIENT_INFO }
    const serverInfo = member(await this._request('initialize', greeting, DEFAULT_TIMEOUT), 'serverInfo')
    this.serverInfo = isRecord(serverInfo) ? serverInfo : null
    await this._channel.tell({ method: 'notifications/initialized', params: {} })
    return true
  }

  private async _request(method: string, params: object, timeoutMs: number): Promise<unknown> {
    const { result, error } = await this._channel!.ask({ id: this._nextId++, method, params }, timeoutMs)
    if (error) throw new McpError({ ...error, message: withoutSecretsOf(this._settings, asText(error.message)) })
    return this._withoutKeys(result)
  }
}

const member = (value: unknown, name: string): unknown => (isRecord(value) ? value[name] : undefined)

function resultToText(result: unknown): string {
  if (typeof result !== 'object') return asText(result)
  const content = member(result, 'content')
  const parts = Array.isArray(content) ? content.filter(isRecord).map(partToText) : []
  return parts.length > 0 ? parts.join('\n') : JSON.stringify(member(result, 'structuredContent') || result)
}

function partToText(part: Record<string, unknown>): string {
  const { type, text, resource, mimeType, data } = part
  if (type === 'text' && text !== undefined && text !== null) return asText(text)
  if (type === 'resource' && resource) return asText(member(resource, 'text') || member(resource, 'uri'))
  if (type === 'image') return `[image ${asText(mimeType)} ${asText(data).length} bytes]`
  return JSON.stringify(part)
}
