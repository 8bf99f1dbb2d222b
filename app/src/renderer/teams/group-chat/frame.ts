/** A chat that covers the window. Minimised, it waits behind a chip in the corner and goes on taking its news. */
import { $, elementOf, html, type Markup, say, setMarkup } from '../../common'
import { watchSplitter } from './splitter'

const TWICE_MS = 400

interface Frame {
  /** Until the chat is loaded. */
  title: string
  buttons: Markup
  /** Across the window, below the head. */
  status?: Markup
  /** Above the messages. */
  confirmations: Markup
  composer: Markup
  /** Below the task list. */
  sideEnd?: Markup
}

/** Says what it is for in `data-do`. */
export const groupChatHtml = ({ title, buttons, status, confirmations, composer, sideEnd }: Frame): Markup => html`
  <div class="group-chat" tabindex="-1">
    <header class="group-head"><h2 class="group-name">${title}</h2>${buttons}</header>
    ${status}
    <div class="group-body">
      <div class="group-main">${confirmations}<div class="group-messages" tabindex="0"></div>${composer}</div>
      <div class="group-splitter" title="${say('拖动调节右侧显示区宽度')}"></div>
      <aside class="group-side">
        <h3>👥 群成员<button type="button" class="btn small push" data-do="add">＋ 添加</button></h3>
        <div class="group-members"></div>
        <h3>📋 任务清单</h3>
        <div class="group-tasks"></div>
        ${sideEnd}
      </aside>
    </div>
  </div>`

/** Replaces what the view holds. Answers the chat's element, which leaves the page when the chat is closed or replaced. */
export function openChat(view: HTMLElement, chat: Markup): HTMLElement {
  setMarkup(view, chat)
  const element = $('.group-chat', view)
  watchSplitter(element)
  dropSecondPresses(element)
  restoreChat(view)
  return element
}

/**
 * Many people press everything twice. A card that is answered gives its place, and the keyboard, to the next team's:
 * the second press would confirm a plan that nobody has read.
 */
function dropSecondPresses(chat: HTMLElement): void {
  let keyPressedAt = Number.NEGATIVE_INFINITY
  const check = (event: MouseEvent) => {
    if (!event.isTrusted || !(event.target as Element).closest('button')) return
    // The keyboard's presses aren't counted for us.
    const isByKey = event.detail === 0
    if (isByKey ? event.timeStamp - keyPressedAt < TWICE_MS : event.detail > 1) event.stopPropagation()
    if (isByKey) keyPressedAt = event.timeStamp
  }
  chat.addEventListener('click', check, true)
}

export function closeChat(view: HTMLElement): void {
  const hadKeyboard = view.contains(document.activeElement)
  removeChip(view)
  view.hidden = true
  view.replaceChildren()
  if (hadKeyboard) $('#menu [data-page=teams]').focus()
}

export function minimizeChat(view: HTMLElement, label: string, onPress: () => void): void {
  removeChip(view)
  view.hidden = true
  const chip = elementOf(html`<button type="button" class="btn on" data-view="${view.id}">${label}</button>`)
  chip.addEventListener('click', onPress)
  $('#view-chips').append(chip)
  chip.focus()
}

export function restoreChat(view: HTMLElement): void {
  removeChip(view)
  view.hidden = false
  $('.group-input', view).focus()
}

const removeChip = ({ id }: HTMLElement): void => $(`#view-chips [data-view="${id}"]`)?.remove()
