/** The skills that models have written here, so that one is found again which nobody has installed yet. */
import { join } from 'node:path'
import type { DevelopedSkill } from '../../shared/skills/development'
import type { Common } from '../../system/common'
import { samePath } from '../../system/paths'
import { listForm, ScopedRecord } from '../../system/scoped-record'
import { existsInTime } from '../../system/silent-disks'
import { SKILL_FILE } from './folders'

const PATIENCE_MS = 1000

export class DevelopedSkills {
  private readonly _record: ScopedRecord<readonly DevelopedSkill[]>

  constructor(common: Common) {
    this._record = new ScopedRecord(common, 'skills-developed', listForm('skills'))
  }

  /** The newest first; only those that are still there. */
  async waiting(): Promise<DevelopedSkill[]> {
    const waiting = this._record.value.filter(({ isWaiting }) => isWaiting)
    // A folder may lie on a server that hangs.
    const there = await Promise.all(waiting.map(({ dir }) => existsInTime(join(dir, SKILL_FILE), PATIENCE_MS)))
    return waiting
      .filter((_skill, index) => there[index] !== false)
      .sort((one, other) => other.finishedAt - one.finishedAt)
  }

  in(dir: string): DevelopedSkill | undefined {
    return this._record.value.find(skill => samePath(skill.dir, dir))
  }

  note(skill: DevelopedSkill): void {
    this._record.save([...this._others(skill.dir), skill])
  }

  markInstalled(dir: string): void {
    const skill = this.in(dir)
    if (skill?.isWaiting) this.note({ ...skill, isWaiting: false })
  }

  /** Its files stay. */
  forget(dir: string): void {
    if (this.in(dir)) this._record.save(this._others(dir))
  }

  private _others(dir: string): DevelopedSkill[] {
    return this._record.value.filter(skill => !samePath(skill.dir, dir))
  }
}
