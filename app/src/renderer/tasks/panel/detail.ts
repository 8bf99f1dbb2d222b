/** A stored task: what the panel's second tab shows of it. */
import type { TaskDetail } from '../../../shared/tasks'
import {
  $,
  $$,
  API,
  callPage,
  fmtDate,
  html,
  type Markup,
  numbered,
  reportUiError,
  safeRender,
  shortened,
  state,
  toast,
  verbatim,
} from '../../common'
import { saysInChat } from '../in-chat'
import { titleOf } from '../task-title'
import { modeText, tokenSentence } from './figures'
import { continuationMark, drawForTask, fact, taskBadge, told } from './parts'
import { renderProcessView } from './process-view'
import { renderResultView } from './result-view'
import { switchPanelTab, switchSubTab } from './tabs'

let latestRequest = 0

/** Loads a task and shows it. With `switchTab` the panel turns to it. */
export async function loadTaskDetail(taskId: string, switchTab = false): Promise<void> {
  const request = ++latestRequest
  const shownBefore = state.currentTaskId
  const task = await requestTask(taskId)
  // The user may have gone to another task meanwhile, or continued or deleted this one.
  const isLate = request !== latestRequest || state.currentTaskId !== shownBefore || taskId in state.runningIds
  if (isLate) return
  if (typeof task === 'string') return toast(task || '任务详情读取失败', 'error')
  if (switchTab) switchPanelTab('process')
  state.currentTask = task
  state.currentTaskId = task.id
  state.liveTask = state.tasksLive[task.id] ?? null
  safeRender('任务详情联动渲染', () => {
    callPage('renderChatFor', task.id)
    renderTaskDetail(task)
    callPage('renderTaskList')
    callPage('renderAskPanel')
    callPage('syncRunUI')
  })
}

/** The task, or why it can't be had. */
async function requestTask(taskId: string): Promise<TaskDetail | string> {
  try {
    const answer = await API.taskGet(taskId)
    return answer.ok ? answer.value : answer.error.message
  } catch (error) {
    reportUiError('任务详情读取', error)
    return ''
  }
}

function renderTaskDetail(task: TaskDetail): void {
  state.processViewKind = 'task'
  // Steps that begin from now on get cards of their own.
  state.liveStepEls = { [task.id]: {} }
  switchSubTab(task.status === 'done' ? 'result' : 'process')
  const draw = () => {
    drawForTask($('#process-head'), task.id, head(task))
    renderProcessView(task)
    renderResultView(task)
  }
  safeRender('任务详情', draw, '#process-body')
}

const head = (task: TaskDetail): Markup => html`
  <h3 class="clamp" translate="no">${shortened(titleOf(task), 60)}</h3>
  <div class="facts">
    ${fact('状态', html`${taskBadge(task)} ${continuationMark(task.id)}`)}
    ${fact('模式', html`${modeText(task.mode)}${task.workflowName && verbatim(task.workflowName)}`)}
    ${fact('时间', fmtDate(task.createdAt))}
    ${task.round > 1 && fact('轮次', `${numbered('task.rounds', task.round)} · 第 1 轮为初始执行，后续轮次为逐次续接修改（见下方过程/结果中的轮次分隔）`)}
    ${fact(__i18n.t('task.tokens'), tokenSentence(task))}
    ${task.status !== 'stopped' && task.error && !saysInChat(task.id, task.error) && fact('错误', told(task.error, 'bad'))}
  </div>`

/** The next message's target has changed. */
export function showContinuation(): void {
  for (const mark of $$('.continuation')) mark.hidden = mark.dataset.task !== state.contTaskId
}
