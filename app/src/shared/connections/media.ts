/** Connections to models that make pictures or videos, and what a generation goes through. */
import type { TokenUsage } from '../tasks'

export type MediaKind = 'image' | 'video'

/** How one vendor is spoken to. Paths lead into its answers, as `data.videos.0.url` does. */
export interface AdapterTemplate {
  auth?: string
  extraHeaders?: Record<string, unknown>
  createUrl?: string
  createUrlImage?: string
  queryUrl?: string
  queryUrlImage?: string
  body?: string
  bodyImage?: string
  taskIdPath?: string
  statusPath?: string
  videoUrlPath?: string
  imageUrlPath?: string
  errorPath?: string
  statusMap?: Record<string, string>
  downloadNeedsAuth?: boolean
  testUrl?: string
}

export interface GenerationParams {
  duration?: number | string
  size?: string
  aspect?: string
  n?: number | string
  extra?: unknown
}

/** The page receives it with its keys masked. One without `provider` or `tpl` is of the first preset. */
export interface VideoModelConfig {
  id: string
  name: string
  provider?: string
  providerLabel?: string
  vendor?: string
  kind?: MediaKind
  model: string
  apiKey: string
  secretKey: string
  baseURL: string
  tpl?: AdapterTemplate
  params?: GenerationParams
  createdAt?: number
  updatedAt?: number
}

export type VideoModelInput = Partial<Omit<VideoModelConfig, 'tpl'>> & { tpl?: Record<string, unknown> }

export interface SuggestedModel {
  id: string
  label: string
  kind: MediaKind
}

export interface VendorPreset {
  id: string
  label: string
  vendor: string
  docs: string
  baseURL: string
  credential: 'apiKey' | 'ak/sk'
  credentialHint: string
  kindDefault: MediaKind
  models: SuggestedModel[]
  notes: string[]
  params: GenerationParams
  tpl: AdapterTemplate
}

export interface VideoModelList {
  configs: VideoModelConfig[]
  activeId: string | null
}

export interface VideoModelsView extends VideoModelList {
  presets: SuggestedModel[]
  providers: VendorPreset[]
  authModes: { id: string; label: string }[]
}

export interface VideoSubmitInput extends Omit<GenerationParams, 'extra'> {
  modelConfigId?: string
  prompt?: string
  /** References: paths of files, or addresses. */
  images?: string[]
  videos?: string[]
  imageUrl?: string
}

export type VideoSubmitResult = { model: string; provider: string } & (
  | { sync: true; status: 'succeeded'; imageUrl: string; videoUrl?: string }
  | { sync: false; status: 'queued'; taskId: string; imageMode: boolean }
)

export interface VideoQueryResult {
  taskId: string
  /** "queued", "running", "succeeded", "failed", "canceled" or "unknown", unless the user's table says otherwise. */
  status: string
  videoUrl: string
  imageUrl: string
  error: string
  provider: string
}

export interface VideoTaskStart {
  message?: string
  kind?: string
  modelLabel?: string
  agentName?: string
  images?: string[]
  videos?: string[]
  continueTaskId?: string | null
}

export interface VideoTaskPatch {
  taskId: string
  /** Without it, the task's last step. */
  stepIndex?: number
  status?: 'running' | 'done' | 'failed' | 'stopped'
  output?: string
  error?: string
  tokens?: Partial<TokenUsage>
  resultPath?: string
  resultUrl?: string
  progress?: string
}

export const mediaLabel = (kind: string | undefined): string => (kind === 'image' ? '🖼️ 生图' : '🎬 生视频')
