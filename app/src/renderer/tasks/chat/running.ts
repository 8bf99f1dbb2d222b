/** Which tasks run, as far as this window knows, and the badge and buttons that depend on it. */
import type { TaskStatus } from '../../../shared/tasks'
import { $, callPage, say, shortened, state } from '../../common'
import { awaitsUser } from '../awaited'
import { scheduleTaskListRender } from '../panel'
import { titleOf } from '../task-title'
import { taskLive } from './live-model'

/** Tasks whose stop button is busy. */
const stopAsked = new Set<string>()

export const isTaskRunning = (id: string | null): boolean => id !== null && Object.hasOwn(state.runningIds, id)
export const runningTaskIds = (): string[] => Object.keys(state.runningIds)
export const anyTaskRunning = (): boolean => runningTaskIds().length > 0

/** Also true of tasks that this window hasn't begun: a team's, the phone's, those from before a reload. */
export function isUnderWay(id: string): boolean {
  if (isTaskRunning(id)) return true
  return !state.tasksLive[id]?.ended && state.tasks.some(task => task.id === id && task.status === 'running')
}

/** What a task is for; empty when the list doesn't know it. */
export function requestOf(id: string): string {
  const task = state.tasks.find(task => task.id === id)
  return task ? titleOf(task) : ''
}

export function markTaskRunning(id: string): void {
  state.runningIds[id] ??= Date.now()
  taskLive(id).status = 'running'
  syncRunUI()
  scheduleTaskListRender()
}

export function markStopAsked(id: string, isAsked: boolean): void {
  if (isAsked) stopAsked.add(id)
  else stopAsked.delete(id)
  syncRunUI()
}

export function markTaskEnded(id: string, status: TaskStatus): void {
  delete state.runningIds[id]
  stopAsked.delete(id)
  taskLive(id).status = status
  syncRunUI()
  scheduleTaskListRender()
}

export function syncRunUI(): void {
  const ids = runningTaskIds()
  const chip = $('#run-chip')
  chip.hidden = ids.length === 0
  chip.textContent = runText(ids)
  chip.title = ids.length ? tooltip(ids) : ''

  const shown = state.currentTaskId
  state.running = isTaskRunning(shown)
  const stop = $<HTMLButtonElement>('#btn-stop')
  stop.hidden = !state.running
  stop.disabled = shown !== null && stopAsked.has(shown)
  stop.textContent = stop.disabled ? '正在停止…' : '停止'
  callPage('renderAskPanel')
}

function runText(ids: string[]): string {
  const waiting = ids.filter(id => awaitsUser({ id, status: 'running' })).length
  const working = ids.length - waiting
  if (working === 0) return `${waiting} 个任务等你确认`
  return working === 1 ? '1 个任务运行中' : `并行任务：${working} 个运行中`
}

/** Translated here, because only texts are translated as they enter the page. */
function tooltip(ids: string[]): string {
  return [
    say('正在并行执行的任务：'),
    ...ids.map(id => {
      const shown = id === state.currentTaskId ? say('（当前查看）') : ''
      return `· ${shortened(requestOf(id), 40) || id}${shown}`
    }),
    '',
    say('提示：可继续输入新要求并点【发送】并行新建任务；停止某个任务请在右侧任务卡片点「⏹ 停止」'),
  ].join('\n')
}
