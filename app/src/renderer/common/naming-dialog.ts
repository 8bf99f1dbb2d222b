/** The dialog in which a skill, an agent or a team gets the name and description that it has as a system item. */

import { $ } from '../../drawing/dom'
import { html, type Markup } from '../../drawing/html'
import type { IpcResult } from '../../shared/ipc-result'
import { whileReading } from './busy'
import { closeModal, modalShell, openModal } from './modal'
import { titled } from './titled'
import { toast } from './toast'

/**
 * Counts UTF-16 units of the description in an option. A description of 60 is cut to its first 40
 * there, while the text area gets it whole.
 */
const MOST_SHOWN = 40

interface NamingLabels {
  name: string
  description: string
  /** Said when the name is empty. */
  unnamed: string
}

interface Naming<List> {
  title: string
  /** With these the user chooses among the items. Without, the first is meant. */
  choice?: { hint: Markup; label: string }
  items: { id: string; name: string; description?: string }[]
  labels: NamingLabels
  button: string
  save(change: { id: string; newName: string; newDescription: string }): Promise<IpcResult<List>>
  news: string
  onSaved(list: List): void
}

export function openNamingDialog<List>(naming: Naming<List>): HTMLElement {
  const { title, choice, items, labels, button } = naming
  // Only the id comes back from the select, so ids have to differ: `fillIn` takes the first item
  // that matches.
  const options = items.map(({ id, name, description }) => {
    const about = description && `\u3000—\u3000${description.slice(0, MOST_SHOWN)}`
    return html`<option value="${id}" translate="no">${name}${about}</option>`
  })
  const body = html`
    <form id="naming" class="stack" novalidate autocomplete="off">
      ${choice && html`<p class="hint">${choice.hint}</p>`}
      <label class="field" ${!choice && 'hidden'}><span>${choice?.label}</span><select name="chosen">${options}</select></label>
      <label class="field"><span>${titled(labels.name)}</span><input name="name"></label>
      <label class="field"><span>${labels.description}</span><textarea name="description" rows="3"></textarea></label>
    </form>`
  // It is handed to the shell apart from the form, so the `form` attribute ties it to the submit
  // handler below.
  const foot = html`<button type="submit" form="naming" class="btn main">${button}</button>`
  const mask = openModal(modalShell(title, body, foot), { sm: true })

  const form = $<HTMLFormElement>('form', mask)
  // A select, an input and a textarea in truth. The cast holds as long as only what they share is
  // used, such as `value` and `focus`.
  const { chosen, name, description } = form.elements as unknown as Record<
    'chosen' | 'name' | 'description',
    HTMLInputElement
  >
  const fillIn = () => {
    const item = items.find(({ id }) => id === chosen.value)
    name.value = item?.name ?? ''
    description.value = item?.description ?? ''
  }
  // No option is marked as selected, so the select stands on the first one, even while hidden.
  // With no items both fields stay empty.
  fillIn()
  chosen.addEventListener('change', fillIn)
  form.addEventListener('submit', async event => {
    event.preventDefault()
    const change = { id: chosen.value, newName: name.value.trim(), newDescription: description.value.trim() }
    // A name of blanks is empty after trimming and isn't saved. An empty description is allowed.
    if (!change.newName) return toast(labels.unnamed, 'error')
    const answer = await whileReading($<HTMLButtonElement>('.main', mask), '保存中…', () => naming.save(change))
    // The dialog stays open with what was typed, so the user can try again.
    if (!answer.ok) return toast(answer.error.message, 'error', 7000)
    naming.onSaved(answer.value)
    toast(naming.news, 'success')
    closeModal(mask)
  })
  // A hidden select can't take the focus.
  const first = choice ? chosen : name
  first.focus()
  return mask
}
