/** What a phone can ask of the task runner, and what it is told about tasks. Nothing long travels. */
import { translateRemarks } from '../../shared/english/forms'
import { translateText } from '../../shared/english/texts'
import type { StartTaskParams, TaskDetail, TaskEvent, TaskRecord } from '../../shared/tasks'
import { errorText } from '../../system/util'
import { withoutTags } from '../documents/markup'

export interface RemoteRunner {
  readonly tasks: readonly TaskRecord[]
  startTask(params: StartTaskParams): { id: string }
  getTask(id: string): TaskDetail
  stopTask(id: string): Promise<unknown>
}

/** As it came from outside: any member may be of any kind. */
type Data = Record<string, unknown>

type Start = (params: StartTaskParams) => string

const COMMANDS: Record<string, (run: RemoteRunner, data: Data, start: Start) => object> = {
  'task:submit': (_run, data, start) => ({ ok: true, taskId: start(startParams(data)) }),
  'task:status'(run, { taskId }) {
    const task = knownSummary(run, textIn(taskId))
    return { ok: task !== null, task }
  },
  'task:stop'(run, { taskId }) {
    if (!textIn(taskId)) throw new Error('缺少 taskId')
    // The phone hears how it went from the task's events.
    run.stopTask(textIn(taskId)).catch(() => {})
    return { ok: true }
  },
  'task:list': run => ({ ok: true, tasks: run.tasks.map(summaryOf) }),
}

/** Nothing for what is no command. `start` answers the task's id. */
export function answerCommand(run: RemoteRunner, type: unknown, data: Data, start: Start): object | undefined {
  const command = typeof type === 'string' && Object.hasOwn(COMMANDS, type) && COMMANDS[type]
  if (!command) return undefined
  try {
    return command(run, data, start)
  } catch (error) {
    return { ok: false, error: translateText(errorText(error) || '提交任务失败') }
  }
}

const textIn = (value: unknown): string => (typeof value === 'string' || typeof value === 'number' ? `${value}` : '')
const textsIn = (value: unknown): string[] => (Array.isArray(value) ? value.map(textIn) : [])

function startParams(data: Data): StartTaskParams {
  const message = textIn(data.text).trim()
  if (!message) throw new Error('缺少任务内容 text')
  const mode = textIn(data.mode) || 'manual'
  const agentIds = textsIn(data.agentIds)
  const workflowId = textIn(data.workflowId)
  return {
    message,
    mode,
    kbEnabled: data.kbEnabled !== false,
    ...(['single', 'multi'].includes(mode) && agentIds.length > 0 && { agentIds }),
    ...(mode === 'workflow' && workflowId && { workflowId }),
    ...(mode === 'manual' && { modelConfigId: textIn(data.modelConfigId), skillIds: textsIn(data.skillIds) }),
  }
}

const saidIn = (answer = ''): string => withoutTags(translateRemarks(answer))

interface RemoteTaskSummary
  extends Pick<
    TaskDetail,
    'status' | 'message' | 'round' | 'createdAt' | 'endedAt' | 'error' | 'finalText' | 'artifacts'
  > {
  taskId: string
  /** Only the first are listed. */
  artifactCount: number
}

const summaryOf = (task: TaskRecord & Partial<TaskDetail>): RemoteTaskSummary => ({
  taskId: task.id,
  status: task.status,
  message: (task.message ?? '').slice(0, 200),
  round: task.round || 1,
  createdAt: task.createdAt,
  endedAt: task.endedAt,
  error: translateText(task.error ?? ''),
  finalText: saidIn(task.finalText).slice(0, 600),
  artifactCount: (task.artifacts ?? []).length + (task.unlistedFiles ?? 0),
  artifacts: (task.artifacts ?? []).slice(0, 10).map(({ name, path }) => ({ name, path })),
})

function knownSummary(run: RemoteRunner, taskId: string): RemoteTaskSummary | null {
  try {
    return summaryOf(run.getTask(taskId))
  } catch {
    return null
  }
}

/** Nothing for an event that doesn't concern the phone, as no streamed piece does. */
export function newsOf(run: RemoteRunner, event: TaskEvent): object | undefined {
  const { taskId, stepIndex, taskEnd, stepStart, stepEnd } = event
  if (!taskId) return undefined
  if (taskEnd) {
    return {
      taskId,
      taskEnd: { status: taskEnd.status, error: translateText(taskEnd.error ?? '') },
      summary: knownSummary(run, taskId),
    }
  }
  if (stepStart) {
    const { agentName = '', modelLabel = '' } = stepStart
    return { taskId, stepIndex, stepStart: { agentName, modelLabel } }
  }
  if (stepEnd) {
    const { status, output = '', error = '' } = stepEnd
    return {
      taskId,
      stepIndex,
      stepEnd: { status, output: saidIn(output).slice(0, 400), error: translateText(error) },
    }
  }
  return event.taskStopping && { taskId, taskStopping: true }
}
