/** What a round is started with, and whether it may still go on. */
import { signFor } from '../../shared/handed-in'
import type { Attachment, StartTaskParams, TaskRecord } from '../../shared/tasks'
import type { KeptFiles } from './files/kept-files'
import type { FolderSnapshot } from './files/round-artifacts'
import type { StepPlan } from './plans'
import type { LiveStep, LiveTask } from './records'
import type { AttachmentText } from './texts/attachments'

/** What other services may ask of a task that they start. The page can't. */
export interface StartOptions {
  /** No attachment becomes the main document, so that nothing waits for a click. Holds for later rounds too. */
  plainAttachments?: boolean
  /** The request is not offered to local commands. */
  skipLocalCommands?: boolean
  /** What local commands are matched against, in place of a request that quotes much else. */
  localCommandText?: string
  /** What the user has said, when a service has worded the request. Only this can ask for a recording, or forbid one. */
  userWords?: string
  /** A request that is too long for the window loses its middle, because its end says how to answer. */
  cutMiddle?: boolean
  /** The request as a model without tools gets it, when a service has worded both. */
  textRequest?: string
  /** Of the marks between which the request wants texts handed in. Without one a step has its own. */
  sign?: string
  /** Files that the request names by their paths. A model without tools can't open them, and gets their texts. */
  namedFiles?: readonly Attachment[]
  /** The project manager or manager of a group whose call this is. */
  managerName?: string | undefined
  /** Stored with the task. */
  team?: Pick<TaskRecord, 'teamId' | 'teamRoundId' | 'teamMemberId' | 'teamRole' | 'teamTitle'>
}

/** One request put to a task, and what its steps share. A task that is continued gets another round. */
export interface Round {
  task: LiveTask
  number: number
  params: StartTaskParams
  options: StartOptions
  plans: StepPlan[]
  startedAt: number
  outDir: string
  /** The output folder as it was before the first step. */
  before: FolderSnapshot
  /** What its steps may write over. */
  kept: KeptFiles
  attachments: AttachmentText[]
}

/** Of the marks between which a step's model hands in texts. */
export const signOf = (
  { task, options }: Pick<Round, 'task' | 'options'>,
  { index }: Pick<LiveStep, 'index'>,
): string => options.sign ?? signFor(`${task.id}/${index}`)

/** What the user wants, as it was said. "继续" says nothing by itself: it goes on with a round that was interrupted. */
export function wishOf({
  task,
  number,
  params,
  options,
}: Pick<Round, 'task' | 'number' | 'params' | 'options'>): string {
  const said = [options.userWords ?? params.message]
  if (options.userWords !== undefined) return said[0]!
  const isOpen = (round: number) => task.steps.findLast(step => step.round === round)?.status !== 'done'
  for (let round = number - 1; round > 0 && isOpen(round); round--) said.unshift(task.roundMsgs[round - 1] ?? '')
  return said.filter(Boolean).join('\n')
}

/** The user may have continued a stopped task while its loop was still ending. */
export const isCurrent = ({ task, number }: Pick<Round, 'task' | 'number'>): boolean => task.round === number

/** Whether no further step may begin. */
export const isOver = (round: Pick<Round, 'task' | 'number'>): boolean =>
  !isCurrent(round) || round.task.status !== 'running'
