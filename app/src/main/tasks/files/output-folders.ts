/** Where tasks leave their files. */
import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { freeFolderPath } from '../../../system/free-names'
import { isLocalAbsolute } from '../../../system/paths'
import { requireAnswer } from '../../../system/silent-disks'
import { userFolder } from '../../../system/user-folders'
import { bilingual, folderIn } from '../../../system/user-language'
import { cutWhole, localStamp, tryEnsureDir } from '../../../system/util'
import type { RunDependencies } from '../dependencies'
import type { LiveTask } from '../records'

type Projects = Pick<RunDependencies, 'projects'>

/** Scripts don't work on a network share without a drive letter. */
function documentsFolder(): string {
  const documents = userFolder('documents')
  return isLocalAbsolute(documents) ? documents : join(homedir(), 'Documents')
}

/** Where output goes while no project is chosen. */
const defaultOutDir = (): string => folderIn(documentsFolder(), 'Oltrane输出文件', 'Oltrane Output')

export const projectRootDir = ({ projects }: Projects): string =>
  projects.current()?.dir || tryEnsureDir(defaultOutDir())

/** To be asked before a task begins: a server that hangs would hold up everybody, not only the task. */
export const requireOutputFolder = ({ projects }: Projects): Promise<void> =>
  requireAnswer(projects.current()?.dir || documentsFolder())

/** The folder that a round writes into; it may have been deleted since the last one. */
export const taskWorkDir = (deps: Projects, task?: Pick<LiveTask, 'projectDir'>): string =>
  tryEnsureDir(task?.projectDir || projectRootDir(deps))

/** A new folder, made at once: of two tasks that begin in the same second, each has its own. */
export function makeTaskFolder(root: string, request: string): string {
  tryEnsureDir(root)
  for (;;) {
    const folder = newTaskFolder(root, request)
    try {
      mkdirSync(folder)
      return folder
    } catch (error) {
      // What else may be wrong with it shows when something is written there.
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') return folder
    }
  }
}

/** The path of a folder that doesn't exist yet, named after the request and the time. */
export const newTaskFolder = (root: string, request: string, now = new Date()): string =>
  freeFolderPath(join(root, safeFolderName(request, now)))

export function safeFolderName(request: string, now = new Date()): string {
  const text = request
    .replace(/[\\/:*?"<>|\u0000-\u001f]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
  return `${cutWhole(text, 40) || bilingual('任务', 'Task')}_${localStamp(now, '_')}`
}
