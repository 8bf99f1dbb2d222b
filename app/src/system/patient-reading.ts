/** Reading what must not be taken for missing, or for damaged, because it can't be read at this moment. */
import { existsSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { errorText } from './util'
import { pause } from './whole-files'

const ATTEMPTS = 6

/** Virus scanners, backups and a service that is still starting refuse for a moment. */
export function insist<T>(action: () => T, isPatient = true): T {
  for (let attempt = 1; ; attempt++) {
    try {
      return action()
    } catch (error) {
      if (!isPatient || attempt === ATTEMPTS) throw error
      pause(attempt * 10)
    }
  }
}

/** For a file that is going to be written anew: nothing when there is none, and an error for any other reason. */
export const textToChange = (file: string): string | undefined =>
  insist(() => (existsSync(dirname(file)) ? readPresent(file) : undefined))

/** The same at once, in a folder that must be there: without it, a drive is away. */
export function readPresent(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT' && existsSync(dirname(file))) return undefined
    throw error
  }
}

/** Why something can't be read, for the user. */
export function refusalText(error: unknown): string {
  const reasons: Record<string, string> = {
    EACCES: '没有读取权限',
    EPERM: '没有读取权限',
    EBUSY: '文件被其他程序占用',
    EIO: '磁盘读取出错',
    EISDIR: '文件的位置上是一个文件夹',
    ENOENT: '数据文件夹暂时不在',
  }
  return reasons[(error as NodeJS.ErrnoException).code ?? ''] ?? errorText(error)
}
