/**
 * What the disk refuses to store is left to the next try. Until all is stored, the user is told with each of them, so that
 * it stands in the window.
 */
import type { Emit, Log } from '../../../system/common'
import { errorText } from '../../../system/util'

/** After this time a save that the disk has refused is tried again. */
export const RETRY_MS = 10_000

export class Refusals {
  private _toldAt = 0

  constructor(private readonly _deps: { log: Log; emit: Emit }) {}

  /** Answers whether the disk has taken it. */
  try(save: () => void): boolean {
    try {
      save()
      return true
    } catch (error) {
      return this._tell(error)
    }
  }

  async tryLater(save: () => Promise<void>): Promise<boolean> {
    try {
      await save()
      return true
    } catch (error) {
      return this._tell(error)
    }
  }

  /** All is stored. */
  end(): void {
    this._toldAt = 0
  }

  private _tell(error: unknown): false {
    const now = Date.now()
    // One try saves many records.
    if (now - this._toldAt < RETRY_MS / 2) return false
    const reason = errorText(error)
    if (this._toldAt === 0) this._deps.log(`[run] 任务记录保存失败：${reason}`)
    this._toldAt = now
    this._deps.emit('warning', { message: `${reason}。任务记录会自动重试保存，在此之前请不要关闭软件` })
    return false
  }
}
