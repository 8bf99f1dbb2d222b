/**
 * Whoever has recorded a callback can send it again, and both services do so by themselves. It would adjust, or stop, the
 * round that it began. So each counts once, also after a restart, and only while it is fresh.
 */
import type { Common, Log } from '../../../system/common'
import { listForm, ScopedRecord } from '../../../system/scoped-record'
import { errorText } from '../../../system/util'

const FRESH_MS = 30 * 60_000
/** Far more than arrive while one is fresh. */
const REMEMBERED = 2000

/** Clocks differ, so it may also seem to come from the future. */
export const isFresh = (sentAt: number): boolean => Math.abs(Date.now() - sentAt) <= FRESH_MS

export class TakenCallbacks {
  /** The oldest first. */
  private readonly _taken: ScopedRecord<readonly string[]>

  constructor(
    common: Common,
    private readonly _log: Log,
  ) {
    this._taken = new ScopedRecord(common, 'bridge-taken', listForm('ids'))
  }

  /** Answers whether none of the marks by which a callback is known was there before. */
  take(channelId: string, marks: readonly string[]): boolean {
    const ids = marks.filter(Boolean).map(mark => `${channelId} ${mark}`)
    const taken = this._taken.value
    if (ids.some(id => taken.includes(id))) return false
    if (ids.length === 0) return true
    this._taken
      .saveLater([...taken, ...ids].slice(-REMEMBERED))
      .catch(error => this._log(`回调记录未能保存: ${errorText(error)}`))
    return true
  }
}
