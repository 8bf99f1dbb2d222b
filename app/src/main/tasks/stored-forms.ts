/** A task is stored in two pieces: its entry in the list, and its details. */
import type { LiveTask } from './records'
import { shortened } from './task-views'

export type Detail = Pick<LiveTask, 'steps' | 'finalText' | 'roundMsgs' | 'artifactsByRound'>

/** In older lists some tasks still have their details. */
export type ListEntry = Omit<LiveTask, keyof Detail> & Partial<Detail>

export function detailOf({ steps, finalText, roundMsgs, artifactsByRound }: LiveTask): Detail {
  return { steps: steps.map(({ abortController, ...step }) => step), finalText, roundMsgs, artifactsByRound }
}

/** Without what the steps have done. The requests and the names of the files take little room. */
export const archiveOf = (task: LiveTask): Detail => ({ ...detailOf(task), steps: [], finalText: '' })

/**
 * The list is written all the time and read at every start, so it stays small: of a long request it holds the beginning,
 * once the details are stored, where it is the first of all requests.
 */
export function listEntry(task: LiveTask, isDetailStored: boolean): ListEntry {
  const { finalText, roundMsgs, artifactsByRound, _completedRound, ...entry } = task
  if (isDetailStored && roundMsgs[0] === task.message) entry.message = shortened(task.message)
  if (isDetailStored && task.status === 'running' && _completedRound && _completedRound === task.round) {
    entry.status = 'done'
    entry.endedAt = Date.now()
  }
  if (task._slim) return entry
  return { ...entry, steps: [], stepsCount: task.steps.length, summary: shortened(finalText), _slim: true }
}

const withDefaults = ({ steps, finalText, roundMsgs, artifactsByRound }: Partial<Detail>): Detail => ({
  steps: steps ?? [],
  finalText: finalText ?? '',
  roundMsgs: roundMsgs ?? [],
  artifactsByRound: artifactsByRound ?? null,
})

export const fromList = (entry: ListEntry, scope: string): LiveTask => ({
  ...entry,
  ...withDefaults(entry),
  username: scope,
  _slim: !entry.steps?.length,
})

export function restore(task: LiveTask, detail: Partial<Detail>): void {
  Object.assign(task, withDefaults(detail))
  // The list may hold only its beginning.
  task.message = task.roundMsgs[0] || task.message
  // An archived task has details, but none of its steps.
  task._slim = task.steps.length === 0 && Boolean(task.stepsCount)
}

/** Leaves in memory what the list holds. References to the task stay good. */
export function unload(task: LiveTask): void {
  Object.assign(task, withDefaults({}), listEntry(task, true))
}
