/** Puts right the copies of a real path that a model has misspelt inside a text that is being saved. */
import nodePath, { type PlatformPath } from 'node:path'
import { isLocalAbsolute } from '../../../system/paths'
import { escapeRegExp } from '../../../system/util'

const MIN_SEGMENTS = 3

/** Where a path begins with a slash, it must not be the rest of a longer path or of a web address. */
const STARTS_HERE = '(?<![\\p{L}\\p{N}._~/-])(?<!:(?=//))'

export function fixPathsInContent(
  content: string,
  candidates: readonly string[],
  path: PlatformPath = nodePath,
): { content: string; fixed: number } {
  let text = content
  let fixed = 0
  const done = new Set<string>()
  for (const candidate of candidates.map(file => file.trim())) {
    if (!isLocalAbsolute(candidate, path) || done.has(candidate.toLowerCase())) continue
    done.add(candidate.toLowerCase())
    if (candidate.split(/[\\/]+/).length < MIN_SEGMENTS) continue
    text = text.replace(misspeltForms(candidate), match => {
      if (match !== candidate) fixed++
      return candidate
    })
  }
  return { content: text, fixed }
}

/** The path with any letter case, and with any white space between the characters of a name. */
function misspeltForms(candidate: string): RegExp {
  const form = candidate
    .split(/([\\/]+|\s+)/)
    // A blank of the name's own is matched once, together with those around it: two in a row would take for ever.
    .map(piece => (/^\s/.test(piece) ? '\\s+' : Array.from(piece, escapeRegExp).join('\\s*')))
    .join('')
  return new RegExp(`${/^[\\/]/.test(candidate) ? STARTS_HERE : ''}${form}`, 'giu')
}
