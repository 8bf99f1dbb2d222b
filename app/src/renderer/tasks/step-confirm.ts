/**
 * Any number of tasks may wait for the user after a step. Their dialogs come one after the other. What a single agent has
 * done stands below its answer, where both can be read together.
 */
import type { StepFileCheck } from '../../shared/tasks'
import { API, callPage, closeModal, html, state, toast } from '../common'
import { markAwaited } from './awaited'
import { chatLogOf, chatPush } from './chat/log'
import { scheduleChatFlush } from './chat/view'
import { renderLiveHead, scheduleTaskListRender } from './panel'
import type { OfferEntry } from './records'
import { confirmDialog, taskLabel } from './step-confirm-dialog'

/** Between two dialogs, so that the second is seen to be another one. */
const PAUSE_MS = 120

let shown: HTMLElement | undefined

export function showStepConfirm(taskId: string, check: StepFileCheck): void {
  showAwaited(taskId, true)
  if (check.original) offerChange(taskId, check.name, check.original)
  else if (state.confirmPendingTask === null) open(taskId, check)
  else if (state.confirmPendingTask !== taskId) enqueue(taskId, check)
}

/** For a page that has just been loaded. */
export function showAwaitedConfirms(): void {
  for (const { id, awaitedCheck } of state.tasks.toReversed()) if (awaitedCheck) showStepConfirm(id, awaitedCheck)
}

function offerChange(taskId: string, name: string, original: string): void {
  const offer: OfferEntry = chatPush(taskId, {
    kind: 'offer',
    name,
    original,
    decide(action) {
      offer.isDeclined = action === 'stop'
      endOffers(taskId)
      void tell(taskId, action)
    },
  })
  if (taskId === state.currentTaskId) return
  toast(html`✏️ 任务（${taskLabel(taskId, 18)}）改好了文件，请到它的对话里确认`, 'success', 10_000)
}

function endOffers(taskId: string): void {
  for (const entry of chatLogOf(taskId)) if (entry.kind === 'offer') entry.over = true
  scheduleChatFlush(taskId)
}

function showAwaited(taskId: string, isAwaited: boolean): void {
  if (!markAwaited(taskId, isAwaited)) return
  callPage('syncRunUI')
  scheduleTaskListRender()
  renderLiveHead(taskId)
}

export function dropStepConfirms(taskId: string): void {
  showAwaited(taskId, false)
  endOffers(taskId)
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
  showAwaited(taskId, false)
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
