/** What the backend knows of the machine and of the platform's user. Nothing here writes to the platform's records. */
import type { Settings } from '../shared/settings'
import type { Log, SecretProtector } from '../system/common'
import { SecureStore } from '../system/storage'

export interface Surroundings {
  userDataDir: string
  /** Holds the skills. */
  home: string
  protector: SecretProtector
  log: Log
}

const refuse = () => {
  throw new Error('平台的数据只由平台自己写入')
}

/** Read afresh each time: a script that the user no longer lets through must stop at once. */
export function readSettings({ userDataDir, protector }: Surroundings): Partial<Settings> {
  // The store makes a key where none opens. This one can't seal any, so it never writes.
  const reader = { unseal: (sealed: Buffer) => protector.unseal(sealed), seal: refuse }
  return new SecureStore(userDataDir).read<Partial<Settings>>(reader, 'settings', {})
}
