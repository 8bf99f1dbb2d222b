/** What both services' callbacks have in common. */
import { hash, timingSafeEqual } from 'node:crypto'

export interface Callback {
  query: URLSearchParams
  body: string
}

/** What a callback wants, once it has proved where it comes from. An address check is answered; a message is handed on. */
export type Meaning = { echo: string; contentType?: string } | PhoneMessage

export interface PhoneMessage {
  text: string
  marks: Marks
  /** Who has sent it, as far as the service tells. */
  sender: string
}

/** What tells one message from all others. */
export type Marks = readonly string[]

// biome-ignore lint/suspicious/noExplicitAny: whatever a peer has sent
export type Loose = Record<string, any>

export const textOrNothing = (value: unknown): string => (typeof value === 'string' ? value : '')

/** In constant time, also where the lengths differ. */
export const isSameSecret = (given: unknown, expected: string): boolean =>
  timingSafeEqual(hash('sha256', textOrNothing(given), 'buffer'), hash('sha256', expected, 'buffer'))
