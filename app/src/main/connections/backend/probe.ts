/** Who answers on the agent backend's port: a backend, somebody else, or nobody. */
import { connect } from 'node:net'
import { errorText } from '../../../system/util'
import { DshClient, DshError } from './dsh-client'

const HEALTH_TIMEOUT_MS = 3000
const DESCRIBE_TIMEOUT_MS = 10_000

interface Description {
  namespaces?: { ns: string; value?: { userDataDir?: string } }[]
}

export interface Health {
  ok: boolean
  status?: number
  error?: string
}

export async function healthOf(port: number): Promise<Health> {
  try {
    const answer = await fetch(`http://127.0.0.1:${port}/`, { signal: AbortSignal.timeout(HEALTH_TIMEOUT_MS) })
    await answer.body?.cancel()
    return { ok: answer.ok, status: answer.status }
  } catch (error) {
    return { ok: false, error: errorText(error) }
  }
}

/** The namespace in which the platform's own backend says whose it is. */
export const OWNER_NAMESPACE = 'agent-backend'

/**
 * Any program may answer a plain request. Keys go only to one that also speaks as a backend does, and not to the
 * platform's own one when it works for another user or data folder.
 */
export async function isBackendFor(port: number, userDataDir: string | undefined): Promise<boolean> {
  try {
    const { namespaces = [] } = await new DshClient(() => port).rpc<Description>(
      'settings.describe',
      {},
      DESCRIBE_TIMEOUT_MS,
    )
    const owner = namespaces.find(({ ns }) => ns === OWNER_NAMESPACE)?.value
    return !owner || owner.userDataDir === userDataDir
  } catch (error) {
    return error instanceof DshError && error.isRefusal
  }
}

/** Whether nobody listens there. A program that hangs holds its port all the same. */
export const isFree = (port: number): Promise<boolean> =>
  new Promise<boolean>(resolve => {
    const socket = connect({ port, host: '127.0.0.1', timeout: HEALTH_TIMEOUT_MS })
    const settle = (free: boolean) => {
      socket.destroy()
      resolve(free)
    }
    socket.once('connect', () => settle(false))
    socket.once('timeout', () => settle(false))
    socket.once('error', ({ code }: NodeJS.ErrnoException) => settle(code === 'ECONNREFUSED'))
    // Settings can hold a number that is no port.
  }).catch(() => false)
