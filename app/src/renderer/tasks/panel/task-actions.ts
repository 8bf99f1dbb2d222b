/** What the task list's buttons do to tasks. */
import type { IpcResult } from '../../../shared/ipc-result'
import type { TaskSummary } from '../../../shared/tasks'
import { API, callPage, confirmBox, html, numbered, shortened, state, toast, verbatim } from '../../common'
import { isFinished, roundsOf } from './task-cards'

/** The runner answers a refusal as a value. */
type Answer = IpcResult<{ ok: boolean; message?: string }>

/**
 * Ids whose stop request is still waiting for its answer. requestStop adds and removes them, and
 * the list reads them through isStopping to disable the stop button.
 */
const stopping = new Set<string>()

export const isStopping = (id: string): boolean => stopping.has(id)

/**
 * Looks in state.tasks at each call, so after an await it gives the summary as it is then, or
 * undefined if the task has left the list.
 */
const find = (id: string): TaskSummary | undefined => state.tasks.find(task => task.id === id)

/** Answers whether the runner stops it. */
export async function requestStop(id: string, redraw: () => void): Promise<boolean> {
  // Marked and redrawn before the call, so that the button is disabled while the answer is
  // awaited. The mark is taken away before the second redraw, or the card would be drawn as
  // stopping again.
  stopping.add(id)
  redraw()
  const refused = refusalOf(await API.taskStop(id), '停止失败')
  stopping.delete(id)
  redraw()
  if (refused) toast(refused, 'error')
  return !refused
}

/**
 * An answer can fail at two levels: the call itself, or the runner's refusal inside a call that
 * went well. The empty string means neither, so the fallback must not be empty. A refusal with
 * message '' gives the fallback, because || passes over empty text.
 */
const refusalOf = (answer: Answer, fallback: string): string => {
  if (!answer.ok) return answer.error.message || fallback
  return answer.value.ok ? '' : answer.value.message || fallback
}

/** Answers whether the task is gone. */
export async function deleteTask(id: string, redraw: () => void): Promise<boolean> {
  // A function and not a value, because the status is read twice: for the wording of the question,
  // and again once it is answered.
  const isRunning = () => find(id)?.status === 'running'
  const question = isRunning() ? '该任务正在运行，将先停止再删除。确定继续？' : '确定删除该任务？删除后不可恢复。'
  if (!(await confirmBox(question, '删除'))) return false
  // It may have ended while the question stood there.
  if (isRunning() && !(await requestStop(id, redraw))) return false
  const refused = refusalOf(await API.taskDelete(id), '删除失败')
  if (refused) toast(refused, 'error')
  else {
    toast('任务已删除', 'success')
    // Done after the runner has agreed, so a refused deletion leaves the panel and the
    // continuation as they were.
    forgetTask(id)
  }
  return !refused
}

export const confirmDeletion = (count: number): Promise<boolean> =>
  confirmBox(`确定删除选中的 ${count} 个任务？删除后不可恢复。`, '删除')

export async function deleteTasks(ids: string[]): Promise<void> {
  // One request after the other. A refusal is counted and the loop goes on: of two ids with one
  // refused, failed is 1 and 2 - 1 = 1 is reported as deleted.
  let failed = 0
  for (const id of ids) {
    if (refusalOf(await API.taskDelete(id), '删除失败')) failed++
    else forgetTask(id)
  }
  const deleted = numbered('task.deleted', ids.length - failed)
  toast(failed > 0 ? deleted + numbered('task.undeleted', failed) : deleted, 'success')
}

export function forgetTask(id: string): void {
  callPage('clearTaskPanelIfCurrent', id)
  // Without this reset the next message would still be meant for a task that is gone. If another
  // task is the one continued, it stays so.
  if (state.contTaskId !== id) return
  state.contTaskId = null
  callPage('updateContBar')
}

export function cancelContinuation(): void {
  // Changes the state and tells the user, but draws nothing. The caller redraws, as the list does
  // after toggleContinuation.
  state.contTaskId = null
  toast('已取消续接：下一次发送将新建任务执行并显示在任务列表', 'success')
}

/** Makes a finished task the one that the next message continues, or takes that back. */
export function toggleContinuation(id: string): void {
  const task = find(id)
  if (!task || !isFinished(task)) return
  if (state.contTaskId === id) {
    cancelContinuation()
    return
  }
  state.contTaskId = id
  state.isDoerChosen = false
  const title = verbatim(shortened(task.message, 20))
  // A task without a stored round counts as round 1, so its next is 2. One at round 2 goes on with
  // 3.
  const next = roundsOf(task) + 1
  toast(
    html`已选「${title}」为续接目标：下一次发送将作为该任务第 ${next} 轮继续完善（不新建任务条目）。不选择时发送将新建任务`,
    'success',
  )
}
