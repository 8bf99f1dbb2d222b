/** The user's own resources that agents can be bound to. */

export interface McpPlugin {
  id: string
  name: string
  transport: 'stdio' | 'streamable-http'
  command: string
  args: string[]
  env: Record<string, string>
  url: string
  headers: Record<string, string>
  cwd: string
  enabled: boolean
  createdAt: number
}

export interface LocalApp {
  id: string
  name: string
  path: string
  description: string
  createdAt: number
}

export interface HttpService {
  id: string
  name: string
  baseUrl: string
  headers: Record<string, string>
  endpoints: string
  description: string
  startCommand: string
  createdAt: number
}

export interface ExternalResources {
  plugins: McpPlugin[]
  apps: LocalApp[]
  httpServices: HttpService[]
}

export type ExternalRef =
  (HttpService & { kind: 'http' }) | (LocalApp & { kind: 'app' }) | (McpPlugin & { kind: 'mcp' })

/** One that has been deleted. Whoever was bound to it hears its name. */
export interface RemovedResource {
  id: string
  kind: ExternalRef['kind']
  name: string
}

export interface PluginTestResult {
  ok: true
  /** What the server calls itself. */
  server: string
  count: number
  tools: string[]
  message: string
}

export interface HttpStartResult {
  ok: boolean
  /** The start command was run. */
  started: boolean
  alreadyRunning?: boolean
  reachable: boolean
  baseUrl: string
  message: string
}

export interface AppStartResult {
  ok: true
  pid: number
  path: string
  message: string
}

/** The tools of a plug-in, to choose from for an import. */
export interface McpToolListing {
  plugin: { id: string; name: string; transport: string }
  tools: { name: string; description: string; schema: Record<string, unknown>; isReadOnly?: boolean }[]
}

type Whereabouts = Pick<McpPlugin, 'command' | 'url'>

/** Where only one of command and address is filled in, that one decides. */
export function transportFor({
  transport,
  command,
  url,
}: Whereabouts & { transport?: string }): McpPlugin['transport'] {
  const isHttp = Boolean(url) === Boolean(command) ? transport === 'streamable-http' : Boolean(url)
  return isHttp ? 'streamable-http' : 'stdio'
}

export function autoPluginName({ command, url }: Whereabouts): string {
  // User info is passed over: the name is shown and logged.
  const [, host, port] = /^https?:\/\/(?:[^/]*@)?([^/:?]+)(?::(\d+))?/i.exec(url) ?? []
  if (host) return port ? `mcp-${host}-${port}` : `mcp-${host}`
  const cleaned = command.replace(/[^\w.-]+/g, '-').replace(/^-+|(?<!-)-+$/g, '')
  return `mcp-${cleaned.slice(0, 20) || 'plugin'}`
}

export const splitArguments = (text: string): string[] => text.split(/\s+/).filter(Boolean)
