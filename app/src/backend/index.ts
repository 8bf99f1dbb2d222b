/**
 * The agent backend that comes with the platform, for machines that have no other: `web --port 3210`. It keeps the
 * providers, models and keys that the platform has applied to it.
 *
 * It runs no turns. Its model loop would be the platform's own, so the application asks it for the connection
 * (`llm.connection`) and does the work itself: nothing of that gets lost on the way, and no end of this process touches
 * it.
 *
 * `server.ts` takes requests and `methods.ts` answers them, from `settings.ts` and `skills.ts`.
 */

import { parseArgs } from 'node:util'
import { makeSecret } from '../main/connections/backend/secret'
import { DEFAULT_BACKEND_PORT } from '../shared/connections/backend'
import { createSecretProtector } from '../shell/secret-protector'
import { fetchThroughCompany } from '../system/company-network'
import { backendHome, resolveUserDataDir } from '../system/folders'
import { isAlive } from '../system/process-trees'
import { createMethods } from './methods'
import { BackendServer } from './server'

async function main(): Promise<void> {
  const { values } = parseArgs({ options: { port: { type: 'string' } }, allowPositionals: true })
  fetchThroughCompany()

  const userDataDir = resolveUserDataDir()
  const methods = createMethods({
    userDataDir,
    home: backendHome({ dshHome: process.env.DSH_HOME }),
    protector: createSecretProtector(),
  })
  const end = () => process.exit()
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, end)
  whenApplicationEnds(end)
  const server = new BackendServer()
  const port = Number(values.port ?? DEFAULT_BACKEND_PORT)
  await server.listen(port, methods)
  server.admit(makeSecret(userDataDir, port))
}

/** An application that was killed can't end what it has started, and nobody else would. */
function whenApplicationEnds(end: () => void): void {
  const application = Number(process.env.OLTRANE_PID)
  if (!application) return
  setInterval(() => {
    // An orphan gets another parent, except on Windows.
    if (process.platform === 'win32' ? !isAlive(application) : process.ppid !== application) end()
  }, 1000).unref()
}

main().catch(error => {
  console.error(error)
  process.exit(1)
})
