/** By team: a goal that waits for the user's word before it begins. The next message ends that, and no restart does. */
import type { Common, Log } from '../../system/common'
import { ScopedRecord } from '../../system/scoped-record'
import { errorText } from '../../system/util'
import type { Goal } from './round'

export interface HeldGoal extends Goal {
  /** What the pre-review has found. */
  problem?: string
}

type Held = Readonly<Record<string, HeldGoal>>

export class HeldGoals {
  private readonly _record: ScopedRecord<Held>

  constructor(
    common: Common,
    private readonly _log: Log,
  ) {
    this._record = new ScopedRecord<Held>(common, 'teamheld', { open: stored => ({ ...stored }), stored: held => held })
  }

  get(teamId: string): HeldGoal | undefined {
    return this._record.value[teamId]
  }

  has(teamId: string): boolean {
    return this.get(teamId) !== undefined
  }

  set(teamId: string, goal: HeldGoal): void {
    this._save({ ...this._record.value, [teamId]: goal })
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
