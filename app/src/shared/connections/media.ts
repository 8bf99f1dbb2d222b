/** Connections to models that make pictures or videos, and what a generation goes through. */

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

/** How many reference pictures and videos a generation takes. */
export interface ReferenceLimits {
  images: number
  videos: number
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
  /** For the page. */
  takes?: ReferenceLimits
  createdAt?: number
  updatedAt?: number
}

export type VideoModelInput = Partial<Omit<VideoModelConfig, 'tpl' | 'takes'>> & { tpl?: Record<string, unknown> }

export interface SuggestedModel {
  id: string
  label: string
  kind: MediaKind
  /** Where the vendor's usual values don't suit it. */
  params?: GenerationParams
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
  /** For a generation that is no task: the service remembers what is paid for, and where it is to lie. */
  keepFor?: string
  /** Whoever submits the same order again, as the page does after a reload, gets its first answer: it is paid for once. */
  order?: string
  prompt?: string
  /** References: paths of files, or addresses. */
  images?: string[]
  videos?: string[]
  imageUrl?: string
}

export type VideoSubmitResult = { model: string; provider: string; modelConfigId: string } & (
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
  /** It has ended without a word about its result, which may follow in a moment. */
  isEmpty?: boolean
}

/** Codes of failed queries and downloads: the vendor may answer the next one, or has it no more. */
export const ASK_AGAIN = 'ask-again'
export const TASK_GONE = 'task-gone'
/** Of a download that brought nothing, or words in the place of a picture or video. */
export const NOT_MEDIA = 'not-media'

/** What the vendor has been paid for, until its file is here: a task of its, or an answer that came at once. */
export type AwaitedResult = { modelConfigId: string } & ({ taskId: string } | { address: string })

/** One that belongs to no task, and the folder that it was ordered for. */
export interface KeptResult {
  awaited: AwaitedResult
  folder: string
}

export const awaitedIn = (submitted: VideoSubmitResult): AwaitedResult => {
  const { modelConfigId } = submitted
  if (!submitted.sync) return { modelConfigId, taskId: submitted.taskId }
  return { modelConfigId, address: submitted.imageUrl || submitted.videoUrl || '' }
}

/** Of a submission whose answer was lost. */
export const MAY_BE_PAID = '服务商可能已经受理并计费：重新提交前，请先到其控制台查看'

/** What a model makes, as far as its name tells. In doubt what the user has chosen stays. */
export function kindInName(model: string): MediaKind | undefined {
  if (/seedream/i.test(model)) return 'image'
  if (/seedance/i.test(model)) return 'video'
  return /gen4_image|gpt-image|flux|dall/i.test(model) ? 'image' : undefined
}

export const mediaLabel = (kind: string | undefined): string => (kind === 'image' ? '🖼️ 生图' : '🎬 生视频')
