/**
 * The agent backend that comes with the platform, for machines that have no other: `web --port 3210`. It answers with
 * the OpenAI-compatible endpoints that the platform applied to it, and works in the folder of each session.
 */
import { parseArgs } from 'node:util'
import { Agent, setGlobalDispatcher } from 'undici'
import { backendHome, resolveUserDataDir } from '../main/folders'
import { createSecretProtector } from '../shell/secret-protector'
import { createMethods } from './methods'
import { BackendServer } from './server'

async function main(): Promise<void> {
  const { values } = parseArgs({ options: { port: { type: 'string', default: '3210' } }, allowPositionals: true })
  // A model may think for longer than five minutes before it says anything.
  setGlobalDispatcher(new Agent({ headersTimeout: 0, bodyTimeout: 0 }))

  const server = new BackendServer()
  const { methods, stop } = createMethods(
    {
      userDataDir: resolveUserDataDir(),
      home: backendHome({ dshHome: process.env.DSH_HOME }),
      protector: createSecretProtector(),
      log: console.log,
    },
    (sessionId, event) => server.send(sessionId, event),
  )
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) {
    process.on(signal, () => {
      stop()
      process.exit()
    })
  }
  // One session's mishap must not end the others.
  process.on('unhandledRejection', console.error)
  await server.listen(Number(values.port), methods)
}

main().catch(error => {
  console.error(error)
  process.exit(1)
})
