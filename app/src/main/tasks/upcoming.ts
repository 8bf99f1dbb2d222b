/**
 * What the runner already asks for and nobody has built yet. Each function answers as if there were nothing to do, or
 * says what is missing. When one of them is built, it moves into a module of its own and leaves this one.
 */
import type { AgentRecord } from '../../shared/agents'
import type { LiveStep } from './records'
import type { Round } from './round'

/** What the step's instruction says about the task's main document. */
export const mainDocumentBlock = async (_mainFile: { path: string; mode: string } | null): Promise<string> => ''

/** The instruction of a step that collects pictures or inserts them: what it works from, and how. */
export const imageDutyBlocks = (
  _agent: AgentRecord | null,
  _skillIds: readonly string[],
): { inputs: string; process: string } | null => null

/** What the earlier steps have left behind for this one. */
export const stepSceneText = (_round: Round, _step: LiveStep): string => ''

export interface ImageDuty {
  /** Goes into the instruction. */
  text: string
  scriptPolicy: { preset: string } | null
}

/** Pictures that the step has to collect or to insert. Fails when it can't. */
export const prepareImageDuty = async (_round: Round, _step: LiveStep): Promise<ImageDuty> => ({
  text: '',
  scriptPolicy: null,
})

/** Fails when the step hasn't done its image duty. */
export const checkImageDuty = async (_round: Round, _step: LiveStep, _duty: ImageDuty): Promise<void> => {}

/** Makes the Word document out of what the first step has drafted. Answers a note for the user. */
export const renderMainFile = async (_round: Round, _step: LiveStep): Promise<string> =>
  '（生成 Word 主载体文件的功能尚未提供，本任务的成果以文字形式给出）'

/** Lets the user look at the main document after a step. Answers whether the user has ended the task there. */
export const confirmMainFile = async (_round: Round, _step: LiveStep): Promise<boolean> => false

/** Ends a task that waits for such a confirmation. Answers whether it did. */
export const stopAtConfirmation = (_taskId: string): boolean => false
