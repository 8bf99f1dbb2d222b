/**
 * The user's own plug-ins, programs and HTTP services, which agents are bound to. One list serves every scope.
 *
 * `mcp/` speaks to plug-ins: a client over two transports, and the sessions that steps share. `profile.ts` tells the
 * agent backend about them. `programs.ts` and `service-processes.ts` start the other two kinds. What a model can do with
 * all three is in `model-loop/external-functions.ts`.
 *
 * MCP plug-ins run once in each process that uses them. The runner's steps share one connection for each, looked up by
 * id at every use, so a plug-in that was changed or has died is connected anew. An outside backend knows only what was
 * last written into its profile, and has servers of its own. Both end theirs at the quit; the user's programs and HTTP
 * services go on.
 */
import { existsSync } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import { isWebAddress, typedAddress } from '../../../shared/addresses'
import type { BackendStatus } from '../../../shared/connections/backend'
import {
  type AppStartResult,
  autoPluginName,
  type ExternalRef,
  type ExternalResources,
  type HttpService,
  type HttpStartResult,
  type LocalApp,
  type McpPlugin,
  type PluginTestResult,
  type RemovedResource,
  splitArguments,
  transportFor,
} from '../../../shared/connections/external'
import { fieldsOf } from '../../../shared/json'
import type { Settings } from '../../../shared/settings'
import type { Common } from '../../../system/common'
import { backendHome } from '../../../system/folders'
import { type ScopedRecord, sharedRecord } from '../../../system/scoped-record'
import { asText, pastedPath, put, trimmed, uuid } from '../../../system/util'
import { keyMask } from './masking'
import { McpClient } from './mcp/client'
import { profilePatchFile, writeBlock } from './profile'
import { startProgram } from './programs'
import { ServiceProcesses } from './service-processes'

interface ExternalDependencies extends Common {
  getSettings(): Partial<Settings>
  backendManager: { statusInfo(): BackendStatus; restart(): Promise<BackendStatus> }
  onPluginRemoved(id: string): void
  /** Its server has just told the names of its tools. */
  onPluginTested(id: string, tools: readonly string[]): void
  /** Tests have less patience with a service that doesn't come up. */
  serviceWaitMs?: number
}

export type PluginToTest = Omit<Partial<McpPlugin>, 'args'> & { args?: string[] | string }

interface StoredResources extends ExternalResources {
  removed?: RemovedResource[]
}

type ListName = keyof ExternalResources
type Entry<Name extends ListName> = ExternalResources[Name][number]

const NO_COMMAND = '请填写「③ 启动命令」（如 python）与「参数」（如 server.py）'
const NAMED_TOOLS = 8
const KINDS = { httpServices: 'http', apps: 'app', plugins: 'mcp' } as const

export class ExternalService {
  private readonly _stored: ScopedRecord<StoredResources>
  private readonly _services: ServiceProcesses
  private readonly _testClients = new Set<McpClient>()

  constructor(private readonly _deps: ExternalDependencies) {
    this._stored = sharedRecord(_deps, 'external', {
      open: ({ plugins = [], apps = [], httpServices = [], removed }: Partial<StoredResources>) => ({
        plugins,
        apps,
        httpServices,
        ...(removed && { removed }),
      }),
      stored: resources => resources,
    })
    this._services = new ServiceProcesses(_deps.serviceWaitMs)
  }

  get(): ExternalResources {
    const { removed: _, ...resources } = this._resources
    return structuredClone(resources)
  }

  resolveRef(id: string): ExternalRef | null {
    const service = this._find('httpServices', id)
    if (service) return { ...structuredClone(service), kind: 'http' }
    const app = this._find('apps', id)
    if (app) return { ...app, kind: 'app' }
    const plugin = this._find('plugins', id)
    return plugin ? { ...structuredClone(plugin), kind: 'mcp' } : null
  }

  /** Nothing for what was never here. */
  removedResource(id: string): RemovedResource | undefined {
    return this._resources.removed?.find(removed => removed.id === id)
  }

  /** For what plug-ins have answered to somebody else, who may hand on the keys that they repeat. */
  withoutKeys<Value>(answer: Value): Value {
    return this._resources.plugins.reduce((rest, plugin) => keyMask(plugin)(rest), answer)
  }

  savePlugin(input: Partial<McpPlugin>): ExternalResources {
    const connection = connectionOf(input)
    if (connection.transport === 'streamable-http' && !connection.url) {
      throw new Error('请填写「③ 服务地址 URL」（如 http://127.0.0.1:4180/api/mcp，只填地址，不要带 POST/GET）')
    }
    const name = trimmed(input.name) || autoPluginName(connection)
    return this._put('plugins', input.id, { name, ...connection, enabled: input.enabled !== false })
  }

