import type { ModelConfig } from '../../../shared/models'

/** Asks a provider that answers as OpenAI does. Whoever asks reads the answer, and decides how long it may take. */
export const requestChat = (
  { baseURL, apiKey }: Pick<ModelConfig, 'baseURL' | 'apiKey'>,
  body: string,
  signal: AbortSignal,
): Promise<Response> =>
  fetch(`${baseURL.replace(/\/+$/, '')}/chat/completions`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${apiKey}` },
    body,
    signal,
  })

/** Whether a single question goes to the provider itself. Otherwise the agent backend asks it. */
export const isCalledDirectly = ({ baseURL, apiKey, standalone, fromHarness }: ModelConfig): boolean =>
  Boolean(baseURL && apiKey) && standalone !== false && !fromHarness
