/**
 * What is in memory only, and the turns in which it gets to the disk. Many tasks may end together: between two records
 * other work has its turn.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { LiveTask } from '../records'
import { RETRY_MS, type Refusals } from './refusals'

interface Writers {
  writeDetail(task: LiveTask): Promise<void>
  writeList(): Promise<void>
}

export class UnsavedTasks {
  /** Tasks whose stored details are out of date, each with the number of its latest change. */
  private readonly _tasks = new Map<LiveTask, number>()
  private _changes = 0
  /** Whether the stored list is out of date. */
  private _isListUnsaved = false
  private _next: { at: number; timer: NodeJS.Timeout } | undefined
  private _saving: Promise<void> | undefined

  constructor(
    private readonly _writers: Writers,
    private readonly _refusals: Refusals,
  ) {}

  get isEmpty(): boolean {
    return this._tasks.size === 0 && !this._isListUnsaved
  }

  get tasks(): LiveTask[] {
    return [...this._tasks.keys()]
  }

  has(task: LiveTask): boolean {
    return this._tasks.has(task)
  }

  add(task: LiveTask): void {
    this._tasks.set(task, ++this._changes)
    this._isListUnsaved = true
  }

  /** Its details are stored, or needn't be. */
  delete(task: LiveTask): void {
    this._tasks.delete(task)
  }

  listIsSaved(): void {
    this._isListUnsaved = false
  }

  /** A save that is due earlier stands: while many tasks run, waiting until none of them changes could last for ever. */
  saveIn(ms: number): void {
    const at = Date.now() + ms
    if (this._next && this._next.at <= at) return
    this.cancelNext()
    this._next = { at, timer: setTimeout(() => void this.saveNow(), ms).unref() }
  }

  cancelNext(): void {
    clearTimeout(this._next?.timer)
    this._next = undefined
  }

  saveNow(): Promise<void> {
    this.cancelNext()
    this._saving ??= this._saveInTurns()
    return this._saving
  }

  private async _saveInTurns(): Promise<void> {
    const refused = new Set<LiveTask>()
    let isListRefused = false
    const dueTasks = () => this.tasks.filter(task => !refused.has(task))
    const isListDue = () => this._isListUnsaved && !isListRefused
    await nextTurn()
    // A task may have changed again since it was written. The list has its turn however busy the tasks are.
    while (dueTasks().length > 0 || isListDue()) {
      for (const task of dueTasks()) {
        if (!(await this._refusals.tryLater(() => this._saveDetail(task)))) refused.add(task)
      }
      if (isListDue()) isListRefused = !(await this._refusals.tryLater(() => this._saveList()))
    }
    this._saving = undefined
    if (refused.size > 0 || isListRefused) this.saveIn(RETRY_MS)
    else this._refusals.end()
  }

  private async _saveDetail(task: LiveTask): Promise<void> {
    const change = this._tasks.get(task)
    await this._writers.writeDetail(task)
    if (this._tasks.get(task) === change) this._tasks.delete(task)
    // What the list may say of a task depends on whether its details are stored.
    this._isListUnsaved = true
  }

  private async _saveList(): Promise<void> {
    const changes = this._changes
    await this._writers.writeList()
    if (this._changes === changes) this._isListUnsaved = false
  }
}
