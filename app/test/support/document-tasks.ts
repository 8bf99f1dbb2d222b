/** Tasks with a main document: a scripted model that knows its agents by name, and a user who answers each check. */
import { onTestFinished, vi } from 'vitest'
import type { RunDependencies } from '../../src/main/tasks/dependencies'
import type { StartTaskParams, StepFileCheck } from '../../src/shared/tasks'
import { NO_RESOURCES } from './external'
import { callTools, type ModelRequest, type Reply, type Script, startModelServer } from './model-server'
import { taskRunner } from './task-runner'

/** What each agent does first, given its instruction. After a tool's result all say that they are done. */
export type Agents = Record<string, (instruction: string) => Reply>

export const LONG_TEXT = '施工组织设计的正文。'.repeat(9)

export const saves = (files: Record<string, string>): Reply =>
  callTools(...Object.entries(files).map(([path, content]): [string, object] => ['save_file', { path, content }]))

export function runsInsertScript(instruction: string): Reply {
  const [, script = '', args = ''] = /script（脚本绝对路径）=(.*)\nargs（参数数组）=(.*)/.exec(instruction)!
  return callTools(['run_script', { script: JSON.parse(script), args: JSON.parse(args) }])
}

export const actingAs =
  (agents: Agents) =>
  ({ body: { messages } }: ModelRequest): Reply => {
    const instruction: string = messages[0]!.content
    const act = Object.entries(agents).find(([name]) => instruction.split('\n')[0]!.includes(name))?.[1]
    // A question beside their work.
    if (!act) return '不清楚'
    return messages.at(-1)!.role === 'tool' ? '完成' : act(instruction)
  }

interface Options extends Partial<RunDependencies> {
  /** The agent that collects pictures is bound to a service at that address. */
  searchAt?: string
  /** What the model says, where its agents do more than one thing. */
  script?: Script
}

/** Only 审核 has a skill. */
export async function documentTasks(agents: Agents, options: Options = {}) {
  const { searchAt: baseUrl, script = actingAs(agents), ...deps } = options
  const server = await startModelServer(script)
  onTestFinished(() => server.close())
  const service = baseUrl ? ({ kind: 'http', id: 's', name: '图库', baseUrl, startCommand: 'serve.py' } as const) : null
  const runner = taskRunner({
    baseURL: server.baseURL,
    agents: Object.keys(agents).map(name => ({
      id: name,
      name,
      description: '',
      memoryRules: '',
      memoryFiles: [],
      skillIds: name === '审核' ? ['any'] : [],
      pluginIds: ['图片归集', 'Picture collector'].includes(name) ? ['s'] : [],
    })),
    deps: { external: { ...NO_RESOURCES, resolveRef: () => service }, ...deps },
  })
  const { run, folder } = runner
  onTestFinished(() => run.dispose())
  const start = (params: Partial<StartTaskParams> = {}) =>
    run.startTask({
      mode: 'multi',
      agentIds: Object.keys(agents),
      message: '写方案',
      mainFile: { mode: 'generate', name: '方案.docx' },
      outDir: folder,
      ...params,
    })
  const awaited = (id: string) => run.listTasks().find(task => task.id === id)?.awaitedCheck
  return {
    ...runner,
    server,
    start,
    nextCheck: (id: string) => vi.waitUntil(() => awaited(id), { timeout: 60_000, interval: 10 }),
    /** Runs a round, and goes on at each check. */
    async through(params: Partial<StartTaskParams> = {}) {
      const task = start(params)
      const checks: StepFileCheck[] = []
      const goOn = () => {
        const check = awaited(task.id)
        if (check && run.confirmStep(task.id, 'anything').ok) checks.push(check)
        return runner.eventsOf(task.id).filter(({ taskEnd }) => taskEnd).length >= task.round
      }
      await vi.waitUntil(goOn, { timeout: 60_000, interval: 10 })
      return { task, checks }
    },
  }
}
