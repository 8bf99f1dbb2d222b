/** Numbers the messages of every chat, keeps the recent ones, and hands each to those who store and show it. */
import {
  type BusTool,
  MESSAGE_KINDS,
  type MessageEndpoint,
  type MessageKind,
  type MessageMeta,
  type RosterEntry,
  type TeamMessage,
  type TeamRecord,
} from '../../shared/teams'
import type { Log } from '../../system/common'
import { asText, errorText, randomHex } from '../../system/util'

export interface MessageInput {
  teamId: string
  /**
   * A sender left out, or one with an unknown role, becomes `system`.
   */
  from?: Partial<MessageEndpoint>
  /** `group`, `pm` or a member's id will do. */
  to?: string | Partial<MessageEndpoint>
  kind?: MessageKind
  text?: string
  meta?: Partial<MessageMeta>
}

interface BusHooks {
  persist(chatId: string): void
  onMessage(message: TeamMessage): void
  log: Log
  cap?: number
}

/**
 * `lastSeq` is the last number given, not a count: trimming and `remove` leave it as it is, so the
 * numbers in a chat may have gaps and start above 1.
 */
interface Chat {
  messages: TeamMessage[]
  lastSeq: number
  /**
   * Set by the first trim, so that a full chat doesn't get a notice with every further message.
   * `hydrate` leaves it as it is; `forget` drops it with the chat.
   */
  isTrimTold: boolean
}

/**
 * The keys are also the list of roles that a sender may have: `normalizeEndpoint` turns a role
 * missing here into `system`.
 */
const DEFAULT_NAMES = { user: '我', pm: '项目经理Agent', member: '主业务Agent', system: '系统' }

/** They describe the bus to the user. None can be called. */
const BUS_TOOLS: BusTool[] = [
  {
    name: 'bus/publish',
    params: ['teamId', 'from', 'to', 'kind', 'text', 'meta'],
    description: '把一条消息投递到群（群发或定向给某个成员）',
  },
  { name: 'bus/history', params: ['teamId', 'limit'], description: '读取该群的消息历史（新→旧或旧→新）' },
  {
    name: 'bus/dm',
    params: ['teamId', 'memberId', 'text'],
    description: '项目经理向指定主业务Agent发定向消息（群里可见、只对其生效）',
  },
  { name: 'bus/roster', params: ['teamId'], description: '读取群成员名册（群主 + 各主业务Agent 及其职责/任务）' },
  {
    name: 'bus/stop',
    params: ['teamId', 'memberId', 'reason'],
    description: '项目经理停止指定主业务Agent正在执行的进程',
  },
]

export class TeamBus {
  private readonly _chats = new Map<string, Chat>()
  private readonly _cap: number

  constructor(private readonly _hooks: BusHooks) {
    this._cap = Math.max(50, _hooks.cap ?? 800)
  }

  /**
   * The message is in the list before either hook runs, so `persist` can read it through
   * `messages`. In a chat numbered from 1 with a cap of 800, message 801 pushes out number 1; the
   * notice then takes number 802 and pushes out number 2.
   */
  publish(input: MessageInput): TeamMessage {
    const teamId = asText(input.teamId)
    if (!teamId) throw new Error('消息总线缺少 teamId')
    const chat = this._chat(teamId)
    const message = messageOf({ ...input, teamId }, ++chat.lastSeq)
    const trimmed = this._append(chat, message)
    if (trimmed > 0 && !chat.isTrimTold) {
      chat.isTrimTold = true
      const text = `（群消息过多：最早的消息已自动裁剪，仅保留最近 ${this._cap} 条；任务过程与结果仍完整保存在右侧任务列表）`
      const notice = messageOf({ teamId, text, meta: { generated: 'deterministic', trimmed } }, ++chat.lastSeq)
      this._append(chat, { ...notice, mcp: { ...notice.mcp, params: { teamId, kind: 'system' } } })
    }
    // A hook that throws is logged, and holds up neither the other hook nor the caller.
    this._guarded('总线落库失败：', () => this._hooks.persist(teamId))
    this._guarded('总线广播失败：', () => this._hooks.onMessage(message))
    // A shallow copy, and so a different object from the one in the list: `remove` won't find it.
    return { ...message }
  }

  history(chatId: string, limit = 0): TeamMessage[] {
    // A limit of 2 becomes `slice(-2)`, the newest two with the older one first; 0 or less gives
    // the whole chat.
    return this.messages(chatId)
      .slice(limit > 0 ? -limit : 0)
      .map(message => ({ ...message }))
  }

