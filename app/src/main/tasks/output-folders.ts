/** Where tasks leave their files. */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { freeFolderPath } from '../../system/free-names'
import { cutWhole, localStamp, tryEnsureDir } from '../../system/util'
import type { RunDependencies } from './dependencies'
import type { LiveTask } from './records'

type Projects = Pick<RunDependencies, 'projects'>

/** Where output goes while no project is chosen. */
const defaultOutDir = (): string => tryEnsureDir(join(homedir(), 'Documents', 'Oltrane输出文件'))

export const projectRootDir = ({ projects }: Projects): string => projects.current()?.dir || defaultOutDir()

/** The folder that a round writes into; it may have been deleted since the last one. */
export const taskWorkDir = (deps: Projects, task?: Pick<LiveTask, 'projectDir'>): string =>
  tryEnsureDir(task?.projectDir || projectRootDir(deps))

/** The path of a folder that doesn't exist yet, named after the request and the time. */
export const newTaskFolder = (root: string, request: string, now = new Date()): string =>
  freeFolderPath(join(root, safeFolderName(request, now)))

export function safeFolderName(request: string, now = new Date()): string {
  const text = request
    .replace(/[\\/:*?"<>|\u0000-\u001f]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
  return `${cutWhole(text, 40) || '任务'}_${localStamp(now, '_')}`
}
