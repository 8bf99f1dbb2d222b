/** Says a wish as its vendor words it: the same size is "1280*720", "720p" or "720P", and a frame's shape may be its own. */
import type { Wish } from './placeholders'

/** Wan's sizes by their lines and shape. */
const SIZES = {
  480: { '16:9': '832*480', '9:16': '480*832', '1:1': '624*624' },
  720: { '16:9': '1280*720', '9:16': '720*1280', '1:1': '960*960', '4:3': '1088*832', '3:4': '832*1088' },
  1080: { '16:9': '1920*1080', '9:16': '1080*1920', '1:1': '1440*1440', '4:3': '1632*1248', '3:4': '1248*1632' },
}
type Tier = keyof typeof SIZES

/** Runway's frames, as the same shapes are usually named. */
const FRAMES: Record<string, string> = {
  '16:9': '1280:720',
  '9:16': '720:1280',
  '1:1': '960:960',
  '4:3': '1104:832',
  '3:4': '832:1104',
  '21:9': '1584:672',
}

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
  runway: ({ aspect = '' }) => ({ aspect: FRAMES[aspect] ?? aspect }),
  vidu: ({ size }) => ({ size: lines(size, 'p') }),
  wan: ({ size = '', aspect = '', images }) => {
    if (images.length > 0) return { size: lines(size, 'P') }
    const sizes: Record<string, string> = SIZES[tierOf(size) ?? 720]
    const shaped = sizes[aspect] ?? (/p$/i.test(size) && sizes['16:9'])
    return { size: shaped || size.replace(/[x×]/i, '*') }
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
