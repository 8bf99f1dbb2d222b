/** Everything that the backend can be asked, by the name in a request's path. */
import { backendFolder } from '../main/connections/backend/secret'
import type { ModelConfig } from '../shared/connections/chat-models'
import type { SecretProtector } from '../system/common'
import { uuid } from '../system/util'
import { modelsAt, routableModels } from './discovery'
import { BackendSettings } from './settings'
import { listSkills } from './skills'

// biome-ignore lint/suspicious/noExplicitAny: each method has a payload of its own
export type Methods = Record<string, (payload: any) => unknown>

interface Surroundings {
  userDataDir: string
  /** Holds the skills. */
  home: string
  protector: SecretProtector
}

export function createMethods({ userDataDir, home, protector }: Surroundings): Methods {
  const settings = new BackendSettings(backendFolder(userDataDir), protector)
  return {
    // Nothing runs in a session here. Some questions want one with any backend.
    'session.create': () => ({ sessionId: uuid() }),
    'session.dispose': () => {},
    'session.models': () => routableModels(settings),

    // The application opens the key. Its page may send requests here too, and can't.
    'llm.connection': (wanted: Partial<ModelConfig>): ModelConfig => {
      const { apiKey, ...connection } = settings.connectionTo(wanted)
      return { ...connection, apiKey: protector.seal(apiKey).toString('base64') }
    },
    'llm.models': () => ({ groups: settings.groups() }),
    'llm.discoverModels': async ({ provider, baseURL = '', apiKey = '' }) => ({
      models: await modelsAt(settings.accessTo(provider, { baseURL, apiKey })),
    }),

    'settings.describe': () => ({ namespaces: settings.describe() }),
    'settings.update': ({ ns, patch }) => settings.update(ns, patch),
    'credentials.describe': ({ refs }: { refs: string[] }) => ({
      credentials: Object.fromEntries(refs.map(ref => [ref, { configured: settings.isConfigured(ref) }])),
    }),
    'credentials.set': ({ ref, value }) => settings.setCredential(ref, value),

    'skill.list': () => ({ skills: listSkills(home) }),
  }
}
