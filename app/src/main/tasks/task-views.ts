/** Tasks as they are shown: in the list, and opened. */
import { existsSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import type { TaskDetail, TaskSummary } from '../../shared/tasks'
import { readToolResult } from '../../shared/tasks/tool-results'
import { pathKey } from '../../system/paths'
import { truncate } from '../../system/util'
import type { LiveTask } from './records'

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

/** The files that the task's tools named and its rounds recorded, as far as they exist. */
export function extractArtifacts({ steps, artifactsByRound }: LiveTask): TaskDetail['artifacts'] {
  const named = steps
    .flatMap(({ events }) => events)
    .filter(({ type, data }) => type === 'tool/result' && data)
    .map(({ data }) => readToolResult(data))
    .flatMap(({ path, output }) => [path, ...pathsIn(output)])
  const recorded = Object.values(artifactsByRound ?? {})
    .flat()
    .flatMap(({ path }) => path || [])
    .filter(existsSync)
  // Scripts list the same files again and again, and each question to the disk takes its time.
  const files = [...new Set(named)].filter(isFile)
  const paths = new Map([...files, ...recorded].map(path => [pathKey(path), path]))
  return [...paths.values()].map(path => ({ path, name: basename(path) }))
}

/** Two slashes would lead to another machine: asking whether such a file exists can take very long. */
const PATH = /(?<!\S)(?:[A-Za-z]:[\\/]|[\\/](?![\\/]))\S*/g

function pathsIn(output: string): string[] {
  const paths = output.match(PATH) ?? []
  return paths.map(path => path.replace(/[`"',，。;；]$/, '')).filter(path => path.length >= 4)
}

const isFile = (path: string): boolean => existsSync(path) && statSync(path).isFile()
