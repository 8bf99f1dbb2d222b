/**
 * The task runner with everything around it: records in memory, output in a temporary folder, and one model connection
 * of a scripted server.
 */
import { EventEmitter, once } from 'node:events'
import { RunService } from '../../src/main/tasks'
import type { RunDependencies } from '../../src/main/tasks/dependencies'
import type { AgentRecord } from '../../src/shared/agents'
import type { ModelConfig } from '../../src/shared/connections/chat-models'
import type { StartTaskParams, TaskDetail, TaskEvent } from '../../src/shared/tasks'
import { idleNeighbours } from './idle-neighbours'
import { type MemoryCommon, memoryCommon } from './memory-common'
import { scratchDir } from './scratch'

interface TaskRunner {
  run: RunService
  common: MemoryCommon
  /** The current project's folder. */
  folder: string
  /** Every task event, in the order in which it was sent. */
  events: TaskEvent[]
  eventsOf(taskId: string): TaskEvent[]
  /** Starts a task, waits for its end and answers what is left of it. */
  finish(params: Partial<StartTaskParams>): Promise<TaskDetail>
  /** Settles with the first such event of the task, also when it has come already. */
  seen(taskId: string, member: keyof TaskEvent): Promise<TaskEvent>
}

interface Options {
  baseURL?: string
  model?: Partial<ModelConfig>
  agents?: Partial<AgentRecord>[]
  common?: MemoryCommon
  folder?: string
  deps?: Partial<RunDependencies>
}

export function taskRunner(options: Options = {}): TaskRunner {
  const { baseURL = 'http://127.0.0.1:9', common = memoryCommon(), folder = scratchDir() } = options
  const connection = {
    id: 'm1',
    name: '测试连接',
    provider: 'test',
    model: 'test-model',
    baseURL,
    apiKey: 'sk-test',
    standalone: true,
    contextWindow: 128_000,
    ...options.model,
  } as ModelConfig
  const agents = options.agents ?? []
  const userDataDir = scratchDir()
  const events: TaskEvent[] = []
  const news = new EventEmitter().setMaxListeners(0)
  const run = new RunService({
    ...common,
    getScope: () => common.scope,
    dsh: { rpc: async () => ({}) as never, subscribeMux: () => () => {} },
    backendManager: { status: 'stopped' },
    projects: { current: () => ({ id: 'p', name: 'p', dir: folder, baseDir: folder, createdAt: 0 }) },
    skills: {
      list: () => [],
      awaited: () => [],
      readSkillContent: () => null,
      dshSkillsDir: () => `${folder}/skills`,
      getSkillDirsForNames: () => [],
    },
    models: { get: id => (id === connection.id ? connection : null), getActive: () => connection },
    agents: { get: id => (agents.find(agent => agent.id === id) as AgentRecord) ?? null },
    workflows: { get: () => null },
    getUserDataDir: () => userDataDir,
    ...idleNeighbours(),
    emit: (_event, payload) => {
      events.push(payload as TaskEvent)
      news.emit('news')
    },
    ...options.deps,
  })
  const eventsOf = (taskId: string) => events.filter(event => event.taskId === taskId)
  const seen: TaskRunner['seen'] = async (taskId, member) => {
    for (;;) {
      const event = eventsOf(taskId).find(event => event[member] !== undefined)
      if (event) return event
      await once(news, 'news')
    }
  }
  const finish: TaskRunner['finish'] = async params => {
    const { id, round } = run.startTask({ mode: 'manual', message: '写一份方案', ...params })
    while (eventsOf(id).filter(({ taskEnd }) => taskEnd).length < round) await once(news, 'news')
    run.flushSave()
    return run.getTask(id)
  }
  return { run, common, folder, events, eventsOf, finish, seen }
}
