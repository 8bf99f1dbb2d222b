/** What a session of the backend has cost, by its own word or as an estimate. */
import type { StepEvent, TokenUsage } from '../../../shared/tasks'
import { estimateTokens } from '../../../system/util'
import type { BackendEvent } from '../../connections/backend/session-history'
import { addCost, estimatedCost, NO_COST } from '../../model-loop/tokens'

/** What a request has cost that the backend has made for a session. */
export function costIn({ type, data }: BackendEvent): TokenUsage | undefined {
  if (type !== 'assistant/chunk' || data?.chunk?.type !== 'usage') return undefined
  const { inputTokens, promptTokens, outputTokens, completionTokens } = data.chunk.usage ?? {}
  const [input, output] = [countOf(inputTokens, promptTokens), countOf(outputTokens, completionTokens)]
  return { input, output, total: input + output, estimated: false }
}

const countOf = (...counts: unknown[]): number => counts.find(count => typeof count === 'number') ?? 0

/** For a backend that counts nothing: each round of calls sends all that was said before once more. */
export function estimatedSession(prompt: string, events: readonly StepEvent[], output: string): TokenUsage {
  let spent = NO_COST
  let sent = estimateTokens(prompt)
  let received = 0
  for (const { type, data } of events) {
    if (/^tool[/_]result/i.test(type)) {
      if (received > 0) spent = addCost(spent, estimatedCost(sent, received))
      sent += received + estimateTokens(JSON.stringify(data))
      received = 0
    } else if (/^tool[/_]call/i.test(type)) received += estimateTokens(JSON.stringify(data))
    else if (data?.chunk?.text && !data.chunk.isNotice) received += estimateTokens(data.chunk.text)
  }
  // A request that was refused costs nothing.
  const last = received || (spent.total === 0 ? estimateTokens(output) : 0)
  return last > 0 ? addCost(spent, estimatedCost(sent, last)) : spent
}