  /** Saves nothing. */
  async testPlugin({ args, ...input }: PluginToTest): Promise<PluginTestResult> {
    const connection = connectionOf({ ...input, args: Array.isArray(args) ? args : splitArguments(asText(args)) })
    if (connection.transport === 'streamable-http') {
      if (!connection.url) throw new Error('请填写「③ 服务地址 URL」（如 http://127.0.0.1:4180/api/mcp）')
      if (/^(?:POST|GET|PUT)\s/i.test(connection.url)) {
        throw new Error('URL 只填地址（如 http://127.0.0.1:4180/api/mcp），不要带 POST/GET 前缀')
      }
    }
    const client = new McpClient(connection)
    this._testClients.add(client)
    try {
      const tools = (await client.listTools()).map(({ name }) => name)
      for (const plugin of this._resources.plugins) {
        const isTested = isDeepStrictEqual({ ...plugin, ...connection }, plugin)
        if (isTested) this._deps.onPluginTested(plugin.id, tools)
      }
      const named = tools.slice(0, NAMED_TOOLS).join('、') + (tools.length > NAMED_TOOLS ? ' …' : '')
      const message = `连接成功：${tools.length} 个工具（${named}）`
      return { ok: true, server: asText(client.serverInfo?.name), count: tools.length, tools, message }
    } finally {
      await client.close()
      this._testClients.delete(client)
    }
  }

  removePlugin(id: string): ExternalResources {
    this._remove('plugins', id)
    this._deps.onPluginRemoved(id)
    return this.get()
  }

  /** A backend that the platform only found is not restarted, and goes on with the plug-ins that it has. */
  async applyPlugins(): Promise<{ written: true; rows: number; restarted: boolean }> {
    const { getSettings, backendManager } = this._deps
    const enabled = this._resources.plugins.filter(plugin => plugin.enabled !== false)
    await writeBlock(profilePatchFile(backendHome(getSettings())), enabled)
    const before = backendManager.statusInfo()
    const { status, startedAt } = await backendManager.restart()
    return { written: true, rows: enabled.length, restarted: status === 'running' && startedAt !== before.startedAt }
  }

  saveApp(input: Partial<LocalApp>): ExternalResources {
    const app = { name: trimmed(input.name), path: pastedPath(input.path), description: trimmed(input.description) }
    if (!app.name || !app.path) throw new Error('软件名称与程序路径不能为空')
    return this._put('apps', input.id, app)
  }

  removeApp(id: string): ExternalResources {
    this._remove('apps', id)
    return this.get()
  }

  async startApp(id: string): Promise<AppStartResult> {
    const app = this._find('apps', id)
    if (!app) throw new Error('软件登记不存在或已被删除')
    const { name, path } = app
    if (!path) throw new Error('该登记没有填写程序路径')
    if (!existsSync(path)) throw new Error(`程序不存在：${path}（请在「本地软件调用」重新登记正确的程序路径）`)
    const { pid } = await startProgram(path, [])
    return { ok: true, pid: pid!, path, message: `已启动「${name}」（进程 ${pid}）` }
  }

  saveHttpService(input: Partial<HttpService>): ExternalResources {
    const name = trimmed(input.name)
    const address = typedAddress(asText(input.baseUrl))
    if (!name || !address) throw new Error('服务名称与地址不能为空')
    return this._put('httpServices', input.id, {
      name,
      baseUrl: isWebAddress(address) ? address : `http://${address}`,
      headers: valuesAsText(input.headers),
      endpoints: trimmed(input.endpoints),
      description: trimmed(input.description),
      startCommand: trimmed(input.startCommand),
    })
  }

  removeHttpService(id: string): ExternalResources {
    this._remove('httpServices', id)
    this._services.end(id)
    return this.get()
  }

  async startHttpService(id: string): Promise<HttpStartResult> {
    const service = this._find('httpServices', id)
    if (!service) throw new Error('HTTP 服务不存在或已被删除')
    return this._services.start(service)
  }

  /** Ends the servers that are being tested. Programs and services go on. */
  async dispose(): Promise<void> {
    await Promise.all([...this._testClients].map(client => client.close()))
  }

  private _entries<Name extends ListName>(list: Name): Entry<Name>[] {
    return this._resources[list]
  }

  private _find<Name extends ListName>(list: Name, id: string | undefined): Entry<Name> | undefined {
    return id ? this._entries(list).find(entry => entry.id === id) : undefined
  }

  private _put<Name extends ListName>(
    list: Name,
    id: string | undefined,
    fields: Omit<Entry<Name>, 'id' | 'createdAt'>,
  ) {
    const earlier = this._find(list, id)
    const entry = { id: id || uuid(), ...fields, createdAt: earlier?.createdAt ?? Date.now() } as Entry<Name>
    this._stored.save({ ...this._resources, [list]: put(this._entries(list), entry, earlier) })
    return this.get()
  }

  private _remove(list: ListName, id: string): void {
    const entry = this._find(list, id)
    if (!entry) return
    const removed = [...(this._resources.removed ?? []), { id, kind: KINDS[list], name: entry.name }]
    const rest = this._entries(list).filter(other => other !== entry)
    this._stored.save({ ...this._resources, [list]: rest, removed })
  }

  private get _resources(): StoredResources {
    return this._stored.value
  }
}

function connectionOf(input: Partial<McpPlugin>) {
  const command = pastedPath(input.command)
  const url = trimmed(input.url)
  const transport = transportFor({ transport: input.transport, command, url })
  if (transport === 'stdio' && !command) throw new Error(NO_COMMAND)
  const args = Array.isArray(input.args) ? input.args.map(asText) : []
  return {
    transport,
    command,
    args,
    env: valuesAsText(input.env),
    url,
    headers: valuesAsText(input.headers),
    cwd: pastedPath(input.cwd),
  }
}

const valuesAsText = (map: unknown): Record<string, string> =>
  Object.fromEntries(Object.entries(fieldsOf(map)).map(([name, value]) => [name, asText(value)]))
