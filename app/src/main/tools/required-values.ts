/**
 * A call without something that it needs doesn't leave: a deletion without its number may well delete everything, and what
 * a service makes of half an order nobody knows.
 */
import { fieldsOf } from '../../shared/json'
import {
  type HttpBinding,
  outsideName,
  type ParamPlace,
  type ToolParam,
  type ToolRecord,
  type ToolValues,
} from '../../shared/tools'
import { isEmptyFor, type Schema } from '../../system/declared-values'
import { refuseWiderByPlugin, refuseWithEmpty, saysNothing, takesOne } from '../../system/deletions'
import { refuseWithout } from '../../system/demanded-values'

/** Where a value goes of which no document has said it. */
export function usualPlace({ path, method, bodyType }: HttpBinding, names: readonly string[]): ParamPlace {
  if (names.some(name => path.includes(`{${name}}`))) return 'path'
  const takesBody = bodyType === undefined ? method !== 'GET' && method !== 'DELETE' : bodyType || method === 'POST'
  return takesBody ? 'field' : 'query'
}

type Called = Pick<ToolRecord, 'params'> & Partial<Pick<ToolRecord, 'runtime' | 'http' | 'mcp'>>

const placeOf = (param: ToolParam, { runtime, http }: Called): ParamPlace =>
  runtime === 'http' && http ? (param.place ?? usualPlace(http, [param.name, outsideName(param)])) : 'body'

/** The values of a call, with the usual one of what it lacks. Fails with the names of what is still missing. */
export function withRequired(tool: Called, schema: Schema, given: ToolValues): ToolValues {
  const values = { ...given }
  const isMissing = (param: ToolParam) => {
    const value = values[param.name]
    const place = placeOf(param, tool)
    if (place !== 'body' && place !== 'field') return saysNothing(value)
    return (
      isEmptyFor(value, fieldsOf(fieldsOf(schema.properties)[param.name])) ||
      (param.isFile === true && saysNothing(value))
    )
  }
  const missing = tool.params.filter(param => {
    const { name, required, default: usual = '' } = param
    if (!required || !isMissing(param)) return false
    if (usual !== '') values[name] = usual
    return isMissing(param)
  })
  refuseWithout(missing.map(({ name, orig = name }) => (orig === name ? name : `${name}（${orig}）`)))
  return values
}

const namesOf = (all: readonly { name: string }[]): string => all.map(({ name }) => name).join('、')

/** Fails for a deletion that would take more than was meant. */
export function refuseWiderDeletion(tool: Called, given: ToolValues): void {
  const { runtime, http, mcp, params } = tool
  if (runtime === 'mcp' && mcp) refuseWiderByPlugin(mcp.toolName, given)
  if (runtime !== 'http' || http?.method !== 'DELETE') return
  if (takesOne(http.path)) return
  const said = Object.entries(given).map(([name, value]) => {
    const param = params.find(param => param.name === name)
    return { name, value, param, isKnown: param !== undefined || http.path.includes(`{${name}}`) }
  })
  const ignored = said.filter(({ value, isKnown }) => params.length > 0 && !isKnown && !saysNothing(value))
  if (ignored.length > 0) {
    throw new Error(
      `这个工具没有参数「${namesOf(ignored)}」，只有「${namesOf(params)}」。没有它的限定，删除的会比想要的多，所以这次调用没有发出`,
    )
  }
  const empty = said.filter(({ param, value }) => {
    if (!param) return saysNothing(value)
    const narrows = !['header', 'cookie'].includes(placeOf(param, tool))
    // What is required has its own rule, and may have a usual value.
    return narrows && !param.required && saysNothing(value)
  })
  refuseWithEmpty(empty.map(({ name }) => name))
}
