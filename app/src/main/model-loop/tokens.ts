/** What requests to models have cost. Whatever a vendor hasn't counted is estimated, which then marks the whole sum. */
import type { TokenUsage } from '../../shared/tasks'
import type { Usage } from '../connections/chat-models/chat-stream'

export const NO_COST: TokenUsage = { input: 0, output: 0, total: 0, estimated: false }

export const addCost = (sum: TokenUsage, cost: TokenUsage): TokenUsage => ({
  input: sum.input + cost.input,
  output: sum.output + cost.output,
  total: sum.total + cost.total,
  estimated: [sum, cost].some(({ total, estimated }) => total > 0 && estimated),
})

export const reportedCost = ({ prompt_tokens, completion_tokens, total_tokens }: Usage): TokenUsage => {
  const [input, output] = [prompt_tokens ?? 0, completion_tokens ?? 0]
  return { input, output, total: total_tokens || input + output, estimated: false }
}

export const estimatedCost = (input: number, output: number): TokenUsage => ({
  input,
  output,
  total: input + output,
  estimated: true,
})
