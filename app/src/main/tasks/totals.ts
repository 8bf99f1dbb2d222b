import type { TokenUsage } from '../../shared/tasks'
import { addCost, NO_COST } from '../model-loop/tokens'
import type { LiveTask } from './records'

export const noTokens = (): TokenUsage => ({ input: 0, output: 0, total: 0, estimated: true })

/** What a task shows of all its steps together: the last result and the tokens of every round. */
export function sumUp(task: LiveTask): void {
  task.finalText = task.steps.at(-1)?.output ?? ''
  task.totalTokens = task.steps.reduce(
    (sum, { tokens }) => addCost(sum, tokens ?? NO_COST),
    task.archived?.tokens ?? NO_COST,
  )
}
