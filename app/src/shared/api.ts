/** How the type of the page's `quorAPI` follows from the main process' handlers. */
import type { EventName, PushedEvents } from './events'
import type { IpcResult } from './ipc-result'

// biome-ignore lint/suspicious/noExplicitAny: stands for every handler, whatever it takes
type Handlers = Record<string, (...args: any[]) => unknown>

/** The page's `quorAPI`, as it follows from the main process's handlers. */
export type ApiOf<Requests extends Handlers> = {
  [Name in keyof Requests]: (
    ...args: Parameters<Requests[Name]>
  ) => Promise<IpcResult<Awaited<ReturnType<Requests[Name]>>>>
} & {
  /** Answers a function that ends this one subscription. */
  on<Name extends EventName>(event: Name, handler: (payload: PushedEvents[Name]) => void): () => void
}
