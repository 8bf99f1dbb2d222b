/**
 * A new version of a file in which a line stands for what its model hasn't written again. What stood there is put back
 * where that is plain. Otherwise nobody may write the version in the place of the whole.
 */
import { fencesIn } from './fences'
import { changedText } from './revision'
import { isLeftOutCode, isPlaceholder, maybePlaceholder } from './revision/placeholders'

/** Nothing where the place of what is missing isn't plain. `wish` is what was to be changed. */
export function wholeText(version: string, old: string, wish: string): string | undefined {
  if (!old.trim() || !lacksText(version, old)) return version
  const { content, unplaced } = changedText(old, version, wish)
  return unplaced.length > 0 || lacksText(content, old) ? undefined : content
}

/** In what is longer than before, "其余内容保持不变" may well be a step of the work. */
function lacksText(version: string, old: string): boolean {
  const known = new Set(trimmedLines(old))
  const lines = trimmedLines(version)
  const { marks, code } = fencesIn(lines)
  const isShorter = version.length < old.length
  return lines.some((line, at) => {
    if (marks.has(at) || code.has(at) || known.has(line)) return false
    return isShorter ? maybePlaceholder(line) : isPlaceholder(line) && /\p{L}/u.test(line)
  })
}

/** A comment may say it of the line above. */
const ABOUT_ABOVE = /^(?:同[上前]|same(?: as (?:above|before))?|unchanged|不变)?$/i

/** The same of a script. Only lines that the old one has, word by word, tell a place in it. */
export function wholeCode(version: string, old: string): string | undefined {
  if (!old.trim()) return version
  const before = linesOf(old)
  const lines = linesOf(version)
  const known = new Set(before.map(line => line.trim()))
  const isShorter = version.length < old.length
  const isLeftOut = (line: string) =>
    isLeftOutCode(line) &&
    !known.has(line.trim()) &&
    (isShorter || !ABOUT_ABOVE.test(line.replace(/[^\p{L}]+/gu, ' ').trim()))
  if (!lines.some(isLeftOut)) return version
  const written: string[] = []
  for (let at = 0; at < lines.length; at++) {
    if (!isLeftOut(lines[at]!)) {
      written.push(lines[at]!)
      continue
    }
    const behind = lines.slice(at + 1)
    const end = behind.findIndex(isLeftOut)
    const from = written.some(line => line.trim()) ? placeIn(before.toReversed(), written.toReversed()) : before.length
    const next = behind.slice(0, end < 0 ? undefined : end)
    const to = next.some(line => line.trim()) ? placeIn(before, next) : before.length
    if (from === undefined || to === undefined || before.length - from > to) return undefined
    written.push(...before.slice(before.length - from, to))
  }
  const whole = written.join('\n')
  return namesIn(old).every(name => whole.includes(name)) ? whole : undefined
}

/** What a script defines, and where it begins to work. None of it may be lost between two places. */
const namesIn = (code: string): string[] =>
  Array.from(code.matchAll(/^[ \t]*(?:async )?(?:def|class|function\*?|const|if) +([\w$]+)/gm), ([, name = '']) => name)

/** Where the first of these lines that isn't blank stands. Of several places, the one whose neighbours are the same too. */
function placeIn(text: readonly string[], lines: readonly string[]): number | undefined {
  const wanted = lines.filter(line => line.trim())
  const said = [...text.keys()].filter(at => text[at]!.trim())
  const lengths = said.map((_, index) => {
    let length = 0
    while (length < wanted.length && text[said[index + length]!]?.trimEnd() === wanted[length]!.trimEnd()) length++
    return length
  })
  const longest = Math.max(0, ...lengths)
  const index = lengths.indexOf(longest)
  return longest > 0 && index === lengths.lastIndexOf(longest) ? said[index] : undefined
}

/** Of a text that goes on after a cut: what it leaves out at its beginning is there. */
export function withoutLeftOut(more: string): string {
  const [first = '', ...rest] = more.trimStart().split('\n')
  return isLeftOutCode(first) || isPlaceholder(first) ? rest.join('\n') : more
}

const linesOf = (text: string): string[] => text.split(/\r?\n/)
const trimmedLines = (text: string): string[] => linesOf(text).map(line => line.trim())
