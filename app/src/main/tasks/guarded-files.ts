/** Scripts are kept from deleting and moving what isn't theirs. Models like to call such work done all the same. */
import { readToolResult } from '../../shared/tasks/tool-results'
import { statOf } from '../../system/lenient-files'
import { skippedIn } from '../guard/script-guard'
import { toolEventsOf } from './events'
import type { LiveStep } from './records'
import { untouchedNote } from './result-notes'

const NAMED = 5

/** Empty when all that the step wanted to delete, move or rename is gone from its place in the end. */
export async function guardedFilesNote(step: LiveStep): Promise<string> {
  const reports = toolEventsOf(step)
    .filter(({ type }) => type === 'tool/result')
    .flatMap(({ data }) => skippedIn(readToolResult(data).output))
  const paths = [...new Set(reports.flatMap(report => report.paths))]
  const there = await Promise.all(paths.map(statOf))
  const left = paths.filter((_path, index) => there[index])
  if (left.length === 0) return ''
  // A script that is tried again reports the same files.
  const unnamed = Math.max(...reports.map(report => report.count - report.paths.length))
  const shown = left.slice(0, NAMED)
  return untouchedNote(left.length + unnamed, shown.join('、'))
}
