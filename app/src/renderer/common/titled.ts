import { html, type Markup } from '../../drawing/html'
import { say } from './say'

/** Without what explains it in brackets. */
export const briefly = (label: string): string => label.split(/ ?[（(]/, 1)[0]!

/** A title or label. What explains it in brackets steps back behind it. */
export function titled(text: string): Markup {
  const [, title, explanation] = /^(.[^（(]*?)( ?[（(].*[)）])$/s.exec(say(text)) ?? ['', text]
  return html`${title}${explanation && html`<small>${explanation}</small>`}`
}
