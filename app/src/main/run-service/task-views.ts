/** Tasks as they are shown: in the list, and opened. */
import { existsSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import type { TaskDetail, TaskSummary } from '../../shared/tasks'
import { readToolResult } from '../../shared/tool-results'
import { pathKey } from '../paths'
import type { LiveTask } from './records'

const SHOWN_EVENTS = 2000

export const taskSummary = (task: LiveTask): TaskSummary => ({
  id: task.id,
  status: task.status,
  mode: task.mode,
  message: task.message,
  createdAt: task.createdAt,
  endedAt: task.endedAt,
  stepCount: task._slim ? (task.stepsCount ?? 0) : task.steps.length,
  totalTokens: task.totalTokens,
  round: task.round ?? 1,
  terminated: task.terminated ?? false,
  workflowName: task.workflowName ?? null,
  localExec: task.localExec,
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
    .filter(isFile)
  const recorded = Object.values(artifactsByRound ?? {})
    .flat()
    .flatMap(({ path }) => path || [])
    .filter(existsSync)
  const paths = new Map([...named, ...recorded].map(path => [pathKey(path), path]))
  return [...paths.values()].map(path => ({ path, name: basename(path) }))
}

function pathsIn(output: string): string[] {
  const pieces = output.split(/\s+/)
  const paths = pieces.map(piece => piece.replace(/[`"',，。;；]$/, ''))
  // Two slashes would lead to another machine: asking whether such a file exists can take very long.
  return [...new Set(paths)].filter(path => path.length >= 4 && /^([A-Za-z]:[\\/]|[\\/](?![\\/]))/.test(path))
}

const isFile = (path: string): boolean => existsSync(path) && statSync(path).isFile()
