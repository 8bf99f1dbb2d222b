/** A step on a chat model that the platform calls itself: what it can act with, and what it keeps of the model's work. */
import type { ModelConfig } from '../../../shared/connections/chat-models'
import { withoutMarks } from '../../../shared/handed-in'
import { runModel } from '../../model-loop'
import type { WatchedDocument } from '../../model-loop/built-in/watched-document'
import { untilStopped } from '../../model-loop/cancelled'
import { appFunction, httpFunction, mcpFunctions } from '../../model-loop/external-functions'
import { customFunctions, stepFunctions } from '../../model-loop/functions'
import { addCost } from '../../model-loop/tokens'
import type { ModelWork, Report, StepFunctions, StepTexts } from '../../model-loop/work'
import { hasTools, type StepTools } from '../bindings/step-tools'
import { isStopRequested } from '../cancellation'
import type { RunContext } from '../context'
import { type LiveStep, type LiveTask, noteWait, requestsOf } from '../records'

export interface StandaloneStep extends StepTexts {
  task: LiveTask
  step: LiveStep
  modelConfig: ModelConfig
  /** Composes the texts again, for a model whose window has turned out smaller. */
  recompose?(): Promise<StepTexts>
  /** What its model is told if it only answers. */
  reminder?: ModelWork['reminder']
  tools: StepTools
  /** Where the step's files go. */
  workDir: string
  /** The document that the task works on. */
  document?: WatchedDocument | undefined
  /** Confines a step that inserts pictures to one script. */
  scriptPolicy: { preset: string } | null
  /** Prepares for the first file that a step writes which most likely writes none. */
  beforeFiles?: (() => Promise<void>) | undefined
  /** Writes the task to the disk. */
  save?(): Promise<void>
}

/** Answers the step's output. A stop fails with a `CancelledError`. */
export async function runStandaloneStep(context: RunContext, inputs: StandaloneStep): Promise<string> {
  const { task, step, modelConfig, instruction, fullUser, recompose, reminder, tools } = inputs
  step.abortController = new AbortController()
  if (isStopRequested(task, step)) step.abortController.abort()
  const { signal } = step.abortController
  const functions = hasTools(tools) ? await untilStopped(functionsOf(context, inputs, signal), signal) : undefined
  const { text, roundLimitHit } = await runModel({
    modelConfig,
    instruction,
    fullUser,
    recompose,
    begun: step._begun,
    reminder,
    functions,
    // Read once: a change of the settings doesn't touch a step that runs.
    settings: context.deps.getSettings(),
    ctxCache: context.ctxCache,
    signal,
    report: { ...reportTo(context, task, step), stored: inputs.save },
  })
  if (roundLimitHit) step._roundLimitHit = true
  return text
}

async function functionsOf(context: RunContext, inputs: StandaloneStep, signal: AbortSignal): Promise<StepFunctions> {
  const { task, tools, workDir, document, scriptPolicy, beforeFiles } = inputs
  const { tools: registry, skills } = context.deps
  const place = { workDir, taskId: task.id, boundTvKbIds: tools.tvKbIds, taskText: requestsOf(task), document, signal }
  const custom = [...tools.boundTools, ...tools.skillTools]
  const folderOfSkill = (name: string) => skills.getSkillDirsForNames([name])[0]?.dir
  const { functions, idlePlugins } = await mcpFunctions(context.mcpClients, tools.mcpPlugins, workDir, signal)
  const removedOf = (wanted: 'http' | 'app') =>
    tools.removed.flatMap(({ kind = wanted, name = '' }) => (kind === wanted ? name : []))
  const services = { all: tools.services, removed: removedOf('http') }
  const apps = { all: tools.apps, removed: removedOf('app') }
  const others = [
    ...(services.all.length > 0 ? [httpFunction(services, workDir, signal)] : []),
    ...(apps.all.length > 0 ? [appFunction(apps)] : []),
    ...customFunctions(registry, custom, place, folderOfSkill, context.log),
    ...functions,
  ]
  const { offered, callable } = stepFunctions(context, place, { files: tools.files, beforeFiles, scriptPolicy, others })
  // A model that asks for a program where none is bound hears just that, and so it does of a service that was deleted.
  const missing = [appFunction(apps), ...(services.removed.length > 0 ? [httpFunction(services, workDir)] : [])]
  const byName = missing.map(fn => [fn.definition.function.name, fn] as const)
  return { offered, callable: new Map([...byName, ...callable]), idlePlugins }
}

const reportTo = (context: RunContext, task: LiveTask, step: LiveStep): Report => ({
  event: event => context.pushStepEvent(step, task, event),
  spent(cost) {
    step.tokens = addCost(step.tokens, cost)
  },
  waiting: pauseMs => noteWait(step, pauseMs),
  interrupted(written) {
    step._partialText = written
  },
  answered(text) {
    step.output = withoutMarks(text, step._changesByAnswer)
  },
  reminded(reply) {
    step._lacksFile = !/^\W{0,3}(?:不(?:用|需要|必)|no\b)/i.test(reply)
  },
  resumed({ count, chars, notice }) {
    step._autoResumeCount = count
    step._autoResumeChars = chars
    step._autoResumeNotes = [...(step._autoResumeNotes ?? []), notice]
  },
})
