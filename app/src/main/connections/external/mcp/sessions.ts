/** One connection for each plug-in, made at its first use and shared by everybody in the process. */
import { statSync } from 'node:fs'
import { resolve } from 'node:path'
import { fieldsOf, listIn } from '../../../../shared/json'
import type { Log } from '../../../../system/common'
import { declaredMembers, isAnything } from '../../../../system/declared-values'
import { withDemanded } from '../../../../system/demanded-values'
import { afterSending } from '../../../../system/lost-answer'
import { asText, errorText } from '../../../../system/util'
import { CLOSED, type McpSettings, UnansweredError } from './channel'
import { McpClient, type McpToolInfo, type McpToolResult } from './client'
import { RefusedError, SessionLostError } from './http'

/** For so long a failed connection is not tried again. */
const RETRY_MS = 30_000

export interface McpCallResult {
  success: boolean
  tool?: string
  result?: string
  /** All that the server said about a failure. */
  raw?: unknown
  /** Why the call wasn't made, or got no result. */
  error?: string
  mayBeDone?: true
}

interface Session {
  client: McpClient
  /** The settings that it was made with. */
  fingerprint: string
  /** When the server's program was last changed. */
  programStamp: string
  tools: Promise<McpToolInfo[]>
  /** The first listing is the one that comes with the connection. */
  isConnecting: boolean
  /** Under way. */
  calls: Set<Promise<unknown>>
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

  /** As they are now: a server may have changed since it was last asked, and so may its program. */
  async tools(pluginId: string): Promise<McpToolInfo[]> {
    const kept = this._sessions.get(pluginId)
    const settings = this._settingsOf(pluginId)
    if (kept && settings && kept.programStamp !== stampOf(settings)) this._retire(pluginId, kept)
    const session = this._sessionOf(pluginId)
    if (session !== kept || session.isConnecting || session.errorAt !== undefined) return session.tools
    const { tools: earlier, client } = session
    session.tools = client.listTools()
    try {
      return await session.tools
    } catch (error) {
      // Calls go on as before, or find out for themselves.
      session.tools = earlier
      if (!(error instanceof RefusedError) && client.isConnected) throw error
      await client.close()
      return this._sessionOf(pluginId).tools
    }
  }

  /** Never fails. Files that the tool sends go into the folder. What is stopped while the plug-in connects isn't sent. */
  async call(
    pluginId: string,
    tool: string,
    args: unknown,
    folder?: string,
    stop?: AbortSignal,
  ): Promise<McpCallResult> {
    let isReadOnly = false
    const callOver = async ({ client, tools }: Session) => {
      const known = (await tools).find(({ name }) => name === tool)
      isReadOnly = known?.isReadOnly ?? false
      stop?.throwIfAborted()
      return callTool(client, tool, argumentsFor(known, args), folder)
    }
    const attempt = async () => {
      const session = this._sessionOf(pluginId)
      const call = callOver(session)
      session.calls.add(call)
      return call.finally(() => session.calls.delete(call))
    }
    try {
      const { success, text, raw } = await attempt().catch(error => {
        if (error instanceof SessionLostError) return attempt()
        throw error
      })
      return { success, tool, result: text, ...(!success && { raw }) }
    } catch (error) {
      // It may be the session all the same. To ask for the tools changes nothing, and connects anew where it must.
      if (error instanceof RefusedError) await this.tools(pluginId).catch(() => {})
      const reason = errorText(error)
      const mayBeDone = error instanceof UnansweredError && !isReadOnly
      return { success: false, tool, ...(mayBeDone ? afterSending('tools/call', reason) : { error: reason }) }
    }
  }

  /** Somebody else has seen the server's tools. Where they aren't ours any more, the next use connects anew. */
  async compare(pluginId: string, names: readonly string[]): Promise<void> {
    const session = this._sessions.get(pluginId)
    const known = await session?.tools.catch(() => undefined)
    const isSame = known?.map(({ name }) => name).join() === names.join()
    if (session && known && !isSame && this._sessions.get(pluginId) === session) this._retire(pluginId, session)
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

  /** Whoever waits for an answer still gets it. */
  private _retire(pluginId: string, { client, calls }: Session): void {
    this._sessions.delete(pluginId)
    void Promise.allSettled(calls).then(() => client.close())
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
    const programStamp = stampOf(settings)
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
    const fingerprint = fingerprintOf(settings)
    const session: Session = { client, fingerprint, programStamp, tools, isConnecting: true, calls: new Set() }
    return session
  }
}

async function callTool(client: McpClient, tool: string, args: unknown, folder?: string): Promise<McpToolResult> {
  try {
    return await client.callTool(tool, args, folder)
  } catch (error) {
    if (error instanceof SessionLostError) await client.close()
    throw error
  }
}

/** Servers check what they get. Models write null for what they leave out, and numbers as texts. */
function argumentsFor(tool: McpToolInfo | undefined, args: unknown): unknown {
  const given = fieldsOf(args)
  if (!tool) return given
  const { properties } = tool.inputSchema
  const said = Object.entries(given).filter(
    ([name, value]) => value !== null || isAnything(fieldsOf(fieldsOf(properties)[name])),
  )
  const members = withDemanded(tool.inputSchema, declaredMembers(Object.fromEntries(said), tool.inputSchema, 'service'))
  return { ...Object.fromEntries(tool.nulls.map(name => [name, null])), ...members }
}

const stillCounts = ({ client, isConnecting, errorAt }: Session): boolean =>
  isConnecting || (errorAt === undefined ? client.isConnected : performance.now() - errorAt < RETRY_MS)

const fingerprintOf = ({ name, transport, command, args, env, cwd, url, headers }: McpSettings): string =>
  JSON.stringify([name, transport, command, args, env, cwd, url, headers])

const PROGRAM = /\.([cm]?[jt]s|py|dll|exe|jar|rb|php|sh|cmd|bat|ps1)$/i

/** When the programs were last changed that the command line names. Its other files change while the server works. */
function stampOf({ transport, command = '', args, cwd = '' }: McpSettings): string {
  if (transport === 'streamable-http') return ''
  const named = [command, ...listIn(args).map(asText)].filter(word => PROGRAM.test(word))
  return named.map(word => changeOf(resolve(cwd, word))).join()
}

function changeOf(path: string): number {
  try {
    const stat = statSync(path)
    return stat.isFile() ? stat.mtimeMs : 0
  } catch {
    return 0
  }
}
