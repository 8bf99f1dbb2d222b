/** Placeholders such as {{item.title}}, filled from the data of a run. */
import type { FlowValues } from '../../shared/flows'
import { textOrJson } from '../../shared/json'

export interface TemplateContext {
  inputs: FlowValues
  vars: FlowValues
  /** Item and number of the loop's round. */
  locals?: FlowValues
  last?: unknown
}

// The blanks around the name are trimmed afterwards: a pattern for them would take for ever on a long run of them.
const PLACEHOLDERS = /\{\{([^{}]+)\}\}/g
const WHOLE = /^\{\{([^{}]+)\}\}$/

/** The name, where the text is one placeholder and nothing else. */
export const wholeVar = (text: string): string | undefined => WHOLE.exec(text)?.[1]?.trim()

export const namesIn = (template: unknown): string[] =>
  [...textOrJson(template).matchAll(PLACEHOLDERS)].map(([, name]) => name!.trim())

/** The same text with other names in its placeholders. */
export const withNames = (text: string, rename: (name: string) => string): string =>
  text.replace(PLACEHOLDERS, (_, name: string) => `{{${rename(name.trim())}}}`)

export const headOf = (name: string): string => name.split(/[.[]/, 1)[0]!

/** A placeholder that stands alone gives its value with its type; everything else gives a text. */
export function fillTpl(template: unknown, context: TemplateContext): unknown {
  const text = textOrJson(template)
  const whole = wholeVar(text)
  const valueOfName = (name: string) => {
    const value = lookupPath(name, context)
    return value === undefined ? '' : value
  }
  if (whole !== undefined) return valueOfName(whole)
  return text.replace(PLACEHOLDERS, (_, name: string) => {
    const value = valueOfName(name)
    return value === null ? 'null' : textOrJson(value)
  })
}

export function lookupPath(given: string, context: TemplateContext): unknown {
  const name = given.trim()
  if (!name) return undefined
  if (name === 'last') return context.last
  const head = headOf(name)
  for (const place of [context.locals, context.vars, context.inputs, context]) {
    const value = pickPath(ownField(place, head), name.slice(head.length))
    if (value !== undefined) return value
  }
  return undefined
}

export const pickPath = (value: unknown, path: string | undefined): unknown =>
  textOrJson(path)
    .trim()
    .replace(/\[(\d+)\]/g, '.$1')
    .split('.')
    .filter(Boolean)
    .reduce(ownField, value)

/** Of a text or a list also its length, but nothing that every object inherits. */
export const ownField = (value: unknown, name: string): unknown =>
  value !== null && value !== undefined && Object.hasOwn(value, name) ? (value as FlowValues)[name] : undefined
