/**
 * The conversation that goes to the model, and making room in it. Nothing is ever removed: a call without its result
 * would be refused.
 */
import { estimateTokens } from '../../system/util'
import { truncateToBudget } from './budget'
import type { ToolCall } from './chat-stream'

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

const MAX_ARGUMENT_CHARS = 400
const KEPT_ARGUMENT_CHARS = 200
const KEPT_REASONING_CHARS = 200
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
export function shrinkMessages(
  messages: ChatMessage[],
  results: readonly ToolResult[],
  windowTokens: number,
  keepRecent = 2,
): number {
  const folded = foldToolResults(results, keepRecent)
  for (const message of messages) {
    if (message.role === 'assistant') {
      for (const { function: fn } of message.tool_calls ?? []) fn.arguments = shortenArguments(fn.arguments)
      message.reasoning_content = message.reasoning_content?.slice(0, KEPT_REASONING_CHARS)
    } else if (message.role === 'system') {
      message.content = truncateToBudget(
        message.content,
        Math.max(1200, Math.floor(0.3 * windowTokens)),
        INSTRUCTION_NOTE,
      )
    } else if (message.role === 'user') {
      message.content = truncateToBudget(message.content, Math.max(1200, Math.floor(0.4 * windowTokens)), INPUT_NOTE)
    }
  }
  return folded
}

/** The long values are cut, not the text as a whole: providers read the arguments of earlier calls as JSON. */
function shortenArguments(text: string): string {
  if (text.length <= MAX_ARGUMENT_CHARS) return text
  const shorten = (value: unknown) => {
    const shown = typeof value === 'string' ? value : JSON.stringify(value)
    return shown.length > KEPT_ARGUMENT_CHARS ? shown.slice(0, KEPT_ARGUMENT_CHARS) + ARGUMENT_NOTE : value
  }
  const values = Object.entries(JSON.parse(text)).map(([name, value]) => [name, shorten(value)])
  return JSON.stringify(Object.fromEntries(values))
}
