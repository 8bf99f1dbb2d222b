/** Scripts are kept from deleting and moving what isn't theirs. Models like to call such work done all the same. */
import type { StepNote } from '../../../shared/tasks'
import { statOf } from '../../../system/lenient-files'
import type { ScriptRunResult } from '../../model-loop/built-in'
import { toolEventsOf } from '../events'
import type { LiveStep } from '../records'

/** None when all that the step wanted to delete, move or rename is gone from its place in the end. */
export async function guardedFilesNotes(step: LiveStep): Promise<StepNote[]> {
  const reports = toolEventsOf(step).flatMap(({ data }) => {
    const { left, skipped }: Partial<NonNullable<ScriptRunResult['guard']>> = data?.guard ?? {}
    return left ? { left, unnamed: skipped! - left.length } : []
  })
  const paths = [...new Set(reports.flatMap(({ left }) => left))]
  const there = await Promise.all(paths.map(statOf))
  const left = paths.filter((_path, index) => there[index])
  if (left.length === 0) return []
  // A script that is tried again reports the same files.
  const unnamed = Math.max(...reports.map(report => report.unnamed))
  return [{ kind: 'untouched', count: left.length + unnamed, paths: left }]
}
