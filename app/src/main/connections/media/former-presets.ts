/**
 * What presets have said before. Each saved connection holds a copy of its preset: a value that equals the one of then
 * was never chosen, and gives way to today's.
 */
import { isDeepStrictEqual } from 'node:util'
import type { AdapterTemplate } from '../../../shared/connections/media'

const FORMER: Record<string, AdapterTemplate> = {
  ark: { body: '{"model": {{model}}, "content": {{content}}}' },
  vidu: {
    taskIdPath: 'id',
    bodyImage:
      '{"model": {{model}}, "prompt": {{prompt}}, "images": {{images}}, "duration": {{durationNum}}, "resolution": {{size}}, "aspect_ratio": {{aspect}}}',
  },
  wan: {
    bodyImage:
      '{"model": {{model}}, "input": {"prompt": {{prompt}}, "img_url": {{imageUrl}}}, "parameters": {"size": {{size}}, "duration": {{durationNum}}}}',
    statusMap: {
      PENDING: 'queued',
      RUNNING: 'running',
      SUCCEEDED: 'succeeded',
      FAILED: 'failed',
      CANCELED: 'canceled',
      UNKNOWN: 'queued',
    },
  },
  veo: { errorPath: 'error.message' },
}

export function ownTemplate(presetId: string, stored: AdapterTemplate = {}): AdapterTemplate {
  const former: Record<string, unknown> = { ...FORMER[presetId] }
  const isOwn = ([name, value]: [string, unknown]) => !(name in former && isDeepStrictEqual(value, former[name]))
  return Object.fromEntries(Object.entries(stored).filter(isOwn))
}
