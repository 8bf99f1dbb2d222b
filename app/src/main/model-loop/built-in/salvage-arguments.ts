/** Of a call that breaks off, most often at the model's length limit, what a text can still be saved by. */
import type { JsonObject } from '../../../system/model-replies'
import { CONTENT_NAMES, PATH_NAMES } from './arguments'
import type { ToolArguments } from './context'

const FIELDS = { path: PATH_NAMES, content: CONTENT_NAMES, script: ['script', 'script_path', 'scriptPath'] }

/** The fields found, marked with `__salvaged`; an empty object when there are none. */
export function salvageToolArgs(cut: JsonObject): ToolArguments {
  const given = new Map(Object.entries(cut).map(([name, value]) => [name.toLowerCase(), value]))
  const found: ToolArguments = {}
  for (const [field, names] of Object.entries(FIELDS)) {
    const value = names.map(name => given.get(name.toLowerCase())).find(each => typeof each === 'string' && each !== '')
    if (value) found[field] = value
  }
  const appends = [given.get('append'), given.get('mode')]
  if (appends.some(value => value === true || /^(?:true|append)$/i.test(String(value)))) found.append = true
  return Object.keys(found).length > 0 ? { ...found, __salvaged: true } : {}
}
