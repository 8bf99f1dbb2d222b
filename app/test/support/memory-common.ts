/**
 * The bundle that every data service is given, kept in memory.
 * Records pass through JSON as they do on disk, so a test sees what a restart would.
 */
import { type Common, GUEST_SCOPE } from '../../src/system/common'

export interface MemoryCommon extends Common {
  records: Map<string, string>
  scope: string
}

export function memoryCommon(): MemoryCommon {
  const records = new Map<string, string>()
  const common: MemoryCommon = {
    records,
    scope: GUEST_SCOPE,
    storeRead: (_protector, name, fallback) => JSON.parse(records.get(name) ?? 'null') ?? fallback,
    storeWrite: (_protector, name, record) => void records.set(name, JSON.stringify(record)),
    storeWriteLater: async (protector, name, record) => common.storeWrite(protector, name, record),
    storeRemove: name => void records.delete(name),
    storeIsRefused: () => false,
    secretProtector: () => ({ seal: text => Buffer.from(text), unseal: sealed => sealed.toString() }),
    getScope: () => common.scope,
  }
  return common
}
