/**
 * The right panel: the task list, and the process and result of one task. The chat imports its functions from here; the
 * panel calls the chat's by name, through the page's table.
 */
import { watchResultView } from './result-view'
import { watchTaskList } from './task-list'

export { copyProcessText } from './copy-process'
export { loadTaskDetail } from './detail'
export { renderEventLine } from './event-line'
export { renderLiveHead, renderLiveProcess, renderProcessFromModel } from './live-view'
export { goOnButton } from './parts'
export { renderProcessEmpty, switchPanelTab, switchSubTab } from './tabs'
export { cancelContinuation, toggleContinuation } from './task-actions'
export { isFinished, roundsOf } from './task-cards'
export { refreshTaskList, renderTaskList, scheduleTaskListRender } from './task-list'

/** Once, when the page starts. */
export function watchTaskPanel(): void {
  watchTaskList()
  watchResultView()
}
