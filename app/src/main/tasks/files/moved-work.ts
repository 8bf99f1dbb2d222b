/**
 * What a task has left may have been moved or renamed in the file manager before it is continued. Then the user says
 * where it is now, or that the work begins anew. Nothing is made in its old place unasked.
 */
import { existsSync } from 'node:fs'
import { basename, join, relative } from 'node:path'
import { MISSING_DOCUMENT, MISSING_FOLDER, type MovedWork } from '../../../shared/tasks'
import { isDriveAway } from '../../../system/drives'
import { isFolder } from '../../../system/lenient-files'
import { isBelow, samePath } from '../../../system/paths'
import { isDocx } from '../../documents/file-kinds'
import type { RunDependencies } from '../dependencies'
import type { LiveTask } from '../records'

/** Finds the folder and the main document, or fails with what the user must be asked. */
export function findWork(task: LiveTask, answer: MovedWork): void {
  const { projectDir } = task
  if (answer.beginsAnew) {
    forgetMissingDocument(task)
    return
  }
  if (projectDir && !isFolder(projectDir)) {
    if (!answer.movedTo) throw missing(MISSING_FOLDER, '任务的文件夹', projectDir)
    if (!isFolder(answer.movedTo)) throw new Error(`文件夹不存在：${answer.movedTo}`)
    relocate(task, projectDir, answer.movedTo)
  }
  const { mainFile } = task
  if (!mainFile || !wasThere(task) || existsSync(mainFile.path)) return
  const { movedTo } = answer
  if (!movedTo || isFolder(movedTo)) throw missing(MISSING_DOCUMENT, '主载体文件', mainFile.path)
  if (!isDocx(movedTo)) throw new Error(`主载体必须是 Word 文档（.docx）：${movedTo}`)
  task.mainFile = { mode: 'existing', name: basename(movedTo), path: movedTo }
}

/** One that is to be generated may never have come about. */
const wasThere = ({ mainFile, artifactsByRound }: LiveTask): boolean =>
  mainFile?.mode === 'existing' ||
  Object.values(artifactsByRound ?? {}).some(files => files.some(({ path }) => samePath(path, mainFile?.path ?? '')))

function forgetMissingDocument(task: LiveTask): void {
  const { mainFile } = task
  if (mainFile?.mode === 'existing' && !existsSync(mainFile.path)) task.mainFile = null
}

/** All that lay in the folder is found where it is now. */
export function relocate(task: LiveTask, from: string, to: string): void {
  const moved = (path: string) => (isBelow(from, path) ? join(to, relative(from, path)) : path)
  const withMovedPath = <File extends { path: string }>(file: File): File => ({ ...file, path: moved(file.path) })
  const { mainFile, artifactsByRound, madeFrom } = task
  Object.assign(task, {
    projectDir: to,
    mainFile: mainFile && withMovedPath(mainFile),
    attachments: task.attachments.map(withMovedPath),
    madeFrom: madeFrom?.map(made => ({ ...withMovedPath(made), from: moved(made.from) })),
    artifactsByRound:
      artifactsByRound &&
      Object.fromEntries(Object.entries(artifactsByRound).map(([round, files]) => [round, files.map(withMovedPath)])),
  } satisfies Partial<LiveTask>)
  for (const step of task.steps) if (step.savedFiles) step.savedFiles = step.savedFiles.map(moved)
}

/** Asks the user, in whatever way they are connected. */
export function missing(code: string, what: string, path: string, otherwise = ''): Error {
  const why = isDriveAway(path)
    ? '它所在的磁盘或共享文件夹现在没有连接，请接好后重新发送'
    : '可能在文件管理器里被移动、改名或删除了'
  return Object.assign(new Error(`${what}不在原处：${path}。${why}${otherwise}`), { code })
}

/** A new task's folder would be made somewhere else, or nowhere. */
export function refuseProjectAway({ projects }: Pick<RunDependencies, 'projects'>): void {
  const project = projects.current()
  if (!project || isFolder(project.dir) || !isDriveAway(project.dir)) return
  throw new Error(
    `项目「${project.name}」所在的磁盘或共享文件夹现在没有连接：${project.dir}。请接好后重新发送，或者先换一个项目`,
  )
}

/** Empty when the project's folder is there. */
export function movedProjectNote({ projects }: Pick<RunDependencies, 'projects'>): string {
  const project = projects.current()
  return project && !isFolder(project.dir)
    ? `项目「${project.name}」的文件夹不在原处，可能被移动或改名了。本次任务的文件会放进重新建立的文件夹：${project.dir}`
    : ''
}
