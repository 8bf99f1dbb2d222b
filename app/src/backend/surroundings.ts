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

/** Read afresh each time: a script that the user no longer lets through must stop at once. */
export function readSettings({ userDataDir, protector }: Surroundings): Partial<Settings> {
  return new SecureStore(userDataDir).read<Partial<Settings>>(protector, 'settings', {})
}
