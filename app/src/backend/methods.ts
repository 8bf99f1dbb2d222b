/** Everything that the backend can be asked, by the name in a request's path. */
import { backendFolder } from '../main/connections/backend/secret'
import type { ModelName } from '../main/connections/chat-models/harness'
import { modelsAt, routableModels } from './discovery'
import { Refusal } from './refusal'
import type { FollowedDocument, SendEvent } from './session'
import { Sessions } from './sessions'
import { BackendSettings } from './settings'
import { listSkills } from './skills'
import type { Surroundings } from './surroundings'

// biome-ignore lint/suspicious/noExplicitAny: each method has a payload of its own
export type Methods = Record<string, (payload: any) => unknown>

type OfSession = { sessionId: string }

export function createMethods(
  surroundings: Surroundings,
  send: SendEvent,
): { methods: Methods; stop(): Promise<void> } {
  const folder = backendFolder(surroundings.userDataDir)
  const settings = new BackendSettings(folder, surroundings.protector)
  const sessions = new Sessions(surroundings, settings, send)

  const methods: Methods = {
    'session.create': ({ cwd }: { cwd?: string }) => ({ sessionId: sessions.create(cwd).id }),
    'session.selectModel': ({ sessionId, provider, model }: OfSession & ModelName) => {
      // Refused here and not in the middle of a turn.
      settings.connectionTo({ provider, model })
      sessions.get(sessionId).model = { provider, model }
    },
    'session.prompt': ({ sessionId, content }: OfSession & { content: { type: string; text?: string }[] }) => {
      const texts = content.flatMap(({ type, text }) => (type === 'text' && text) || [])
      if (texts.length === 0) throw new Refusal('empty-prompt', '请求内容为空')
      sessions.get(sessionId).prompt(texts.join('\n'))
    },
    // Only our own application knows these two. It says what a step works on, and when its record is on the disk.
    'session.follow': ({ sessionId, document }: OfSession & { document?: FollowedDocument }) =>
      sessions.get(sessionId).follow(document),
    'session.stored': ({ sessionId }: OfSession) => sessions.get(sessionId).stored(),
    'session.history': ({ sessionId }: OfSession) => ({
      events: sessions.get(sessionId).history.map(event => ({ event })),
    }),
    'session.cancel': ({ sessionId }: OfSession) => sessions.get(sessionId).cancel(),
    'session.dispose': ({ sessionId }: OfSession) => sessions.dispose(sessionId),
    'session.models': () => routableModels(settings),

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

    'skill.list': () => ({
      skills: listSkills(surroundings.home).map(({ name, description }) => ({ name, description })),
    }),
  }
  return { methods, stop: () => sessions.stop() }
}
