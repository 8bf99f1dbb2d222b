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

/** Nothing where it says no size. */
export function inSize(source: string, look: string): string | undefined {
  const own = Number(/<wp:extent\b[^<>]*\bcx="(\d+)"/.exec(source)?.[1])
  const scale = Number(SCALE.exec(look)?.[1]) / 100 || lengthOf(widthIn(look)) / own
  return own && scale ? scaled(source, scale) : undefined
}

/** `bodyOf` reads the content, which takes its time. */
export function withSizes(content: string, text: string, bodyOf: (content: string) => Body): Sized {
  const sized = { content, text, changes: 0 }
  const pieces = text.match(SIZED) ? [...bodyOf(content).pieces] : []
  sized.text = text.replace(SIZED, (said: string, mark: string, look: string) => {
    const at = pieces.findIndex(({ lines: [line] }) => line?.drawn === mark)
    const { source = '' } = pieces[at] ?? {}
    const changed = inSize(source, look)
    if (!changed) return said
    // Two may have one name.
    pieces.splice(at, 1)
    sized.content = sized.content.replace(source, () => changed)
    sized.changes++
    return mark
  })
  return sized
}
