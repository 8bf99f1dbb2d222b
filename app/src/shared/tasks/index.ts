/** Tasks, their steps, and the events by which the page follows them. */
import type { AwaitedResult } from '../connections/media'
import type { HandedIn } from '../handed-in'

export type TaskStatus = 'running' | 'stopping' | 'done' | 'failed' | 'stopped'
export type TaskMode = 'single' | 'multi' | 'manual' | 'workflow' | 'video'

export interface TokenUsage {
  input: number
  output: number
  total: number
  /** True when counted from the length of the texts, not by a model. */
  estimated: boolean
}

export interface Attachment {
  name: string
  path: string
  kind?: 'image' | 'video'
  /** Of a task that is continued: in which round it came, unless that was the first. */
  round?: number
}

export interface MainDocumentRef {
  mode: 'generate' | 'existing'
  name: string
  path: string
}

/** One process event of a step. Events of the agent backend are kept as they arrive. */
export interface StepEvent {
  type: string
  // biome-ignore lint/suspicious/noExplicitAny: its shape depends on the type, and the backend adds types of its own
  data: any
  time: number
}

/** One passage of a knowledge base that went into a step's instruction. */
export interface StepKbHit {
  file: string
  text: string
  score: number
  scoreType?: string
  vecScore?: number | null
  headingPath: string[]
  /** The section that the passage stands in. */
  parent: { heading: string; path: string[]; text: string } | null
}

export interface LocalExecMark {
  ruleId?: string
  ruleName: string
  script?: string
  args?: string[]
  zeroToken: true
}

/** A file that a round created or changed. Media tasks record only its path and name. */
export interface RoundArtifact {
  path: string
  name: string
  size?: number
  mtimeMs?: number
  mode?: 'created' | 'updated'
}

/** A call that has changed something outside the task's folder, such as a letter that was sent. */
export interface OutsideCall {
  name: string
  /** As JSON, shortened. */
  arguments: string
  /**
   * "begun" stays where the application was ended meanwhile, and "unknown" says that its answer was lost. A script that
   * has "failed" may have sent the first of its letters. What was "refused" has changed nothing.
   */
  state: 'begun' | 'done' | 'unknown' | 'failed' | 'refused'
  /** Why it has failed or was refused. */
  reason?: string
}

/** Something that the platform has to say of a step, beside what its model has written. */
export type StepNote =
  /** It was interrupted, and has gone on by itself. */
  | { kind: 'resumed'; times: number }
  /** What stands above it ends before its time. */
  | { kind: 'cut-off' }
  /** The answer names files that don't exist, or texts that only pose as Word files. */
  | { kind: 'missing-files'; paths: string[]; foundAt: string[]; hint?: 'standalone' | 'skill' }
  | { kind: 'no-word-files'; paths: string[] }
  /** The main document was made of drafts; without any, of the answer. */
  | { kind: 'document-made'; path: string; drafts: string[] /** As `versionAt` tells it. */; state?: string }
  /**
   * `before` is where the document is as the step has found it, if it was kept, and `theirs` where it is as others have
   * saved it, if the step has gone on from that.
   */
  | { kind: 'changed-by-others'; path: string; before: string; theirs?: string }
  /**
   * Copies of what the step has written over: files that the user gave or has edited, what may have lost something, and
   * other earlier results.
   */
  | { kind: 'originals' | 'edited' | 'lacking' | 'earlier'; paths: string[] }
  /** The version that broke off lies beside the earlier one. */
  | { kind: 'restored'; path: string; unfinished: string }
  /** The version that broke off is still in its place, because somebody has it open. */
  | { kind: 'not-restored'; path: string; before: string }
  /** A text that the step has written for a document was worked into it. */
  | { kind: 'worked-in'; path: string; sizeBefore?: number; isWhole?: boolean }
  /** The same, but somebody has the document open. The changed one is at another place from now on. */
  | { kind: 'worked-in-beside'; path: string; at: string }
  /** The step has written a new document, after the form of another one or by itself. */
  | { kind: 'made-new'; path: string; from: string }
  /** What was changed of the user's own file, or made of it, is in the task's folder. That one is as it was. */
  | { kind: 'own-is-old'; path: string; from: string }
  /** Its user has saved the one that is open, and that was joined, or couldn't be. */
  | { kind: 'joined' | 'not-joined'; path: string; from: string }
  /** Nobody could tell whether an answer was meant for these. */
  | { kind: 'undecided'; paths: string[] }
  /** What was written for the document lies in a file of its own, or for a workbook only in the answer. */
  | { kind: 'not-changed'; path: string; at: string; why: 'stopped' | 'too-long' | 'unreadable' | 'workbook' }
  /** What was written for the document and isn't in it, and what is still in it though the new version lacks it. */
  | { kind: 'not-worked-in' | 'stayed'; path: string; texts: string[] }
  /** The answer speaks of changes or of a new file, and these are as they were. */
  | { kind: 'unchanged'; paths: string[] }
  /** What it has written for these could not be saved. */
  | { kind: 'not-written'; paths: string[]; reason: string }
  | { kind: 'untouched'; count: number; paths: string[] }
  /** They belong to no mark that could be told, and lie beside the document. */
  | { kind: 'pictures-left'; paths: string[] }
  /** The user didn't want the change. The step's version lies elsewhere now, or somebody has the document open. */
  | { kind: 'taken-back'; path: string; at: string }
  | { kind: 'not-taken-back'; path: string; original: string; reason: string }
  /** Skills that the step is bound to, and that aren't here yet. */
  | { kind: 'without-skills'; names: string[] }
  /** Calls that may have changed something elsewhere; those that have and haven't, of a step that was cut short. */
  | { kind: 'unanswered' | 'carried-out' | 'not-done'; calls: string[] }
  /** As an earlier version has worded it. */
  | { kind: 'old-note' | 'old-doubt'; text: string }

