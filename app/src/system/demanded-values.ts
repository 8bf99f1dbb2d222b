/** What a schema demands of values. A call that lacks some of it doesn't leave, whatever its service would make of it. */
import { fieldsOf, isRecord, listIn } from '../shared/json'
import { isEmptyFor, type Schema } from './declared-values'

/**
 * Fails with the names of what is missing. What has a usual value gets that. What its records and lists must hold only the
 * service knows: which of several forms is meant, a schema doesn't say.
 */
export function withDemanded({ properties, required }: Schema, values: Schema): Schema {
  const members = { ...values }
  const missing = listIn(required)
    .map(String)
    .filter(name => {
      const declared = fieldsOf(properties)[name]
      // What isn't described nobody can send.
      if (!isRecord(declared) || !isEmptyFor(members[name], declared)) return false
      if (declared.default !== undefined) members[name] = declared.default
      return declared.default === undefined
    })
  refuseWithout(missing)
  return members
}

export function refuseWithout(missing: readonly string[]): void {
  if (missing.length > 0) throw new Error(`缺少必填参数：${missing.join('、')}。这次调用没有发出`)
}
