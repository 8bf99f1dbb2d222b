/** A new version of a script from which its model has left out what was to stay, with or without a word about it. */
import { isLeftOutCode, SAYS_SAME } from './revision/placeholders'

/** A comment may say it of the line above. */
const ABOUT_ABOVE = /^(?:同[上前]|same(?: as (?:above|before))?|unchanged|不变)?$/i
const MARKED = /^[^\p{L}\p{N}]*(?:…|\.{3}|[（(【[])/u

/**
 * Nothing where the place of what is missing isn't plain. Only lines that the old script has, word by word, tell one.
 * What a script in JavaScript calls and doesn't define is for its parser to tell: `lostNames`.
 */
export function wholeCode(version: string, old: string, isJavaScript = false): string | undefined {
  if (!old.trim()) return version
  const before = linesOf(old)
  const lines = linesOf(version)
  const known = new Set(before.map(line => line.trim()))
  // Some leave out the comment's mark, too.
  const statements = new Set(linesOf(version.replace(COMMENT, '')).filter(line => /^\S/.test(line)))
  const mayLack = version.length < old.length || lacksParts(version, old, isJavaScript)
  const isLeftOut = (line: string) =>
    (isLeftOutCode(line) || (statements.has(line) && isLeftOutCode(`# ${line}`))) &&
    !known.has(line.trim()) &&
    (mayLack || !ABOUT_ABOVE.test(line.replace(/[^\p{L}]+/gu, ' ').trim()))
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
    if (from !== undefined && to !== undefined && before.length - from <= to)
      written.push(...before.slice(before.length - from, to))
    else if (mayLack || MARKED.test(lines[at]!)) return undefined
    else written.push(lines[at]!)
  }
  const whole = written.join('\n')
  return lacksParts(whole, old, isJavaScript) ? undefined : whole
}

/** Whether it calls what it doesn't define, says that this is as before, leaves a body empty, or has no work left to do. */
function lacksParts(version: string, old: string, isJavaScript: boolean): boolean {
  const now = definitionsIn(version)
  const isMissing = ([name, body]: [string, string]) => {
    const its = now.get(name)
    return body !== '' && (its === undefined ? isWanted(name, version, isJavaScript) : its === '')
  }
  return [...definitionsIn(old)].some(isMissing) || (onlyDefines(version) && !onlyDefines(old))
}

const DEFINITION = /^([ \t]*)(?:export )?(?:default )?(?:async )?(?:def|class|function\*?) +([\w$]+)(.*)$/gm
const COMMENT = /(['"]{3})[\s\S]*?(?:\1|$)|\/\*[\s\S]*?(?:\*\/|$)|(?:#|\/\/)[^\n]*/g

/** Functions and classes, each with what it does: nothing for a body of "pass", dots and comments. */
function definitionsIn(script: string): Map<string, string> {
  const code = script.replace(COMMENT, '')
  const definitions = Array.from(
    code.matchAll(DEFINITION),
    ({ 0: line, 1: indent = '', 2: name = '', 3: head = '', index }) => {
      const isInBraces = /\{\s*$/.test(head)
      const isBehind = (next: string) =>
        isInBraces ? next.startsWith(`${indent}}`) : /\S/.test(next) && !/^\s/.test(next.slice(indent.length))
      const behind = linesOf(code.slice(index + line.length + 1))
      const end = behind.findIndex(isBehind)
      const inLine = /[:{]\s*$/.test(head) ? '' : head.replace(/^[^:{]*/, '')
      const body = [inLine, ...behind.slice(0, end < 0 ? undefined : end)].join('\n')
      return [name, body.replace(/\bpass\b|[^\p{L}\p{N}]+/gu, '')] as const
    },
  )
  return new Map(definitions)
}

function isWanted(name: string, code: string, isJavaScript: boolean): boolean {
  const word = `(?<![\\w$.])${name.replaceAll('$', '\\$')}(?![\\w$])`
  const lines = linesOf(code).filter(line => new RegExp(word).test(line))
  const isKnown = lines.some(line =>
    new RegExp(`(?:import\\b.*|(?:as|const|let|var)\\b[^=(]*)${word}|^\\s*${word}\\s*(?:[=,]|$)`).test(line),
  )
  const calls = new RegExp(`${word}\\s*\\(`)
  return (
    !isKnown && lines.some(line => (!isJavaScript && calls.test(line.replace(COMMENT, ''))) || SAYS_SAME.test(line))
  )
}

const DEFINES = /^(?:[@)\]}'"]|(?:from|import|export|def|class|async|function|const|let|var)\b|[\w.$]+\s*=(?!=)|\s|$)/

/** Not everybody indents what stands in braces. */
const onlyDefines = (code: string): boolean =>
  linesOf(code.replace(COMMENT, '').replace(/\{[ \t]*\n[\s\S]*?(?:\n\}|$)/g, '')).every(line => DEFINES.test(line))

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

const linesOf = (text: string): string[] => text.split(/\r?\n/)
