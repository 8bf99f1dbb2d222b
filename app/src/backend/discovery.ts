/** Which models a provider offers, in its own words. */

import { withoutKey } from '../main/connections/chat-models/chat-request'
import { DEEPSEEK_PROVIDER } from '../main/connections/chat-models/credentials'
import type { ModelGroup } from '../main/connections/chat-models/harness'
import { errorText } from '../system/util'
import { Refusal } from './refusal'
import type { Access, BackendSettings } from './settings'

const TIMEOUT_MS = 20_000

export async function modelsAt({ baseURL, apiKey }: Access): Promise<{ id: string }[]> {
  const answer = await fetch(`${baseURL}/models`, {
    headers: { Authorization: `Bearer ${apiKey}` },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  }).catch(error => {
    throw new Refusal('provider-unreachable', `无法连接供应商：${errorText(error)}`)
  })
  const text = await answer.text()
  const said = withoutKey(text, apiKey).slice(0, 200)
  if (!answer.ok) throw new Refusal('provider-refused', `供应商返回 HTTP ${answer.status}：${said}`)
  try {
    const { data } = JSON.parse(text) as { data: { id: string }[] }
    return data.map(({ id }) => ({ id }))
  } catch {
    throw new Refusal('provider-refused', `供应商返回的不是模型列表：${said}`)
  }
}

/**
 * The models that a session could use: those that were applied, and whatever else the backend's own provider offers.
 * It is how that provider's key is tested, so its refusal counts for the applied ones too.
 */
export async function routableModels(settings: BackendSettings) {
  const groups = settings.groups()
  try {
    const models = await modelsAt(settings.accessTo(DEEPSEEK_PROVIDER))
    return { groups: [...groups, { id: DEEPSEEK_PROVIDER, models } satisfies ModelGroup], failures: [], routable: true }
  } catch (error) {
    return { groups, failures: [{ message: errorText(error) }], routable: false }
  }
}
