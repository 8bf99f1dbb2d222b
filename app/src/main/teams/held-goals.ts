/** By team: a goal that waits for the user's word before it begins. The next message ends that, and no restart does. */
import type { Common, Log } from '../../system/common'
import { ScopedRecord } from '../../system/scoped-record'
import { errorText } from '../../system/util'
import type { Goal } from './round'

export interface HeldGoal extends Goal {
  /** What the pre-review has found. */
  problem?: string
}

/** One that is still in its pre-review waits for nobody, and is kept for the case that the application ends. */
interface Kept extends HeldGoal {
  isInReview?: boolean
}

type Held = Readonly<Record<string, Kept>>

export class HeldGoals {
  private readonly _record: ScopedRecord<Held>

  constructor(
    common: Common,
    private readonly _log: Log,
  ) {
    this._record = new ScopedRecord<Held>(common, 'teamheld', { open: stored => ({ ...stored }), stored: held => held })
  }

  get(teamId: string): HeldGoal | undefined {
    const held = this._record.value[teamId]
    return held?.isInReview ? undefined : held
  }

  has(teamId: string): boolean {
    return this.get(teamId) !== undefined
  }

  set(teamId: string, goal: Kept): void {
    this._save({ ...this._record.value, [teamId]: goal })
  }

  /** The goal whose pre-review the last run hasn't ended. From now on it waits for the user. */
  takeCut(teamId: string): HeldGoal | undefined {
    const held = this._record.value[teamId]
    if (!held?.isInReview) return undefined
    this.set(teamId, { ...held, isInReview: false })
    return held
  }

  /** Answers whether there was one. */
  delete(teamId: string): boolean {
    const { [teamId]: held, ...others } = this._record.value
    if (held) this._save(others)
    return held !== undefined
  }

  private _save(held: Held): void {
    this._record.saveLater(held).catch(error => this._log(`待确认的任务保存失败: ${errorText(error)}`))
  }
}
