/**
 * Whose a file is. Each assignment has a folder of its own below the round's, and what lies there is its work, whoever has
 * written it, whenever, and under whatever name. Only where that holds no result is it looked for beside the folder.
 */
import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { versionAt } from '../../../system/file-version'
import { freeFolderPath } from '../../../system/free-names'
import { entriesIn } from '../../../system/lenient-files'
import { isBelow, pathKey, samePath } from '../../../system/paths'
import { cutWhole } from '../../../system/util'
import { isInWorkFolder } from '../../model-loop/work-folder'
import { isResultFile } from '../../tasks/files/earlier-files'
import { walkFiles } from '../../tasks/files/folder-walk'
import type { TeamAssignment, TeamFile, TeamRound } from '../round'
import { fileOf, isDraft, isNamedLike, isNobodysWork, safeFileName, uniqueFiles } from './file-names'
import { PROGRAM } from './missing-work'

const LONGEST_NAME = 20
const MOST_FILES = 400
const WALK = { maxDepth: 4, skip: ['node_modules', '.git', '__pycache__', '.venv', 'venv'], followLinks: false }

/** Made when the assignment begins. One that an earlier version has begun stays where it is. */
export function folderOf(round: TeamRound, assignment: TeamAssignment, member: string): string {
  const hasBegun = assignment.attempts > 0 && assignment.taskId !== null
  const name = cutWhole(safeFileName(member), LONGEST_NAME).replace(/[.\s]$/, '_') || assignment.id
  assignment.folder ??= hasBegun ? round.outDir : freeFolderPath(join(round.outDir, name))
  mkdirSync(assignment.folder, { recursive: true })
  return assignment.folder
}

/** Nothing for one that an earlier version has begun. */
const ownFolder = ({ outDir }: TeamRound, { folder }: TeamAssignment): string | undefined =>
  folder && !samePath(folder, outDir) ? folder : undefined

/**
 * An assignment's own files, first those that it was to deliver, and how many more there are. `named` are those that its
 * task knows of, which is all there is of one that an earlier version has begun.
 */
export async function ownFiles(
  round: TeamRound,
  assignment: TeamAssignment,
  named: readonly TeamFile[],
): Promise<{ files: TeamFile[]; unlisted: number }> {
  const { deliverables } = assignment
  const folder = ownFolder(round, assignment)
  const inFolder = folder ? await walkFiles(folder, WALK) : []
  const found = inFolder.map(({ path }) => path).sort((one, other) => one.localeCompare(other, 'zh', { numeric: true }))
  const taken = takenFiles(round, assignment)
  const beside = named.filter(({ path }) => isBelow(round.outDir, path) && !taken(path))
  const isHelper = ({ path, name }: TeamFile) =>
    isInWorkFolder(folder ?? round.outDir, path) && !isResultFile(path) && !isNamedLike(deliverables, name)
  const inPlace = uniqueFiles([...found.map(fileOf), ...beside]).filter(file => !isHelper(file))
  const hasResult = inPlace.some(({ name }) => !isDraft(name) && !PROGRAM.test(name))
  const files = hasResult
    ? inPlace
    : [...inPlace, ...(await strayFiles(round, assignment)).filter(({ path }) => !taken(path))]
  /** In the plan's order, and behind them what it doesn't name. */
  const placeOf = ({ name }: TeamFile) => {
    const place = deliverables.findIndex(deliverable => isNamedLike([deliverable], name))
    return place < 0 ? deliverables.length : place
  }
  const results = files.filter(file => placeOf(file) < deliverables.length || !isDraft(file.name))
  const ordered = (results.length > 0 ? results : files).toSorted((one, other) => placeOf(one) - placeOf(other))
  return { files: ordered.slice(0, MOST_FILES), unlisted: Math.max(0, ordered.length - MOST_FILES) }
}

/**
 * Scripts save where they like: beside the last deliverable, or in the round's folder. While others work too, a new file
 * there is only whose who speaks of it.
 */
async function strayFiles(round: TeamRound, assignment: TeamAssignment): Promise<TeamFile[]> {
  const { seen, deliverables, resultText } = assignment
  if (!seen) return []
  const isAlone = !round.assignments.some(other => other !== assignment && other.status === 'running')
  const files = (await filesBeside(round)).filter(path => !seen.includes(path)).map(fileOf)
  return files.filter(({ name }) => isAlone || resultText.includes(name) || isNamedLike(deliverables, name))
}

async function filesBeside({ outDir, prevHistory }: TeamRound): Promise<string[]> {
  const folders = new Set([outDir, ...(prevHistory?.finalFile ? [dirname(prevHistory.finalFile)] : [])])
  const entries = [...folders].map(async folder =>
    (await entriesIn(folder)).flatMap(entry =>
      entry.isFile() && !isNobodysWork(entry.name) ? join(folder, entry.name) : [],
    ),
  )
  return (await Promise.all(entries)).flat()
}

/** Whether a file in the round's folder is known as somebody else's. */
function takenFiles(round: TeamRound, assignment: TeamAssignment): (path: string) => boolean {
  const others = round.assignments.filter(other => other !== assignment)
  const known = new Set(
    [
      ...round.attachments.map(({ path }) => path),
      ...others.flatMap(({ artifacts }) => artifacts.map(({ path }) => path)),
      ...(assignment.contract ? [] : [round._contractFile]),
      round._pmFirstFile,
      round._earlierFile,
      round.prevHistory?.finalFile,
    ].flatMap(path => (path ? pathKey(path) : [])),
  )
  const folders = others.flatMap(other => ownFolder(round, other) ?? [])
  return path => known.has(pathKey(path)) || folders.some(folder => isBelow(folder, path))
}

/** Before it begins: what lies beside its folder, and which files it may change where they are, as the last deliverable. */
export async function noteFound(round: TeamRound, assignment: TeamAssignment, paths: readonly string[]): Promise<void> {
  assignment.seen ??= await filesBeside(round)
  assignment.found ??= Object.fromEntries(await Promise.all(paths.map(async path => [path, await versionAt(path)])))
}

/** Those of them that aren't as they were. */
export async function changedInPlace({ found = {} }: TeamAssignment): Promise<string[]> {
  const now = await Promise.all(Object.keys(found).map(async path => ({ path, state: await versionAt(path) })))
  return now.flatMap(({ path, state }) => (state !== '' && state !== found[path] ? path : []))
}
