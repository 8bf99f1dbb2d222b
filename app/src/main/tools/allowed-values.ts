/**
 * A call with a value that its service doesn't know doesn't leave: most services answer "no orders" to a state of their
 * caller's own making, and everybody believes it.
 */
import { textOrJson } from '../../shared/json'
import { isChoice, isDate } from '../../shared/service-descriptions'
import type { ToolParam, ToolRecord, ToolValues } from '../../shared/tools'

type Called = Pick<ToolRecord, 'params'> & Partial<Pick<ToolRecord, 'runtime'>>

/** As the description spells them. What is left empty isn't held against it. */
export function allowedValues({ params, runtime }: Called, given: ToolValues): ToolValues {
  const values = { ...given }
  for (const param of params) {
    const { name, options = [], required, type } = param
    const value = values[name]
    const isEmpty = textOrJson(value).trim() === ''
    if (isEmpty && options.length > 0 && !required && runtime === 'http') delete values[name]
    else if (Array.isArray(value)) values[name] = value.map(item => allowedValue(param, item))
    else if (type === 'array' && typeof value === 'string')
      for (const item of value.split(',')) allowedValue(param, item)
    else if (!isEmpty) values[name] = allowedValue(param, value)
  }
  return values
}

function allowedValue(param: ToolParam, value: unknown): unknown {
  const { name, options = [], type } = param
  const said = textOrJson(value).trim()
  const refuse = (wanted: string): never => {
    throw new Error(`参数「${name}」${wanted}，收到的是「${said.slice(0, 100)}」。这次调用没有发出`)
  }
  if (isDate(param) && !/\d/.test(said)) refuse('要填日期（如 2026-12-31）')
  // What the description gives as the usual value is one, too.
  if (!isChoice(param) || said === textOrJson(param.default)) return value
  const isMeant = (option: string) => (type === 'number' ? Number(option) === Number(said) : option === said)
  const meant = options.find(isMeant) ?? options.find(option => option.toLowerCase() === said.toLowerCase())
  return meant === undefined ? refuse(`只能填「${options.join(' / ')}」`) : typeof value === 'string' ? meant : value
}
