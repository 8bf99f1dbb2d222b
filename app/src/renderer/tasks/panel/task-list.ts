/** The tasks of the current scope, newest first. */
import type { TaskSummary } from '../../../shared/tasks'
import {
  $,
  API,
  beforeNextPaint,
  callPage,
  html,
  numbered,
  pressed,
  redraw,
  redrawList,
  reportUiError,
  safeRender,
  state,
  toast,
} from '../../common'
import { onSkdevCard, SKDEV_CARD, skdevCard } from '../../skills/development/card'
import { loadTaskDetail, showContinuation } from './detail'
import { confirmDeletion, deleteTask, deleteTasks, isStopping, requestStop, toggleContinuation } from './task-actions'
import { isFinished, manageBar, taskCard } from './task-cards'

/**
 * Events within these 350 ms share one drawing.
 */
const REDRAW_MS = 350
/** Tasks of years would slow down every look at the list. */
const SHOWN_AT_ONCE = 500
/** Hundreds in one go would hold the window up when it opens. */
const NEW_CARDS_A_FRAME = 50

/**
 * How many tasks from the top are listed. It grows with each press on the button for earlier ones.
 */
let shown = SHOWN_AT_ONCE
/**
 * How many cards may be drawn so far. It only grows, so later redraws of a list already drawn
 * don't start in batches again.
 */
let drawn = NEW_CARDS_A_FRAME

/**
 * An unfinished task is listed however far down it stands, so that it can still be stopped. With
 * 1200 tasks and a running one at index 900, 501 are listed.
 */
const shownTasks = (): TaskSummary[] => state.tasks.filter((task, index) => index < shown || !isFinished(task))
/**
 * Taken from the listed tasks, so selecting all can't include one that is hidden behind the
 * button.
 */
const finishedTasks = (): TaskSummary[] => shownTasks().filter(isFinished)
/**
 * Goes through the listed tasks and not through the selection, so an id that has left the list is
 * no longer counted or deleted.
 */
const selectedIds = (): string[] => finishedTasks().flatMap(({ id }) => (state.taskSel[id] ? id : []))

export function renderTaskList(): void {
  const finished = finishedTasks()
  // Has to come before the bar is drawn. With nothing finished the bar is empty and offers no way
  // out, so the page would be stuck in selection mode.
  if (finished.length === 0) manage(false)
  redraw($('#task-manage-bar'), manageBar(finished, state.taskManage, selectedIds().length))
  drawCards()
  callPage('updateContBar')
  callPage('flushBufferedEvents')
}

/**
 * Draws what is allowed so far and carries on before the next paint until all is there. 120 tasks
 * take three passes, with limits of 50, 100 and 150. Each pass reads the state anew, so a change
 * in between is picked up.
 */
function drawCards(): void {
  const all = [...developmentCard(), ...cards(), ...earlierButton()]
  // redrawList takes pairs of key and content. The key tells it which entry is which between two
  // drawings, so it must stay the same for a task.
  redrawList($('#task-list'), all.length > 0 ? all : [['', html`<div class="empty">暂无任务</div>`]])
  showContinuation()
  if (drawn >= shownTasks().length) return
  drawn += NEW_CARDS_A_FRAME
  beforeNextPaint(drawCards)
}

const developmentCard = () =>
  state.skdev ? [[SKDEV_CARD, skdevCard(state.skdev, state.processViewKind === 'skdev')] as const] : []

/**
 * The number on the button is what is left out: 1200 tasks with 501 listed give 699. At 0 there is
 * no button.
 */
function earlierButton() {
  const hidden = state.tasks.length - shownTasks().length
  const button = html`<button type="button" class="btn small" data-do="earlier">${numbered('task.earlier', hidden)}</button>`
  return hidden > 0 ? [['earlier', button] as const] : []
}

function cards() {
  const tasks = shownTasks()
  // Counted over all listed tasks before the cut to the drawn ones, so the first batch already has
  // the right mark.
  const parallel = tasks.filter(task => !isFinished(task)).length > 1
  return tasks.slice(0, drawn).map(task => {
    const { id } = task
    // A task of which this window has seen no events has no live record, and counts as 0 steps
    // without progress.
    const marks = {
      shown: state.processViewKind === 'task' && state.currentTaskId === id,
      managing: state.taskManage,
      selected: id in state.taskSel,
      continued: state.contTaskId === id,
      parallel,
      stopping: isStopping(id),
      liveSteps: state.tasksLive[id]?.steps.length ?? 0,
      progress: state.tasksLive[id]?.progress,
    }
    return [id, taskCard(task, marks)] as const
  })
}

/**
 * Entering and leaving both empty the selection, so an old choice can't come back with the mode.
 */
