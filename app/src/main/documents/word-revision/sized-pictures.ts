/**
 * "〔图片：塔吊〕{scale=50%}" is the picture that stands there, half as wide as it was. Its width can be given as that of a
 * new one, too.
 */
import { widthIn } from '../markdown-blocks'
import type { Body } from '../revision/body'
import { lengthOf, scaled } from '../word-writer'

const SCALE = /\bscale\s{0,9}[=:][\s"']{0,9}([\d.]{1,9})\s{0,9}%/i
const SIZED = /(〔[^〔〕\n]+〕)[ \t]*\{([^{}\n]*)\}/g

interface Sized {
  content: string
  /** Without the sizes. */
  text: string
  changes: number
}

/** Nothing where it says no size. What differs by a hair is the size that it has. */
export function inSize(source: string, look: string): string | undefined {
  const own = Number(/<wp:extent\b[^<>]*\bcx="(\d+)"/.exec(source)?.[1])
  const scale = Number(SCALE.exec(look)?.[1]) / 100 || lengthOf(widthIn(look)) / own
  if (!own || !scale) return undefined
  return Math.abs(scale - 1) < 0.02 ? source : scaled(source, scale)
}

/** A model reads how wide each picture is, and quotes that, too. */
export const withoutOldSizes = (text: string): string =>
  text.replace(/(【原文】)([^【]*)/g, (_all, label: string, old: string) => label + old.replace(SIZED, '$1'))

/** `bodyOf` reads the content, which takes its time. */
export function withSizes(content: string, text: string, bodyOf: (content: string) => Body): Sized {
  const sized = { content, text, changes: 0 }
  const pieces = text.match(SIZED) ? bodyOf(content).pieces : []
  const pictures = pieces.flatMap(({ source, lines: [line] }) => (line?.drawn ? { source, drawn: line.drawn } : []))
  const taken = new Set<(typeof pictures)[number]>()
  sized.text = text.replace(SIZED, (said: string, mark: string, look: string) => {
    // Two may have one name.
    const named = pictures.filter(({ drawn }) => drawn === mark)
    const picture = named.find(each => !taken.has(each)) ?? named.at(-1)
    const changed = picture && inSize(picture.source, look)
    if (!changed) return said
    taken.add(picture)
    if (changed !== picture.source) sized.changes++
    sized.content = sized.content.replace(picture.source, () => changed)
    picture.source = changed
    return mark
  })
  return sized
}
