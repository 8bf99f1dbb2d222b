/** The knowledge bases as the page knows them. */

export interface KnowledgeBaseView {
  id: string
  name: string
  root: string
  vector: { ready: boolean; state: 'idle' | 'warming' | 'building' | 'ready' | 'failed' | 'off' }
}

export interface KnowledgeBaseOverview {
  kbs: KnowledgeBaseView[]
  vectorEnabled: boolean
  defaultRoot: string
}

/** One that holds entities and their relations. */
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