function manage(managing: boolean): void {
  state.taskManage = managing
  state.taskSel = {}
}

/** For whatever comes often: the list is drawn at most once in a while. */
export function scheduleTaskListRender(): void {
  // While a timer is pending, further calls do nothing. It is cleared before the drawing, so a
  // call made during that one gets a timer of its own.
  state.listRenderTimer ??= setTimeout(() => {
    state.listRenderTimer = null
    renderTaskList()
  }, REDRAW_MS)
}

export async function refreshTaskList(): Promise<void> {
  try {
    const answer = await API.taskList()
    // A refused reading keeps the list as it was.
    if (!answer.ok) return
    // The order matters: forgetOldTasks compares with the new list, and the drawing should come
    // after both.
    state.tasks = answer.value
    forgetOldTasks()
    safeRender('任务列表渲染', renderTaskList)
  } catch (error) {
    reportUiError('任务列表读取', error)
  }
}

/** What the page has seen of tasks that were deleted can't be opened any more. */
function forgetOldTasks(): void {
  const listed = state.tasks.map(({ id }) => id)
  // The list may have been read before the latest task began.
  const kept = new Set([...listed, ...Object.keys(state.runningIds), state.currentTaskId])
  // All three are keyed by task id. With no current task the set holds null, which equals no key,
  // as keys are strings.
  for (const records of [state.tasksLive, state.chatLog, state.askByTask]) {
    // Drafts and the chat without a task begin with a line.
    for (const key of Object.keys(records)) if (!kept.has(key) && !key.startsWith('__')) delete records[key]
  }
}

export function watchTaskList(): void {
  // One listener on the container serves cards that are drawn later too. To be called once, as a
  // second call would make each press count twice.
  $('#task-list').addEventListener('click', event => {
    const { action, id } = pressed(event)
    if (action === 'earlier') {
      shown += SHOWN_AT_ONCE
      return renderTaskList()
    }
    // A press on a label comes back as one on its checkbox.
    const isLabel = !action && (event.target as Element).closest('label')
    if (id && !isLabel) void onCard(id, action)
  })
  $('#task-manage-bar').addEventListener('click', event => {
    const { action } = pressed(event)
    if (action) void onManageBar(action)
  })
}

/**
 * The development card comes first, since its key isn't among the tasks. For a task, a press
 * without an action of its own selects it in selection mode and opens it otherwise. An id that is
 * no longer listed is passed over.
 */
async function onCard(id: string, action: string | undefined): Promise<void> {
  if (id === SKDEV_CARD) return onSkdevCard(action)
  const task = state.tasks.find(task => task.id === id)
  if (task) await (CARD_ACTIONS[action ?? ''] ?? (state.taskManage ? toggleSelection : open))(task)
}

/**
 * Keyed by the data-do values of the cards' buttons.
 */
const CARD_ACTIONS: Record<string, (task: TaskSummary) => unknown> = {
  ask: ({ id }) => callPage('openAskPanel', id),
  async stop({ id }) {
    // requestStop has already told the user why, so there is nothing to add.
    if (!(await requestStop(id, renderTaskList))) return
    toast('已发出停止指令', 'success')
    await refreshTaskList()
  },
  async delete({ id }) {
    if (await deleteTask(id, renderTaskList)) await refreshTaskList()
  },
  continue({ id }) {
    toggleContinuation(id)
    renderTaskList()
  },
}

/**
 * A finished task is read from the store, while a running one is taken up again with what the
 * window has gathered.
 */
const open = (task: TaskSummary) =>
  isFinished(task) ? loadTaskDetail(task.id, true) : callPage('activateTask', task.id)

function toggleSelection(task: TaskSummary): void {
  if (isFinished(task)) {
    // The key is removed, not set to false, because the cards test whether the id is in the record
    // at all.
    if (state.taskSel[task.id]) delete state.taskSel[task.id]
    else state.taskSel[task.id] = true
  }
  renderTaskList()
}

async function onManageBar(action: string): Promise<void> {
  if (action === 'delete') {
    // Read before the question and before selection mode ends, because ending it empties the
    // selection.
    const ids = selectedIds()
    if (!(await confirmDeletion(ids.length))) return
    // Hundreds take their time, in which nobody should delete them again.
    manage(false)
    renderTaskList()
    await deleteTasks(ids)
    return refreshTaskList()
  }
  if (action === 'all') {
    const all = finishedTasks()
    // A partial choice is completed and a full one is cleared: 2 of 3 become 3, 3 of 3 become
    // none.
    const chosen = selectedIds().length < all.length ? all : []
    state.taskSel = Object.fromEntries(chosen.map(({ id }) => [id, true]))
  } else manage(action === 'manage')
  renderTaskList()
}
