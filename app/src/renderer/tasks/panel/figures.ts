/** How a task's state, mode and token count read. Records of older versions may lack any of it. */
import type { LocalExecMark, TaskMode, TaskStatus, TaskStep, TokenUsage } from '../../../shared/tasks'

/** A step or a whole task. */
interface Counted {
  tokens?: Partial<TokenUsage>
  totalTokens?: Partial<TokenUsage>
  localExec?: LocalExecMark
}

const STATUS_TEXTS: Partial<Record<TaskStatus, string>> = { done: '已完成', failed: '失败', stopped: '已停止' }
const STEP_TEXTS: Partial<Record<TaskStatus, string>> = { ...STATUS_TEXTS, done: '成功' }
const COLORS: Partial<Record<TaskStatus, string>> = { done: 'good', failed: 'bad', stopped: '' }

export const taskStatusText = (status: TaskStatus): string => STATUS_TEXTS[status] ?? '运行中'
export const stepStatusText = (status: TaskStatus): string => STEP_TEXTS[status] ?? '运行中'
/** The look of a `.badge`. */
export const statusColor = (status: TaskStatus): string => COLORS[status] ?? 'busy'

export const isTerminalStatus = (status: TaskStatus): boolean => status in STATUS_TEXTS

function tokOf({ tokens, totalTokens }: Counted): TokenUsage {
  const { input, output, total, estimated } = tokens ?? totalTokens ?? {}
  return { input: count(input), output: count(output), total: count(total), estimated: estimated ?? false }
}

const count = (value: unknown): number => (Number.isFinite(value) ? (value as number) : 0)

export function tokText(record: Counted): string {
  const { total, estimated } = tokOf(record)
  if (record.localExec && total === 0) return '0（本地直呼·未调用模型）'
  return `${total}${estimated ? '≈' : ''}`
}

/** For the head of a task, and for its copied text. */
export function tokenSentence(record: Counted): string {
  const { input, output, total, estimated } = tokOf(record)
  const local = record.localExec && total === 0 ? '（本地直呼 · 未调用模型 · 0 token）' : ''
  return `输入 ${input} / 输出 ${output} / 总计 ${total}${estimated ? '（估算）' : ''}${local}`
}

const MODES: Partial<Record<TaskMode, string>> = {
  single: '单Agent',
  multi: '多Agent串行',
  video: '生图/生视频',
  // Its name follows.
  workflow: '多Agent编排：',
}

export const modeText = (mode: TaskMode): string => MODES[mode] ?? '手动模式'

export const eventsOf = (step: Partial<TaskStep>): TaskStep['events'] => step.events ?? []
export const strOf = (value: unknown): string => String(value ?? '')
