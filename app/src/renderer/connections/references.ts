/** References to pictures and videos: what counts as one, and which of them an agent's model takes. */
import type { AgentRecord } from '../../shared/agents'
import type { MediaKind, ReferenceLimits } from '../../shared/connections/media'
import { API } from '../common'

export const MEDIA_ENDINGS: Record<MediaKind, string[]> = {
  image: ['png', 'jpg', 'jpeg', 'webp', 'bmp', 'gif'],
  video: ['mp4', 'mov', 'webm', 'avi', 'mkv', 'm4v'],
}

export const endsAs = (path: string, kind: MediaKind): boolean =>
  MEDIA_ENDINGS[kind].some(ending => path.toLowerCase().endsWith(`.${ending}`))

/** The picture matters to the user: without it the result would be paid for in vain. */
export const TAKES_NO_PICTURE = '未提交：该模型只接收文字。请移除参考图，或换用能图生视频的模型'

/** Nothing for an agent whose connection is gone: the submission says so. */
export async function limitsOf({ modelConfigId }: AgentRecord): Promise<ReferenceLimits | undefined> {
  const answer = await API.videoModelList()
  if (!answer.ok) return undefined
  const { configs, activeId } = answer.value
  return configs.find(({ id }) => id === (modelConfigId || activeId))?.takes
}
