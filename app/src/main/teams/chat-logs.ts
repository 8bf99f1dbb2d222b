/** Each chat is a record of its own: read at its first use, saved shortly after it changes, slimmed when it is heavy. */
import type { MessageMeta, TeamMessage, TeamRecord } from '../../shared/teams'
import { errorText } from '../../system/util'
import type { TeamContext } from './context'
import type { MessageInput } from './team-bus'

export const LOG_CAP = 800
const LOG_SAVE_DEBOUNCE_MS = 1200
const LOG_SOFT_MAX_BYTES = 2 * 1024 * 1024
const LOG_TRIM_KEEP = 300

export const chatRecordName = (scope: string, chatId: string): string => `teamlog:${scope}:${chatId}`

/** Into a chat that isn't loaded, a message would be saved in the place of all that went before. */
export function post(context: TeamContext, message: MessageInput): TeamMessage {
  ensureLogLoaded(context, message.teamId)
  const posted = context.bus.publish(message)
  // The page is about to show it as taken, and nobody could write it again.
  if (posted.from.role === 'user') flushLog(context, posted.teamId)
  return posted
}

export const postSys = (context: TeamContext, chatId: string, text: string, meta?: Partial<MessageMeta>): TeamMessage =>
  post(context, { teamId: chatId, kind: 'system', text, meta })

export function chatHistory(context: TeamContext, chatId: string, limit?: number): TeamMessage[] {
  ensureLogLoaded(context, chatId)
  return context.bus.history(chatId, limit)
}

export function ensureLogLoaded(context: TeamContext, chatId: string): void {
  const { deps, bus, loadedChats, log } = context
  if (loadedChats.has(chatId)) return
  const record = deps.storeRead<unknown>(deps.secretProtector(), chatRecordName(context.scope, chatId), [])
  const stored: TeamMessage[] = Array.isArray(record) ? record : []
  const kept = slimmed(stored)
  if (kept !== stored) {
    saveLogNow(context, chatId, kept, '瘦身回写失败')
    log(`群 ${chatId} 聊天记录 ${stored.length} 条超过 2MB，已自动瘦身为最近 ${kept.length} 条（界面打开更快）`)
  }
  bus.hydrate(chatId, kept)
  loadedChats.add(chatId)
}

/** Counted from the first unsaved message: from the last, a busy chat would never be saved. */
export function scheduleLogSave(context: TeamContext, chatId: string): void {
  if (context.pendingSaves.has(chatId)) return
  const timer = setTimeout(() => void saveLog(context, chatId), LOG_SAVE_DEBOUNCE_MS)
  context.pendingSaves.set(chatId, timer.unref())
}

export const savePendingLogs = (context: TeamContext): Promise<unknown> =>
  Promise.all([...context.pendingSaves.keys()].map(chatId => saveLog(context, chatId)))

/** Does the save that is pending at once: no kill loses what the chat holds by now. */
export function flushLog(context: TeamContext, chatId: string): void {
  if (context.pendingSaves.has(chatId)) saveLogNow(context, chatId, slimmed(context.bus.messages(chatId)))
}

async function saveLog(context: TeamContext, chatId: string): Promise<void> {
  const { deps, bus, log } = context
  cancelSave(context, chatId)
  try {
    const messages = bus.messages(chatId)
    const kept = slimmed(messages)
    if (kept !== messages) log(`群 ${chatId} 聊天记录超过 2MB，已自动瘦身为最近 ${kept.length} 条`)
    await deps.storeWriteLater(deps.secretProtector(), chatRecordName(context.scope, chatId), kept)
  } catch (error) {
    log(`消息落库失败: ${errorText(error)}`)
  }
}

function cancelSave({ pendingSaves }: TeamContext, chatId: string): void {
  clearTimeout(pendingSaves.get(chatId))
  pendingSaves.delete(chatId)
}

function saveLogNow(
  context: TeamContext,
  chatId: string,
  messages: readonly TeamMessage[],
  failure = '聊天记录写入失败',
): void {
  const { deps, log } = context
  cancelSave(context, chatId)
  try {
    deps.storeWrite(deps.secretProtector(), chatRecordName(context.scope, chatId), messages)
  } catch (error) {
    log(`${failure}: ${errorText(error)}`)
  }
}

/** A message never changes, so it is weighed once and not at every save. */
const weights = new WeakMap<TeamMessage, number>()

function logBytes(messages: readonly TeamMessage[]): number {
  let bytes = 1
  for (const message of messages) {
    const weight = weights.get(message) ?? Buffer.byteLength(JSON.stringify(message))
    weights.set(message, weight)
    bytes += weight + 1
  }
  return bytes
}

const slimmed = (messages: readonly TeamMessage[]): readonly TeamMessage[] =>
  messages.length > LOG_TRIM_KEEP && logBytes(messages) > LOG_SOFT_MAX_BYTES ? messages.slice(-LOG_TRIM_KEEP) : messages

/** Answers how many messages went. The numbers go on after the highest that is kept. */
export function keepLast(context: TeamContext, chatId: string, keep: number): number {
  ensureLogLoaded(context, chatId)
  const { bus } = context
  const messages = bus.messages(chatId)
  const kept = keep > 0 ? messages.slice(-keep) : []
  bus.forget(chatId)
  bus.hydrate(chatId, kept)
  saveLogNow(context, chatId, kept)
  return messages.length - kept.length
}

/** Old versions stored messages without an id. They go by their number. */
export function deleteMessage(context: TeamContext, team: TeamRecord, msgId: string): number {
  if (!msgId) throw new Error('缺少要删除的消息 id')
  ensureLogLoaded(context, team.id)
  const { bus, log } = context
  const message = bus.messages(team.id).find(({ id, seq }) => id === msgId || String(seq) === msgId)
  if (!message) throw new Error('该消息不存在（可能已被删除）')
  bus.remove(team.id, message)
  saveLogNow(context, team.id, bus.messages(team.id))
  log(`群「${team.name}」删除 1 条聊天记录（${message.kind}）`)
  return bus.stats(team.id).messages
}

export function discardChat(context: TeamContext, chatId: string): void {
  context.bus.forget(chatId)
  context.loadedChats.delete(chatId)
  saveLogNow(context, chatId, [], '清空消息失败')
}
