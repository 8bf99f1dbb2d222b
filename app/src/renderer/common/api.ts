/** The one way to the main process: a function per request, each answering an `IpcResult`, and `on` for its events. */
import type { QuorAPI } from '../../main/requests'

declare global {
  // Put there by the bridge before any script of the page runs.
  var quorAPI: QuorAPI
}

export const API = globalThis.quorAPI
