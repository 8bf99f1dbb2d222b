/** What every part of the overlay is given: a place to draw in, the shell's words, and the way to the main process. */
import type { IpcResult } from '../../shared/ipc-result'
import type { OverlayRequests } from '../overlay-protocol'
import type { Texts } from './texts'

/** Each answers what the main process answered, and fails with its message. */
export type Requests = {
  [Name in keyof OverlayRequests]: (
    ...args: Parameters<OverlayRequests[Name]>
  ) => Promise<Awaited<ReturnType<OverlayRequests[Name]>>>
}

export interface ShellWindow {
  root: ShadowRoot
  texts: Texts
  /** For what the main process has written. */
  translate(text: string): string
  requests: Requests
}

export const requestsOver = (request: (name: string, args: unknown[]) => Promise<unknown>): Requests =>
  new Proxy({} as Requests, {
    get:
      (_requests, name) =>
      async (...args: unknown[]) => {
        const answer = (await request(String(name), args)) as IpcResult
        if (!answer.ok) throw new Error(answer.error.message)
        return answer.value
      },
  })
