/** A running step on a model connection of a scripted server, with everything that the model loops need around it. */

import type { StepTools } from '../../src/main/tasks/bindings/step-tools'
import { createRunContext, type RunContext } from '../../src/main/tasks/context'
import type { RunDependencies } from '../../src/main/tasks/dependencies'
import type { LiveStep, LiveTask } from '../../src/main/tasks/records'
import { runStandaloneStep, type StandaloneStep } from '../../src/main/tasks/steps/standalone-step'
import type { ModelConfig } from '../../src/shared/connections/chat-models'
import { uuid } from '../../src/system/util'
import { idleNeighbours } from './idle-neighbours'
import { memoryCommon } from './memory-common'
import { scratchDir } from './scratch'

/**
 * Every list is empty and `files` is false, so a step gets tools only if a test passes others in
 * `inputs`.
 */
export const NO_TOOLS: StepTools = {
  services: [],
  apps: [],
  mcpPlugins: [],
  boundTools: [],
  removed: [],
  skillTools: [],
  skillIds: [],
  tvKbIds: [],
  files: false,
}

interface Options {
  baseURL: string
  /**
   * Each entry replaces a whole service of the context, not single methods of it.
   */
  deps?: Partial<RunDependencies>
  inputs?: Partial<StandaloneStep>
  modelConfig?: Partial<ModelConfig>
}

/** The task runner's context over services that know nothing. */
export function runContext(deps: Partial<RunDependencies> = {}): RunContext {
  const missing = () => null
  // Made once per context, outside the getter, so that every call answers the same folder.
  const userDataDir = scratchDir()
  return createRunContext({
    ...memoryCommon(),
    dsh: { rpc: async () => ({ groups: [] }) as never, subscribeMux: () => () => {} },
    backendManager: { status: 'stopped' },
    projects: { current: missing },
    skills: {
      list: () => [],
      awaited: () => [],
      readSkillContent: missing,
      dshSkillsDir: () => '/none',
      getSkillDirsForNames: () => [],
    },
    models: { get: missing, getActive: missing },
    agents: { get: missing },
    workflows: { get: missing },
    getUserDataDir: () => userDataDir,
    ...idleNeighbours(),
    emit: () => {},
    ...deps,
  })
}

/**
 * Builds the step without starting it: a test can still change `inputs`, `task` or `step`, and
 * `run()` then works on those same objects.
 */
export function standaloneStep({ baseURL, deps, inputs = {}, modelConfig = {} }: Options) {
  const context = runContext(deps)
  const tokens = { input: 0, output: 0, total: 0, estimated: true }
  // Only these fields exist; the cast hides that the rest of a live step is undefined. The task
  // lists this very object, so what the run writes to the step shows in `task.steps[0]` too.
  const step = { index: 0, events: [], status: 'running', tokens } as unknown as LiveStep
  const task = { id: uuid(), status: 'running', roundMsgs: ['写方案'], steps: [step] } as unknown as LiveTask
  // `modelConfig` is merged field by field, but `inputs` comes last and replaces whole values: a
  // `modelConfig` inside `inputs` would also drop `baseURL`.
  const run: StandaloneStep = {
    task,
    step,
    modelConfig: { provider: 'test', model: 'm', baseURL, apiKey: 'sk-test', ...modelConfig } as ModelConfig,
    instruction: '【角色设定】',
    fullUser: '写方案',
    tools: NO_TOOLS,
    workDir: scratchDir(),
    scriptPolicy: null,
    ...inputs,
  }
  return {
    context,
    task,
    step,
    inputs: run,
    workDir: run.workDir,
    run: () => runStandaloneStep(context, run),
    /** As the stop operation does it. */
    stop() {
      // Status and flag come before the abort, because abort listeners run synchronously and would
      // otherwise still find a running task.
      task.status = 'stopping'
      step._cancelledByUser = true
      // Until a controller exists, there is nothing to abort and only the two marks tell of the
      // stop.
      step.abortController?.abort()
    },
    // Chunks are listed by their inner type: an 'assistant/chunk' whose chunk has the type 'x'
    // appears as 'x', other events under their own type.
    eventTypes: () => step.events.map(({ type, data }) => (type === 'assistant/chunk' ? data.chunk.type : type)),
  }
}
