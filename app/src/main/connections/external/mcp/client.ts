/** Speaks to one MCP server: the handshake, its list of tools, and calls. It never connects a second time. */

import { fieldsOf, isRecord, listIn } from '../../../../shared/json'
import type { Log } from '../../../../system/common'
import type { Schema } from '../../../../system/declared-values'
import { readableJson } from '../../../../system/exact-json'
import { saveReceived } from '../../../../system/received-files'
import { asText, errorText } from '../../../../system/util'
import { keyMask, maskAddress, maskCommandLine, withoutSecretsOf } from '../masking'
import { type Channel, CLOSED, type McpSettings, type Message } from './channel'
import { HttpChannel } from './http'
import { filledWithNull, sanitizeSchema } from './schema'
import { StdioChannel } from './stdio'

const PROTOCOL_VERSION = '2024-11-05'
const CLIENT_INFO = { name: 'quor-vane-agent', version: '1.0.0' }
/**
 * In milliseconds, for the greeting and for each page of the tool list. The stdio channel keeps to
 * it; the HTTP channel has its own limit of 120 s for each exchange.
 */
const DEFAULT_TIMEOUT = 30_000
const CALL_TIMEOUT = 120_000
/** A server that always names a next page has no end. */
const MAX_PAGES = 100

export interface McpToolInfo {
  name: string
  description: string
  inputSchema: Schema
  /** Arguments that the server wants as null when there is nothing to say. */
  nulls: string[]
  /** Whether it changes nothing, where the server says so or the contrary. */
  isReadOnly?: boolean
}

export interface McpToolResult {
  success: boolean
  text: string
  raw: unknown
}

/** The server's own refusal. */
class McpError extends Error {
  /**
   * Neither a RefusedError nor an UnansweredError, so McpSessions reports it as it stands: no new
   * listing, and no hint that the call may have been done.
   */
  constructor(readonly rpcError: NonNullable<Message['error']>) {
    super(`MCP 错误 ${asText(rpcError.code)}: ${rpcError.message || '未知错误'}`)
  }
}

