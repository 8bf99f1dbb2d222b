/** What every data service is given: the record store, the user's secret protector and the current scope. */
import type { EventName, PushedEvents } from '../shared/events'

/** Seals a short text so that only this user on this machine can open it again. */
export interface SecretProtector {
  seal(text: string): Buffer
  unseal(sealed: Buffer): string
}

export interface Common {
  storeRead<T>(protector: SecretProtector, name: string, fallback: T): T
  storeWrite(protector: SecretProtector, name: string, record: unknown): void
  /** For saves that nobody waits for: the disk is waited for beside the event loop. */
  storeWriteLater(protector: SecretProtector, name: string, record: unknown): Promise<void>
  storeRemove(name: string): void
  /** Whether the last answer was a fallback for a record that can't be read now. Until it is read, it can't be written. */
  storeIsRefused(name: string): boolean
  secretProtector(): SecretProtector
  /** The scope name at the moment of the call; `ScopedRecord` follows it. */
  getScope(): string
}

export const GUEST_SCOPE = '__guest__'

export type Log = (message: string) => void

/** Sends an event to the page; dropped while there is no window. */
export type Emit = <Name extends EventName>(event: Name, payload: PushedEvents[Name]) => void
