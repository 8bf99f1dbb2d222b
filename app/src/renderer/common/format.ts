/** How times, names and connections read. */

import type { ModelConfig } from '../../shared/connections/chat-models'

export const isEnglish = (): boolean => __i18n.getLang() === 'en'

/** Names beside each other, which no translation touches: the signs between them follow the interface language. */
export const listed = (names: readonly string[]): string => names.join(isEnglish() ? ', ' : '、')

/** The same for what stands in brackets behind a name. */
export const bracketed = (text: string): string => (isEnglish() ? ` (${text})` : `（${text}）`)

/** Who does a step: an agent by its own name, or the platform's words for a step without one. */
export const doerOf = (name: string): string => __i18n.translateStandIn(name)

/** A text with numbers in it, in the interface language: no phrase tells a first step from a first round. */
export const numbered = (key: string, ...counts: (number | string)[]): string =>
  __i18n.t(key).replaceAll('{n}', () => String(counts.shift()))

/** The last part of a path, as any system writes it. */
export const fileName = (path: string): string => path.split(/[\\/]/).at(-1)!

/** For sentences that name something: a name can be as long as a book. */
export const shortened = (name: string, most = 60): string => (name.length > most ? `${name.slice(0, most)}…` : name)

/** The connection's name, with the model's id behind it unless the name already says it. */
export function displayModelName(connection?: Pick<ModelConfig, 'name' | 'model'> | null): string {
  if (!connection) return ''
  const { name, model } = connection
  if (!name) return model
  return name.includes(model) ? name : name + bracketed(model)
}

/** Steps name their model behind the connection, also where the connection's name says it already. */
export function displayModelLabel(label: string): string {
  const [, name, model] = /^(.+)（([^（]+)）$/s.exec(label) ?? []
  return name && model ? displayModelName({ name, model }) : __i18n.translateStandIn(label)
}
