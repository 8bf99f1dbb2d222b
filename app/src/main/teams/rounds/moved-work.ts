/**
 * What rounds have left may have been moved or renamed in the file manager. Before work goes on with it, the user says
 * where it is now, or that it begins anew.
 */
import { existsSync } from 'node:fs'
import { join, relative } from 'node:path'
import { MISSING_DOCUMENT, MISSING_FOLDER, type MovedWork } from '../../../shared/tasks'
import type { TeamHistoryEntry } from '../../../shared/teams'
import { isFolder } from '../../../system/lenient-files'
import { isBelow } from '../../../system/paths'
import { isSilent } from '../../../system/silent-disks'
import { missing } from '../../tasks/files/moved-work'
import type { TeamContext } from '../context'
import { fileOf } from '../delivery/file-names'
import type { TeamAssignment, TeamRound } from '../round'
import { changeTeam, findTeam } from '../team-store'

/** For an interrupted round. One that has made nothing yet misses nothing. */
export function findRound(round: TeamRound, { movedTo, beginsAnew }: MovedWork): void {
  if (!lostFile(round)) return
  if (beginsAnew) {
    forgetLost(round)
    return
  }
  if (!isFolder(round.outDir)) {
    if (!movedTo) throw missing(MISSING_FOLDER, '上次任务的文件夹', round.outDir)
    if (!isFolder(movedTo)) throw new Error(`文件夹不存在：${movedTo}`)
    relocate(round, round.outDir, movedTo)
  } else if (movedTo && !isFolder(movedTo)) relocate(round, lostFile(round)!, movedTo)
  const lost = lostFile(round)
  if (lost) throw missing(MISSING_DOCUMENT, '上次任务的成果', lost)
}

/** Members tidy up after each other. Whoever has nothing left of its work has lost it. */
const isLost = ({ status, artifacts }: TeamAssignment): boolean =>
  status === 'done' && artifacts.length > 0 && !artifacts.some(({ path }) => existsSync(path))

function lostFile({ assignments, _contractFile, _pmFirstFile }: TeamRound): string | undefined {
  const basics = [_contractFile, _pmFirstFile].flatMap(path => path || [])
  return basics.find(path => !existsSync(path)) ?? assignments.find(isLost)?.artifacts[0]?.path
}

function relocate(round: TeamRound, from: string, to: string): void {
  const moved = (path: string) => (isBelow(from, path) ? join(to, relative(from, path)) : path)
  const { outDir, attachments, assignments, prevHistory, _contractFile, _pmFirstFile, _earlierFile } = round
  Object.assign(round, {
    outDir: moved(outDir),
    attachments: attachments.map(file => ({ ...file, path: moved(file.path) })),
    _contractFile: _contractFile && moved(_contractFile),
    _pmFirstFile: _pmFirstFile && moved(_pmFirstFile),
    _earlierFile: _earlierFile && moved(_earlierFile),
    prevHistory: prevHistory?.finalFile ? { ...prevHistory, finalFile: moved(prevHistory.finalFile) } : prevHistory,
  } satisfies Partial<TeamRound>)
  for (const assignment of assignments) {
    assignment.artifacts = assignment.artifacts.map(({ path }) => fileOf(moved(path)))
    if (assignment.folder) assignment.folder = moved(assignment.folder)
    if (assignment.answerFiles) assignment.answerFiles = assignment.answerFiles.map(moved)
    if (assignment.changed) assignment.changed.path = moved(assignment.changed.path)
    if (assignment.seen) assignment.seen = assignment.seen.map(moved)
    if (assignment.found) {
      const entries = Object.entries(assignment.found)
      assignment.found = Object.fromEntries(entries.map(([path, state]) => [moved(path), state]))
    }
    if (assignment.prevArtifacts) assignment.prevArtifacts = assignment.prevArtifacts.map(moved)
  }
}

/** Its plan stays. Who has lost its work does it again, in a new task: the old one would look for its files. */
function forgetLost(round: TeamRound): void {
  const kept = (path: string | null) => (path && existsSync(path) ? path : null)
  const { assignments, _contractFile, _pmFirstFile } = round
  for (const assignment of assignments) {
    const isContract = assignment.contract && !kept(_contractFile)
    if (isLost(assignment) || isContract) Object.assign(assignment, { status: 'pending', taskId: null })
  }
  Object.assign(round, { _contractFile: kept(_contractFile), _pmFirstFile: kept(_pmFirstFile) })
}

/** The round before, with its deliverable where that is now. A new goal may well be about it, so the user is asked. */
export function findDeliverable(
  context: TeamContext,
  teamId: string,
  previous: TeamHistoryEntry | null,
  { movedTo, beginsAnew }: MovedWork,
): TeamHistoryEntry | null {
  const path = previous?.finalFile
  if (!path || isSilent(path) || existsSync(path)) return previous
  if (beginsAnew) return { ...previous, finalFile: null }
  if (!movedTo || isFolder(movedTo) || !existsSync(movedTo)) {
    throw missingDeliverable(path)
  }
  const history = findTeam(context, teamId)?.history ?? []
  const changed = history.map(entry => (entry.finalFile === path ? { ...entry, finalFile: movedTo } : entry))
  changeTeam(context, teamId, { history: changed })
  return { ...previous, finalFile: movedTo }
}

export const missingDeliverable = (path: string): Error =>
  missing(MISSING_DOCUMENT, '上一轮的交付文件', path, '。要做全新的任务，请以「新建任务：」开头发送')
