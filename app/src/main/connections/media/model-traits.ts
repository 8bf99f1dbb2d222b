/**
 * What single models take and need, as far as it differs within a vendor. A typed id counts like a suggested one: every
 * row that fits adds to those above it.
 */
import {
  type GenerationParams,
  kindInName,
  type ReferenceLimits,
  type VideoModelConfig,
} from '../../../shared/connections/media'
import { resolveTpl } from './adapter'
import { presetOfConfig } from './presets'

interface ModelTraits extends Partial<ReferenceLimits> {
  /** Where the vendor's usual values are refused. */
  params?: GenerationParams
  needsPicture?: boolean
  /** Further members of the request. */
  members?: object
}

/** More than any vendor takes. */
const ANY_NUMBER = 50

const TRAITS: Record<string, [model: RegExp, traits: ModelTraits][]> = {
  ark: [
    [/seedream/, { images: 14, videos: 0 }],
    [/seedream-5-0-pro/, { images: 10 }],
    [/seedance/, { params: { size: '720p' } }],
    [/seedance-1/, { images: 2, videos: 0 }],
    [/seedance-1-0-pro-fast/, { images: 1 }],
    [/seedance-1-0-lite-i2v/, { images: 4 }],
    [/seedance-2-0/, { images: 9, videos: 3 }],
    [/seedance-2-5/, { images: 30, videos: 3 }],
    [/t2v/, { images: 0, videos: 0 }],
    [/i2v/, { needsPicture: true }],
  ],
  kling: [
    [/^kling-v2-1-master$/, { members: { mode: 'pro' } }],
    [/^kling-v(2-1|1-5)$/, { needsPicture: true }],
  ],
  vidu: [
    [/./, { images: 1 }],
    [/^viduq1$/, { params: { duration: 5, size: '1080p' } }],
    [/^vidu(2\.0|1\.5)$/, { params: { duration: 4, size: '720p' } }],
    [/^vidu2\.0$/, { needsPicture: true }],
  ],
  wan: [
    [/^wan2\.2-/, { params: { size: '1920*1080' } }],
    [/t2v/, { images: 0 }],
    [/i2v/, { needsPicture: true }],
  ],
  runway: [[/^gen4_turbo$/, { needsPicture: true }]],
}

export const traitsOf = (provider: string, model: string): ModelTraits =>
  Object.assign({}, ...(TRAITS[provider] ?? []).flatMap(([fits, traits]) => (fits.test(model) ? traits : [])))

/** Ark's picture models have an address of their own. A name tells more than a kind that was left as it stood. */
export const isArkPicture = (config: VideoModelConfig): boolean =>
  presetOfConfig(config).id === 'ark' && (kindInName(config.model) ?? config.kind) === 'image'

/** Of the references only those count that the model takes and the request has a place for. */
export function referenceLimits(config: VideoModelConfig): ReferenceLimits {
  const { id } = presetOfConfig(config)
  const { images = ANY_NUMBER, videos = ANY_NUMBER } = traitsOf(id, config.model)
  if (isArkPicture(config)) return { images, videos: 0 }
  const { body, bodyImage } = resolveTpl(config)
  const has = (names: string) => new RegExp(`\\{\\{(${names})\\}\\}`).test(`${body}${bodyImage}`)
  const places = has('images|content') ? ANY_NUMBER : Number(has('imageUrl|imageB64|imageBase64'))
  return { images: Math.min(images, places), videos: has('videos|content') ? videos : 0 }
}
