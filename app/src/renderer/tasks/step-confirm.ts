/** Any number of tasks may wait for the user after a step. Their dialogs come one after the other. */
import type { StepFileCheck } from '../../shared/tasks'
import { API, closeModal, html, state, toast } from '../common'
import { confirmDialog, taskLabel } from './step-confirm-dialog'

/** Between two dialogs, so that the second is seen to be another one. */
const PAUSE_MS = 120

let shown: HTMLElement | undefined

export function showStepConfirmModal(taskId: string, check: StepFileCheck): void {
  if (state.confirmPendingTask === null) open(taskId, check)
  else if (state.confirmPendingTask !== taskId) enqueue(taskId, check)
}

/** For a page that has just been loaded. */
export function showAwaitedConfirms(): void {
  for (const { id, awaitedCheck } of state.tasks.toReversed()) if (awaitedCheck) showStepConfirmModal(id, awaitedCheck)
}

export function dropStepConfirms(taskId: string): void {
  dropQueuedConfirm(taskId)
  if (state.confirmPendingTask === taskId) close()
}

function dropQueuedConfirm(taskId: string): void {
  state.confirmQueue = state.confirmQueue.filter(entry => entry.taskId !== taskId)
}

function enqueue(taskId: string, check: StepFileCheck): void {
  if (state.confirmQueue.some(entry => entry.taskId === taskId && entry.check.stepNo === check.stepNo)) return
  state.confirmQueue.push({ taskId, check })
  const label = taskLabel(taskId, 18)
  toast(html`⏸ 另一个任务（${label}）也到了主载体确认步骤：已排队，处理完当前确认框后会自动弹出`, 'warn', 10_000)
}

function open(taskId: string, check: StepFileCheck): void {
  state.confirmPendingTask = taskId
  const show = confirmDialog(taskId, check, action => {
    close()
    void tell(taskId, action)
  })
  shown = show()
}

async function tell(taskId: string, action: string): Promise<void> {
  const answer = await API.taskConfirmStep({ taskId, action })
  // A task that has waited for half an hour has gone on by itself, and is stopped like any that runs.
  if (action === 'stop' && !(answer.ok && answer.value.ok)) await API.taskStop(taskId)
}

function close(): void {
  if (shown) closeModal(shown)
  shown = undefined
  state.confirmPendingTask = null
  setTimeout(showNextQueuedConfirm, PAUSE_MS)
}

function showNextQueuedConfirm(): void {
  const next = state.confirmPendingTask === null && state.confirmQueue.shift()
  if (next) open(next.taskId, next.check)
}
