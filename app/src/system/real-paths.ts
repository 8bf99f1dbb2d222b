/** Where a path really leads. Whoever holds somebody to a folder asks here, since links lead out of it. */
import { lstatSync, readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { isBelow } from './paths'

/** Whether the target lies in the root folder or is that folder itself, judged by where links really lead. */
export const isInside = (root: string, target: string): boolean =>
  Boolean(root && target) && isBelow(realPathOf(root), realPathOf(target))

/**
 * The path with all links followed, for files that don't exist yet too: those lie where their nearest existing folder
 * really is, and a link to nothing counts as the place it points to.
 */
function realPathOf(path: string, linksLeft = 40): string {
  const absolute = resolve(path)
  try {
    return realpathSync(absolute)
  } catch {
    const parent = dirname(absolute)
    if (parent === absolute) return absolute
    const place = join(realPathOf(parent, linksLeft), basename(absolute))
    const end = linksLeft > 0 ? linkTarget(place) : undefined
    return end === undefined ? place : realPathOf(resolve(dirname(place), end), linksLeft - 1)
  }
}

function linkTarget(path: string): string | undefined {
  try {
    return lstatSync(path).isSymbolicLink() ? readlinkSync(path) : undefined
  } catch {
    return undefined
  }
}
