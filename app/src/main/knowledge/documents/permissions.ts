/** A cache that several people share holds texts that one of them may not read. Those are shown to no agent either. */
import { open } from 'node:fs/promises'
import { waitAtMost } from '../../../system/util'

const REFUSED = ['EACCES', 'EPERM']
const LONGEST_LOOK_MS = 1000

/**
 * `pick` answers the best matches in files that aren't hidden. Those on a drive that doesn't answer are left alone: a few
 * files that can't be opened would keep the whole application from its disks.
 */
export async function readableMatches<Match extends { file: string; base: { isReachable: boolean } }>(
  pick: (hidden: ReadonlySet<string>) => Match[],
): Promise<Match[]> {
  const hidden = new Set<string>()
  const seen = new Set<string>()
  for (;;) {
    const matches = pick(hidden)
    const reachable = matches.filter(({ base, file }) => base.isReachable && !seen.has(file))
    const files = [...new Set(reachable.map(({ file }) => file))]
    const look = Promise.all(files.map(async file => (await isRefused(file)) && hidden.add(file)))
    const before = hidden.size
    await waitAtMost(LONGEST_LOOK_MS, look)
    if (hidden.size === before) return matches
    for (const file of files) seen.add(file)
  }
}

/** An absent server, or Word with the document open, hides nothing. */
async function isRefused(file: string): Promise<boolean> {
  try {
    await (await open(file)).close()
    return false
  } catch (error) {
    return REFUSED.includes((error as NodeJS.ErrnoException).code ?? '')
  }
}
