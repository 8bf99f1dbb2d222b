/** The one request that every direct call to a chat model makes, and what keeps its key out of the answer. */

import { setTimeout as wait } from 'node:timers/promises'
import { withoutEndSlash } from '../../../shared/addresses'
import type { ModelConfig } from '../../../shared/connections/chat-models'
import { MASKED_KEY } from '../../../shared/connections/providers'
import { maskAddress } from '../external/masking'
import { pauseAfter } from './busy'
import { Adaptation, type ChatRequest } from './refusals'

export type Provider = Pick<ModelConfig, 'baseURL' | 'apiKey' | 'model'>

interface Patience {
  /** Begins the time limit of one attempt, which covers the reading of its answer. Pauses are no part of it. */
  attempt(): AbortSignal
  /** Ends a pause. */
  stop?: AbortSignal
  /** Told before each pause, with how long the provider has been waited for by then. */
  waiting?(pauseMs: number, waitedMs: number): void
  /** How long a busy provider is waited for in all. */
  patienceMs?: number
}

/** For a busy provider: twenty people may have asked together, and be answered three at a time. */
const PATIENCE_MS = 10 * 60_000

/** Addresses from which anything has come in this run. */
const answered = new Set<string>()

/** Otherwise the address may be mistyped. */
export const hasAnswered = ({ baseURL }: Pick<Provider, 'baseURL'>): boolean => answered.has(baseURL)

/**
 * Asks a provider that answers as OpenAI does, in a form that it takes, and again while it is busy. Whoever asks reads
 * the answer, which may come as a stream or in one piece, or the refusal.
 */
export async function requestChat(
  provider: Provider,
  wanted: ChatRequest,
  { attempt, stop, waiting, patienceMs = PATIENCE_MS }: Patience,
): Promise<Response> {
  const adaptation = new Adaptation(provider, wanted)
  let waited = 0
  for (let pauses = 0; ; ) {
    const response = await post(provider, adaptation.request, attempt())
    answered.add(provider.baseURL)
    if (response.ok) adaptation.accepted()
    if (response.status < 400 || response.status > 599) return response
    const refusal = withoutKey(await response.text().catch(() => ''), provider.apiKey)
    const pause = pauseAfter(response, refusal, pauses)
    if (pause !== undefined && waited + pause < patienceMs) {
      waiting?.(pause, waited)
      await wait(pause, undefined, { signal: stop })
      waited += pause
      pauses++
    } else if (!adaptation.learn(response.status, refusal)) return new Response(refusal, { status: response.status })
  }
}

const post = ({ baseURL, apiKey, model }: Provider, request: ChatRequest, signal: AbortSignal): Promise<Response> =>
  fetch(`${withoutEndSlash(baseURL)}/chat/completions`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${apiKey}` },
    body: JSON.stringify({ model, ...request }, wellFormed),
    signal,
  }).catch(error => {
    // An address that can't be called is quoted whole, with the password in it.
    if (!error.message?.includes('://')) throw error
    throw new Error(maskAddress(error.message), { cause: { code: error.cause?.code } })
  })

/** Texts are cut by length, which can split a character of two units; not every server takes the halves. */
const wellFormed = (_key: string, value: unknown): unknown => (typeof value === 'string' ? value.toWellFormed() : value)

/** Local servers take any word for a key, which is no secret and stands in their sentences too. */
const SHORTEST_SECRET = 7

/** Providers repeat a key that they refuse, and their words go into records and logs. */
export const withoutKey = (text: string, apiKey: string): string =>
  apiKey.length < SHORTEST_SECRET ? text : text.replaceAll(apiKey, MASKED_KEY)

/** Whether a single question goes to the provider itself. Otherwise the agent backend asks it. */
export const isCalledDirectly = ({ baseURL, apiKey, standalone, fromHarness }: ModelConfig): boolean =>
  Boolean(baseURL && apiKey) && standalone !== false && !fromHarness
