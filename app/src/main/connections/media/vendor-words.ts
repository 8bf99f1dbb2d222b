/** Says a wish as its vendor words it: the same size is "1280*720", "720p" or "720P", and a frame's shape may be its own. */
import type { Wish } from './placeholders'

const TIERS = { 480: '832*480', 720: '1280*720', 1080: '1920*1080' }
type Tier = keyof typeof TIERS

/** Of a size in any words; nothing for one that vendors have words of their own for, such as "2K". */
function tierOf(size = ''): Tier | undefined {
  const [, lines] = /^(480|720|1080)p$/i.exec(size) ?? []
  if (lines) return Number(lines) as Tier
  const [, width, height] = /^(\d+)[*x×:](\d+)$/i.exec(size) ?? []
  const pixels = Number(width) * Number(height)
  if (!pixels) return undefined
  return pixels < 600_000 ? 480 : pixels < 1_500_000 ? 720 : 1080
}

const lines = (size: string | undefined, letter: 'p' | 'P') => {
  const tier = tierOf(size)
  return tier ? `${tier}${letter}` : size
}

const WORDS: Record<string, (wish: Wish) => Partial<Wish>> = {
  // "2K" is a picture's size. A video that begins with a picture has its shape.
  ark: ({ size = '', aspect, frames }) => ({
    size: /^2k$/i.test(size) ? '720p' : lines(size, 'p'),
    aspect: frames ? 'adaptive' : aspect,
  }),
  runway: ({ aspect = '' }) => ({ aspect: { '16:9': '1280:720', '9:16': '720:1280' }[aspect] ?? aspect }),
  vidu: ({ size }) => ({ size: lines(size, 'p') }),
  wan: ({ size = '', images }) => {
    if (images.length > 0) return { size: lines(size, 'P') }
    return { size: /p$/i.test(size) ? TIERS[tierOf(size) ?? 720] : size.replace(/[x×]/i, '*') }
  },
}

/** Ark's picture models know no aspect, but a size in pixels: as many as the word for it stands for. */
export function pictureSize({ size = '', aspect = '' }: Wish): string {
  const [, thousands] = /^([1-4])k$/i.exec(size) ?? []
  const [, width, height] = /^(\d+):(\d+)$/.exec(aspect) ?? []
  if (!thousands || !Number(width) || !Number(height)) return size
  const edge = Number(thousands) * 1024
  const sideOf = (ratio: number) => 16 * Math.floor((edge * Math.sqrt(ratio)) / 16)
  return `${sideOf(Number(width) / Number(height))}x${sideOf(Number(height) / Number(width))}`
}

export const inWordsOf = (provider: string, wish: Wish): Wish => ({ ...wish, ...WORDS[provider]?.(wish) })
