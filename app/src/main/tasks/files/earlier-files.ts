/** The files that a round finds: those that the user gave, and what the rounds before it have made. */
import type { RoundArtifact, StepEvent } from '../../../shared/tasks'
import { readToolResult } from '../../../shared/tasks/tool-results'
import { isSameVersion } from '../../../system/file-version'
import { namesIn } from '../../../system/lenient-files'
import { isBelow, pathKey, samePath } from '../../../system/paths'
import { silenceOf } from '../../../system/silent-disks'
import { pathsTypedIn } from '../../../system/typed-paths'
import type { FileToKeep, LiveStep, LiveTask } from '../records'
import type { Round } from '../round'
import { isExport } from './exported-files'
import type { FoundFile } from './folder-walk'
import type { FolderSnapshot } from './round-artifacts'

const RESULT = /\.(?:docx?|pptx?|xlsx?|xlsm|csv|pdf|md|markdown|txt|html?)$/i
const [MOST_KEPT, MOST_KEPT_BYTES] = [1000, 500 * 2 ** 20]

/** What people open and read. Scripts, data and pictures serve to make it. */
export const isResultFile = (path: string): boolean => RESULT.test(path)

/** Follows a step's events, which soon go. A round that is killed records its files nowhere else. */
export function noteSavedFile(step: LiveStep, { type, data }: StepEvent): void {
  // Whatever has written a file itself names it with its size.
  const path = type === 'tool/result' && data?.bytes !== undefined ? readToolResult(data).path : ''
  if (path && !step.savedFiles?.includes(path)) step.savedFiles = [...(step.savedFiles ?? []), path]
}

/**
 * What the task's earlier rounds have left in its folder. A killed round has recorded nothing, but whatever lies in a
 * folder that no other task writes into is its own.
 */
export function earlierFiles(
  task: Pick<LiveTask, 'round' | 'teamId' | 'projectDir' | 'projectRoot' | 'artifactsByRound' | 'steps'>,
  before: FolderSnapshot,
): string[] {
  const own = task.round < 2 ? [] : ownFiles(task, before)
  return own.flatMap(({ path }) => (isExport(path) ? [] : path))
}

function ownFiles(
  task: Pick<LiveTask, 'teamId' | 'projectDir' | 'projectRoot' | 'artifactsByRound' | 'steps'>,
  folder: FolderSnapshot,
): FoundFile[] {
  const found = [...folder.values()]
  const isShared = Boolean(task.teamId) || samePath(task.projectDir, task.projectRoot ?? '')
  if (!isShared) return found
  const recorded = Object.values(task.artifactsByRound ?? {}).flatMap(files => files.map(({ path }) => pathKey(path)))
  const own = new Set([
    ...recorded,
    ...task.steps.flatMap(({ savedFiles }) => savedFiles ?? []).map(path => pathKey(path)),
  ])
  return found.filter(({ path }) => own.has(pathKey(path)))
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
    return { path, nowAt: strangers.find(file => isSameVersion({ size, mtimeMs }, file))?.path ?? '' }
  })
}

/** Before a step, with what is in its folder `now`. */
export async function filesToKeep(
  { task, outDir, before }: Pick<Round, 'task' | 'outDir' | 'before'>,
  now: FolderSnapshot,
): Promise<FileToKeep[]> {
  const { mainFile, attachments, madeFrom = [] } = task
  const isElsewhere = (path: string) => path !== '' && !isBelow(outDir, path)
  const given = [...attachments.map(({ path }) => path), ...(await typedDocuments(task))].filter(isElsewhere)
  const made = madeFrom.map(({ path }) => path)
  const isGiven = (path: string) => given.some(each => samePath(each, path))
  if (mainFile?.mode === 'existing' && !made.some(path => samePath(path, mainFile.path))) given.push(mainFile.path)
  const originOf = originsIn(task, before)
  // Models rewrite their scripts and data all the time. Of these only what the user has changed is worth a copy.
  const own = ownFiles(task, now).filter(file => isResultFile(file.path) || originOf(file) === 'edited')
  const files = [
    ...newestWithin(own).map(file => ({ path: file.path, origin: originOf(file) })),
    ...made.filter(path => isElsewhere(path) && !isGiven(path)).map(path => ({ path, origin: 'earlier' as const })),
    ...given.map(path => ({ path, origin: 'given' as const })),
  ]
  return [...new Map(files.map(file => [pathKey(file.path), file])).values()]
}

/**
 * Who has made a result as it is now. What a round has recorded in another form, the user has edited since; after a round
 * that was killed it may as well be that one's work.
 */
function originsIn({ artifactsByRound, round }: Pick<LiveTask, 'artifactsByRound' | 'round'>, before: FolderSnapshot) {
  const recorded = new Map<string, RoundArtifact>()
  const wasKilled = artifactsByRound?.[round - 1] === undefined
  for (const files of Object.values(artifactsByRound ?? {}))
    for (const file of files) recorded.set(pathKey(file.path), file)
  return (file: FoundFile): FileToKeep['origin'] => {
    const key = pathKey(file.path)
    const found = before.get(key)
    if (!found) return 'new'
    const known = recorded.get(key)
    return wasKilled || known?.mtimeMs === undefined || isSameVersion(known, found) ? 'earlier' : 'edited'
  }
}

/** As many as can be copied in a reasonable time: the last that somebody has worked on. */
function newestWithin(files: readonly FoundFile[]): FoundFile[] {
  let bytes = 0
  return files
    .toSorted((one, other) => other.mtimeMs - one.mtimeMs)
    .slice(0, MOST_KEPT)
    .filter(({ size }, index) => {
      // However large the newest is, it takes nobody's place.
      if (index === 0) return true
      const fits = bytes + size <= MOST_KEPT_BYTES
      if (fits) bytes += size
      return fits
    })
}

/** Whoever types a document's path has given it too. A team attaches what its user types. */
async function typedDocuments({ teamId, roundMsgs }: LiveTask): Promise<string[]> {
  if (teamId) return []
  const names = async (folder: string) => ((await silenceOf([folder])) ? [] : namesIn(folder))
  return (await pathsTypedIn(roundMsgs.join('\n'), undefined, names)).filter(isResultFile)
}
