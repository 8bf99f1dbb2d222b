/** A connection to a model that makes pictures or videos. The page receives it without its key. */
export interface VideoModelConfig {
  id: string
  name: string
  kind?: 'image' | 'video'
  model: string
  providerLabel?: string
}

export interface VideoModelList {
  configs: VideoModelConfig[]
  activeId: string | null
}
