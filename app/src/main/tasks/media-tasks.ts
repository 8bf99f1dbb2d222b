/**
 * Tasks that make a picture or a video. The page drives them and reports here; the runner only keeps the record. Their
 * steps have no index, no session and no times.
 */
import { basename } from 'node:path'
import { mediaLabel } from '../../shared/connections/media'
import type { Attachment, TaskEvent } from '../../shared/tasks'
import type { VideoTaskPatch, VideoTaskStart } from '../../shared/tasks/media'
import { asText, trimmed, uuid } from '../../system/util'
import type { RunDependencies } from './dependencies'
import type { LiveStep, LiveTask } from './records'
import { createTask } from './starting'

type News = Omit<TaskEvent, 'taskId'>

/**
 * Serves as the task's message and the step's input alike, so an empty message still leaves text
 * to estimate: six characters, 9 tokens.
 */
const requestIn = ({ message }: VideoTaskStart): string => trimmed(message) || '视频模型生成'

export function createMediaTask(
  deps: Pick<RunDependencies, 'projects' | 'workflows'>,
  params: VideoTaskStart,
  scope: string,
): LiveTask {
  const task = createTask(deps, { mode: 'video', message: requestIn(params), kbEnabled: false }, scope)
  const step = mediaStep(params, 1)
  // The totals are a copy. With the step's own object, a late patch to the first step would change
  // the task's totals while a later round runs.
  return { ...task, attachments: referencesIn(params), steps: [step], totalTokens: { ...step.tokens } }
}

/** The task's steps must be in memory. */
export function continueMediaTask(task: LiveTask, params: VideoTaskStart): void {
  const references = referencesIn(params)
  const round = (task.round || 1) + 1
  // An archived task has lost the requests of its earlier rounds, but not their number.
  const earlier = Array.from({ length: round - 1 }, (_, index) => task.roundMsgs[index] ?? '')
  // What an ended round has paid for is the next one's to fetch.
  const owing = task.steps.findLast(({ awaited, status }) => awaited && status !== 'running')
  task.steps.push({ ...mediaStep(params, round), awaited: owing?.awaited })
  // Left here, it would be found again once the new step has its result, and a later round would
  // fetch the same thing twice.
  delete owing?.awaited
  // roundMsgs[n - 1] is the request of round n: with none left of two rounds, the third gets ['',
  // '', request]. Without new references the old attachments go on.
  Object.assign(task, {
    round,
    roundMsgs: [...earlier, requestIn(params)],
    attachments: references.length > 0 ? references : task.attachments,
    status: 'running',
    endedAt: null,
    error: '',
    terminated: false,
    _slim: false,
  } satisfies Partial<LiveTask>)
}

/**
 * Needs the new step to be in place, as it reads the last one. stepIndex counts over the whole
 * task, localIndex within the round, which has one step: the third round of a task with media
 * rounds only gives 2 and 1.
 */
export function mediaStepStart({ steps, round }: LiveTask, { kind }: VideoTaskStart): News {
  const stepStart = { agentName: steps.at(-1)!.agentName, modelLabel: mediaLabel(kind), round, localIndex: 1 }
  return { stepIndex: steps.length - 1, stepStart }
}

function referencesIn({ images, videos }: VideoTaskStart): Attachment[] {
  // Checked at run time: anything but an array counts as no references.
  const entries = (paths: unknown, kind: Attachment['kind']) =>
    (Array.isArray(paths) ? paths.map(asText) : []).map(path => ({ name: basename(path), path, kind }))
  return [...entries(images, 'image'), ...entries(videos, 'video')]
}

/**
 * `kind` must be set, as patchMediaTask tells these steps from a chat agent's by it.
 */
