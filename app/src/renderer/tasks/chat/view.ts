/**
 * The chat on screen. Whatever changes a log asks for a paint, and a paint makes the page show what the log holds: it
 * adds and takes away entries, lets texts grow, and leaves the rest alone.
 */
import {
  $,
  beforeNextPaint,
  callPage,
  elementOf,
  followEnd,
  html,
  placeChildren,
  scrollToEnd,
  state,
} from '../../common'
import type { ChatEntry } from '../records'
import { type PaintedEntry, renderChatEntry } from './entry'
import { isUnderWay } from './running'

/** The log that is shown while no task is. */
export const NO_TASK = '__misc__'

export const chatKey = (): string => state.currentTaskId ?? NO_TASK

/** The key whose log is painted; none shows the welcome. */
let shownKey: string | null = null
let shownLog: readonly ChatEntry[] = []
let painted = new Map<ChatEntry, PaintedEntry>()
let tip: HTMLElement | undefined

export function scheduleChatFlush(key: string): void {
  if (key !== chatKey()) return
  shownKey = key
  beforeNextPaint(flushChatPaint)
}

export function renderChatFor(key: string | null): void {
  shownKey = key
  tip = undefined
  flushChatPaint()
}

export function flushChatPaint(): void {
  const area = $('#chat-messages')
  const log = (shownKey !== null && state.chatLog[shownKey]) || []
  const isOther = log !== shownLog
  shownLog = log
  followEnd(area, () => {
    painted = new Map(log.map(entry => [entry, painted.get(entry) ?? newlyPainted(entry)]))
    if (log.length === 0) tip ??= emptyTip(shownKey)
    placeChildren(area, log.length > 0 ? [...painted.values()].map(({ element }) => element) : [tip!])
    const isBehind = [...painted.values()].map(entry => entry.update()).includes(true)
    if (isBehind) beforeNextPaint(flushChatPaint)
  })
  if (isOther) scrollToEnd(area)
}

/** Between paints too: entries arrive and go slowly, and the room for the chat changes with what stands below it. */
const sizes = new ResizeObserver(() => followEnd($('#chat-messages'), () => {}))

export function watchChat(): void {
  const area = $('#chat-messages')
  sizes.observe(area)
  area.addEventListener('click', ({ target }) => {
    const { goOn } = (target as Element).closest<HTMLElement>('[data-go-on]')?.dataset ?? {}
    if (goOn) callPage('goOnWith', goOn)
  })
}

function newlyPainted(entry: ChatEntry): PaintedEntry {
  const painted = renderChatEntry(entry)
  sizes.observe(painted.element)
  return painted
}

/** Whoever sends something wants to see it. */
export function scrollChatBottom(): void {
  flushChatPaint()
  scrollToEnd($('#chat-messages'))
}

const WELCOME = html`
  <h1 data-i18n="welcome.title"></h1>
  <p data-i18n="welcome.sub"></p>`

/** A task's chat is kept by the window that has seen it. */
function emptyTip(key: string | null): HTMLElement {
  const element = elementOf(html`
    <div class="welcome">
      <span class="welcome-logo">💼</span>
      ${key === null ? WELCOME : html`<p>${tipAbout(key)}</p>`}
    </div>`)
  __i18n.fillKeyedTexts(element)
  return element
}

function tipAbout(key: string): string {
  return isUnderWay(key)
    ? '该任务正在执行中（本窗口刚打开或未收到历史对话），过程与进度请看右侧「执行过程」'
    : '该任务为历史任务：对话内容未在本窗口保留，完整过程与结果见右侧面板'
}
