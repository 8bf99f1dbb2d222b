/** Which lines of a Markdown text are code, and which are fences around it or around the text itself. */

export interface Fences {
  code: Set<number>
  marks: Set<number>
}

interface Fence {
  at: number
  language: string
}

/** Of a line without the blanks around it. */
const FENCE = /^`{3,}([^`]*)$/
/** Told to write Markdown, models like to put all of it into a fence. */
const WRAPS = /^(?:markdown|md)$/i

export function fencesIn(lines: readonly string[]): Fences {
  const found = lines.flatMap((line, at): Fence | [] => {
    const language = FENCE.exec(line.trim())?.[1]?.trim()
    return language === undefined ? [] : { at, language }
  })
  const fences: Fences = { code: new Set(), marks: new Set() }
  if (wrapsAll(lines, found)) for (const fence of [found.shift()!, found.pop()!]) fences.marks.add(fence.at)
  let isWrapped = false
  for (let index = 0; index < found.length; index++) {
    const { at, language } = found[index]!
    const next = found[index + 1]
    const isEnd: boolean = isWrapped && !language && (!next || WRAPS.test(next.language))
    if (WRAPS.test(language) || isEnd) {
      fences.marks.add(at)
      isWrapped = !isEnd
      continue
    }
    while (found[index + 1]?.language) index++
    const closing = found[++index]
    // A fence that nothing closes is a slip. What follows is no code.
    if (!closing) break
    fences.marks.add(at).add(closing.at)
    for (let line = at + 1; line < closing.at; line++) fences.code.add(line)
  }
  return fences
}

function wrapsAll(lines: readonly string[], found: Fence[]): boolean {
  const [first, second] = found
  const last = found.at(-1)
  if (!first || !last || first === last || !/^(?:|text|markdown|md)$/i.test(first.language)) return false
  const isOutside = (line: string, at: number) => line.trim() !== '' && (at < first.at || at > last.at)
  return !last.language && (second === last || second!.language !== '') && !lines.some(isOutside)
}
