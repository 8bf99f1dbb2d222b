/**
 * Keeps requests inside a model's context window. Windows are often not configured, and providers tell the real one
 * only when they refuse a request; what was learned that way holds for all later tasks.
 */

import type { ModelConfig } from '../../shared/connections/chat-models'
import { DEFAULT_CONTEXT_WINDOW, MAX_CONTEXT_WINDOW } from '../../shared/connections/providers'
import type { Settings } from '../../shared/settings'
import { clamp, estimateTokens } from '../../system/util'
import type { BackendClient } from '../connections/backend/dsh-client'
import { says } from '../connections/chat-models/provider-words'
import { MAX_TOOL_ROUNDS, TOOL_RESULT_COMPACT_AFTER, TOOL_RESULT_MAX_CHARS } from './limits'

const MIN_WINDOW = 1_000
/** In characters. */
const SHORTEST_CUT = 400

type Connection = Pick<ModelConfig, 'provider' | 'model' | 'contextWindow' | 'standalone'>

interface Windows {
  ctxCache: Map<string, number>
}

/** The configured window is part of the key: who corrects it after a refusal is heard at once. */
const windowKey = ({ provider, model, contextWindow }: Connection): string =>
  [provider, model, contextWindow || 0].join('::')

/** The model's context window in tokens, as far as it is known without asking anybody. */
export const knownWindow = ({ ctxCache }: Windows, modelConfig: Connection): number =>
  ctxCache.get(windowKey(modelConfig)) || modelConfig.contextWindow || DEFAULT_CONTEXT_WINDOW

/** The same, for a connection whose window the agent backend may know. */
export async function getContextWindow(
  { ctxCache, deps }: Windows & { deps: { dsh: Pick<BackendClient, 'rpc'> } },
  modelConfig: Connection | null | undefined,
): Promise<number> {
  if (!modelConfig) return DEFAULT_CONTEXT_WINDOW
  const known = ctxCache.get(windowKey(modelConfig)) || modelConfig.contextWindow
  if (known) return known
  const listed = modelConfig.standalone ? 0 : await listedWindow(deps.dsh, modelConfig)
  if (listed) ctxCache.set(windowKey(modelConfig), listed)
  return listed || DEFAULT_CONTEXT_WINDOW
}

async function listedWindow(dsh: Pick<BackendClient, 'rpc'>, { provider, model }: Connection): Promise<number> {
  try {
    const { groups } = (await dsh.rpc('llm.models', {})) as {
      groups: { id: string; models: { id: string; contextWindow?: number }[] }[]
    }
    const models = groups.find(group => group.id === provider)?.models
    return models?.find(({ id }) => id === model)?.contextWindow || 0
  } catch {
    return 0
  }
}

/** Remembers a window that a provider has named; answers 0 when it makes no sense. */
export function learnContextWindow({ ctxCache }: Windows, modelConfig: Connection | null, limit: number): number {
  if (!modelConfig || !Number.isFinite(limit) || limit < MIN_WINDOW) return 0
  const window = Math.round(limit)
  ctxCache.set(windowKey(modelConfig), window)
  return window
}

const NAMED_WINDOWS = [
  /max(?:imum)?\s+context\s+length\s*(?:(?:is|of|:)\s*)?(\d{3,7})/i,
  /context\s+(?:length|window)\s*(?:(?:is|of|:)\s*)?(\d{3,7})/i,
  /(?:at most|limit\s*(?:is|of|:))\s*(\d{3,7})\s*tokens/i,
  /range of input length should be \[\d+,\s*(\d{3,7})\]/i,
  /model token limit:?\s*(\d{3,7})/i,
  /"n_ctx"\s*:\s*(\d{3,7})/,
]

/** The window that a provider names when it refuses a request as too long, or 0. */
export function ctxLimitFromErrorText(errorText: string): number {
  if (!says(errorText, 'window full')) return 0
  const named = NAMED_WINDOWS.map(pattern => Number(pattern.exec(errorText)?.[1]))
  return named.find(window => window >= MIN_WINDOW && window <= MAX_CONTEXT_WINDOW) ?? 0
}

/** The beginning of the text that fits the budget, with a note that something is missing. Short texts stay readable. */
export function truncateToBudget(
  text: string | null | undefined,
  budgetTokens: number,
  note = '…（内容过长已截断）',
): string {
  if (!text) return ''
  if (estimateTokens(text) <= budgetTokens) return text
  // No character weighs less than a quarter of a token.
  let cut = text.slice(0, Math.max(SHORTEST_CUT, Math.floor(4 * budgetTokens)))
  for (let size = estimateTokens(cut); size > budgetTokens && cut.length > SHORTEST_CUT; size = estimateTokens(cut)) {
    cut = cut.slice(0, Math.max(SHORTEST_CUT, Math.floor((cut.length * budgetTokens) / size)))
  }
  return `${cut}\n${note}`
}

/** For texts whose end matters as much as their beginning. */
export function withoutMiddle(text: string, budget: number): string {
  let kept = text
  // No character weighs less than a quarter of a token.
  for (let chars = Math.min(text.length, 4 * budget); estimateTokens(kept) > budget && chars > 500; ) {
    chars = Math.floor(0.95 * chars)
    const head = Math.floor(0.6 * chars)
    kept = `${text.slice(0, head)}\n…（内容过长，中间部分已省略）…\n${text.slice(head - chars)}`.toWellFormed()
  }
  return kept
}

export type LimitSettings = Pick<Partial<Settings>, 'maxToolRounds' | 'toolResultMaxChars' | 'toolResultCompactAfter'>

/** 0 for a limit that isn't set. */
const setting = (value: unknown): number => Math.max(0, Number(value) || 0)

export const maxToolRounds = (settings: LimitSettings): number =>
  clamp(setting(settings.maxToolRounds) || MAX_TOOL_ROUNDS, 1, 200, MAX_TOOL_ROUNDS)

export const toolResultMaxChars = (settings: LimitSettings): number =>
  clamp(setting(settings.toolResultMaxChars) || TOOL_RESULT_MAX_CHARS, 800, 20_000, TOOL_RESULT_MAX_CHARS)

/** The number of tool rounds after which older results are folded; 0 never folds them. */
export const toolResultCompactAfter = (settings: LimitSettings): number =>
  clamp(setting(settings.toolResultCompactAfter), 0, 100, 0) || TOOL_RESULT_COMPACT_AFTER

const omissionNote = (omitted: number): string =>
  `\n…（工具结果过长：中间 ${omitted} 字符已省略，尾部报错/结果原文已保留。` +
  '如需完整内容请定向获取（先用 save_file 存一个只输出所需部分的 .py 脚本，再用 run_script 运行），' +
  '不要重复执行会产生副作用的同一个脚本）…\n'

/** Keeps both ends of a long tool result: errors and confirmations stand at its end. */
export function clipToolResult(result: string, maxChars: number): string {
  const cap = Math.round(maxChars)
  if (result.length <= cap) return result
  const share = (room: number): [head: number, tail: number] => {
    const head = Math.max(1, Math.floor(0.6 * room))
    return [head, Math.max(1, room - head)]
  }
  let [head, tail] = share(cap)
  // The note counts too, and its length depends on the number that it names.
  for (let pass = 0; pass < 4; pass++) {
    const room = cap - omissionNote(Math.max(0, result.length - head - tail)).length
    if (room < 2) break
    const [nextHead, nextTail] = share(room)
    if (nextHead === head && nextTail === tail) break
    ;[head, tail] = [nextHead, nextTail]
  }
  return result.slice(0, head) + omissionNote(result.length - head - tail) + result.slice(-tail)
}
