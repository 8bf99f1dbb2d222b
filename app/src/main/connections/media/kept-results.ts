/**
 * Results that are paid for and belong to no task, as the bench's. Whatever ends the page that waits for one, the next
 * page fetches it.
 */

import { isDeepStrictEqual } from 'node:util'
import type { AwaitedResult, KeptResult } from '../../../shared/connections/media'
import { listOf } from '../../../shared/json'
import type { Common } from '../../../system/common'
import { ScopedRecord } from '../../../system/scoped-record'

export class KeptResults {
  private readonly _stored: ScopedRecord<KeptResult[]>

  constructor(common: Common) {
    this._stored = new ScopedRecord(common, 'media-results', {
      open: ({ results }: { results?: KeptResult[] }) => listOf(results),
      stored: results => ({ results }),
    })
  }

  get list(): readonly KeptResult[] {
    return this._stored.value
  }

  add(result: KeptResult): void {
    this._save([...this.list, result])
  }

  forget(awaited: AwaitedResult): void {
    this._save(this.list.filter(kept => !isDeepStrictEqual(kept.awaited, awaited)))
  }

  /** When the disk refuses, the result is still on its way to the page that has ordered it. */
  private _save(results: KeptResult[]): void {
    this._stored.saveLater(results).catch(() => {})
  }
}
