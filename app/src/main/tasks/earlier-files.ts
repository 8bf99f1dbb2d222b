/** The files that a round finds: those that the user gave, and what the rounds before it have made. */
import { extname } from 'node:path'
import type { StepEvent } from '../../shared/tasks'
import { readToolResult } from '../../shared/tasks/tool-results'
import { namesIn } from '../../system/lenient-files'
import { isBelow, pathKey, samePath } from '../../system/paths'
import { silenceOf } from '../../system/silent-disks'
import { pathsTypedIn } from '../../system/typed-paths'
import type { FoundFile } from './folder-walk'
import type { FileToKeep, LiveStep, LiveTask } from './records'
import type { Round } from './round'
import type { FolderSnapshot } from './round-artifacts'

const RESULT_ENDINGS = ['.docx', '.doc', '.pptx', '.ppt', '.xlsx', '.xls', '.csv', '.pdf', '.md', '.txt']
/** Above these, keeping every result of a long task would cost more than it saves. */
const [MOST_KEPT, MOST_KEPT_BYTES] = [1000, 500 * 2 ** 20]

export const isResultFile = (path: string): boolean => RESULT_ENDINGS.includes(extname(path).toLowerCase())

/** Follows a step's events, which soon go. A round that is killed records its files nowhere else. */
export function noteSavedFile(step: LiveStep, { type, data }: StepEvent): void {
  const [, path] = (type === 'tool/result' && SAVED.exec(readToolResult(data).output)) || []
  if (path && !step.savedFiles?.includes(path)) step.savedFiles = [...(step.savedFiles ?? []), path]
}

/** As `save_file` says it, also where nothing else of its result arrives. */
const SAVED = /^已保存：(.+?)（\d+ 字节）/

/**
 * What the task's earlier rounds have left in its folder. A killed round has recorded nothing, but whatever lies in a
 * folder that no other task writes into is its own.
 */
export function earlierFiles(
  task: Pick<LiveTask, 'round' | 'teamId' | 'projectDir' | 'projectRoot' | 'artifactsByRound' | 'steps'>,
  before: FolderSnapshot,
): string[] {
  if (task.round < 2) return []
  const found = [...before.values()].map(({ path }) => path)
  const isShared = Boolean(task.teamId) || samePath(task.projectDir, task.projectRoot ?? '')
  if (!isShared) return found
  const recorded = Object.values(task.artifactsByRound ?? {}).flatMap(files => files.map(({ path }) => pathKey(path)))
  const own = new Set([
    ...recorded,
    ...task.steps.flatMap(({ savedFiles }) => savedFiles ?? []).map(path => pathKey(path)),
  ])
  return found.filter(path => own.has(pathKey(path)))
}

/** A result of an earlier round that isn't where that has left it. */
export interface MissingResult {
  path: string
  /** Where a file of the same size and time lies; empty when there is none. */
  nowAt: string
}

export function missingResults(
  { projectDir, artifactsByRound }: Pick<LiveTask, 'projectDir' | 'artifactsByRound'>,
  before: FolderSnapshot,
): MissingResult[] {
  const recorded = new Map(
    Object.values(artifactsByRound ?? {})
      .flat()
      .map(file => [pathKey(file.path), file]),
  )
  const strangers = [...before].filter(([key]) => !recorded.has(key)).map(([, file]) => file)
  return [...recorded].flatMap(([key, { path, size, mtimeMs }]) => {
    if (before.has(key) || !isBelow(projectDir, path) || !isResultFile(path)) return []
    const isSame = (file: FoundFile) => file.size === size && Math.round(file.mtimeMs) === Math.round(mtimeMs ?? 0)
    return { path, nowAt: strangers.find(isSame)?.path ?? '' }
  })
}

export async function filesToKeep({
  task,
  outDir,
  before,
}: Pick<Round, 'task' | 'outDir' | 'before'>): Promise<FileToKeep[]> {
  const { mainFile, attachments } = task
  const given = [...attachments.map(({ path }) => path), ...(await typedDocuments(task))].filter(
    path => path && !isBelow(outDir, path),
  )
  if (mainFile?.mode === 'existing') given.push(mainFile.path)
  const results = earlierFiles(task, before).filter(isResultFile)
  const bytes = results.reduce((sum, path) => sum + (before.get(pathKey(path))?.size ?? 0), 0)
  const isTooMuch = results.length > MOST_KEPT || bytes > MOST_KEPT_BYTES
  const files = [
    ...(isTooMuch ? [] : results.map(path => ({ path, isUsers: false }))),
    ...given.map(path => ({ path, isUsers: true })),
  ]
  return [...new Map(files.map(file => [pathKey(file.path), file])).values()]
}

/** Whoever types a document's path has given it too. A team attaches what its user types. */
async function typedDocuments({ teamId, roundMsgs }: LiveTask): Promise<string[]> {
  if (teamId) return []
  const names = async (folder: string) => ((await silenceOf([folder])) ? [] : namesIn(folder))
  return (await pathsTypedIn(roundMsgs.join('\n'), undefined, names)).filter(isResultFile)
}
