/** A task at its beginning: a new record, or another round on an existing one. */
import { resolve } from 'node:path'
import type { StartTaskParams, TaskMode } from '../../shared/tasks'
import { samePath } from '../../system/paths'
import { uuid } from '../../system/util'
import { isDocx } from '../documents/file-kinds'
import { recordingWishesIn } from '../guard/skill-gate'
import type { RunDependencies } from './dependencies'
import { findWork, refuseProjectAway, relocate } from './files/moved-work'
import { makeTaskFolder, projectRootDir } from './files/output-folders'
import { attachedMainFile, refuseUnusableMainFile, wantedMainFile } from './main-document/choice'
import { isUnfinished, type LiveTask } from './records'
import type { StartOptions } from './round'
import { noTokens } from './totals'

type StartDependencies = Pick<RunDependencies, 'projects' | 'workflows'>

export function createTask(
  deps: StartDependencies,
  params: StartTaskParams,
  scope: string,
  { plainAttachments, userWords }: StartOptions = {},
): LiveTask {
  const { message } = params
  const attachments = params.attachments ?? []
  if (!params.outDir) refuseProjectAway(deps)
  const projectRoot = projectRootDir(deps)
  // Refused before there is a folder.
  wantedMainFile(params, projectRoot, true)
  const projectDir = params.outDir ? resolve(params.outDir) : makeTaskFolder(projectRoot, userWords ?? message)
  const workflow = params.mode === 'workflow' ? deps.workflows.get(params.workflowId ?? '') : null
  return {
    id: uuid(),
    username: scope,
    status: 'running',
    mode: (params.mode || 'multi') as TaskMode,
    workflowName: workflow?.name ?? null,
    message,
    attachments: [...attachments],
    ...knowledgeOf(params),
    mainFile: wantedMainFile(params, projectDir, true) ?? (plainAttachments ? null : attachedMainFile(attachments)),
    ...(plainAttachments && { plainAttachments }),
    round: 1,
    roundMsgs: [message],
    terminated: false,
    createdAt: Date.now(),
    endedAt: null,
    steps: [],
    finalText: '',
    artifactsByRound: null,
    totalTokens: noTokens(),
    error: '',
    projectRoot,
    projectDir,
  }
}

export function refuseContinuation(task: LiveTask | undefined): asserts task is LiveTask {
  if (!task) throw new Error('要续接的任务不存在（可能已被删除）')
  if (isUnfinished(task)) throw new Error('该任务仍在执行中，请先等待其结束（或停止）后再续接修改')
}

/** Opens the next round. The task's steps must be in memory; a refusal leaves it as it was. */
export function continueTask(
  deps: StartDependencies,
  task: LiveTask,
  params: StartTaskParams,
  { plainAttachments }: StartOptions = {},
): void {
  refuseUnusableMainFile(task.mainFile)
  // A team's round has a folder of its own, and has asked for it by now.
  if (!task.teamId) findWork(task, params)
  else if (params.outDir && !samePath(params.outDir, task.projectDir)) relocate(task, task.projectDir, params.outDir)
  const projectDir = task.projectDir || projectRootDir(deps)
  const mainFile = task.mainFile ?? wantedMainFile(params, projectDir, false)

  const { message } = params
  const attachments = params.attachments ?? []
  const known = new Set(task.attachments.map(({ path }) => path))
  // An archived task has lost the requests of its earlier rounds, but not their number.
  const earlier = Array.from({ length: task.round || 1 }, (_, index) => task.roundMsgs[index] ?? '')
  const roundMsgs = [earlier[0] || task.message, ...earlier.slice(1), message]
  const added = attachments.filter(({ path }) => !known.has(path)).map(file => ({ ...file, round: roundMsgs.length }))
  task.attachments = [...task.attachments, ...added]
  if (plainAttachments) task.plainAttachments = true
  Object.assign(task, {
    ...knowledgeOf(params),
    projectDir,
    mainFile: mainFile ?? (task.plainAttachments || hasOwnDocument(task) ? null : attachedMainFile(task.attachments)),
    roundMsgs,
    round: roundMsgs.length,
    status: 'running',
    endedAt: null,
    error: '',
    terminated: false,
    ...(task.steps.length === 0 && {
      lastResult: undefined,
      archived: { round: task.round, output: task.finalText || task.summary || '', tokens: task.totalTokens },
    }),
    // Whatever the store still had of the earlier rounds: from now on memory holds the details.
    _slim: false,
  } satisfies Partial<LiveTask>)
}

/** Whoever has a letter written goes on with that, whatever is still attached from another task. */
const hasOwnDocument = ({ artifactsByRound }: LiveTask): boolean =>
  Object.values(artifactsByRound ?? {}).some(files => files.some(({ path }) => isDocx(path)))

/** Notes whose task it is, and what of its new request the user has said. */
export function noteOrigin(task: LiveTask, { message }: StartTaskParams, { team, userWords }: StartOptions): void {
  Object.assign(task, team)
  if (userWords !== undefined) task.recordingWishes = recordingWishesIn(userWords)
  // The user continues it by hand.
  else if (task.recordingWishes !== undefined)
    task.recordingWishes = recordingWishesIn(`${task.recordingWishes}\n${message}`)
}

const knowledgeOf = ({ kbEnabled, kbIds }: StartTaskParams) => ({
  kbEnabled: kbEnabled !== false,
  kbIds: Array.isArray(kbIds) ? kbIds.map(String) : [],
})
