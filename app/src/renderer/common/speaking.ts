/**
 * What is said to those who listen to the window: news that others see come up in the chat. A text that streams into the
 * page would be read in pieces, and one that is drawn again would be read again, so neither is announced by itself.
 */
import { elementOf, html, type Markup } from '../../drawing/html'

/** By then a screen reader has taken it, however long it reads. */
const KEPT_MS = 10_000

export function speak(text: string | Markup): void {
  const region = document.querySelector('#spoken')!
  const words = elementOf(html`<p>${text}</p>`)
  region.append(words)
  setTimeout(() => words.remove(), KEPT_MS)
}
