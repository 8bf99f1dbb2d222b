/** Text that is underlined, struck through, raised or lowered in parts, in plain signs that say so. */
import { lowered, raised } from './scripts'

export interface FormattedRun {
  text: string
  isStruck: boolean
  /** Above 0 for raised text, below for lowered. */
  raised: number
}

export function textOfRuns(runs: readonly FormattedRun[], before = ''): string {
  let text = ''
  for (let at = 0; at < runs.length; ) {
    const { isStruck } = runs[at]!
    let piece = ''
    for (; runs[at]?.isStruck === isStruck; at++) piece += scriptText(runs[at]!, before + text + piece)
    text += isStruck ? struck(piece) : piece
  }
  return text
}

/** Underlined blanks are a line to write on. */
export const underlined = (text: string): string => (/^[^\S\t\n]{2,}$/.test(text) ? '_'.repeat(text.length) : text)

/** What is struck through no longer holds, and must not run into what does. */
export const struck = (text: string): string => text.replace(/\S(?:.*\S)?/s, '~~$&~~')

/** Raised figures are powers, units or references, and lowered ones parts of formulas. */
export function scriptText({ text, raised: place }: FormattedRun, before: string): string {
  // A minus is typed as a dash, or as wide as a Chinese sign.
  const signs = text.normalize('NFKC').replace(/[−–]/g, '-')
  if (place > 0 && /^[\d+\-=()n]+$/.test(signs)) return raised(signs)
  if (place > 0 && /[\d)]$/.test(before) && /^[\d.+-]+$/.test(signs)) return raised(signs)
  if (place < 0 && /^\d+$/.test(signs)) return lowered(signs)
  return text
}
