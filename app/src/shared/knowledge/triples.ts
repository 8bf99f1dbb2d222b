/** What the triple knowledge bases hand out: to the page, and through their command-line tool to agents. */

export interface TavrinKbSummary {
  id: string
  name: string
  desc: string
  createdAt: number
  updatedAt: number
  entities: number
  triples: number
  predicates: number
  file: string
}

export interface EntityView {
  id: string
  name: string
  type: string
  aliases: string[]
  props: Record<string, string>
  desc: string
  /** How many ends of triples it is. */
  degree: number
  createdAt: number
  updatedAt: number
}

export interface TripleView {
  id: string
  s: string
  sName: string
  p: string
  /** Empty where the object is a literal text. */
  o: string
  oName: string
  lit: string
  /** The object's name, or the literal. */
  oText: string
  weight: number
  source: string
  note: string
  createdAt: number
}

/** One of the relations that extraction may write. */
export interface Relation {
  key: string
  desc: string
  aliases: string[]
  /** Its object is a value, such as a limit or a clause number, and becomes no entity. */
  lit: boolean
  example: [subject: string, relation: string, object: string]
}

export interface DocumentPreview {
  file: string
  name: string
  ext: string
  chars: number
  warn: string
  chunks: number
  head: string
}

/** The code of a start that is refused because another job runs. */
export const EXTRACTION_RUNS = 'extraction-runs'

export interface ExtractionJob {
  id: string
  kbId: string
  kbName: string
  modelConfigId: string
  modelLabel: string
  status: 'running' | 'done' | 'stopped' | 'error'
  phase: string
  stopRequested: boolean
  startedAt: number
  endedAt: number
  files: { name: string; chars: number; warn: string }[]
  textMode: boolean
  totalChunks: number
  doneChunks: number
  added: number
  created: number
  duplicated: number
  rejected: number
  llmCalls: number
  errors: string[]
  droppedSample: string[]
  log: string[]
  error?: string
}

export type ReviewStatus = 'pending' | 'approved' | 'deleted'

/** An extracted triple, which is in its base already, and whether a person has looked at it. */
export interface ReviewItem {
  id: string
  tripleId: string
  s: string
  p: string
  o: string
  lit: string
  source: string
  file: string
  /** Such as "3/12". */
  chunk: string
  snippet: string
  createdAt: number
  status: ReviewStatus
  checkedAt?: number
}

export type ReviewAction = 'approve' | 'delete' | 'update' | 'approveAll' | 'clear'
