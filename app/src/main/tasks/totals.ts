import type { TokenUsage } from '../../shared/tasks'
import type { LiveTask } from './records'

export const noTokens = (): TokenUsage => ({ input: 0, output: 0, total: 0, estimated: true })

/** What a task shows of all its steps together: the last result and the tokens of every round. */
export function sumUp(task: LiveTask): void {
  const input = task.steps.reduce((sum, { tokens }) => sum + (tokens?.input ?? 0), 0)
  const output = task.steps.reduce((sum, { tokens }) => sum + (tokens?.output ?? 0), 0)
  const estimated = !task.steps.some(({ tokens }) => tokens?.estimated === false)
  task.finalText = task.steps.at(-1)?.output ?? ''
  task.totalTokens = { input, output, total: input + output, estimated }
}
