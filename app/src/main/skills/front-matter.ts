/**
 * The lines at the head of a `SKILL.md` that name and describe the skill. They are YAML, as other tools write them.
 * People write them by hand too, with colons and quotes where YAML takes none: what it refuses is read as it stands.
 */

import { isMap, isScalar, parseDocument, stringify } from 'yaml'
import { isSkillName } from '../../shared/skills'

export interface FrontMatter {
  name: string
  description: string
  [key: string]: string
}

/** The block lies between a first line of hyphens and the next line that begins with them. */
const BLOCK = /^---[ \t]*\r?\n((?:(?!---)[^\n]*\n)*)(?=---)/

/** Nothing when the text doesn't say what the skill is called and what it does. */
export function parseSkillFrontmatter(text: string): FrontMatter | null {
  const found = claimsOf(text)
  return found.name && found.description && isSkillName(found.name) ? (found as FrontMatter) : null
}

/** What a text says of its skill, valid or not. */
export function claimsOf(text: string): Partial<FrontMatter> {
  const pairs = (entriesOf(withoutMark(text)) ?? []).map(pairOf)
  return Object.fromEntries(pairs.filter(([key, value]) => key && value))
}

/** The text with another name, and with another description unless that is empty. */
export function updateFrontMatter(text: string, name: string, description: string): string {
  const plain = withoutMark(text)
  const entries = entriesOf(plain)
  const line = oneLine(description)
  if (!entries) return [...headOf({ name, ...(line && { description: line }) }), '', plain].join('\n')
  setValue(entries, 'name', name, 0)
  if (line) setValue(entries, 'description', line, entries.length)
  const rest = plain.slice(BLOCK.exec(plain)![0].length)
  return ['---', ...entries, rest].join('\n')
}

/** The lines at the head, with those of hyphens, and what stands below them. */
export function partsOf(text: string): [head: string, body: string] {
  const [block] = BLOCK.exec(text) ?? []
  if (block === undefined) return ['', text]
  const end = text.indexOf('\n', block.length)
  return end < 0 ? [text, ''] : [text.slice(0, end + 1), text.slice(end + 1)]
}

/** The lines for a new `SKILL.md`. */
export const headOf = (values: Record<string, string>): string[] => [
  '---',
  ...Object.entries(values).map(([key, value]) => lineOf(key, oneLine(value))),
  '---',
]

/** In quotes wherever a tool would read something else without them. */
const lineOf = (key: string, value: string): string => `${key}: ${stringify(value, { lineWidth: 0 }).trimEnd()}`

const withoutMark = (text: string): string => text.replace(/^\uFEFF/, '')

const oneLine = (text: string): string => text.replace(/(?<!\s)\s*[\r\n]\s*/g, ' ').trim()

const indentOf = (line: string): number => line.search(/\S/)

/** Each key with all that belongs to it: the lines that are indented further, and blank ones among them. */
function entriesOf(text: string): string[] | undefined {
  const lines = BLOCK.exec(text)?.[1]?.split(/\r?\n/).slice(0, -1)
  if (!lines) return undefined
  const entries: string[][] = []
  for (const line of lines) {
    const entry = entries.at(-1)
    if (entry && (!line.trim() || indentOf(line) > indentOf(entry[0]!))) entry.push(line)
    else entries.push([line])
  }
  return entries.map(entry => entry.join('\n'))
}

/** Nobody asks for other keys, and most values are plain. With hundreds of skills, that makes the start quicker. */
const NEEDS_YAML = /^\s*["']?(?:name|description)\b(?!: [\p{L}\p{N}](?:(?!: | #|:$)[^\n])*$)/u

function pairOf(entry: string): [key: string, value: string] {
  const [key, value] = (NEEDS_YAML.test(entry) && yamlPair(entry)) || plainPair(entry)
  return [key, oneLine(value)]
}

/** Nothing when YAML refuses the entry, or finds more in it than a text. */
function yamlPair(entry: string): [key: string, value: string] | undefined {
  // With its usual schema, YAML takes the version 1.10 for a number.
  const { contents, errors, warnings } = parseDocument(entry, { schema: 'failsafe' })
  const [pair] = errors.length + warnings.length === 0 && isMap(contents) ? contents.items : []
  return isScalar(pair?.key) && isScalar(pair.value) ? [String(pair.key.value), String(pair.value.value)] : undefined
}

function plainPair(entry: string): [key: string, value: string] {
  const colon = entry.indexOf(':')
  if (colon < 0) return ['', '']
  const value = entry.slice(colon + 1).trim()
  return [entry.slice(0, colon).trim(), /^(["'])[\s\S]*\1$/.test(value) ? value.slice(1, -1) : value]
}

/** Changes the entry that counts, which is the last one with this key, or adds one. */
function setValue(entries: string[], key: string, value: string, place: number): void {
  const index = entries.findLastIndex(entry => pairOf(entry)[0] === key)
  if (index < 0) entries.splice(place, 0, lineOf(key, value))
  else entries[index] = lineOf(key, value)
}
