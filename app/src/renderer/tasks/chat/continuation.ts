/** Whether the next message continues a finished task or begins a new one, said in a line above the input. */
import type { TaskSummary } from '../../../shared/tasks'
import { $, html, redraw, say, shortened, state, verbatim } from '../../common'
import { cancelContinuation, isFinished, renderTaskList, roundsOf, toggleContinuation } from '../panel'
import { showAgent } from '../toolbar/selects'
import { doerNames, ownDoers } from './choice'

/** Nothing once the task is gone or runs again. */
export function getOpenTask(): TaskSummary | null {
  const task = state.tasks.find(({ id }) => id === state.contTaskId)
  if (task && isFinished(task)) return task
  state.contTaskId = null
  return null
}

/** Who writes below a finished task may mean to go on with it. */
function taskAbove(): TaskSummary | undefined {
  const isWriting = state.mode !== 'skdev' && $<HTMLTextAreaElement>('#chat-input').value.trim() !== ''
  return isWriting ? state.tasks.find(task => task.id === state.currentTaskId && isFinished(task)) : undefined
}

/** Who goes on with the chosen task, once that is known. */
let doers: { taskId: string; names: string } | undefined

async function findDoers(taskId: string): Promise<void> {
  const found = { taskId, names: '' }
  doers = found
  const own = await ownDoers(taskId)
  if (doers !== found || state.isDoerChosen) return
  found.names = own ? doerNames(own) : ''
  showAgent((own?.mode === 'single' && own.agentIds?.[0]) || state.singleAgentId)
  updateContBar()
}

export function updateContBar(): void {
  const task = getOpenTask()
  if (!task && doers) {
    doers = undefined
    showAgent(state.singleAgentId)
  }
  if (task && doers?.taskId !== task.id) void findDoers(task.id)
  const above = task ? undefined : taskAbove()
  const bar = $('#cont-bar')
  bar.hidden = !task && !above
  redraw(bar, task ? continuing(task) : above ? beginning(above) : html``)
  const button = $('button', bar)
  if (!button) return
  button.onclick = () => {
    if (above) toggleContinuation(above.id)
    else cancelContinuation()
    renderTaskList()
  }
}

/** For the button below an answer: what is typed next changes that. */
export function goOnWith(taskId: string): void {
  if (state.contTaskId !== taskId) toggleContinuation(taskId)
  renderTaskList()
  $('#chat-input').focus()
}

const beginning = (above: TaskSummary) => html`
  <span class="clip">➕ 发送后将新建任务，不接着「${verbatim(shortened(above.message, 34))}」做</span>
  <button type="button" class="btn small" data-do="go-on">🔄 接着这个任务做</button>`

const continuing = (task: TaskSummary) => html`
      <span class="clip">🔄 下一次输入将作为「${verbatim(shortened(task.message, 34))}」第 ${roundsOf(task) + 1} 轮续接修改：右侧不新建任务条目，过程/结果在上轮基础上累计显示</span>
      ${doers?.names && !state.isDoerChosen && html`<span class="clip faint">🤖 由「${verbatim(doers.names)}」接着做</span>`}
      <button type="button" class="btn small" title="${say('取消续接后，下一次发送将新建一个任务执行并显示在任务列表')}">✖ 取消续接</button>`

/** Answers whether there was one. */
export function clearOpenTask(): boolean {
  const had = state.contTaskId !== null
  state.contTaskId = null
  updateContBar()
  return had
}
