/**
 * Below a task's folder: what a model writes only to get its work done, such as scripts, doesn't stand among the results.
 */
import { join } from 'node:path'
import { isBelow } from '../../system/paths'
import { bilingual } from '../../system/user-language'

const NAMES = ['过程文件', 'Work files'] as const

export const workFolder = (): string => bilingual(...NAMES)

export const isInWorkFolder = (taskFolder: string, path: string): boolean =>
  NAMES.some(name => isBelow(join(taskFolder, name), path))
