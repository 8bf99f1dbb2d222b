/** A chat that covers the window. Minimised, it waits behind a chip in the corner and goes on taking its news. */
import { $, elementOf, html, type Markup, say, setMarkup } from '../../common'
import { watchSplitter } from './splitter'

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
export const toolButton = (action: string, label: string, tooltip: string, look = ''): Markup =>
  html`<button type="button" class="btn small ${look}" data-do="${action}"
    title="${say(tooltip)}">${label}</button>`

export const groupChatHtml = ({ title, buttons, status, confirmations, composer, sideEnd }: Frame): Markup => html`
  <div class="group-chat" tabindex="-1">
    <header class="group-head"><h2 class="group-name">${title}</h2>${buttons}</header>
    ${status}
    <div class="group-body">
      <div class="group-main">${confirmations}<div class="group-messages" tabindex="0"></div>${composer}</div>
      <div class="group-splitter" title="${say('拖动调节右侧显示区宽度')}"></div>
      <aside class="group-side">
        <h3>👥 群成员<button type="button" class="btn small push" data-do="add">＋ 添加</button></h3>
        <ul class="group-members"></ul>
        <h3>📋 任务清单</h3>
        <ul class="group-tasks"></ul>
        ${sideEnd}
      </aside>
    </div>
  </div>`

/** Replaces what the view holds. Answers the chat's element, which leaves the page when the chat is closed or replaced. */
export function openChat(view: HTMLElement, chat: Markup): HTMLElement {
  setMarkup(view, chat)
  const element = $('.group-chat', view)
  watchSplitter(element)
  restoreChat(view)
  return element
}

export function closeChat(view: HTMLElement): void {
  removeChip(view)
  view.hidden = true
  view.replaceChildren()
}

export function minimizeChat(view: HTMLElement, label: string, onPress: () => void): void {
  removeChip(view)
  view.hidden = true
  const chip = elementOf(html`<button type="button" class="btn main" data-view="${view.id}">${label}</button>`)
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
