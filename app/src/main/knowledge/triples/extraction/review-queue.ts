/**
 * Which extracted triples a person has looked at: a file for each base, beside the store. Jobs and reviews take turns,
 * and each works on what the file holds at that moment, so that neither undoes the other.
 */
import { join } from 'node:path'
import { listIn, recordIn } from '../../../../shared/json'
import type { ReviewAction, ReviewItem, ReviewStatus } from '../../../../shared/knowledge/triples'
import type { Log } from '../../../../system/common'
import { textToChange } from '../../../../system/patient-reading'
import { asText, errorText, trimmed } from '../../../../system/util'
import { writeJsonFile } from '../../../../system/whole-files'
import type { TavrinService } from '..'
import type { Input } from '../store/records'

const MOST_ITEMS = 5000
/**
 * Well below `MOST_ITEMS`, so that a full queue isn't cut again at each append: 5001 items become
 * 4000, and the next cut comes after 1001 more. The oldest go first, whatever their status.
 */
const KEPT_ITEMS = 4000
const MOST_LISTED = 500

export type ReviewPatch = Input<'s' | 'p' | 'o' | 'lit' | 'note'>

interface Queue {
  kbId: string
  kbName: string
  updatedAt: number
  /** Oldest first. */
  items: ReviewItem[]
}

export class ReviewQueues {
  /**
   * The end of the line in which changes wait. It is shared by all bases.
   */
  private _lastChange: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly _tavrin: Pick<TavrinService, 'rootDir' | 'updateTriple' | 'removeTriple'>,
    private readonly _log: Log,
  ) {}

  list(kbId: string, wanted: ReviewStatus | 'all' = 'pending') {
    const { kbName, updatedAt, items } = this._read(kbId)
    const having = (status: string) => items.filter(item => status === 'all' || item.status === status)
    const counts = {
      pending: having('pending').length,
      approved: having('approved').length,
      deleted: having('deleted').length,
    }
    // The counts and the total cover the whole queue, even where only the newest 500 are listed.
    return { kbId, kbName, updatedAt, counts, total: items.length, items: having(wanted).slice(-MOST_LISTED).reverse() }
  }

  append(kbId: string, kbName: string, items: ReviewItem[]): Promise<void> {
    return this._change(kbId, queue => {
      queue.kbName = kbName
      queue.items.push(...items)
      if (queue.items.length > MOST_ITEMS) queue.items = queue.items.slice(-KEPT_ITEMS)
    })
  }

  /** Without ids it takes every pending item. One that fails stays pending. */
  async act(kbId: string, ids: string[], action: ReviewAction, patch: ReviewPatch) {
    let changed = 0
    const fails: { id: string; reason: string }[] = []
    await this._change(kbId, async queue => {
      // These are the queue's own objects, so a status set on one of them is written with the
      // queue.
      const pending = queue.items.filter(({ status }) => status === 'pending')
      if (action === 'clear') {
        queue.items = pending
        changed = 1
        return
      }
      // `approveAll` passes over the ids. An id that was already dealt with finds nothing, since
      // only pending items are looked at.
      for (const item of pending.filter(({ id }) => action === 'approveAll' || ids.length === 0 || ids.includes(id))) {
        try {
          if (await this._actOn(kbId, item, action, patch)) changed++
        } catch (error) {
          fails.push({ id: item.id, reason: errorText(error) })
        }
      }
    })
    return { ok: true, changed, fails, review: this.list(kbId) }
  }

  /** Answers whether it counts as a change. */
  private async _actOn(kbId: string, item: ReviewItem, action: ReviewAction, patch: ReviewPatch): Promise<boolean> {
    if (!['approve', 'approveAll', 'delete', 'update'].includes(action)) return false
    if (action === 'delete') await this._tavrin.removeTriple(kbId, item.tripleId)
    // An update without any new field still approves the item, but isn't counted as a change. The
    // store is changed before the status, so an error from it leaves the item pending.
    const isChange = action !== 'update' || (await this._update(kbId, item, patch))
    item.status = action === 'delete' ? 'deleted' : 'approved'
    item.checkedAt = Date.now()
    return isChange
  }

  private async _update(kbId: string, item: ReviewItem, patch: ReviewPatch): Promise<boolean> {
    const [s, p, o, lit] = [patch.s, patch.p, patch.o, patch.lit].map(trimmed)
    // Blank fields stay as they are. An object is either an entity or a value, so setting one
    // empties the other: `o` 南侧 gives `lit` '', and if both are given, `lit` wins.
    const fields = { ...(s && { s }), ...(p && { p }), ...(lit ? { o: '', lit } : o && { o, lit: '' }) }
    // An empty note is a change, a missing one isn't.
    if (Object.keys(fields).length === 0 && patch.note === undefined) return false
    await this._tavrin.updateTriple(kbId, item.tripleId, { ...fields, note: patch.note })
    Object.assign(item, fields)
    return true
  }

  /**
   * Reads, changes and writes the file as one turn. `work` must not await another `_change`, which
   * would wait for this one to end.
   */
  private _change(kbId: string, work: (queue: Queue) => void | Promise<void>): Promise<void> {
    const change = async () => {
      const queue = this._read(kbId)
      await work(queue)
      await writeJsonFile(this._fileOf(kbId), { ...queue, updatedAt: Date.now() }).catch(error =>
        this._log(`复核队列写入失败：${errorText(error)}`),
      )
    }
    // Goes on after a failed turn as well, or one error would block all later changes. The caller
    // still gets the error of its own turn.
    const done = this._lastChange.then(change, change)
    this._lastChange = done
    return done
  }

  private _read(kbId: string): Queue {
    const empty = { kbId, kbName: '', updatedAt: 0, items: [] }
    const queue = recordIn(textToChange(this._fileOf(kbId)) ?? '')
    // What the file lacks is filled from `empty`, so a base without a file has an empty queue.
    return { ...empty, ...queue, items: listIn(queue.items).filter(Boolean) as ReviewItem[] }
  }

  private _fileOf(kbId: string): string {
    // Other characters become `_`, so that an id such as a/b names a file in this folder,
    // a_b.json, and no subfolder.
    return join(this._tavrin.rootDir(), 'review', `${asText(kbId).replace(/[^\w.-]/g, '_')}.json`)
  }
}
