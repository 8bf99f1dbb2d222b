/** What stays on the disk of things that were deleted, replaced or taken in, until the user empties it. */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Leftover, LeftoverKind } from '../../shared/leftovers'
import { namesIn } from '../../system/lenient-files'
import type { Services } from '../services'

type Places = Pick<Services, 'userDataDir' | 'agents'>

/** The folder of each kind, and which of its entries are meant. */
const placesOf = ({ userDataDir, agents }: Places): Record<LeftoverKind, [folder: string, entry: RegExp]> => ({
  tools: [join(userDataDir, 'tools'), /\.trash-\d+$/],
  // A flow that is exported once more is written there anew.
  flows: [join(userDataDir, 'flow-skills'), /./],
  skills: [join(userDataDir, 'skills-backup'), /./],
  agents: [join(agents.importDir(), 'imported'), /./],
  calls: [userDataDir, /^tools-audit\.log(\.1)?$/],
})

async function entriesOf(places: Places): Promise<{ kind: LeftoverKind; paths: string[] }[]> {
  const kinds = Object.entries(placesOf(places)) as [LeftoverKind, [string, RegExp]][]
  return Promise.all(
    kinds.map(async ([kind, [folder, entry]]) => {
      const names = await namesIn(folder)
      return { kind, paths: names.filter(name => entry.test(name)).map(name => join(folder, name)) }
    }),
  )
}

export async function listLeftovers(places: Places): Promise<Leftover[]> {
  const found = await entriesOf(places)
  return found.flatMap(({ kind, paths }) => (paths.length > 0 ? { kind, count: paths.length } : []))
}

export async function emptyLeftovers(places: Places): Promise<void> {
  const paths = (await entriesOf(places)).flatMap(found => found.paths)
  const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 3 })
  const failed = (await Promise.allSettled(paths.map(remove))).filter(({ status }) => status === 'rejected')
  if (failed.length > 0) throw new Error(`有 ${failed.length} 项正被其他程序占用，未能删除。请关闭占用它们的程序后重试`)
}
