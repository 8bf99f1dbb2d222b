/** A row of tabs in a dialog. All panels stay in the page, so what was typed into one outlasts a look at another. */
import { $, $$ } from '../../drawing/dom'
import { html, type Markup } from '../../drawing/html'

interface Tab {
  id: string
  label: string | Markup
  panel: Markup
}

export const tabs = (list: readonly Tab[], chosen = list[0]?.id): Markup => html`
  <div class="tabs" role="tablist">${list.map(
    ({ id, label }) => html`
      <button type="button" role="tab" class="${id === chosen && 'on'}" aria-selected="${String(id === chosen)}"
        data-shows="${id}">${label}</button>`,
  )}
  </div>
  ${list.map(
    ({ id, panel }) =>
      html`<div class="stack" role="tabpanel" data-panel="${id}" ${id !== chosen && 'hidden'}>${panel}</div>`,
  )}`

export const panelOf = (dialog: HTMLElement, id: string): HTMLElement => $(`[data-panel="${id}"]`, dialog)

/** One of several buttons that stand beside or below each other. */
export function showChosen(button: HTMLElement, isChosen: boolean): void {
  button.classList.toggle('on', isChosen)
  // A tab has its own word for it.
  if (button.role === 'tab') button.ariaSelected = String(isChosen)
  else button.ariaPressed = String(isChosen)
}

export function showTab(dialog: HTMLElement, id: string): void {
  for (const button of $$('[data-shows]', dialog)) {
    showChosen(button, button.dataset.shows === id)
  }
  for (const panel of $$('[data-panel]', dialog)) panel.hidden = panel.dataset.panel !== id
  $('.dialog-body', dialog).scrollTop = 0
}

/** `onChosen` hears of every press, also on the tab that is shown already. */
export function watchTabs(dialog: HTMLElement, onChosen?: (id: string) => unknown): void {
  $('[role=tablist]', dialog).addEventListener('click', ({ target }) => {
    const id = (target as Element).closest<HTMLElement>('[data-shows]')?.dataset.shows
    if (!id) return
    showTab(dialog, id)
    onChosen?.(id)
  })
}
