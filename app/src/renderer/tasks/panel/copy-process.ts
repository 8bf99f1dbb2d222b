/** The process of the task on screen as plain text, in the interface language. */
import type { TaskDetail, TaskStep } from '../../../shared/tasks'
import { copyText, displayModelLabel, doerOf, fmtDate, say, state, toast, wordsOfWriting } from '../../common'
import { eventText } from './event-line'
import { eventsOf, modeText, strOf, tokenSentence } from './figures'

/**
 * activateTask empties currentTask, and loadTaskDetail fills it again. Until a stored task has
 * been loaded there is nothing to copy, and the user is asked to select one.
 */
export async function copyProcessText(): Promise<void> {
  if (!state.currentTask) return toast('请先选择任务', 'error')
  await copyText(processText(state.currentTask), '过程文本已复制')
}

/**
 * A gap in the steps is skipped but keeps its number: with the second of three missing, the text
 * goes from step 1 to step 3.
 */
const processText = (task: TaskDetail): string =>
  [
    say('任务：') + task.message,
    say(`模式：${modeText(task.mode)}`) + strOf(task.workflowName),
    say('时间：') + fmtDate(task.createdAt),
    say(`Token：${tokenSentence(task)}`),
    '',
    ...task.steps.flatMap((step, index) => (step ? stepLines(step, index) : [])),
  ].join('\n')

/**
 * Labels go through say, while the task's own texts are added outside it and so aren't translated.
 * The count in the events heading covers all events, including those for which eventText gives
 * null and which get no line below it.
 */
function stepLines(step: TaskStep, index: number): string[] {
  const events = eventsOf(step)
  return [
    say(`【步骤 ${index + 1}｜`) + doerOf(strOf(step.agentName)) + say('】'),
    say('模型：') + displayModelLabel(strOf(step.modelLabel)),
    say('输入：') + strOf(step.input),
    say('输出：') + wordsOfWriting(strOf(step.output)),
    ...(step.error ? [say('错误：') + step.error] : []),
    say(`过程事件（${events.length}）：`),
    ...events.map(event => eventText(event, say)).filter(line => line !== null),
    '',
  ]
}
