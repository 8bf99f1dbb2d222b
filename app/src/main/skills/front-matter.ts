/**
 * The lines at the head of a `SKILL.md` that name and describe the skill. They look like YAML but are simpler: one pair
 * of key and value per line. Only a description may go on in indented lines, as those of published skills do.
 */

import { isSkillName } from '../../shared/skills'

export interface FrontMatter {
  name: string
  description: string
  [key: string]: string
}

/** The block lies between a first line of hyphens and the next line that begins with them. */
const BLOCK = /^---\r?\n((?:(?!---)[^\n]*\n)*)(?=---)/

/** Nothing when the text doesn't say what the skill is called and what it does. */
export function parseSkillFrontmatter(text: string): FrontMatter | null {
  const pairs = linesOf(withoutMark(text))
    ?.map(pairOf)
    .filter(([key, value]) => key && value)
  const found = Object.fromEntries(pairs ?? [])
  return found.name && found.description && isSkillName(found.name) ? (found as FrontMatter) : null
}

/** The name that a text gives its skill, valid or not. */
export const claimedName = (text: string): string =>
  linesOf(withoutMark(text))
    ?.map(line =>
      /^\s*name:(.*)$/
        .exec(line)?.[1]
        ?.trim()
        .replace(/^["']|["']$/g, '')
        .trim(),
    )
    .find(Boolean) ?? ''

/** The text with another name, and with another description unless that is empty. */
export function updateFrontMatter(text: string, name: string, description: string): string {
  const plain = withoutMark(text)
  const lines = linesOf(plain)
  // A line break would end the line, and the rest would be lost.
  const oneLine = description.replace(/\s*[\r\n]+\s*/g, ' ').trim()
  if (!lines)
    return ['---', `name: ${name}`, ...(oneLine ? [`description: ${oneLine}`] : []), '---', '', plain].join('\n')
  setValue(lines, 'name', name, 0)
  if (oneLine) setValue(lines, 'description', oneLine, lines.length)
  const rest = plain.slice(BLOCK.exec(plain)![0].length)
  return ['---', ...lines, rest].join('\n')
}

const withoutMark = (text: string): string => text.replace(/^\uFEFF/, '')

const LONG_DESCRIPTION = /^([ \t]*)description[ \t]*:[ \t]*[|>][+-]?[ \t]*$/

/** A description of several lines counts as one. */
function linesOf(text: string): string[] | undefined {
  const rest = BLOCK.exec(text)?.[1]?.split(/\r?\n/).slice(0, -1)
  if (!rest) return undefined
  const lines: string[] = []
  for (let line = rest.shift(); line !== undefined; line = rest.shift()) {
    const indent = LONG_DESCRIPTION.exec(line)?.[1]?.length
    const end = indent === undefined ? 0 : rest.findIndex(next => next.trim() && next.search(/\S/) <= indent)
    lines.push([line, ...rest.splice(0, end < 0 ? rest.length : end)].join('\n'))
  }
  return lines
}

function pairOf(line: string): [key: string, value: string] {
  const [first = '', ...more] = line.split('\n')
  if (LONG_DESCRIPTION.test(first)) return ['description', more.flatMap(part => part.trim() || []).join(' ')]
  const colon = line.indexOf(':')
  if (colon < 0) return ['', '']
  const value = line.slice(colon + 1).trim()
  return [line.slice(0, colon).trim(), /^(["']).*\1$/.test(value) ? value.slice(1, -1) : value]
}

/** Changes the line that counts, which is the last one with this key, or adds one. */
function setValue(lines: string[], key: string, value: string, place: number): void {
  const index = lines.findLastIndex(line => pairOf(line)[0] === key)
  if (index < 0) lines.splice(place, 0, `${key}: ${value}`)
  else lines[index] = `${key}: ${value}`
}
