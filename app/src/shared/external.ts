/** The user's own resources that agents can be bound to. */

export interface McpPlugin {
  id: string
  name: string
  /**
   * By the MCP standard, "stdio" means a local process, which command, args, env and cwd describe,
   * and "streamable-http" a server reached through url and headers. The type demands both sets of
   * fields whichever is chosen.
   */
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
  /**
   * One text, not a list: code that wants single endpoints has to take it apart first.
   */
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
