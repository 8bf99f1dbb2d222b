/**
 * The chats: a log for each task, written whether or not the task is on screen. A log is data alone; `view.ts` paints
 * the one that is shown.
 */
import { html, type Markup, state } from '../../common'
import { goOnButton } from '../panel'
import type { ChatEntry, SpokenEntry } from '../records'
import { appendText, CHAT_TEXT_MAX } from './text-limits'
import { scheduleChatFlush } from './view'

const CHAT_PROC_MAX = 400
const CHAT_LOG_MAX = 260

export function chatLogOf(key: string): ChatEntry[] {
  state.chatLog[key] ??= []
  return state.chatLog[key]
}

/** Puts an entry at the end of a log, or in front of another entry. */
export function chatPush<Entry extends ChatEntry>(key: string, entry: Entry, before?: ChatEntry): Entry {
  const log = chatLogOf(key)
  log.splice(before ? log.indexOf(before) : log.length, 0, entry)
  log.splice(0, log.length - CHAT_LOG_MAX)
  scheduleChatFlush(key)
  return entry
}

export const addChatSystem = (key: string, text: string | Markup) => chatPush(key, { kind: 'system', text })

/**
 * How a round ends is one line at the end of its chat, also when it is told in steps: that it is being stopped, and then
 * that it has. Below its answer people look for the way to go on with it.
 */
export function tellEnding(key: string, news: string, working = false): void {
  dropEnding(key)
  const text = working ? news : html`${news} ${goOnButton(key)}`
  chatPush(key, { kind: 'system', text, working, isEnding: true })
}

export function dropEnding(key: string): void {
  const log = chatLogOf(key)
  const told = endingOf(key)
  if (told) log.splice(log.indexOf(told), 1)
  scheduleChatFlush(key)
}

/** The line about the latest round's end, if there is one by now. */
export function endingOf(key: string): ChatEntry | undefined {
  const latest = chatLogOf(key).findLast(entry => ['user', 'assistant'].includes(entry.kind) || 'isEnding' in entry)
  return latest?.kind === 'system' ? latest : undefined
}

/** Lines that follow each other stand in one block. */
export function chatProcLine(key: string, line: Markup): void {
  const last = chatLogOf(key).at(-1)
  const { lines } = last?.kind === 'process' ? last : chatPush(key, { kind: 'process', lines: [] })
  lines.push(line)
  lines.splice(0, lines.length - CHAT_PROC_MAX)
  scheduleChatFlush(key)
}

export function appendEntryText(entry: SpokenEntry, piece: string, most = CHAT_TEXT_MAX): void {
  const length = entry.text.length + piece.length
  entry.text = appendText(entry.text, piece, most)
  if (entry.text.length < length) entry.truncated = true
}

/** A text that doesn't grow any more keeps no more than it may. */
export function cutEntryText(entry: SpokenEntry): void {
  if (entry.text.length <= CHAT_TEXT_MAX) return
  entry.text = entry.text.slice(-CHAT_TEXT_MAX)
  entry.truncated = true
}

/** A task's spinner goes once it is known to end. */
export function endPending(key: string): void {
  for (const entry of chatLogOf(key)) if (entry.kind === 'pending') entry.over = true
  scheduleChatFlush(key)
}
