/**
 * Many people press Enter twice. Where the first press has sent a request or a form and emptied it, the second is not
 * told that everything is missing.
 */
const TWICE_MS = 500

let sentAt = Number.NEGATIVE_INFINITY

export function noteSent(): void {
  sentAt = performance.now()
}

export const wasJustSent = (): boolean => performance.now() - sentAt < TWICE_MS
