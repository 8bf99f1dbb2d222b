/** Who answers on the agent backend's port: a backend, somebody else, or nobody. */
import { connect, createServer } from 'node:net'
import { errorText } from '../../../system/util'
import { DshClient, DshError } from './dsh-client'
import type { Admission } from './secret'

const HEALTH_TIMEOUT_MS = 3000
const DESCRIBE_TIMEOUT_MS = 10_000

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

/** Any program may answer a plain request. Keys go only to one that also speaks as a backend does. */
export async function speaksAsBackend(port: number, admission: Admission): Promise<boolean> {
  try {
    await new DshClient(
      () => port,
      async () => admission,
    ).rpc('settings.describe', {}, DESCRIBE_TIMEOUT_MS)
    return true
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

/** Whether the system keeps the port for itself. Windows does so with whole ranges, and nobody answers there. */
export const isReserved = (port: number): Promise<boolean> =>
  new Promise(resolve => {
    const server = createServer()
    server.once('error', ({ code }: NodeJS.ErrnoException) => resolve(code === 'EACCES'))
    server.listen(port, '127.0.0.1', () => server.close(() => resolve(false)))
  })
