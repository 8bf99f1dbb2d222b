/**
 * A task's main document, and the duties of steps that collect pictures for it or insert them. Steps know neither yet,
 * so these blocks stay out of the instruction.
 */
import type { AgentRecord } from '../../../shared/agents'
import type { InstructionRequest } from './index'

export interface ImageDuty {
  /** What the step works from, in place of knowledge bases. */
  inputs: string
  process: string
}

export const mainDocumentBlock = async (_mainFile: InstructionRequest['mainFile']): Promise<string> => ''

export const imageDutyOf = (_agent: AgentRecord | null, _skillIds: readonly string[]): ImageDuty | null => null
