/** The platform's own agent backend as a real process, started by the platform's manager, on folders of the test. */
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { BackendManager } from '../../src/main/connections/backend'
import { DshClient } from '../../src/main/connections/backend/dsh-client'
import { ModelsService } from '../../src/main/connections/chat-models'
import type { Settings } from '../../src/shared/settings'
import { createSecretProtector } from '../../src/shell/secret-protector'
import { ensureDir } from '../../src/system/util'
import { freePort } from './free-port'
import { memoryCommon } from './memory-common'
import { scratchDir } from './scratch'

export async function startOwnBackend(settings: Partial<Settings> = {}) {
  const folder = scratchDir()
  const home = join(folder, 'dsh')
  vi.stubEnv('HOME', folder)
  // The machine that runs the tests may have a backend of its own.
  vi.stubEnv('PATH', '/usr/bin:/bin')
  // Scripts may delete what they like in the system's temporary folder, in which the tests' folders lie.
  vi.stubEnv('TMPDIR', ensureDir(join(folder, 'tmp')))
  vi.stubEnv('PYTHON', process.env.PYTHON || 'python3')
  const userDataDir = join(folder, 'data')
  const backendPort = await freePort()
  let pid = 0
  const manager = new BackendManager({
    getSettings: () => ({ backendPort, dshHome: home, ...settings }),
    log: message => {
      pid = Number(/ pid=(\d+)/.exec(message)?.[1] ?? pid)
    },
    userDataDir,
  })
  const dsh = new DshClient(
    () => manager.portForRequests(),
    port => manager.admission(port),
    sealed => createSecretProtector().unseal(sealed),
  )
  onTestFinished(async () => {
    await manager.stop()
    vi.unstubAllEnvs()
  })
  const status = await manager.start()
  if (status.status !== 'running') throw new Error(status.error)
  return {
    manager,
    kill: () => process.kill(pid, 'SIGKILL'),
    dsh,
    models: new ModelsService({ ...memoryCommon(), dsh, getEdition: () => 'dev' }),
    folder,
    home,
    userDataDir,
  }
}
