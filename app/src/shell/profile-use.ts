/** Whether a browser works on a profile. Nobody but an application of ours opens the ones that lie in its data folder. */
import { closeSync, openSync, readFileSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'

export const browserProfile = (userDataDir: string): string => join(userDataDir, 'browser')

/** The browser's lock, a link on most systems. It stays when the browser is killed. */
export const profileLock = (profileDir: string): string => join(profileDir, 'SingletonLock')

export const isInUse = (profileDir: string): boolean =>
  process.platform === 'win32' ? isHeldOpen(join(profileDir, 'lockfile')) : browserOn(profileDir) !== undefined

/** The process id of the browser that has the profile open. */
export function browserOn(profileDir: string): number | undefined {
  try {
    const pid = Number(/(?<!\d)\d+$/.exec(readlinkSync(profileLock(profileDir)))?.[0])
    // A copied profile brings along the lock of the browser that has the original open.
    const given = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0')
    return given.some(argument => argument.replace('--user-data-dir=', '') === profileDir) ? pid : undefined
  } catch {
    return undefined
  }
}

/** Windows lets nobody else write into it. */
function isHeldOpen(file: string): boolean {
  try {
    closeSync(openSync(file, 'r+'))
    return false
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ENOENT'
  }
}
