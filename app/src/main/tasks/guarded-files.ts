/** Scripts are kept from deleting and moving what isn't theirs. Models like to call such work done all the same. */
import type { StepNote } from '../../shared/tasks'
import { readToolResult } from '../../shared/tasks/tool-results'
import { statOf } from '../../system/lenient-files'
import { skippedIn } from '../guard/script-guard'
import { toolEventsOf } from './events'
import type { LiveStep } from './records'

/** None when all that the step wanted to delete, move or rename is gone from its place in the end. */
export async function guardedFilesNotes(step: LiveStep): Promise<StepNote[]> {
  const reports = toolEventsOf(step)
    .filter(({ type }) => type === 'tool/result')
    .flatMap(({ data }) => skippedIn(readToolResult(data).output))
  const paths = [...new Set(reports.flatMap(report => report.paths))]
  const there = await Promise.all(paths.map(statOf))
  const left = paths.filter((_path, index) => there[index])
  if (left.length === 0) return []
  // A script that is tried again reports the same files.
  const unnamed = Math.max(...reports.map(report => report.count - report.paths.length))
  return [{ kind: 'untouched', count: left.length + unnamed, paths: left }]
}
