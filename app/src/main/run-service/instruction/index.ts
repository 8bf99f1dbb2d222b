/**
 * The instruction of a step: who the model is, what it can use, and which rules bind it.
 */
import type { AgentRecord } from '../../../shared/agents'
import type { ModelConfig } from '../../../shared/models'
import type { StepKbHit } from '../../../shared/tasks'
import type { RunContext } from '../context'
import type { StepTools } from '../step-tools'

export interface InstructionRequest {
  /** Nobody in steps that only name a model and skills. */
  agent: AgentRecord | null
  modelConfig: ModelConfig | null
  tools: StepTools
  /** The request in a round's first step, then what the step before has answered. */
  input: string
  kbEnabled: boolean
  kbIds: string[]
  /** In tokens. */
  budget: number
  /** What the steps of a workflow share. */
  memory: { text: string; file: { name: string; content: string } | null } | null
  mainFile: { path: string; mode: 'generate' | 'existing' } | null
  outDir: string
}

export interface StepInstruction {
  instruction: string
  kbHits: StepKbHit[]
  /** The folders of the selected knowledge bases. */
  kbRoot: string
  /** Whether knowledge bases were searched, with or without success. */
  kbUsed: boolean
}

export async function buildInstruction(_context: RunContext, _request: InstructionRequest): Promise<StepInstruction> {
  throw new Error('being written')
}
