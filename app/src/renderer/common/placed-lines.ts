/**
 * Lines that a model has placed, such as a signature at the right. Markdown has no sign for that, so they stand between
 * tags. The page shows what these mean, and leaves them out.
 */

import { withoutNewPages } from '../../shared/new-page'

export interface Placing {
  tag: string
  side: string
}

interface PlacedLine {
  text: string
  side?: string | undefined
  /** What holds for the lines below. */
  placings: Placing[]
}

/** Code between backticks is passed over. */
const TAGS = /(?<!`)(`+)(?!`).*?(?<!`)\1(?!`)|<(\/?)(p|div|center)(\s[^<>]*)?>/gi
const SIDE = /align\s*[:=]\W*(left|center|right)/i
/** The end of a text that grows may be half a tag. */
const BEGUN = /<(?:(?:p|div|center)\s[^<>]*|\/?[a-z]{0,6})$/i

export const mayPlace = (text: string): boolean => /<\/?(?:p|div|center)\b/i.test(text)

/** Only tags that say where a line belongs, and those within them. All others are text. */
export function placedLine(written: string, before: readonly Placing[], isOpen: boolean): PlacedLine {
  // The page has no pages.
  const line = withoutNewPages(written)
  // A paragraph ends with a blank line, also where nothing closes it.
  const placings = before.filter(({ tag }) => tag !== 'p' || line.trim())
  if (!line.includes('<')) return { text: line, side: placings.at(-1)?.side, placings }
  let side = placings.at(-1)?.side
  const untagged = line.replace(TAGS, (whole: string, ticks?: string, slash?: string, name = '', looks = '') => {
    if (ticks) return whole
    const tag = name.toLowerCase()
    if (slash) {
      const opening = placings.findLastIndex(placing => placing.tag === tag)
      if (opening >= 0) placings.splice(opening)
      return opening >= 0 ? '' : whole
    }
    const own = tag === 'center' ? tag : SIDE.exec(looks)?.[1]?.toLowerCase()
    if (!own && placings.length === 0) return whole
    const holds = own ?? placings.at(-1)!.side
    placings.push({ tag, side: holds })
    side = holds
    return ''
  })
  // Between such tags a blank stands for a line to write on.
  const text = untagged === line ? line : untagged.replaceAll('&nbsp;', '\u00a0')
  const mayBeCut = isOpen && (placings.length > 0 || /^[\s#*>]*<[^<]*$/.test(text))
  return { text: mayBeCut ? text.replace(BEGUN, '') : text, side, placings }
}
