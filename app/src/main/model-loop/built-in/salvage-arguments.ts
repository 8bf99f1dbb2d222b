/**
 * Picks arguments out of a tool call whose text is no valid JSON: most often it was cut off at the model's length
 * limit, or the content holds raw line breaks.
 */
import { CONTENT_NAMES, PATH_NAMES } from './arguments'
import type { ToolArguments } from './context'

const FIELDS = { path: PATH_NAMES, content: CONTENT_NAMES, script: ['script', 'script_path', 'scriptPath'] }

const APPEND = /"(?:append|mode)"\s*:\s*(?:true\b|"append")/i
const CONTROL_ESCAPES: Record<string, string> = { n: '\n', t: '\t', r: '\r' }

/** The fields found, marked with `__salvaged`; an empty object when there are none. */
export function salvageToolArgs(text: string): ToolArguments {
  const found: ToolArguments = {}
  for (const [field, names] of Object.entries(FIELDS)) {
    const value = names.map(name => stringNamed(text, name)).find(Boolean)
    if (value) found[field] = value
  }
  if (APPEND.test(text)) found.append = true
  return Object.keys(found).length > 0 ? { ...found, __salvaged: true } : {}
}

function stringNamed(text: string, name: string): string {
  const opening = new RegExp(`"${name}"\\s*:\\s*"`, 'i').exec(text)
  return opening ? readString(text, opening.index + opening[0].length) : ''
}

/** Reads up to the closing quote or, where the text was cut, to its end. Half an escape at the end counts for nothing. */
function readString(text: string, start: number): string {
  const pieces = /\\(?:u[\da-fA-F]{0,3})?$|\\u([\da-fA-F]{4})|\\([\s\S])|"|[^\\"]+/y
  pieces.lastIndex = start
  let value = ''
  for (let match = pieces.exec(text); match && match[0] !== '"'; match = pieces.exec(text)) {
    const [piece, code, escaped] = match
    if (code) value += String.fromCharCode(Number.parseInt(code, 16))
    else if (escaped) value += CONTROL_ESCAPES[escaped] ?? escaped
    else if (!piece.startsWith('\\')) value += piece
  }
  return value
}
