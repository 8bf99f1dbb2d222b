/**
 * The user's tasks that are too many for the list. They have a record of their own, which is written only when one joins
 * or leaves them, and is read when somebody first asks for them.
 */
import { listOf } from '../../../shared/json'
import type { Common } from '../../../system/common'
import { ScopedRecord } from '../../../system/scoped-record'
import type { LiveTask } from '../records'
import { fromList, listEntry } from './stored-forms'

export class OldTasks {
  private readonly _record: ScopedRecord<readonly LiveTask[]>

  constructor(common: Common, scope: string) {
    this._record = new ScopedRecord({ ...common, getScope: () => scope }, 'oldtasks', {
      open: (stored: { tasks?: [] }) => listOf(stored.tasks).map(entry => fromList(entry, scope)),
      stored: tasks => ({ tasks: tasks.map(task => listEntry(task, true)) }),
    })
  }

  get list(): readonly LiveTask[] {
    return this._record.value
  }

  async addLater(tasks: readonly LiveTask[]): Promise<void> {
    if (tasks.length > 0) await this._record.saveLater(this._with(tasks))
  }

  remove(tasks: readonly LiveTask[]): void {
    const left = this.list.filter(task => !tasks.includes(task))
    if (left.length < this.list.length) this._record.save(left)
  }

  private _with(tasks: readonly LiveTask[]): readonly LiveTask[] {
    const ids = new Set(tasks.map(({ id }) => id))
    return [...this.list.filter(({ id }) => !ids.has(id)), ...tasks]
  }
}
