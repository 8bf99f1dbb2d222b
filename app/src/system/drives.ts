/** Disks and shared folders that come and go. */
import { parse, sep } from 'node:path'
import { isFolder } from './lenient-files'

/** Where other systems than Windows put them; a folder for each. */
const MOUNTED = /^\/(?:media\/[^/]+|run\/media\/[^/]+|mnt|Volumes)\/[^/]+/

/** Whether a path leads to a disk or a shared folder that isn't there now. */
export function isDriveAway(path: string): boolean {
  const root = sep === '\\' ? parse(path).root : MOUNTED.exec(path)?.[0]
  return root !== undefined && root !== '' && !isFolder(root)
}
