/** Tasks as they are shown: in the list, and opened. */
import { existsSync, statSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import type { TaskDetail, TaskSummary } from '../../shared/tasks'
import { readToolResult } from '../../shared/tasks/tool-results'
import { isScript } from '../../system/interpreters'
import { isBelow, pathKey } from '../../system/paths'
import { existsInTime, isSilent } from '../../system/silent-disks'
import { truncate } from '../../system/util'
import { WORD_DRAFT } from '../documents/draft-path'
import { isDocx } from '../documents/file-kinds'
import { isInWorkFolder } from '../model-loop/work-folder'
import { isResultFile } from './files/earlier-files'
import type { LiveTask } from './records'
import { placedBy } from './step-notes'

const SHOWN_EVENTS = 2000
const LISTED_CHARS = 500

/** A long text as a list of tasks holds it. */
export const shortened = (text: string): string => truncate(text, LISTED_CHARS)

export const taskSummary = (task: LiveTask): TaskSummary => ({
  id: task.id,
  status: task.status,
  mode: task.mode,
  message: task.teamTitle ?? shortened(task.message),
  createdAt: task.createdAt,
  endedAt: task.endedAt,
  stepCount: task._slim ? (task.stepsCount ?? 0) : task.steps.length,
  totalTokens: task.totalTokens,
  round: task.round ?? 1,
  terminated: task.terminated ?? false,
  workflowName: task.workflowName ?? null,
  localExec: task.localExec,
  teamId: task.teamId,
})

export const taskDetail = (task: LiveTask): TaskDetail => ({
  ...task,
  artifacts: extractArtifacts(task),
  steps: task.steps.map(({ abortController, ...step }) => ({ ...step, events: step.events.slice(-SHOWN_EVENTS) })),
})

/** A server that hangs is given this long, and then holds up nobody who only looks at the task. */
const PATIENCE_MS = 500

/** To be waited for before a task's files are looked for. */
export async function findSilentPlaces(task: LiveTask): Promise<void> {
  const elsewhere = namedFiles(task).filter(path => !isBelow(task.projectDir, path))
  const folders = new Set([task.projectDir, ...elsewhere.map(path => dirname(path))])
  await Promise.all([...folders].map(folder => folder && existsInTime(folder, PATIENCE_MS)))
}

/**
 * The files that the task's tools named, its answers changed and its rounds recorded, as far as they exist: first what
 * people open, and last what that was made with.
 */
export function extractArtifacts(task: LiveTask): TaskDetail['artifacts'] {
  const recorded = Object.values(task.artifactsByRound ?? {})
    .flat()
    .flatMap(({ path }) => path || [])
    .filter(path => isSilent(path) || existsSync(path))
  const files = namedFiles(task).filter(path => !isSilent(path) && isFile(path))
  const paths = [...new Map([...files, ...recorded].map(path => [pathKey(path), path])).values()]
  const documents = new Set(paths.filter(isDocx).map(stemOf))
  const isAside = (path: string) => isInWorkFolder(task.projectDir, path)
  // A Word file's draft has its name.
  const isMeans = (path: string) => isAside(path) || isScript(path) || (TEXT.test(path) && documents.has(stemOf(path)))
  const rankOf = (path: string) => (isMeans(path) ? 2 : isResultFile(path) ? 0 : 1)
  const forUser = paths.filter(path => task.teamId || isResultFile(path) || !isAside(path))
  // A script may be all that was wanted.
  return (forUser.length > 0 ? forUser : paths)
    .sort((one, other) => rankOf(one) - rankOf(other))
    .map(path => ({ path, name: basename(path) }))
}

const TEXT = /\.(?:md|markdown|txt)$/i
const stemOf = (path: string): string =>
  pathKey(path)
    .replace(WORD_DRAFT, '')
    .replace(TEXT, '')
    .replace(/\.docx$/i, '')

/** Scripts list the same files again and again, and each question to the disk takes its time. */
function namedFiles({ steps }: LiveTask): string[] {
  const named = steps
    .flatMap(({ events }) => events)
    .filter(({ type, data }) => type === 'tool/result' && data)
    .map(({ data }) => readToolResult(data))
    .flatMap(({ path, output }) => [path, ...pathsIn(output)])
  return [...new Set([...named, ...steps.flatMap(placedBy)])].filter(Boolean)
}

/** Two slashes would lead to another machine: asking whether such a file exists can take very long. */
const PATH = /(?<!\S)(?:[A-Za-z]:[\\/]|[\\/](?![\\/]))\S*/g

function pathsIn(output: string): string[] {
  const paths = output.match(PATH) ?? []
  return paths.map(path => path.replace(/[`"',，。;；]$/, '')).filter(path => path.length >= 4)
}

const isFile = (path: string): boolean => existsSync(path) && statSync(path).isFile()
