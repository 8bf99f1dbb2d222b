/** A rule's name and note are its author's words. Only those of the ready-made rules are ours to translate. */

import { presetRules } from '../../shared/english/phrases/preset-rules'
import { html, type Markup, say, verbatim } from '../common'

const isOurs = (text: string): boolean => presetRules.some(([chinese]) => chinese === text)

export const ruleName = (name: string): Markup => (isOurs(name) ? html`<span>${name}</span>` : verbatim(name))

/** Where nothing is translated by itself. */
export const spokenRuleName = (name: string): string => (isOurs(name) ? say(name) : name)

/** The example stays as it is: the rule knows only these words. */
export function ruleNote(note: string): Markup {
  const [, example = '', purpose = ''] = /^例：「(.+)」。(.+)$/s.exec(note) ?? []
  return isOurs(purpose) ? html`<span>例：「${verbatim(example)}」。${purpose}</span>` : verbatim(note)
}
