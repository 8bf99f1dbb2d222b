/** The MCP plug-ins that the platform had written into the profile when the backend started. */
import { setTimeout as wait } from 'node:timers/promises'
import type { McpSettings } from '../main/connections/external/mcp/channel'
import type { McpToolInfo } from '../main/connections/external/mcp/client'
import { McpSessions } from '../main/connections/external/mcp/sessions'
import { profilePatchFile, readBlock } from '../main/connections/external/profile'
import { mcpFunctions } from '../main/model-loop/external-functions'
import type { StepFunction } from '../main/model-loop/work'
import { isRecord } from '../shared/json'
import { asText, errorText } from '../system/util'
import type { Surroundings } from './surroundings'

/** How long a turn waits for a plug-in. Every turn is offered all of them, so a silent one must not hold up each. */
const PATIENCE_MS = { first: 20_000, afterFailure: 500 }

export class Plugins {
  private readonly _settings = new Map<string, McpSettings>()
  private readonly _failed = new Set<string>()
  private readonly _sessions: McpSessions
  private readonly _read: Promise<void>

  constructor({ home, log }: Pick<Surroundings, 'home' | 'log'>) {
    this._sessions = new McpSessions(name => this._settings.get(name), log)
    this._read = this._readProfile(home).catch(error => log(`[mcp] 无法读取插件配置：${errorText(error)}`))
    // Most are ready by the time of the first turn.
    void this.functions('')
  }

  /** Those that can't be reached are only logged: a caller who wants a plain answer gives up at any event of a tool. */
  async functions(folder: string): Promise<StepFunction[]> {
    await this._read
    const sessions = { tools: this._tools.bind(this), call: this._sessions.call.bind(this._sessions) }
    const plugins = [...this._settings.keys()].map(name => ({ id: name, name }))
    return (await mcpFunctions(sessions, plugins, folder)).functions
  }

  stop(): Promise<void> {
    return this._sessions.dispose()
  }

  private async _tools(name: string): Promise<McpToolInfo[]> {
    const patience = this._failed.has(name) ? PATIENCE_MS.afterFailure : PATIENCE_MS.first
    const tools = await Promise.race([
      this._sessions.tools(name).catch(() => null),
      wait(patience, null, { ref: false }),
    ])
    if (tools) this._failed.delete(name)
    else this._failed.add(name)
    return tools ?? []
  }

  private async _readProfile(home: string): Promise<void> {
    const block = readBlock(profilePatchFile(home))
    if (!block) return
    const { parse } = await import('yaml')
    // A pretty error would quote its line, which may hold a key.
    for (const patch of parse(block, { prettyErrors: false }) ?? []) {
      for (const entry of patch?.insert ?? []) {
        const name = asText(entry?.config?.serverName)
        if (name && isRecord(entry.config)) this._settings.set(name, { ...entry.config, name })
      }
    }
  }
}
