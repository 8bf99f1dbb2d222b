/**
 * What the failure of a model's work means for whoever has asked. It stands beside the message, which is for the user:
 * nobody reads from that whether to go on, to wait or to ask again.
 *
 * Only what others say is read by its words (`provider-words.ts`), here and as it arrives: what a provider answers, and what
 * an outside backend hands on of it. In doubt it is a refusal, which no repetition changes.
 */
import { isBusy } from './busy'
import { innerMessage, isSpent, says } from './provider-words'

export type FailureKind =
  | 'connection lost'
  | 'broken off'
  /** The connection was closed without a word. */
  | 'silence'
  /** Our own limit for one request. */
  | 'time limit'
  /** Somebody on the way has waited for the model in vain. */
  | 'timed out'
  /** The answer has reached its longest, or was ended by the provider. */
  | 'answer too long'
  | 'answer ended'
  /** Nobody could be reached for minutes. */
  | 'stayed away'
  | 'backend away'
  | 'busy'
  /** The conversation is too long for the model, and the message doesn't say yet what helps. */
  | 'window full'
  | 'refused'

export class ModelFailure extends Error {
  constructor(
    message: string,
    readonly kind: FailureKind,
  ) {
    super(message)
  }
}

/** Nothing for a failure that has nothing to do with a model. */
export function kindOf(error: unknown): FailureKind | undefined {
  if (error instanceof ModelFailure) return error.kind
  if (error instanceof Error && error.name === 'AbortError') return 'time limit'
  return isNetworkFailure(error) ? 'connection lost' : undefined
}

/** What `fetch` and the reading of its answer throw when the network fails. Of a wrong address it is said too. */
const isNetworkFailure = (error: unknown): boolean =>
  error instanceof TypeError &&
  error.cause !== undefined &&
  (error.cause as NodeJS.ErrnoException).code !== 'ERR_INVALID_URL'

/** The first that fits counts. */
const SAID = ['connection lost', 'busy', 'broken off', 'timed out'] as const

/** For the words of a provider, or of somebody who has asked one for us. Nothing when they are none that we know. */
export function kindSaid(words: string): FailureKind | undefined {
  if (says(words, 'window full')) return 'window full'
  if (isSpent(words)) return 'refused'
  return SAID.find(kind => says(words, kind))
}

/** For an error inside an answer. No status tells there that the provider is busy, but often a code beside the words. */
export function kindReported(words: string, error: string): FailureKind {
  const kind = kindSaid(words) ?? 'refused'
  return kind !== 'window full' && says(error, 'busy') && !isSpent(error) ? 'busy' : kind
}

/** For an answer that is an HTTP error. A provider that is at fault itself says in its own sentence whether that may pass. */
export function kindOfRefusal(status: number, body: string): FailureKind {
  if (isBusy({ status })) return 'busy'
  if (says(body, 'window full')) return 'window full'
  if (status < 500) return status === 408 ? 'timed out' : 'refused'
  return kindSaid(innerMessage(body)) ?? (status > 500 ? 'timed out' : 'refused')
}
