import { html, type Markup } from '../common'

/** A name inside a line of ours. However long it is, what follows it stays in sight. */
export const clippedName = (name: string): Markup =>
  html`<span class="clipped-name" translate="no" title="${name}">${name}</span>`
