/**
 * The library takes a text for the shadow of another when both say the same, also where it stands in the next line. Such
 * a text gets the signs of the other, moved to its place.
 */
import type { Box, Sign } from './geometry'

interface ShownText {
  place: Box
  /** None where the library has left it out. */
  signs?: Sign[]
}

/** So many texts before it are compared with each. */
const COMPARED = 5
/** Against its height: a shadow lies closer. */
const SHADOW_DISTANCE = 0.3
const SAME_SIZE = 0.1

export function withRepeated(signs: readonly Sign[], texts: readonly ShownText[]): Sign[] {
  const behind = new Map<Sign, Sign[]>()
  for (const [index, text] of texts.entries()) {
    const last = texts[index - 1]?.signs?.at(-1)
    if (text.signs || !last) continue
    const other = texts
      .slice(Math.max(index - COMPARED, 0), index)
      .findLast(({ place }) => isSameSize(place, text.place))
    const x = text.place.left - (other?.place.left ?? 0)
    const y = text.place.bottom - (other?.place.bottom ?? 0)
    if (!other?.signs || Math.abs(y) < SHADOW_DISTANCE * (text.place.top - text.place.bottom)) continue
    text.signs = other.signs.map(({ text, left, right, bottom, top }) => ({
      text,
      left: left + x,
      right: right + x,
      bottom: bottom + y,
      top: top + y,
    }))
    behind.set(last, text.signs)
  }
  const withNext = (sign: Sign): Sign[] => [sign, ...(behind.get(sign) ?? []).flatMap(withNext)]
  return signs.flatMap(withNext)
}

const isSameSize = (a: Box, b: Box): boolean =>
  Math.abs(a.right - a.left - b.right + b.left) < SAME_SIZE && Math.abs(a.top - a.bottom - b.top + b.bottom) < SAME_SIZE
