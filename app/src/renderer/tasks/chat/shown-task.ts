/** Which task is on screen: its chat in the middle, and in the right panel what is known of it. */
import { state, toast } from '../../common'
import {
  loadTaskDetail,
  renderProcessEmpty,
  renderProcessFromModel,
  renderTaskList,
  switchPanelTab,
  switchSubTab,
} from '../panel'
import { clearOpenTask } from './continuation'
import { anyTaskRunning, isTaskRunning, syncRunUI } from './running'
import { renderChatFor } from './view'

/** A draft that doesn't run yet leaves the panel as it is. */
export function activateTask(key: string | null, { draft = false } = {}): void {
  state.currentTaskId = key
  state.currentTask = null
  state.liveTask = (key && state.tasksLive[key]) || null
  renderChatFor(key)
  if (key && isTaskRunning(key)) {
    state.processViewKind = 'task'
    switchPanelTab('process')
    switchSubTab('process')
    renderProcessFromModel(key)
  } else if (key && !draft) void loadTaskDetail(key, true)
  syncRunUI()
  renderTaskList()
}

export function clearTaskPanelIfCurrent(id: string): void {
  if (state.currentTaskId === id) showNoTask('任务已删除')
}

function showNoTask(panelText: string): void {
  state.currentTaskId = null
  state.currentTask = null
  state.liveTask = null
  switchSubTab('process')
  renderProcessEmpty(panelText)
  renderChatFor(null)
  syncRunUI()
}

/** The next message begins a new task. While tasks run, the one on screen stays there. */
export function newTaskIntent(): void {
  const wasContinuing = clearOpenTask()
  if (state.skdev?.status === 'running') {
    toast('已取消续接目标：技能开发仍在进行；它结束后直接发送即为新建任务', 'success')
  } else if (anyTaskRunning()) {
    const message = wasContinuing
      ? '已取消续接目标：当前任务继续在后台运行，界面不切换；输入新的要求点【发送】即可与它【并行执行】'
      : '已就绪：输入新的要求点【发送】即可新建任务并与当前任务【并行执行】（当前任务继续运行，互不影响）'
    toast(message, 'success', 6000)
  } else {
    state.processViewKind = 'task'
    switchPanelTab('tasks')
    showNoTask('未选中任何任务：点击【发送】将新建一条任务执行并显示在下方列表')
    const done = wasContinuing ? '续接目标已取消，右侧不再选中任何任务' : '右侧不再选中任何任务'
    toast(`已切换为「创建新任务」：${done}；点【发送】将新建任务条目`, 'success')
  }
  renderTaskList()
}