export class McpClient {
  closed = false
  serverInfo: Record<string, unknown> | null = null
  private _channel: Channel | undefined
  /**
   * Kept when it fails too: later calls get the same rejection, and a new attempt needs a new
   * client.
   */
  private _handshake: Promise<true> | undefined
  /**
   * Must stay a number that isn't reused: the stdio channel finds the waiting request by it, and
   * looks for digits in an answer that is too long.
   */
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
    // True as soon as the channel is made, so during the handshake as well.
    return this._channel?.isOpen ?? false
  }

  start(): Promise<true> {
    // Assigned before anything is awaited, so callers that arrive together share one handshake.
    this._handshake ??= this._connect()
    return this._handshake
  }

  async listTools(): Promise<McpToolInfo[]> {
    await this.start()
    const found: unknown[] = []
    let cursor: unknown
    // An absent or empty cursor ends the loop. After the last permitted page, what was found so
    // far is returned without an error.
    for (let page = 0; page < MAX_PAGES; page++) {
      const answer = await this._request('tools/list', cursor ? { cursor } : {}, DEFAULT_TIMEOUT)
      // The list may stand one level deeper, under a second "result". An empty list still counts
      // as found.
      const listing = member(answer, 'tools') ? answer : member(answer, 'result')
      found.push(...listIn(member(listing, 'tools')))
      cursor = member(listing, 'nextCursor')
      if (!cursor) break
    }
    return found
      .map(fieldsOf)
      .filter(tool => tool.name)
      .map(({ name, description, inputSchema: given, annotations }) => {
        // The cleaned schema no longer demands what may be null, and comparing it with the given
        // one yields the nulls. If "city" and "unit" are required and "unit" has the type
        // ["string", "null"], the cleaned schema requires only "city", and nulls is ["unit"].
        const inputSchema = sanitizeSchema(given)
        const isReadOnly = member(annotations, 'readOnlyHint')
        return {
          name: asText(name),
          description: asText(description),
          inputSchema,
          nulls: filledWithNull(given, inputSchema),
          ...(typeof isReadOnly === 'boolean' && { isReadOnly }),
        }
      })
  }

  /** Files that it sends go into the folder. */
  async callTool(name: string, args: unknown, folder?: string): Promise<McpToolResult> {
    await this.start()
    const answer = await this._request('tools/call', { name, arguments: fieldsOf(args) }, CALL_TIMEOUT)
    // Some servers wrap it twice.
    const raw = member(answer, 'result') ?? answer ?? {}
    // Only an explicit true is a failure; a missing isError counts as success. An error of the
    // protocol itself doesn't get here, since _request throws it.
    return { success: member(raw, 'isError') !== true, text: await resultToText(raw, folder), raw }
  }

  /** Settles when the server's process has ended, with all that it had started. */
  async close(): Promise<void> {
    // Set first, so that a handshake not yet begun is refused even where there is no channel to
    // close.
    this.closed = true
    await this._channel?.close()
  }

  private get _isHttp(): boolean {
    return this._settings.transport === 'streamable-http'
  }

  private async _connect(): Promise<true> {
    if (this.closed) throw new Error(CLOSED)
    // Stored before the greeting is sent: _request needs it, and close() can then end a server
    // that is still being greeted.
    this._channel = this._isHttp ? new HttpChannel(this._settings) : new StdioChannel(this._settings, this._log)
    const greeting = { protocolVersion: PROTOCOL_VERSION, capabilities: {}, clientInfo: CLIENT_INFO }
    const serverInfo = member(await this._request('initialize', greeting, DEFAULT_TIMEOUT), 'serverInfo')
    this.serverInfo = isRecord(serverInfo) ? serverInfo : null
    // Told only after the greeting is answered. Listing and calling await start(), so they come
    // after this.
    await this._channel.tell({ method: 'notifications/initialized', params: {} })
    return true
  }

  private async _request(method: string, params: object, timeoutMs: number): Promise<unknown> {
    const { result, error } = await this._channel!.ask({ id: this._nextId++, method, params }, timeoutMs)
    // A server may quote a key in its refusal, so the message is masked before it becomes an
    // error.
    if (error) throw new McpError({ ...error, message: withoutSecretsOf(this._settings, asText(error.message)) })
    return this._withoutKeys(result)
  }
}

const member = (value: unknown, name: string): unknown => (isRecord(value) ? value[name] : undefined)

async function resultToText(result: unknown, folder?: string): Promise<string> {
  if (typeof result !== 'object') return asText(result)
  const content = member(result, 'content')
  // Files are saved side by side, yet the texts keep the order of the parts. Parts that aren't
  // records are dropped.
  const parts = await Promise.all(listIn(content).flatMap(part => (isRecord(part) ? partToText(part, folder) : [])))
  // Without usable parts the structured content stands in, or else the whole result: {} becomes
  // the text "{}".
  return parts.length > 0 ? parts.join('\n') : JSON.stringify(member(result, 'structuredContent') || result)
}

async function partToText(part: Record<string, unknown>, folder?: string): Promise<string> {
  const { type, text, resource, mimeType, data } = part
  if (type === 'text' && text !== undefined && text !== null) return readableJson(asText(text))
  if (type === 'resource' && isRecord(resource)) {
    const { text: content, uri, blob, mimeType: kind } = resource
    // A blob goes before any text in the same resource.
    if (typeof blob === 'string') return savedPart('resource', kind, blob, asText(uri), folder)
    return readableJson(asText(content || uri))
  }
  if (typeof data === 'string' && mimeType) return savedPart(asText(type), mimeType, data, '', folder)
  return JSON.stringify(part)
}

/** What a model can't read it may still hand on. */
async function savedPart(kind: string, mimeType: unknown, data: string, uri: string, folder?: string): Promise<string> {
  const type = asText(mimeType)
  const name = uri.split('/').at(-1) ?? ''
  const mark = `[${kind} ${type} ${data.length} bytes]`
  try {
    const { path } = await saveReceived(Buffer.from(data, 'base64'), { name, type }, folder)
    return `${mark} 已保存：${path}`
  } catch (error) {
    // Told in the text and not thrown: one rejection would lose all the other parts in
    // resultToText.
    return `${mark} 没能保存：${errorText(error)}`
  }
}
