/** The one request that every direct call to a chat model makes, and what keeps its key out of the answer. */
import type { ModelConfig } from '../../../shared/connections/chat-models'
import { MASKED_KEY } from '../../../shared/connections/providers'

/** Asks a provider that answers as OpenAI does. Whoever asks reads the answer, and decides how long it may take. */
export async function requestChat(
  { baseURL, apiKey }: Pick<ModelConfig, 'baseURL' | 'apiKey'>,
  body: string,
  signal: AbortSignal,
): Promise<Response> {
  const response = await fetch(`${baseURL.replace(/\/+$/, '')}/chat/completions`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${apiKey}` },
    body,
    signal,
  })
  if (response.status < 400 || response.status > 599) return response
  return new Response(withoutKey(await response.text().catch(() => ''), apiKey), { status: response.status })
}

/** Local servers take any word for a key, which is no secret and stands in their sentences too. */
const SHORTEST_SECRET = 7

/** Providers repeat a key that they refuse, and their words go into records and logs. */
export const withoutKey = (text: string, apiKey: string): string =>
  apiKey.length < SHORTEST_SECRET ? text : text.replaceAll(apiKey, MASKED_KEY)

/** Whether a single question goes to the provider itself. Otherwise the agent backend asks it. */
export const isCalledDirectly = ({ baseURL, apiKey, standalone, fromHarness }: ModelConfig): boolean =>
  Boolean(baseURL && apiKey) && standalone !== false && !fromHarness