function mediaStep(params: VideoTaskStart, round: number): LiveStep {
  const input = requestIn(params)
  const label = mediaLabel(params.kind)
  const modelLabel = asText(params.modelLabel)
  const estimate = Math.ceil(1.5 * input.length)
  const step: Partial<LiveStep> = {
    id: uuid(),
    name: `${label} · ${modelLabel}`,
    agentName: asText(params.agentName) || label,
    modelLabel,
    kind: params.kind === 'image' ? 'image' : 'video',
    modelConfigId: params.modelConfigId ?? null,
    round,
    status: 'running',
    tokens: { input: estimate, output: 0, total: estimate, estimated: true },
    input,
    output: '',
    error: '',
    events: [],
  }
  return step as LiveStep
}

/** Answers what the listeners are to be told. */
export function patchMediaTask(task: LiveTask, patch: VideoTaskPatch): News[] {
  // Without an index the last step is meant. A task with no steps gives index 0 and no step, and
  // then only the task itself is patched.
  const { stepIndex = Math.max(0, task.steps.length - 1), awaited, resultPath } = patch
  const step: LiveStep | undefined = task.steps[stepIndex]
  // Also when the user has stopped the step meanwhile: the next round fetches it.
  if (step?.kind && awaited !== undefined) step.awaited = awaited ?? undefined
  const round = step?.round ?? task.round
  const isCurrent = round === task.round
  // A chat agent may have continued the task.
  const isOfTheirs = task.mode !== 'video' || (step && !step.kind) || (!isCurrent && patch.stepIndex === undefined)
  if (isOfTheirs || step?.status === 'stopped') return []

  if (step) patchStep(step, patch)
  if (resultPath) recordResult(task, round, resultPath)
  // A late result of an earlier round is kept on its step and among that round's files, but the
  // task's status and the listeners belong to the current round.
  if (!isCurrent) return []
  patchTask(task, step && patch.tokens, patch)
  return newsOf(task, stepIndex, patch)
}

/**
 * Absent keys are left out, because Object.assign would copy an undefined over the old value. An
 * empty error does count, and clears the last one.
 */
const stateIn = ({ status, error }: VideoTaskPatch): Pick<Partial<LiveStep>, 'status' | 'error'> => ({
  ...(status && { status }),
  ...(error !== undefined && { error: asText(error) }),
})

function patchStep(step: LiveStep, patch: VideoTaskPatch): void {
  const { output, tokens, resultPath } = patch
  Object.assign(step, stateIn(patch))
  Object.assign(step.tokens, tokens)
  // A result path outweighs `output`; with neither, the old text stays.
  step.output = resultPath ? `已生成并下载到本地：${resultPath}` : asText(output ?? step.output)
  // With the file here nothing is owed. Otherwise continueMediaTask would hand `awaited` on to the
  // next round.
  if (resultPath) delete step.awaited
}

function recordResult(task: LiveTask, round: number, path: string): void {
  const files = task.artifactsByRound?.[round] ?? []
  if (files.some(file => file.path === path)) return
  task.artifactsByRound = { ...task.artifactsByRound, [round]: [...files, { path, name: basename(path) }] }
}

function patchTask(task: LiveTask, tokens: VideoTaskPatch['tokens'], patch: VideoTaskPatch): void {
  const { resultPath, resultUrl = task.resultUrl } = patch
  // Object.assign ignores `false`, so path and URL change only when the patch has a path.
  Object.assign(task, stateIn(patch), resultPath !== undefined && { resultPath, resultUrl })
  Object.assign(task.totalTokens, tokens)
  if (endIn(patch)) task.endedAt = Date.now()
}

/**
 * Undefined for a patch without a status as well as for a running one: neither sets endedAt nor
 * sends the end events.
 */
const endIn = ({ status }: VideoTaskPatch) => (status === 'running' ? undefined : status)

function newsOf({ error, steps }: LiveTask, stepIndex: number, patch: VideoTaskPatch): News[] {
  const status = endIn(patch)
  // Progress is told but not recorded, and a patch that ends the step doesn't tell it.
  if (!status) return patch.progress ? [{ stepIndex, videoProgress: patch.progress }] : []
  const output = steps[stepIndex]?.output ?? ''
  return [{ stepIndex, stepEnd: { status, error, output } }, { taskEnd: { status, error } }]
}
