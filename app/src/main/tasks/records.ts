/** Tasks and steps as the runner holds them: the shared records with the working members of a run. */
import type { OutsideCall, TaskRecord, TaskStep, TokenUsage } from '../../shared/tasks'

export interface FileToKeep {
  path: string
  /**
   * `given` by the user; made by an `earlier` round, or such a one that the user has `edited` since; or `new`, made by an
   * earlier step of this round.
   */
  origin: 'given' | 'edited' | 'earlier' | 'new'
}

export interface KeptFile extends FileToKeep {
  copy: string
  size: number
  /** How the file was when it was copied. */
  state: string
  /** Copies of what others have saved there meanwhile. */
  theirs?: string[]
  /** How its unfinished version is, which somebody's open program keeps in its place. */
  stuck?: string | undefined
}

export interface LiveStep extends TaskStep {
  /** Streamed text and reasoning that is merged and not yet sent on. */
  _accText?: string
  _accReason?: string
  /** When the last of it was sent on, by the clock that nobody sets. */
  _releasedAt?: number
  /** What a direct model step has written so far, kept when it is cut, runs out of time or is resumed. */
  _partialText?: string
  /** What an earlier step had written when it broke off. Its model goes on with it. */
  _begun?: string
  _autoResumeChars?: number
  _autoResumeCount?: number
  _autoResumeNotes?: string[]
  /** The step used up its tool rounds before it was finished. */
  _roundLimitHit?: boolean
  /** The step has pictures to insert into the main document. */
  _insertsPictures?: boolean
  /** The step has collected its pictures by itself, and so can't have touched the main document. */
  _neededNoModel?: boolean
  /** While it runs: what it may write over, and where that is kept. */
  _keptFiles?: KeptFile[]
  /** What it has saved for documents is in them: these files are whole. Missing until that was looked after. */
  _workedIn?: string[]
  /** Its model has no tools and was told how to change documents by its answer. */
  _changesByAnswer?: boolean
  /** Its output is the beginning of an answer that broke off. */
  _breaksOff?: boolean
  /** It has written passages of a document, and what is to stand there. */
  _hasPairs?: boolean
  /** Its user wants a file, and its model has only answered. */
  _lacksFile?: boolean
  /** Set as soon as the user stops the step, whatever kind of step it is. */
  _cancelledByUser?: boolean
  /** Ends the model request that is in flight. Never stored. */
  abortController?: AbortController
}

export interface LiveTask extends TaskRecord {
  steps: LiveStep[]
  /** Only the entry of the task list is in memory, not the steps. */
  _slim?: boolean
  /** The last round that has done all its work. It is stored as done while it still counts as running. */
  _completedRound?: number
  /** The connections that its rounds were planned with. The steps may not be there yet, or not any more. */
  modelIds?: string[]
  stepsCount?: number
  summary?: string
  /** Of a task whose steps are gone: what they have changed elsewhere. */
  outsideCalls?: OutsideCall[] | undefined
  /** Of one that was continued since: the last of the rounds whose steps are gone, and what all of them have cost. */
  archived?: { round: number; output: string; tokens: TokenUsage } | undefined
  /** It has left the list, and its steps are still stored. */
  keepsSteps?: true
  /** It ran when the user ended the application. */
  endedByQuit?: boolean
  /** Of a task whose request a service has worded: what the user has said about recording, which may be nothing. */
  recordingWishes?: string
}

export const isUnfinished = ({ status }: Pick<LiveTask, 'status'>): boolean =>
  status === 'running' || status === 'stopping'

/** All that the user has asked of a task. Some skills are offered, and run, only when this asks for them. */
export const requestsOf = ({ roundMsgs, recordingWishes }: Pick<LiveTask, 'roundMsgs' | 'recordingWishes'>): string =>
  recordingWishes ?? roundMsgs.join('\n')

export function noteWait(step: Pick<LiveStep, 'waitedMs'>, ms: number): void {
  step.waitedMs = (step.waitedMs ?? 0) + ms
}
