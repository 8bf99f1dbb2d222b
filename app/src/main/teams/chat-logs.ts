/** Each chat is a record of its own: read at its first use, saved shortly after it changes, slimmed when it is heavy. */
import type { TeamMessage, TeamRecord } from '../../shared/teams'
import { errorText } from '../../system/util'
import type { TeamContext } from './context'
import type { MessageInput } from './team-bus'
import { emitState } from './views'

export const LOG_CAP = 800
const LOG_SAVE_DEBOUNCE_MS = 1200
/** After this time a save that the disk has refused is tried again. */
const RETRY_MS = 10_000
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

export function chatHistory(context: TeamContext, chatId: string, limit?: number): TeamMessage[] {
  ensureLogLoaded(context, chatId)
  return context.bus.history(chatId, limit)
}

export function ensureLogLoaded(context: TeamContext, chatId: string): void {
  const { deps, bus, loadedChats, refusedChats, log } = context
  if (loadedChats.has(chatId)) return
  const name = chatRecordName(context.scope, chatId)
  const record = deps.storeRead<unknown>(deps.secretProtector(), name, [])
  if (deps.storeIsRefused(name)) {
    refusedChats.add(chatId)
    return
  }
  const before: TeamMessage[] = Array.isArray(record) ? record : []
  const stored = refusedChats.delete(chatId) ? joined(before, bus.messages(chatId)) : before
  const kept = slimmed(stored)
  if (kept !== stored) {
    saveLogNow(context, chatId, kept, '瘦身回写失败')
    log(`群 ${chatId} 聊天记录 ${stored.length} 条超过 2MB，已自动瘦身为最近 ${kept.length} 条（界面打开更快）`)
  }
  bus.hydrate(chatId, kept)
  loadedChats.add(chatId)
}

/** The numbers of the later messages go on after those of the earlier ones. */
function joined(before: readonly TeamMessage[], since: readonly TeamMessage[]): TeamMessage[] {
  const last = Math.max(0, ...before.map(({ seq }) => Number(seq) || 0))
  return [...before, ...since.map((message, index) => ({ ...message, seq: last + index + 1 }))]
}

/** Counted from the first unsaved message: from the last, a busy chat would never be saved. */
export function scheduleLogSave(context: TeamContext, chatId: string, ms = LOG_SAVE_DEBOUNCE_MS): void {
  if (context.pendingSaves.has(chatId)) return
  const timer = setTimeout(() => void saveLog(context, chatId), ms)
  context.pendingSaves.set(chatId, timer.unref())
}

export const savePendingLogs = (context: TeamContext): Promise<unknown> =>
  Promise.all([...context.pendingSaves.keys()].map(chatId => saveLog(context, chatId)))

/** Does the save that is pending at once: no kill loses what the chat holds by now. */
export function flushLog(context: TeamContext, chatId: string): void {
  if (context.pendingSaves.has(chatId)) saveLogNow(context, chatId, slimmed(context.bus.messages(chatId)))
}

async function saveLog(context: TeamContext, chatId: string): Promise<void> {
  const { deps, bus, refusedChats, log, scope } = context
  cancelSave(context, chatId)
  if (refusedChats.has(chatId)) ensureLogLoaded(context, chatId)
  try {
    const messages = bus.messages(chatId)
    const kept = slimmed(messages)
    if (kept !== messages) log(`群 ${chatId} 聊天记录超过 2MB，已自动瘦身为最近 ${kept.length} 条`)
    await deps.storeWriteLater(deps.secretProtector(), chatRecordName(scope, chatId), kept)
    context.isRefusalTold = false
  } catch (error) {
    // Under another scope's name it would be in the wrong place.
    if (context.scope === scope) saveAgain(context, chatId, `消息落库失败: ${errorText(error)}`, error)
  }
}

/** What the chat shows as taken is stored as soon as the disk takes it. */
function saveAgain(context: TeamContext, chatId: string, line: string, error: unknown): void {
  scheduleLogSave(context, chatId, RETRY_MS)
  if (context.isRefusalTold) return
  context.isRefusalTold = true
  context.log(line)
  const message = `${errorText(error)}。群聊天记录会自动重试保存，在此之前请不要关闭软件`
  context.deps.emit('warning', { message })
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
  const { deps } = context
  cancelSave(context, chatId)
  try {
    deps.storeWrite(deps.secretProtector(), chatRecordName(context.scope, chatId), messages)
  } catch (error) {
    saveAgain(context, chatId, `${failure}: ${errorText(error)}`, error)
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

export function clearLog(context: TeamContext, { id, name }: TeamRecord) {
  const removed = keepLast(context, id, 0)
  context.log(`群「${name}」聊天记录已清空（原有 ${removed} 条）`)
  return { cleared: true as const, teamId: id, removed }
}

export function trimLog(context: TeamContext, team: TeamRecord, keep: unknown) {
  if (!(Number(keep) >= 1)) return clearLog(context, team)
  const { id, name } = team
  const removed = keepLast(context, id, Number(keep))
  const kept = context.bus.stats(id).messages
  context.log(`群「${name}」聊天记录只保留最近 ${kept} 条（删除 ${removed} 条）`)
  return { trimmed: true as const, teamId: id, kept, removed }
}

/** Answers how many messages went. The numbers go on after the highest that is kept. */
function keepLast(context: TeamContext, chatId: string, keep: number): number {
  ensureLogLoaded(context, chatId)
  const { bus } = context
  const messages = bus.messages(chatId)
  const kept = keep > 0 ? messages.slice(-keep) : []
  bus.forget(chatId)
  bus.hydrate(chatId, kept)
  saveLogNow(context, chatId, kept)
  emitState(context, chatId)
  return messages.length - kept.length
}

/** Old versions stored messages without an id. They go by their number. */
export function deleteMessage(context: TeamContext, team: TeamRecord, msgId: string) {
  if (!msgId) throw new Error('缺少要删除的消息 id')
  ensureLogLoaded(context, team.id)
  const { bus, log } = context
  const message = bus.messages(team.id).find(({ id, seq }) => id === msgId || String(seq) === msgId)
  if (!message) throw new Error('该消息不存在（可能已被删除）')
  bus.remove(team.id, message)
  saveLogNow(context, team.id, bus.messages(team.id))
  log(`群「${team.name}」删除 1 条聊天记录（${message.kind}）`)
  return { deleted: true as const, teamId: team.id, msgId, left: bus.stats(team.id).messages }
}

export function discardChat(context: TeamContext, chatId: string): void {
  context.bus.forget(chatId)
  context.loadedChats.delete(chatId)
  saveLogNow(context, chatId, [], '清空消息失败')
}
