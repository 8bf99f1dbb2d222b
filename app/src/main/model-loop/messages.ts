/**
 * The conversation that goes to the model, and making room in it. Nothing is ever removed: a call without its result
 * would be refused.
 */
import { fieldsOf } from '../../shared/json'
import { jsonLike, parseExactly } from '../../system/exact-json'
import { estimateTokens } from '../../system/util'
import type { ToolCall } from '../connections/chat-models/chat-stream'
import { truncateToBudget } from './cut-texts'

export type ChatMessage =
  | { role: 'system' | 'user'; content: string }
  /** The reasoning goes out only where it is wanted back. */
  | { role: 'assistant'; content: string | null; reasoning_content?: string; tool_calls?: ToolCall[] }
  | ToolMessage

export interface ToolMessage {
  role: 'tool'
  tool_call_id: string
  content: string
}

/** Kept beside the messages, because some providers refuse fields that they don't know. */
export interface ToolResult {
  message: ToolMessage
  name: string
  chars: number
  folded: boolean
}

const KEPT_RESULTS = 2
const MIN_TEXT_TOKENS = 1200
const MAX_ARGUMENT_CHARS = 400
const KEPT_ARGUMENT_CHARS = 200
const KEPT_REASONING_CHARS = 200
const KEPT_ANSWER_CHARS = 2500
const ARGUMENT_NOTE = '…（参数过长已省略：该调用已执行过，结果见对应工具回执；如需重跑请重新完整给出参数）'
const INSTRUCTION_NOTE = '\n（系统指令过长，已按该模型上下文窗口截断）'
const INPUT_NOTE = '\n（任务输入/附件过长，已按该模型上下文窗口截断；长文档建议放入本地知识库后用检索方式引用）'

export function messagesTokens(messages: readonly ChatMessage[], toolsTokens = 0): number {
  return messages.reduce((sum, message) => {
    const calls = (message.role === 'assistant' && message.tool_calls) || []
    return (
      sum +
      estimateTokens(message.content) +
      calls.reduce((all, call) => all + estimateTokens(call.function.arguments), 0)
    )
  }, toolsTokens)
}

/** Replaces all but the newest results by one line each; answers how many were folded now. */
export function foldToolResults(results: readonly ToolResult[], keepRecent: number): number {
  const older = results.slice(0, Math.max(0, results.length - keepRecent)).filter(({ folded }) => !folded)
  for (const result of older) {
    result.message.content = `[较早轮次的工具结果已折叠：${result.name} 已执行，原始结果 ${result.chars} 字符；如需该结果请重新定向获取]`
    result.folded = true
  }
  return older.length
}

/** Shortens what can be spared when the window is nearly full; answers how many tool results were folded. */
export function shrinkMessages(messages: ChatMessage[], results: readonly ToolResult[], windowTokens: number): number {
  for (const message of messages) {
    if (message.role !== 'assistant') continue
    for (const { function: fn } of message.tool_calls ?? []) fn.arguments = shortenArguments(fn.arguments)
    message.reasoning_content = message.reasoning_content?.slice(0, KEPT_REASONING_CHARS)
  }
  const [instruction, request] = messages
  if (instruction?.content) instruction.content = cut(instruction.content, 0.3 * windowTokens, INSTRUCTION_NOTE)
  if (request?.content) request.content = cut(request.content, 0.4 * windowTokens, INPUT_NOTE)
  shortenContinued(messages.slice(2))
  return foldToolResults(results, KEPT_RESULTS)
}

/** Of an answer that was interrupted, the model needs the end: there it goes on. */
function shortenContinued(messages: ChatMessage[]): void {
  for (const message of messages) {
    if (message.role !== 'assistant' || message.tool_calls || !message.content) continue
    message.content = message.content.slice(-KEPT_ANSWER_CHARS)
  }
}

const cut = (text: string, tokens: number, note: string): string =>
  truncateToBudget(text, Math.max(MIN_TEXT_TOKENS, Math.floor(tokens)), note)

/** The long values are cut, not the text as a whole: providers read the arguments of earlier calls as JSON. */
function shortenArguments(text: string): string {
  if (text.length <= MAX_ARGUMENT_CHARS) return text
  const shorten = (value: unknown) => {
    const shown = typeof value === 'string' ? value : JSON.stringify(value)
    return shown.length > KEPT_ARGUMENT_CHARS ? shown.slice(0, KEPT_ARGUMENT_CHARS) + ARGUMENT_NOTE : value
  }
  const values = Object.entries(fieldsOf(parseExactly(text))).map(([name, value]) => [name, shorten(value)])
  return jsonLike(text, Object.fromEntries(values))
}
