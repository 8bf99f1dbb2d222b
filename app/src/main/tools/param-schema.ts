/** What a tool declares of its parameters: to the models that call it, and for the values that it is handed. */
import { fieldsOf } from '../../shared/json'
import { isChoice } from '../../shared/service-descriptions'
import type { ToolParam, ToolRecord, ToolValues } from '../../shared/tools'
import { ANYTHING, declaredMembers, type Schema } from '../../system/declared-values'
import { inOrder } from '../connections/external/mcp/schema'
import { allowedValues } from './allowed-values'
import { normalizeType, typeIn } from './outside-params'
import { withRequired } from './required-values'

type Declaring = Pick<ToolRecord, 'params'> & Partial<Pick<ToolRecord, 'mcp' | 'http' | 'runtime' | 'source'>>

export function schemaOfParams({ params, mcp }: Declaring): Schema {
  const required = params.filter(param => param.required).map(({ name }) => name)
  const outside = fieldsOf(mcp?.inputSchema?.properties)
  return {
    type: 'object',
    properties: Object.fromEntries(
      params.map(param => [
        param.name,
        schemaOf(param, inOrder(fieldsOf(param.schema ?? outside[param.orig ?? param.name]))),
      ]),
    ),
    ...(required.length > 0 && { required }),
  }
}

/** "userId" for "user_id". A service would ignore it without a word, and answer for everybody. */
const isAlike = (name: string, given: string): boolean => lettersOf(name) === lettersOf(given)
const lettersOf = (name: string): string => name.replace(/[\s_$.-]/g, '').toLowerCase()

/** The values of a call, as the tool declares them. Fails where one is missing that it needs, or isn't allowed. */
export function declaredValues(tool: Declaring, given: ToolValues): ToolValues {
  const schema = schemaOfParams(tool)
  const values = withRequired(tool, schema, underOwnNames(tool.params, given))
  // What runs a skill's script takes its arguments as a text or as a list.
  if (tool.source === 'skill-script') return values
  return allowedValues(tool, declaredMembers(values, schema, 'script'))
}

/** Models use an interface's name too, having read it in a description. */
export function underOwnNames(params: readonly ToolParam[], given: ToolValues): ToolValues {
  const known = params.map(({ name }) => name)
  const nameOf = (key: string) => {
    if (known.includes(key)) return key
    const meant =
      params.find(({ orig }) => orig === key) ??
      params.find(({ name }) => !Object.hasOwn(given, name) && isAlike(name, key))
    return meant?.name ?? key
  }
  return Object.fromEntries(Object.entries(given).map(([key, value]) => [nameOf(key), value]))
}

/** The user may have given it another type than the one that it came with. */
function schemaOf({ name, orig, type, desc, options = [] }: ToolParam, known: Schema): Schema {
  // Of a long list only the beginning is known.
  const isPart = options.length > 0 && !isChoice({ options })
  const description = (desc || orig || name) + (isPart ? ` (${options.join(', ')}, …)` : '')
  // A plug-in's alternatives are shown as a text.
  const isAsItCame = type === 'string' || type === typeIn(known)
  if ((known.anyOf || known.oneOf) && isAsItCame) return { ...known, description }
  const details = normalizeType(known.type) === type ? known : {}
  // A yes or no has no other values, and those of a list stand in its items.
  const choices = type === 'number' ? options.map(Number).filter(Number.isFinite) : type === 'string' ? options : []
  const { enum: _values, ...said } = details
  return {
    ...said,
    type: details.type ?? type,
    ...(type === 'array' && { items: details.items ?? ANYTHING }),
    ...(type === 'object' && { properties: details.properties ?? {} }),
    description,
    ...(choices.length > 0 && !isPart && { enum: choices }),
  }
}
