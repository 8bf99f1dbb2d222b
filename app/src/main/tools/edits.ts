/**
 * A tool may change while its dialog is open: people write a new token into `tool.json`. What the dialog sends back is held
 * against what it showed, and only where the two differ has its user changed something.
 */
import { isDeepStrictEqual } from 'node:util'
import { isRecord } from '../../shared/json'
import { outsideName, type ToolDefinition, type ToolParam, type ToolRecord } from '../../shared/tools'
import { trimmed } from '../../system/util'

export function withEditsSince({ opened, ...definition }: ToolDefinition, now: ToolRecord | undefined): ToolDefinition {
  if (!opened || !now) return definition
  const [shown, present] = [new Map(Object.entries(opened)), new Map(Object.entries(now))]
  const members = Object.entries(definition).map(([name, typed]) => [
    name,
    present.has(name) ? bothChanges(shown.get(name), typed, present.get(name)) : typed,
  ])
  return Object.fromEntries(members)
}

function bothChanges(shown: unknown, typed: unknown, now: unknown): unknown {
  if (isDeepStrictEqual(shown, typed)) return now
  if (Array.isArray(shown) && Array.isArray(typed) && Array.isArray(now)) {
    const hasGrown = [shown, now].some(({ length }) => length !== typed.length)
    return hasGrown ? typed : typed.map((item, index) => bothChanges(shown[index], item, now[index]))
  }
  if (!isRecord(shown) || !isRecord(typed) || !isRecord(now)) return typed
  const names = [...new Set([...Object.keys(typed), ...Object.keys(now)])]
  const members = names.map(name => [name, bothChanges(shown[name], typed[name], now[name])])
  return Object.fromEntries(members.filter(([, value]) => value !== undefined))
}

export type Renamed = ReadonlyMap<string, string>
type Params = readonly Pick<ToolParam, 'name'>[]

/** One that stands where the old one stood is the same under another name, as long as none came or went. */
export function renamedParams(before: Params, after: Params): Renamed {
  const has = (params: Params, wanted: string) => params.some(({ name }) => name === wanted)
  const pairs = before.flatMap(({ name }, index): [string, string][] => {
    const now = after[index]?.name
    return now && !has(after, name) && !has(before, now) ? [[name, now]] : []
  })
  return new Map(before.length === after.length ? pairs : [])
}

/**
 * What a service or a plug-in is told stays the same when its tool's parameter gets another name. Whoever gives the outside
 * name too may change that.
 */
export function withOutsideNames(definition: ToolDefinition, now: ToolRecord | undefined): ToolDefinition {
  const { params } = definition
  const isImported = now?.source === 'import-mcp' || now?.source === 'import-http'
  if (!isImported || !Array.isArray(params)) return definition
  const renamed = renamedParams(
    now.params,
    params.map(param => ({ name: trimmed(param?.name) })),
  )
  const named = params.map(param => {
    const before = now.params.find(({ name }) => renamed.get(name) === trimmed(param?.name))
    return before && param.orig === undefined ? { ...param, orig: outsideName(before) } : param
  })
  return { ...definition, params: named }
}
