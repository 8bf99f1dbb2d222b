/** The document knowledge bases as the page knows them. */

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
