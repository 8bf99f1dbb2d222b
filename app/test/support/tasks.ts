/** Records of tasks as the page gets them; a test names only what matters to it. */
import type { TaskDetail, TaskStep, TaskSummary } from '../../src/shared/tasks'

/**
 * One object shared by all records here; a test that needs other counts passes its own instead of
 * changing this one.
 */
const tokens = { input: 0, output: 0, total: 0, estimated: false }

/**
 * The time is local, 14:05:09 on 31 January 2026 (months count from 0), so its local display is
 * the same in every time zone.
 */
export const summaryOf = (id: string, changes: Partial<TaskSummary> = {}): TaskSummary => ({
  id,
  status: 'done',
  mode: 'manual',
  message: `任务 ${id}`,
  createdAt: new Date(2026, 0, 31, 14, 5, 9).getTime(),
  endedAt: null,
  stepCount: 1,
  totalTokens: tokens,
  round: 1,
  terminated: false,
  workflowName: null,
  ...changes,
})

export const stepOf = (changes: Partial<TaskStep>): TaskStep =>
  ({
    index: 0,
    round: 1,
    agentName: '写手',
    modelLabel: 'glm-4.7',
    input: '写标书',
    output: '',
    status: 'done',
    error: '',
    events: [],
    tokens,
    kbHits: [],
    ...changes,
  }) as Partial<TaskStep> as TaskStep

/**
 * `changes` wins over the summary's fields as well. Lists are replaced whole, and `stepCount`
 * doesn't follow `steps`.
 */
export const detailOf = (id: string, changes: Partial<TaskDetail> = {}): TaskDetail =>
  ({
    ...summaryOf(id),
    error: '',
    projectDir: '/data/输出',
    steps: [stepOf({ output: '完成' })],
    finalText: '',
    roundMsgs: [],
    artifactsByRound: null,
    artifacts: [],
    ...changes,
  }) as Partial<TaskDetail> as TaskDetail
