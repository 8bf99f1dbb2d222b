import { API, state, toast } from '../../common'
import { dropEnding, endPending, tellEnding } from './log'
import { isTaskRunning, markStopAsked, markTaskEnded } from './running'

/** The runner tells when a task has stopped. Should that fail to come, the page is free again after this time. */
const FALLBACK_MS = 1500

/** Stops a task, by itself the one on screen. */
export async function stopTask(id: string | null = state.currentTaskId): Promise<void> {
  if (!id) return toast('请先在右侧任务列表选择要停止的任务', 'error')
  if (!isTaskRunning(id)) return toast('该任务当前不在运行中', 'warn')
  const since = state.runningIds[id]
  markStopAsked(id, true)
  tellEnding(id, '正在停止任务…', true)
  const answer = await API.taskStop(id)
  if (!answer.ok) {
    markStopAsked(id, false)
    dropEnding(id)
    return toast(answer.error.message, 'error')
  }
  setTimeout(() => {
    // It has ended, and may even run again.
    if (state.runningIds[id] !== since) return
    endPending(id)
    tellEnding(id, '任务已停止 ⏹')
    markTaskEnded(id, 'stopped')
  }, FALLBACK_MS)
}
