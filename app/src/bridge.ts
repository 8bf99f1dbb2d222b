/**
 * The bridge: gives the page its one way to the main process, before any of the page's own scripts run. It checks
 * nothing and keeps nothing but the page's subscriptions.
 */
import { openChannel } from './shell/in-page/channel'

export function offerQuorAPI(requestNames: string[]): void {
  const { request, on } = openChannel()
  // Frames inside the page, and whatever is loaded in its place for a moment, get nothing.
  if (window !== window.top || location.protocol !== 'file:') return
  const requests = requestNames.map(name => [name, (...args: unknown[]) => request(name, args)])
  const quorAPI = Object.freeze({ ...Object.fromEntries(requests), on })
  Object.defineProperty(window, 'quorAPI', { value: quorAPI, enumerable: true })
}
