/** What dialogs are put together from: a control with its label, a button with its work, and a name to choose. */
import { html, type Markup } from '../../drawing/html'
import { say } from './say'
import { titled } from './titled'

export const field = (label: string, control: Markup, hint?: string | Markup): Markup =>
  html`<label class="field"><span>${titled(label)}</span>${control}${hint && html`<span class="hint">${hint}</span>`}</label>`

/** `onPress` knows what the action does. */
export const button = (action: string, label: string, look = '', hover = ''): Markup =>
  html`<button type="button" class="btn ${look}" data-do="${action}" title="${say(hover)}">${label}</button>`

/** Names are the user's and stay as they are in every language. */
export const nameOption = (value: string, name: string, isChosen = false): Markup =>
  html`<option value="${value}" translate="no" ${isChosen && 'selected'}>${name}</option>`