/** What a step has come to. */
export interface StepText {
  /** All that there is to read: the model's answer, and behind it the notes. */
  output: string
  /** What the model itself has written, where the output says more. */
  answer?: string
  /** Missing where an earlier version has stored the step. */
  notes?: StepNote[]
  /** The text that the answers have come to with it, as its model has said when that was first wanted as a file. */
  writtenText?: string | undefined
}

export interface TaskStep extends StepText {
  index: number
  round: number
  /** Its place among the steps of its chain, from 0. */
  position?: number
  /** The user has ended the task at the look at what this step had done. */
  isRejected?: true
  agentId: string | null
  agentName: string
  modelConfigId: string | null
  modelLabel: string
  skillIds: string[]
  pluginIds: string[]
  toolIds: string[]
  pluginPath: string
  pluginId: string
  sessionId: string | null
  input: string
  status: 'running' | 'done' | 'failed' | 'stopped'
  error: string
  events: StepEvent[]
  tokens: TokenUsage
  kbHits: StepKbHit[]
  kbRoot?: string
  startedAt: number
  endedAt: number | null
  localExec?: LocalExecMark
  /** Only a step that makes a picture or a video has these four. It has neither index nor times. */
  kind?: 'image' | 'video'
  awaited?: AwaitedResult
  id?: string
  name?: string
  /** How long it has waited for a busy provider. No limit of time counts that. */
  waitedMs?: number
  /** Its model had no tools, and could only answer. */
  isTextOnly?: true
  /** The texts that stood between marks in its answer. */
  handedIn?: HandedIn[]
  outsideCalls?: OutsideCall[]
  /** What it has saved by itself. Scripts may have made more. */
  savedFiles?: string[]
  eventsOmitted?: number
  eventsTrimmed?: number
}

/** A file that a task has made of another one. */
export interface MadeFrom {
  path: string
  from: string
  /** How `from` was then. */
  state: string
  /** It has taken the other one's place. A new document after the same form hasn't. */
  isVersion?: boolean
  /** What stood in `from`, where somebody may go on with that. */
  text?: string
}

export interface TaskRecord {
  id: string
  username: string
  status: TaskStatus
  mode: TaskMode
  workflowName: string | null
  message: string
  attachments: Attachment[]
  kbEnabled: boolean
  kbIds?: string[]
  mainFile: MainDocumentRef | null
  round: number
  terminated: boolean
  createdAt: number
  endedAt: number | null
  totalTokens: TokenUsage
  error: string
  projectRoot?: string
  projectDir: string
  mainFileUpdatedAt?: number
  /** None of its attachments becomes the main document, in any round. */
  plainAttachments?: true
  localExec?: LocalExecMark
  deliverCheck?: { text: string; unexpected: number; recorder: number }
  resultPath?: string
  resultUrl?: string
  teamId?: string
  teamRoundId?: string
  teamMemberId?: string
  teamRole?: string
  /** Team, member and purpose. The request itself is written for a model. */
  teamTitle?: string
  steps: TaskStep[]
  finalText: string
  /** The same with its parts, where the steps are gone. */
  lastResult?: StepText | undefined
  roundMsgs: string[]
  artifactsByRound: Record<number, RoundArtifact[]> | null
  /** How many more files its rounds have made than are listed. */
  unlistedFiles?: number
  madeFrom?: MadeFrom[] | undefined
}

