/** Plug-ins, services and programs for tests. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { ExternalService } from '../../src/main/connections/external'
import type { ExternalResources } from '../../src/main/tasks/dependencies'
import { unlessCutOff } from './cut-off'
import { memoryCommon } from './memory-common'
import { scratchDir } from './scratch'

/**
 * Supplies plug-in descriptions, local HTTP servers and an `ExternalService` over records in
 * memory. `serve` and `serveEverything` answer only when their server can be reached, and register
 * its end with `onTestFinished`, so they must be called while a test is running.
 */
export const NO_RESOURCES: ExternalResources = {
  resolveRef: () => null,
  removedResource: () => undefined,
  withoutKeys: answer => answer,
  startHttpService: () => Promise.reject(new Error('HTTP 服务不存在或已被删除')),
}

export const realServer = (name: 'everything' | 'filesystem'): string =>
  join(import.meta.dirname, `../../../node_modules/@modelcontextprotocol/server-${name}/dist/index.js`)

/** A plug-in on the server of `mcp-server.mjs`. */
export function scriptedPlugin(name: string) {
  // Each call has its own file, so plug-ins of the same name don't mix their starts. `pids` gives
  // an empty list until the file exists; "12\n34\n" gives [12, 34], as the filter drops the empty
  // last piece that `Number` would turn into 0.
  const file = join(scratchDir(), 'starts')
  return {
    plugin: { name, command: process.execPath, args: [join(import.meta.dirname, 'mcp-server.mjs'), name, file] },
    /** Of every process that was started for it. */
    pids: () => (existsSync(file) ? readFileSync(file, 'utf8').split('\n').filter(Boolean).map(Number) : []),
  }
}

/** Its environment is bare, because one of its tools tells it to anybody. */
export async function serveEverything(port: number) {
  const child = spawn(process.execPath, [realServer('everything'), 'streamableHttp'], {
    env: { PORT: String(port) },
    stdio: 'ignore',
  })
  // Listening from the start means an early exit isn't missed, and `stop` may run twice: by the
  // test and again at its end.
  const ended = once(child, 'exit')
  const stop = async () => {
    child.kill('SIGKILL')
    await ended
  }
  onTestFinished(stop)
  const url = `http://127.0.0.1:${port}/mcp`
  // Any HTTP status ends the wait, because `fetch` rejects only when no answer comes.
  await vi.waitFor(() => fetch(url))
  return { url, stop }
}

/** Answers its address. */
export async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(unlessCutOff(listener)).listen(0, '127.0.0.1')
  await once(server, 'listening')
  // `close` alone would leave connections open that are still waiting for an answer.
  onTestFinished(() => server.close().closeAllConnections())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

/** The service over records in memory, and a backend that the platform has only found. */
export function externalService(deps: Partial<ConstructorParameters<typeof ExternalService>[0]> = {}): ExternalService {
  const status = { status: 'running', port: 0, error: '', mode: 'managed', startedAt: null } as const
  const dshHome = scratchDir()
  const backendManager = { statusInfo: () => status, restart: async () => status }
  // `deps` is spread last, so a test can replace any of these defaults.
  return new ExternalService({
    ...memoryCommon(),
    getSettings: () => ({ dshHome }),
    backendManager,
    onPluginRemoved: () => {},
    onPluginTested: () => {},
    ...deps,
  })
}
