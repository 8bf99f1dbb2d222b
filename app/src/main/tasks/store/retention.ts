/** How much of finished tasks is kept: their process events, their details, and how many there may be. */
import type { Settings } from '../../../shared/settings'
import { stepEvent } from '../../model-loop/step-events'
import { KEEP_EVENTS_DONE, TASK_DETAIL_KEEP_COUNT, TASK_DETAIL_KEEP_DAYS } from '../limits'
import type { LiveStep, LiveTask } from '../records'

const MAX_FINISHED_TASKS = 100
const DAY_MS = 86_400_000

const countFrom = (setting: unknown, fallback: number): number => {
  const value = Number(setting)
  return Number.isFinite(value) && value >= 1 ? Math.round(value) : fallback
}

export const newestFirst = (tasks: LiveTask[]): LiveTask[] =>
  tasks.toSorted((a, b) => (b.endedAt ?? 0) - (a.endedAt ?? 0))

/** The finished tasks whose steps need no longer be kept. */
export function outsideRetention(finished: LiveTask[], settings: Partial<Settings>): LiveTask[] {
  const keepCount = countFrom(settings.taskDetailKeepCount, TASK_DETAIL_KEEP_COUNT)
  const keepSince = Date.now() - countFrom(settings.taskDetailKeepDays, TASK_DETAIL_KEEP_DAYS) * DAY_MS
  return newestFirst(finished)
    .slice(keepCount)
    .filter(task => !task.endedAt || task.endedAt < keepSince)
}

/** The finished tasks that are one too many. The place in the list says nothing: an old task may have been continued. */
const beyondLimit = (finished: LiveTask[]): LiveTask[] => newestFirst(finished).slice(MAX_FINISHED_TASKS)

/** Teams make dozens in a round, so theirs count apart from the user's own. */
export const usersOldest = (finished: LiveTask[]): LiveTask[] => beyondLimit(finished.filter(({ teamId }) => !teamId))
export const teamsOldest = (finished: LiveTask[]): LiveTask[] => beyondLimit(finished.filter(({ teamId }) => teamId))

/** The finished tasks that lose their steps now. Of those that nobody has opened, only the ones that leave the list. */
export function losingSteps(finished: LiveTask[], settings: Partial<Settings>): LiveTask[] {
  const leaving = new Set(usersOldest(finished))
  return outsideRetention(finished, settings).filter(task => !task._slim || leaving.has(task))
}

/** Cuts the events of finished steps to the last ones. Outputs, times and files stay. */
export function trimFinishedSteps(steps: LiveStep[]): { trimmedSteps: number; trimmedEvents: number } {
  const dropped = steps.filter(({ status }) => status !== 'running').map(trimStep)
  return { trimmedSteps: dropped.filter(count => count > 0).length, trimmedEvents: dropped.reduce((a, b) => a + b, 0) }
}

function trimStep(step: LiveStep): number {
  delete step._accText
  delete step._accReason
  delete step._releasedAt
  delete step._partialText
  delete step._begun
  const events = step.events ?? []
  // An earlier trim left a notice at their head.
  const counted = step.eventsTrimmed ? events.slice(1) : events
  const dropped = counted.length - KEEP_EVENTS_DONE
  if (dropped <= 0) return 0
  const text = `（过程记录已精简：更早的 ${dropped} 条过程事件不再保留；本步骤成果与结果文件不受影响）`
  step.events = [stepEvent('ev/meta', { text }), ...counted.slice(-KEEP_EVENTS_DONE)]
  step.eventsTrimmed = (step.eventsTrimmed ?? 0) + dropped
  return dropped
}
