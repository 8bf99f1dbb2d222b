/** The finished task that the next message continues, named in a line above the input. */
import type { TaskSummary } from '../../../shared/tasks'
import { $, html, redraw, say, shortened, state, verbatim } from '../../common'
import { cancelContinuation, isFinished, renderTaskList, roundsOf } from '../panel'

/** Nothing once the task is gone or runs again. */
export function getOpenTask(): TaskSummary | null {
  const task = state.tasks.find(({ id }) => id === state.contTaskId)
  if (task && isFinished(task)) return task
  state.contTaskId = null
  return null
}

export function updateContBar(): void {
  const task = getOpenTask()
  const bar = $('#cont-bar')
  bar.hidden = !task
  if (!task) {
    bar.replaceChildren()
    return
  }
  redraw(
    bar,
    html`
      <span class="clip">🔄 下一次输入将作为「${verbatim(shortened(task.message, 34))}」第 ${roundsOf(task) + 1} 轮续接修改：右侧不新建任务条目，过程/结果在上轮基础上累计显示</span>
      <button type="button" class="btn small" title="${say('取消续接后，下一次发送将新建一个任务执行并显示在任务列表')}">✖ 取消续接</button>`,
  )
  $('button', bar).onclick = () => {
    cancelContinuation()
    renderTaskList()
  }
}

/** Answers whether there was one. */
export function clearOpenTask(): boolean {
  const had = state.contTaskId !== null
  state.contTaskId = null
  updateContBar()
  return had
}