  /** The list itself, for whoever stores it. */
  messages(chatId: string): readonly TeamMessage[] {
    return this._chats.get(chatId)?.messages ?? []
  }

  hydrate(chatId: string, messages: readonly TeamMessage[]): number {
    const chat = this._chat(chatId)
    // The slice is a copy, which keeps later pushes and trims out of the caller's array.
    chat.messages = Array.isArray(messages) ? messages.slice(-this._cap) : []
    // Numbering goes on from the highest number kept: after 7, 9 and 12 the next message gets 13.
    // A number that can't be read counts as 0, and after an empty list the next message is number
    // 1.
    chat.lastSeq = Math.max(0, ...chat.messages.map(({ seq }) => Number(seq) || 0))
    return chat.messages.length
  }

  /** Its number isn't given again. */
  remove(chatId: string, message: TeamMessage): void {
    const chat = this._chat(chatId)
    // Compares by identity, so the object must come from `messages` or `onMessage`; an equal copy
    // removes nothing.
    chat.messages = chat.messages.filter(other => other !== message)
  }

  forget(chatId: string): void {
    // The numbering goes too: unless `hydrate` comes first, the next message to this id is number
    // 1.
    this._chats.delete(chatId)
  }

  stats(chatId: string): { messages: number; lastSeq: number } {
    return { messages: this.messages(chatId).length, lastSeq: this._chats.get(chatId)?.lastSeq ?? 0 }
  }

  roster(team: TeamRecord | null): RosterEntry[] {
    if (!team) return []
    const { name, roleRules, modelConfigId } = team.pm
    const duty = roleRules.slice(0, 200) || '任务派发 / 过程巡检 / 最终复核'
    return [
      { id: 'pm', role: 'pm', name: name || DEFAULT_NAMES.pm, duty, modelConfigId },
      ...team.members.map(member => ({ ...member, role: 'member' as const })),
    ]
  }

  tools(): BusTool[] {
    return structuredClone(BUS_TOOLS)
  }

  private _chat(chatId: string): Chat {
    const chat = this._chats.get(chatId) ?? { messages: [], lastSeq: 0, isTrimTold: false }
    this._chats.set(chatId, chat)
    return chat
  }

  /** Answers how many had to go. */
  private _append({ messages }: Chat, message: TeamMessage): number {
    messages.push(message)
    return messages.splice(0, Math.max(0, messages.length - this._cap)).length
  }

  private _guarded(failure: string, hook: () => void): void {
    try {
      hook()
    } catch (error) {
      this._hooks.log(failure + errorText(error))
    }
  }
}

function messageOf(input: MessageInput, seq: number): TeamMessage {
  // The same object fills the message and its `params`, so the two agree. An unknown kind becomes
  // `system`.
  const routing = {
    teamId: input.teamId,
    from: normalizeEndpoint(input.from),
    to: normalizeTarget(input.to),
    kind: MESSAGE_KINDS.find(kind => kind === input.kind) ?? 'system',
    text: asText(input.text),
  }
  return {
    id: `m_${randomHex(12)}`,
    seq,
    ts: Date.now(),
    ...routing,
    meta: { ...input.meta, files: Array.isArray(input.meta?.files) ? input.meta.files : [] },
    mcp: { jsonrpc: '2.0', method: 'bus/publish', params: routing },
  }
}

function normalizeEndpoint(from: MessageInput['from']): MessageEndpoint {
  // `Object.hasOwn` keeps out inherited names such as `toString`, for which `in` would be true.
  const role = from?.role && Object.hasOwn(DEFAULT_NAMES, from.role) ? from.role : 'system'
  return { role, id: asText(from?.id) || role, name: asText(from?.name) || DEFAULT_NAMES[role] }
}

/**
 * `'pm'` gets the default id and name. Any other string but `'group'` counts as a member's id,
 * even `'user'`, and an object whose role is neither `pm` nor `user` becomes a member.
 */
function normalizeTarget(to: MessageInput['to']): TeamMessage['to'] {
  if (!to || to === 'group') return 'group'
  if (to === 'pm') return normalizeEndpoint({ role: 'pm' })
  if (typeof to === 'string') return { role: 'member', id: to, name: '' }
  return { role: to.role === 'pm' || to.role === 'user' ? to.role : 'member', id: asText(to.id), name: asText(to.name) }
}
