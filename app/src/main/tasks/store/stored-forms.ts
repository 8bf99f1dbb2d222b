/** A task is stored in two pieces: its entry in the list, and its details. */
import { basename } from 'node:path'
import type { LiveStep, LiveTask } from '../records'
import { shortened } from '../task-views'
import { takeApart } from './old-notes'

export type Detail = Pick<
  LiveTask,
  'steps' | 'finalText' | 'lastResult' | 'roundMsgs' | 'artifactsByRound' | 'outsideCalls' | 'archived' | 'madeFrom'
>

/** In older lists some tasks still have their details. */
export type ListEntry = Omit<LiveTask, keyof Detail> & Partial<Detail>

export function detailOf(detail: Detail): Detail {
  const { steps, finalText, lastResult, roundMsgs, artifactsByRound, outsideCalls, archived, madeFrom } = detail
  const stored = steps.map(({ abortController, ...step }: LiveStep) => step)
  return { steps: stored, finalText, lastResult, roundMsgs, artifactsByRound, outsideCalls, archived, madeFrom }
}

/** Without its steps. What was asked and answered stays, which files there are, and what must not be done again. */
export function archiveOf(detail: Detail): Detail {
  const { steps, finalText } = detail
  if (steps.length === 0) return detail
  const last = steps.findLast(({ output }) => output)
  return {
    ...detailOf(detail),
    steps: [],
    finalText: finalText || (last?.output ?? ''),
    lastResult: last && {
      output: last.output,
      answer: last.answer,
      notes: last.notes,
      writtenText: last.writtenText,
    },
    artifactsByRound: withSavedFiles(detail),
    outsideCalls: [detail, ...steps].flatMap(({ outsideCalls = [] }) => outsideCalls),
    archived: undefined,
  }
}

/** A round that was killed has recorded its files with its steps only. */
function withSavedFiles({ steps, artifactsByRound }: Detail): Detail['artifactsByRound'] {
  const files = { ...artifactsByRound }
  for (const { round, savedFiles = [] } of steps) {
    const known = new Set((files[round] ?? []).map(({ path }) => path))
    const others = savedFiles.filter(path => !known.has(path)).map(path => ({ path, name: basename(path) }))
    if (others.length > 0) files[round] = [...(files[round] ?? []), ...others]
  }
  return Object.keys(files).length > 0 ? files : artifactsByRound
}

/**
 * The list is written all the time and read at every start, so it stays small: of a long request it holds the beginning,
 * once the details are stored, where it is the first of all requests.
 */
export function listEntry(task: LiveTask, isDetailStored: boolean): ListEntry {
  const {
    finalText,
    lastResult,
    roundMsgs,
    artifactsByRound,
    outsideCalls,
    archived,
    madeFrom,
    _completedRound,
    ...entry
  } = task
  if (isDetailStored && roundMsgs[0] === task.message) entry.message = shortened(task.message)
  if (isDetailStored && task.status === 'running' && _completedRound && _completedRound === task.round) {
    entry.status = 'done'
    entry.endedAt = Date.now()
  }
  if (task._slim) return entry
  return { ...entry, steps: [], stepsCount: task.steps.length, summary: shortened(finalText), _slim: true }
}

const withDefaults = ({ steps, finalText, roundMsgs, artifactsByRound, ...rest }: Partial<Detail>): Detail => ({
  steps: steps ?? [],
  finalText: finalText ?? '',
  lastResult: rest.lastResult,
  roundMsgs: roundMsgs ?? [],
  artifactsByRound: artifactsByRound ?? null,
  outsideCalls: rest.outsideCalls,
  archived: rest.archived,
  madeFrom: rest.madeFrom,
})

export const fromList = (entry: ListEntry, scope: string): LiveTask => ({
  ...entry,
  ...withDefaults(entry),
  username: scope,
  _slim: !entry.steps?.length,
})

export function restore(task: LiveTask, detail: Partial<Detail>): void {
  Object.assign(task, withDefaults(detail))
  for (const step of task.steps) takeApart(step)
  if (task.steps.length === 0 && task.finalText) {
    task.lastResult ??= { output: task.finalText }
    takeApart(task.lastResult)
  }
  // The list may hold only its beginning.
  task.message = task.roundMsgs[0] || task.message
  // An archived task has details, but none of its steps.
  task._slim = task.steps.length === 0 && Boolean(task.stepsCount)
}

/** Leaves in memory what the list holds. References to the task stay good. */
export function unload(task: LiveTask): void {
  Object.assign(task, withDefaults({}), listEntry(task, true))
}
