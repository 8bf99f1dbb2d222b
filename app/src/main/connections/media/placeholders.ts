/** The values of a request's placeholders. */
import type { GenerationParams } from '../../../shared/connections/media'
import { asText, trimmed } from '../../../system/util'

export interface Wish extends GenerationParams {
  model: string
  prompt: string
  images: string[]
  videos: string[]
  /** The pictures are the first and the last frame, not something to keep to. */
  frames?: boolean
}

/** One picture alone is the first frame, and needs no word for it. */
function pictureRole({ images, videos, frames }: Wish, index: number): { role?: string } {
  if (images.length === 1 && videos.length === 0) return {}
  return { role: frames ? (index === 0 ? 'first_frame' : 'last_frame') : 'reference_image' }
}

/** What stands for each placeholder of a template, as JSON. */
export function placeholderValues(wish: Wish): Record<string, string> {
  const { model, prompt, images, videos, duration = 5, extra } = wish
  const [imageUrl = ''] = images
  const [, imageMime = 'image/png', imageBase64 = ''] = /^data:([^;,]*)(?:;[^,]*)?,(.*)$/is.exec(imageUrl) ?? []
  const values = {
    model,
    prompt,
    aspect: asText(wish.aspect) || '16:9',
    size: asText(wish.size) || '1280*720',
    durationNum: Number(duration) || 5,
    durationStr: asText(duration),
    n: Number(wish.n) || 1,
    imageUrl,
    imageB64: imageBase64 || imageUrl,
    imageBase64,
    imageMime,
    images,
    videos,
    content: [
      ...images.map((url, index) => ({ type: 'image_url', image_url: { url }, ...pictureRole(wish, index) })),
      ...videos.map(url => ({ type: 'video_url', video_url: { url }, role: 'reference_video' })),
      { type: 'text', text: prompt },
    ],
  }
  return {
    ...Object.fromEntries(Object.entries(values).map(([name, value]) => [name, JSON.stringify(value)])),
    extra: extra && typeof extra === 'object' ? JSON.stringify(extra) : trimmed(extra) || '{}',
  }
}
