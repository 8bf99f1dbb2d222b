/** The document knowledge bases as the page knows them. */

export const DEFAULT_TOPK = 5
const MAX_TOPK = 50
/** Unless the user has set another limit, a larger base is searched by keywords alone. */
export const MAX_VECTOR_CHUNKS = 60_000

/** How many hits a base gives. */
export function clampTopK(value: unknown): number {
  const number = Number(value)
  return Number.isFinite(number) && number >= 1 ? Math.min(MAX_TOPK, Math.floor(number)) : DEFAULT_TOPK
}

/** What the user says of a base of documents. */
export interface KbInput {
  name: string
  root: string
  topK: number
  /** Hits bring the section above their own along. */
  parentExpand: boolean
}

/**
 * How far the user has closed a base: for everybody but the agents that are bound to it, or for them too. One that is
 * open is still left to its agents, if it has any, until the user chooses it for others.
 */
export type KbClosedTo = 'others' | 'everybody'

export type KbVectorState = 'idle' | 'warming' | 'building' | 'ready' | 'failed' | 'off'

/** How the last index came about: unchanged from the cache, or from so many files reused and read. */
export interface KbCacheInfo {
  hit: boolean
  reused: number
  read: number
  ms: number
}

export interface KbHierarchy {
  /** By the level of their headings. */
  sections: Record<number, number>
  totalSections: number
  minLevel: number
  topTitles: string[]
}

export interface KbStatus extends KbInput {
  id: string
  closedTo?: KbClosedTo
  indexedAt: number | null
  chunkCount: number
  /** Why the index isn't what the folder holds. */
  lastError: string | null
  /** What of the folder the index doesn't hold. */
  notes: string[]
  indexing: boolean
  /** Its folder lies on a server and the cache where others may use it, so what is cached stays when it is deleted. */
  isShared: boolean
  cache: KbCacheInfo
  hierarchy: KbHierarchy
  vector: {
    state: KbVectorState
    ready: boolean
    dim: number
    model: string
    backend: string
    error: string | null
    progress: { done: number; total: number }
  }
}

/** A remote search service may leave out what is optional. */
export interface KbHit {
  kbId?: string
  kbName?: string
  file: string
  text: string
  /** What the text needs beside it: the number of the article that it goes on with, the heads of its table. */
  lead?: string
  heading?: string
  headingPath?: string[]
  parent?: { heading: string; path: string[]; text: string } | null
  score: number
  scoreType?: string
  vecScore?: number | null
  kwScore?: number
  mode?: 'hybrid' | 'keyword'
}

/** How near the meaning of a hit is, if that has brought it up, and else how well its words fit. */
export const shownScore = ({ score, scoreType, vecScore }: Pick<KbHit, 'score' | 'scoreType' | 'vecScore'>): number =>
  scoreType === '向量相似度' ? (vecScore ?? score) : score

export interface KbAnswer {
  hits: KbHit[]
  /** Why they may lack something, for the user and the model. */
  notes: string[]
  /** What the searched bases hold in all, and the documents there that no search finds. A remote search service doesn't say. */
  outOf?: { files: number; passages: number; passedOver: string[] }
}

export interface KbFolderPreview {
  total: number
  byExt: Record<string, number>
  files: string[]
  root: string
}

export interface KnowledgeBaseOverview {
  kbs: KbStatus[]
  vectorEnabled: boolean
  defaultRoot: string
}

export const isMakingVectors = ({ vector }: KbStatus): boolean => ['warming', 'building'].includes(vector.state)
