/** The process of the task on screen as plain text. */
import type { TaskDetail, TaskStep } from '../../../shared/tasks'
import { fmtDate, state, toast } from '../../common'
import { eventText } from './event-line'
import { eventsOf, modeText, strOf, tokenSentence } from './figures'

/**
 * Puts the current task on the clipboard as text, built by `processText` from a head and the lines
 * of each step. A failure while building or writing the text ends in the same message.
 */
export async function copyProcessText(): Promise<void> {
  if (!state.currentTask) return toast('请先选择任务', 'error')
  try {
    await navigator.clipboard.writeText(processText(state.currentTask))
    toast('过程文本已复制', 'success')
  } catch {
    toast('复制失败', 'error')
  }
}

/**
 * A missing step is skipped but keeps its number: with the second of three absent, steps 1 and 3
 * appear.
 */
export const processText = (task: TaskDetail): string =>
  [
    `任务：${task.message}`,
    `模式：${modeText(task)}`,
    `时间：${fmtDate(task.createdAt)}`,
    `Token：${tokenSentence(task)}`,
    '',
    ...task.steps.flatMap((step, index) => (step ? stepLines(step, index) : [])),
  ].join('\n')

/**
 * The count covers all events, including those for which `eventText` gives null and no line.
 */
function stepLines(step: TaskStep, index: number): string[] {
  const events = eventsOf(step)
  return [
    `【步骤 ${index + 1}｜${strOf(step.agentName)}】`,
    `模型：${strOf(step.modelLabel)}`,
    `输入：${strOf(step.input)}`,
    `输出：${strOf(step.output)}`,
    ...(step.error ? [`错误：${step.error}`] : []),
    `过程事件（${events.length}）：`,
    ...events.map(eventText).filter(line => line !== null),
    '',
  ]
}
