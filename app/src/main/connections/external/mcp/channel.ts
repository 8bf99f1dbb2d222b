/** What the client and its two transports agree on. */
import type { McpPlugin } from '../../../../shared/connections/external'
import { exactJson } from '../../../../system/exact-json'

/** How a server is reached. Every transport but "streamable-http" means a process of ours. */
export type McpSettings = Partial<Omit<McpPlugin, 'id' | 'enabled' | 'createdAt'>>

/** A JSON-RPC message, of which nothing is certain. */
export interface Message {
  id?: unknown
  method?: unknown
  params?: unknown
  result?: unknown
  error?: { code?: unknown; message?: unknown }
}

export type Request = Message & { id: number; method: string }

export interface Channel {
  /** Whether anything can still be sent. */
  readonly isOpen: boolean
  /** Answers the message that answers the request. */
  ask(request: Request, timeoutMs: number): Promise<Message>
  /** Sends what gets no answer. Never fails. */
  tell(message: Message): Promise<void>
  close(): Promise<void>
}

export const CLOSED = 'MCP 连接已关闭'

/** The server has been asked, and may have done it. */
export class UnansweredError extends Error {}

export const encode = (message: Message): string => JSON.stringify({ jsonrpc: '2.0', ...message })

/** Nothing for what is no message. */
export const decode = (text: string): Message | undefined =>
  text.startsWith('{') ? (exactJson(text) as Message | undefined) : undefined

/** Servers number their own requests, so an id alone doesn't make an answer. */
export const isAnswer = (message: Message): boolean => message.method === undefined

/** Whatever a server asks, such as a ping, gets an empty answer. */
export function reply(channel: Channel, { id, method }: Message): void {
  if (method !== undefined && id !== undefined && id !== null) void channel.tell({ id, result: {} })
}
