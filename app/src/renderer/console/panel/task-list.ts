/** The tasks of the current scope, newest first. */
import { API, reportUiError, safeRender, state } from '../../common'

const REDRAW_MS = 350

let redraw: ReturnType<typeof setTimeout> | undefined

export function renderTaskList(): void {}

/** For whatever comes often: the list is drawn at most once in a while. */
export function scheduleTaskListRender(): void {
  if (redraw) return
  redraw = setTimeout(() => {
    redraw = undefined
    renderTaskList()
  }, REDRAW_MS)
}

export async function refreshTaskList(): Promise<void> {
  try {
    const answer = await API.taskList()
    if (!answer.ok) return
    state.tasks = answer.value
    safeRender('任务列表渲染', renderTaskList)
  } catch (error) {
    reportUiError('任务列表读取', error)
  }
}
