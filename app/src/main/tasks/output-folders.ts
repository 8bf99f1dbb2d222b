/** Where tasks leave their files. */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { freeFolderPath } from '../../system/free-names'
import { tryEnsureDir } from '../../system/util'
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
    .slice(0, 40)
    // The cut may have gone through an emoji.
    .replace(/[\uD800-\uDBFF]$/, '')
  const two = (value: number) => String(value).padStart(2, '0')
  const date = `${now.getFullYear()}${two(now.getMonth() + 1)}${two(now.getDate())}`
  return `${text || '任务'}_${date}_${two(now.getHours())}${two(now.getMinutes())}${two(now.getSeconds())}`
}
