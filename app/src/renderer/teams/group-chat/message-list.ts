/** The messages of a chat on screen. One that arrives is added below; the others are not drawn again for it. */
import type { TeamMessage } from '../../../shared/teams'
import {
  $,
  API,
  beforeNextPaint,
  elementOf,
  followEnd,
  html,
  type Markup,
  pressed,
  scrollToEnd,
  setMarkup,
} from '../../common'
import { md2html, messageKey, shownText, teamMsgHtml } from './message'

interface Drawing {
  whenEmpty: string
  /** Stands before the first message. */
  above?: Markup | false
  /** Each gets a button with `data-do="delete-message"`. */
  deletable?: boolean
}

const listOf = (chat: HTMLElement) => $('.group-messages', chat)

export function drawMessages(chat: HTMLElement, messages: readonly TeamMessage[], drawing: Drawing): void {
  const { whenEmpty, above, deletable = false } = drawing
  const drawn = messages.map(message => teamMsgHtml(message, deletable))
  setMarkup(listOf(chat), drawn.length > 0 ? html`${above}${drawn}` : html`<p class="empty">${whenEmpty}</p>`)
  scrollToEnd(listOf(chat))
}

export function appendMessage(chat: HTMLElement, message: TeamMessage, { deletable = false } = {}): void {
  const list = listOf(chat)
  $(':scope > .empty', list)?.remove()
  list.append(elementOf(teamMsgHtml(message, deletable)))
  // Messages come in bursts, and each look at the list's height would cost a layout.
  beforeNextPaint(() => scrollToEnd(list))
}

/** A chat's history, and behind it what has arrived while it was asked for. */
export function withArrived(history: readonly TeamMessage[], arrived: readonly TeamMessage[]): TeamMessage[] {
  const known = new Set(history.map(messageKey))
  return [...history, ...arrived.filter(message => !known.has(messageKey(message)))]
}

/** Opens files, unfolds texts, and keeps the end in sight when a confirmation takes room above. */
export function watchMessages(chat: HTMLElement, held: () => readonly TeamMessage[]): void {
  const list = listOf(chat)
  new ResizeObserver(() => followEnd(list, () => {})).observe(list)
  list.addEventListener('click', event => {
    const { action, id } = pressed(event)
    const button = (event.target as Element).closest('button')
    if (!button) return
    if (action === 'open-file') void API.openPath(button.title)
    const message = action === 'unfold' && held().find(each => messageKey(each) === id)
    if (!message) return
    const bubble = button.closest('article')!
    setMarkup($('.text', bubble), md2html(shownText(message)))
    $('.folded', bubble).remove()
  })
}