/** What `getTask` answers: the record with the files it made that still exist. */
export interface TaskDetail extends TaskRecord {
  /** The beginning of its last answer. Of tasks that older versions have stored it may be all that is left. */
  summary?: string
  artifacts: { path: string; name: string }[]
}

export interface TaskSummary {
  id: string
  status: TaskStatus
  mode: TaskMode
  message: string
  createdAt: number
  endedAt: number | null
  stepCount: number
  totalTokens: TokenUsage
  round: number
  terminated: boolean
  workflowName: string | null
  localExec?: LocalExecMark
  /** The chat of the team or management group that it works for. */
  teamId?: string
  /** While it waits for the user: a page that has just been loaded has missed the event. */
  awaitedCheck?: StepFileCheck
  /** While it runs: where it writes. */
  projectDir?: string
  mainFilePath?: string
}

/** What the user answers when earlier work isn't where it was. */
export interface MovedWork {
  /** Where the missing folder or document is now. */
  movedTo?: string
  /** The user knows that it is missing, and goes on without it. */
  beginsAnew?: boolean
}

export interface StartTaskParams extends MovedWork {
  mode?: string
  agentIds?: string[]
  workflowId?: string
  modelConfigId?: string
  skillIds?: string[]
  pluginPath?: string
  pluginId?: string
  pluginIds?: string[]
  message: string
  attachments?: Attachment[]
  kbEnabled?: boolean
  kbIds?: string[]
  mainFile?: { mode: 'generate' | 'existing'; name?: string; path?: string } | null
  continueTaskId?: string | null
  outDir?: string
}

/** The codes of the refusals to continue a task whose folder, or main document, isn't where it was. */
export const MISSING_FOLDER = 'missing-folder'
export const MISSING_DOCUMENT = 'missing-document'

export interface FileFingerprint {
  exists: boolean
  size: number
  mtime: number
  /** The beginning of the content's SHA-1, or "unreadable". */
  hash: string
}

/** What a step has done to the main document. The task waits until the user has seen it. */
export interface StepFileCheck {
  name: string
  path: string
  before: FileFingerprint
  after: FileFingerprint
  changed: boolean
  wasCreated: boolean
  wasModified: boolean
  status: '已创建' | '已修改' | '未修改'
  /** From 1. */
  stepNo?: number
  agentName?: string
  tip?: string
  /** Where the document is as it was, after a single agent: its user keeps the change or takes it back. */
  original?: string
  /** Other documents that the step's output names, and those of them that only pose as Word files. */
  extraSaves: string[]
  fakeDocx: string[]
}

/** A file that the user has handed back with marks, and that is the main document now. */
export interface AttachedMainFile {
  path: string
  name: string
  bytes: number
  marksText: string
  /** Empty when nothing was backed up. */
  backupPath: string
}

export type AttachAnswer =
  | { ok: false; message: string }
  | ({ ok: true; isDocx: boolean; docTextNote: string; message: string } & AttachedMainFile)

/** One piece of news about one task. Listeners tell the kind by the member that is there. */
export interface TaskEvent {
  taskId: string | null
  stepIndex?: number
  event?: StepEvent
  stepStart?: {
    agentName: string
    modelLabel: string
    round?: number
    localIndex?: number
    localExec?: { ruleName: string; zeroToken: true }
  }
  stepEnd?: { status: 'done' | 'failed' | 'stopped'; output?: string; error?: string }
  taskEnd?: { status: TaskStatus; error: string }
  taskStopping?: true
  mainFileInfo?: MainDocumentRef
  externalStatus?: {
    name: string
    baseUrl: string
    reachable: boolean
    autoStarted: boolean
    startMessage: string
  }
  stepKbHits?: StepKbHit[]
  kbRoot?: string
  /** Why the hits may lack something. */
  kbNotes?: string[]
  stepFileCheck?: StepFileCheck
  taskMainFileUpdated?: AttachedMainFile
  deliverCheck?: { text: string; unexpected: number; recorder: number }
  videoProgress?: string
}

/** The code of the refusal to ask a model about a task that it has never worked on, until the user agrees. */
export const OTHER_VENDOR = 'other-vendor'

/** One piece of an answer about a task's progress. Each event has one group of members; `done` comes once, and last. */
export interface AskEvent {
  askId: string
  taskId: string
  started?: true
  model?: string
  delta?: string
  reasoningDelta?: string
  done?: true
  text?: string
  aborted?: true
  error?: string
}
