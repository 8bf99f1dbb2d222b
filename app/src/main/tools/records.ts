/** How a definition becomes a record, and how a tool gets the name by which models call it. */
import type { ToolDefinition, ToolRecord } from '../../shared/tools'
import { asText, trimmed, uuid } from '../../system/util'
import { DEFAULT_ENTRY, type ValidDefinition } from './validation'

/** Code that says this, in either language, is still the placeholder of an imported declaration. */
export const STUB_MARKS = ['只导入了声明', 'Only its declaration was imported'] as const

/**
 * "Weather Query" becomes "weather_query". A name without Latin letters or digits shrinks to a
 * single "_", which is then trimmed away, and the fallback steps in.
 */
export const slugAscii = (name: string, fallback = ''): string =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_|_$/g, '')
    .slice(0, 24) || fallback

const tailOf = (id: string): string => id.replace(/[^A-Za-z0-9]/g, '').slice(-4)

/**
 * The stored name wins, so renaming a tool doesn't change what models call. Without one it is made
 * from name and id, such as tool_5_ab12.
 */
export const functionNameOf = ({ id, name, fnName }: Pick<ToolRecord, 'id' | 'name' | 'fnName'>): string =>
  fnName || ['tool', slugAscii(name, 'tool'), tailOf(id)].filter(Boolean).join('_')

function freeFunctionName(name: string, id: string, registry: readonly ToolRecord[]): string {
  // A purely Chinese name gets "t" and the last four letters or digits of the id instead.
  const base = `tool_${slugAscii(name, `t${tailOf(id) || 'x'}`)}`
  // The tool itself is left out, or it would be in its own way. Others count by their computed
  // name too if none is stored.
  const taken = new Set(registry.filter(other => other.id !== id).map(functionNameOf))
  let candidate = base
  for (let count = 2; taken.has(candidate); count++) candidate = `${base}_${count}`
  return candidate
}

/**
 * For most members what was given comes first, then the old record, then a default. Id, function
 * name, counts and creation time are kept from the old record.
 */
export function recordOf(
  given: ToolDefinition,
  valid: ValidDefinition,
  old: ToolRecord | undefined,
  registry: readonly ToolRecord[],
): ToolRecord {
  const { name, desc, runtime, params, returns, timeoutMs } = valid
  const id = old?.id ?? `tol_${uuid().replaceAll('-', '').slice(0, 12)}`
  // New code is judged by its marks; a save without code keeps the earlier verdict. It only
  // matters for the node runtime, and only if the definition doesn't say needsImpl itself.
  const isStub = trimmed(valid.code) ? STUB_MARKS.some(mark => valid.code!.includes(mark)) : old?.needsImpl
  const now = Date.now()
  return {
    id,
    name,
    desc,
    runtime,
    params,
    returns,
    timeoutMs,
    entry: valid.entry || old?.entry || DEFAULT_ENTRY,
    fnName: old?.fnName || freeFunctionName(name, id, registry),
    kind: given.kind || old?.kind || 'builtin',
    source: given.source || old?.source || 'platform',
    http: valid.http ?? old?.http ?? null,
    mcp: valid.mcp ?? old?.mcp ?? null,
    version: given.version || old?.version || '1.0.0',
    needsImpl: Boolean(given.needsImpl ?? (runtime === 'node' && isStub)),
    enabled: Boolean(given.enabled ?? old?.enabled !== false),
    calls: old?.calls ?? 0,
    lastCallAt: old?.lastCallAt ?? 0,
    createdAt: old?.createdAt ?? now,
    updatedAt: now,
    note: asText(given.note || old?.note).slice(0, 1000),
  }
}
