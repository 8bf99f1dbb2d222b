/** One connection for each plug-in, made at its first use and shared by everybody in the process. */
import type { Log } from '../../../../system/common'
import { errorText } from '../../../../system/util'
import { CLOSED, type McpSettings } from './channel'
import { McpClient, type McpToolInfo, type McpToolResult } from './client'
import { SessionLostError } from './http'

/** For so long a failed connection is not tried again. */
const RETRY_MS = 30_000
const MAX_RESULT_CHARS = 20_000

export interface McpCallResult {
  success: boolean
  tool?: string
  result?: string
  /** All that the server said about a failure. */
  raw?: unknown
  /** Why the call wasn't made, or got no result. */
  error?: string
}

interface Session {
  client: McpClient
  /** The settings that it was made with. */
  fingerprint: string
  tools: Promise<McpToolInfo[]>
  isConnecting: boolean
  errorAt?: number
}

export class McpSessions {
  private readonly _sessions = new Map<string, Session>()
  private _isDisposed = false

  /** Settings are looked up at each use: a plug-in may be changed or removed while a step works with it. */
  constructor(
    private readonly _settingsOf: (pluginId: string) => McpSettings | null | undefined,
    private readonly _log: Log,
  ) {}

  /** As they were when the connection was made. */
  async tools(pluginId: string): Promise<McpToolInfo[]> {
    return this._sessionOf(pluginId).tools
  }

  /** Never fails. */
  async call(pluginId: string, tool: string, args: unknown): Promise<McpCallResult> {
    try {
      const { success, text, raw } = await this._call(pluginId, tool, args).catch(error => {
        if (error instanceof SessionLostError) return this._call(pluginId, tool, args)
        throw error
      })
      return { success, tool, result: text.slice(0, MAX_RESULT_CHARS), ...(!success && { raw }) }
    } catch (error) {
      return { success: false, tool, error: errorText(error) }
    }
  }

  async close(pluginId: string): Promise<void> {
    const session = this._sessions.get(pluginId)
    this._sessions.delete(pluginId)
    await session?.client.close()
  }

  /** Ends all servers, and starts none any more. */
  async dispose(): Promise<void> {
    this._isDisposed = true
    await Promise.all([...this._sessions.keys()].map(pluginId => this.close(pluginId)))
  }

  private async _call(pluginId: string, tool: string, args: unknown): Promise<McpToolResult> {
    const { client, tools } = this._sessionOf(pluginId)
    await tools
    try {
      return await client.callTool(tool, args)
    } catch (error) {
      if (error instanceof SessionLostError) await client.close()
      throw error
    }
  }

  private _sessionOf(pluginId: string): Session {
    if (this._isDisposed) throw new Error(CLOSED)
    const settings = this._settingsOf(pluginId)
    if (!settings) throw new Error('该 MCP 插件已不存在或未登记，请到「其他接口」重新连接')
    const kept = this._sessions.get(pluginId)
    const isSame = kept?.fingerprint === fingerprintOf(settings)
    if (kept && isSame && stillCounts(kept)) return kept
    // One whose process has ended tells that to those who wait, which says more than "closed".
    if (!isSame) void kept?.client.close()
    const session = this._connect(settings)
    this._sessions.set(pluginId, session)
    return session
  }

  private _connect(settings: McpSettings): Session {
    const log = (message: string) => this._log(`[mcp] ${message}`)
    const client = new McpClient(settings, log)
    const tools = client
      .listTools()
      .catch(async error => {
        const message = `MCP 插件「${settings.name}」连接失败：${errorText(error)}（服务：${client.endpoint}）`
        log(message)
        await client.close()
        session.errorAt = performance.now()
        throw new Error(message)
      })
      .finally(() => {
        session.isConnecting = false
      })
    const session: Session = { client, fingerprint: fingerprintOf(settings), tools, isConnecting: true }
    return session
  }
}

const stillCounts = ({ client, isConnecting, errorAt }: Session): boolean =>
  isConnecting || (errorAt === undefined ? client.isConnected : performance.now() - errorAt < RETRY_MS)

const fingerprintOf = ({ name, transport, command, args, env, cwd, url, headers }: McpSettings): string =>
  JSON.stringify([name, transport, command, args, env, cwd, url, headers])
