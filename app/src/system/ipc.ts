/** The way from the page to the main process: every request ends in an answer, whatever its handler does. */
import type { IpcResult } from '../shared/ipc-result'
import { errorText } from './util'

// biome-ignore lint/suspicious/noExplicitAny: each handler knows what the page sends it
type Handler = (...args: any[]) => unknown

/** Makes a handler that never fails: what it throws becomes a failed answer with the message for the user. */
export const wrap =
  (handler: Handler) =>
  async (...args: unknown[]): Promise<IpcResult> => {
    try {
      return { ok: true, value: await handler(...args) }
    } catch (error) {
      return { ok: false, error: describe(error) }
    }
  }

function describe(error: unknown): { message: string; code: string } {
  if (!(error instanceof Error)) return { message: String(error), code: 'error' }
  const { code } = error as NodeJS.ErrnoException
  return { message: errorText(error), code: code ? String(code) : 'error' }
}

interface RequestLayer {
  /** The functions that the page's `quorAPI` offers. */
  requestNames: string[]
  answer(request: string, args: unknown[]): Promise<IpcResult>
}

/** `before` is waited for each time. */
export function registerIpc(requests: Record<string, Handler>, before = async (): Promise<void> => {}): RequestLayer {
  const handlers = new Map(Object.entries(requests).map(([name, handler]) => [name, wrap(handler)]))
  const unknownRequest = wrap(() => {
    throw new Error('没有这个请求')
  })
  return {
    requestNames: [...handlers.keys()],
    // On its way an argument that isn't there may have become null; each handler's default is meant for both.
    async answer(request, args) {
      await before()
      return (handlers.get(request) ?? unknownRequest)(...args.map(argument => argument ?? undefined))
    },
  }
}
