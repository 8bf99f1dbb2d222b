/** What the disk or another program has kept a step from saving. Models like to call such a file saved all the same. */
import type { StepNote } from '../../../shared/tasks'
import { statOf } from '../../../system/lenient-files'
import { pathKey } from '../../../system/paths'
import { toolEventsOf } from '../events'
import type { LiveStep } from '../records'

interface Refused {
  path: string
  reason: string
  time: number
}

/** None for a file that was saved in the end, by whatever means. */
export async function refusedSavesNotes(step: Pick<LiveStep, 'events'>): Promise<StepNote[]> {
  const refused = new Map<string, Refused>()
  for (const { type, data, time } of toolEventsOf(step)) {
    if (type !== 'tool/result' || typeof data?.path !== 'string') continue
    if (data.reason) refused.set(pathKey(data.path), { path: data.path, reason: data.reason, time })
    else if (data.success) refused.delete(pathKey(data.path))
  }
  const left: Refused[] = []
  for (const file of refused.values()) if (((await statOf(file.path))?.mtimeMs ?? 0) < file.time) left.push(file)
  return Array.from(
    Map.groupBy(left, ({ reason }) => reason),
    ([reason, files]) => ({ kind: 'not-written', paths: files.map(({ path }) => path), reason }),
  )
}
