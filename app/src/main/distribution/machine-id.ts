import type { Common } from '../../system/common'
import { uuid } from '../../system/util'

const RECORD = 'machine-id'

/** What the relay knows this computer by. It is made at its first use, and says nothing about the machine. */
export function machineId({ storeRead, storeWrite, secretProtector }: Common): string {
  const stored = storeRead<{ id?: string }>(secretProtector(), RECORD, {}).id
  if (stored) return stored
  const id = uuid()
  storeWrite(secretProtector(), RECORD, { id })
  return id
}
