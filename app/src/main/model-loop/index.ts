/**
 * Runs a step on a chat model that the platform calls itself.
 */
import type { ModelConfig } from '../../shared/models'
import type { RunContext } from '../tasks/context'
import type { LiveStep, LiveTask } from '../tasks/records'
import { hasTools, type StepTools } from '../tasks/step-tools'
import type { ChatMessage } from './messages'
import { runPlainStep } from './plain'
import { runToolStep } from './tool-loop'

/** What a step is told. */
export interface StepTexts {
  /** The system's text. */
  instruction: string
  /** The request with its attachments. */
  fullUser: string
}

export interface StandaloneStep extends StepTexts {
  task: LiveTask
  step: LiveStep
  modelConfig: ModelConfig
  /** Composes the texts again, for a model whose window has turned out smaller. */
  recompose?(): Promise<StepTexts>
  /** What was said before in the same conversation. */
  earlier?: readonly ChatMessage[]
  tools: StepTools
  /** Where the step's files go. */
  workDir: string
  /** Confines a step that inserts pictures to one script. */
  scriptPolicy: { preset: string } | null
}

/** Answers the step's output. A stop fails with a `CancelledError`. */
export const runStandaloneStep = (context: RunContext, inputs: StandaloneStep): Promise<string> =>
  hasTools(inputs.tools) ? runToolStep(context, inputs) : runPlainStep(context, inputs)
