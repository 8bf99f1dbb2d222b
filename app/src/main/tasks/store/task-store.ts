/**
 * The tasks of one scope. `task-records.ts` holds a small list of them all, and the details of each, which are read when
 * somebody opens the task. Only what has changed is written (`unsaved-tasks.ts`), and beside the event loop unless
 * somebody waits for it.
 *
 * The list has room for so many (`retention.ts`). The user's oldest leave it for a list of their own (`old-tasks.ts`),
 * and those of teams go.
 */
import type { Settings } from '../../../shared/settings'
import type { Common, Emit, Log } from '../../../system/common'
import { SAVE_DEBOUNCE_MS } from '../limits'
import { isUnfinished, type LiveTask } from '../records'
import { OldTasks } from './old-tasks'
import { endStepsLeftRunning, recoverInterrupted } from './recovery'
import { Refusals } from './refusals'
import { losingSteps, newestFirst, outsideRetention, teamsOldest, trimFinishedSteps, usersOldest } from './retention'
import { archiveOf, type Detail, detailOf, type ListEntry, listEntry, restore, unload } from './stored-forms'
import { TaskRecords } from './task-records'
import { UnsavedTasks } from './unsaved-tasks'

export interface TaskStoreDependencies extends Common {
  getSettings(): Partial<Settings>
  log: Log
  emit: Emit
  /** Whether a loop of this process still works on the task. */
  isRunning(id: string): boolean
}

/** With the files that models write, the details of a hundred tasks can take more memory than there is. */
const FINISHED_IN_MEMORY = 30
const ARCHIVED_AT_ONCE = 3

export class TaskStore {
  /** In the order of their creation. */
  readonly tasks: LiveTask[]
  /** Old tasks whose answers are in memory. */
  private readonly _opened = new Set<LiveTask>()
  private _isClosed = false
  private readonly _records: TaskRecords
  private readonly _old: OldTasks
  private readonly _refusals: Refusals
  private readonly _unsaved: UnsavedTasks

  constructor(
    private readonly _deps: TaskStoreDependencies,
    readonly scope: string,
  ) {
    const common = untilClosed(_deps, () => this._isClosed)
    this._records = new TaskRecords(common, scope)
    this._old = new OldTasks(common, scope)
    this._refusals = new Refusals(_deps)
    const writeDetail = (task: LiveTask) => this._writeDetailLater(task)
    this._unsaved = new UnsavedTasks({ writeDetail, writeList: () => this._writeListLater() }, this._refusals)
    this.tasks = this._records.readList()
    this._bringUpToDate(this.tasks)
    if (!this._unsaved.isEmpty) this.flush()
  }

  find(id: string): LiveTask | undefined {
    return this.tasks.find(task => task.id === id) ?? this._old.list.find(task => task.id === id)
  }

  /** The old ones too. */
  get all(): readonly LiveTask[] {
    const ids = new Set(this.tasks.map(({ id }) => id))
    return [...this._old.list.filter(({ id }) => !ids.has(id)), ...this.tasks]
  }

  /** Brings the details of a task into memory, as far as the store still has them. Fails when they can't be read now. */
  loadDetail(task: LiveTask): void {
    if (!task._slim) return
    this._unloadOlder()
    const detail = this._records.readDetail(task)
    if (detail) restore(task, detail)
    this._opened.add(task)
    // A kill came before the list said that the task was continued.
    const isBehind = !isUnfinished(task) && task.roundMsgs.length > task.round
    if (isBehind) {
      Object.assign(task, { round: task.roundMsgs.length, status: 'running' })
      recoverInterrupted(task)
      this.saveSoon(task)
    } else if (!isUnfinished(task)) endStepsLeftRunning(task)
  }

  /** Saves a little later, together with whatever changes until then. */
  saveSoon(task: LiveTask): void {
    this._markChanged(task)
    this._unsaved.saveIn(SAVE_DEBOUNCE_MS)
  }

  /** Saves now, for work that goes on whatever the disk says; what it refuses is tried again later. */
  saveNow(task: LiveTask): Promise<void> {
    this._markChanged(task)
    return this._unsaved.saveNow()
  }

  /** Saves before it returns. */
  save(task: LiveTask): void {
    this._markChanged(task)
    this._writeDetail(task)
    this._writeList()
  }

  /** Saves before it returns, for work that has begun: what the disk refuses is left to the next save. */
  trySave(task: LiveTask): void {
    this._refusals.try(() => this.save(task))
  }

  /** Saves all that isn't stored yet, also what running tasks have done since their last save. */
  flush(): void {
    this._unsaved.cancelNext()
    for (const task of this.tasks) if (this._isLive(task)) this._markChanged(task)
    for (const task of this._unsaved.tasks) this._writeDetail(task)
    this._refusals.try(() => this._writeList())
  }

  /** Whether something is in memory only, because the disk has refused it. */
  get isUnsaved(): boolean {
    return !this._unsaved.isEmpty
  }

  /** From now on the disk stays as it is: the next start goes on from what the last save has found. */
  close(): void {
    this._isClosed = true
  }

  remove(tasks: readonly LiveTask[]): void {
    // Written first: when the disk refuses, nothing is gone.
    this._writeList(tasks)
    this._old.remove(tasks)
    this._forget(tasks)
  }

  /** Takes over all tasks of another scope, running ones included. */
  adopt(other: TaskStore): void {
    this._joinRefusedList()
    const tasks = [...other.all]
    // Written first: when the disk refuses, they stay where they are.
    for (const task of tasks) {
      const detail = task._slim ? other._records.readDetail(task) : detailOf(task)
      if (detail) this._records.writeDetail(task, detail)
    }
    const entries = [...this.tasks, ...tasks].map(task => ({ ...listEntry(task, true), username: this.scope }))
    this._records.writeList(entries)
    for (const task of tasks) task.username = this.scope
    this.tasks.push(...tasks)
    other.remove(tasks)
  }

  private _markChanged(task: LiveTask): void {
    if (!this.tasks.includes(task) && this._old.list.includes(task)) this._takeBack(task)
    this._unsaved.add(task)
  }

  /** An old task that is continued. It is in the list on the disk before it leaves the old ones. */
  private _takeBack(task: LiveTask): void {
    delete task.keepsSteps
    this.tasks.unshift(task)
    this._refusals.try(() => {
      this._records.writeList(this._entries())
      this._old.remove([task])
    })
  }

  /** When the list could not be read at the start, its tasks join those that have come since before it is written. */
  private _joinRefusedList(): void {
    const stored = this._records.readRefusedList()?.filter(({ id }) => !this.find(id))
    if (!stored) return
    this.tasks.unshift(...stored)
    this._bringUpToDate(stored)
  }

  private _bringUpToDate(stored: readonly LiveTask[]): void {
    this._moveDetailsOut(stored)
    this._recover(stored)
  }

  /** Older lists hold whole tasks. */
  private _moveDetailsOut(stored: readonly LiveTask[]): void {
    const whole = stored.filter(({ _slim }) => !_slim)
    if (whole.length === 0) return
    const { trimmedSteps, trimmedEvents } = trimFinishedSteps(whole.flatMap(({ steps }) => steps))
    if (trimmedSteps > 0) {
      this._deps.log(`任务记录载入瘦身：精简 ${trimmedSteps} 个步骤、${trimmedEvents} 条过程事件`)
    }
    for (const task of whole) {
      this._markChanged(task)
      this._writeDetail(task)
      if (!this._unsaved.has(task)) unload(task)
    }
    this._refusals.try(() => this._writeList())
    this._deps.log('任务库迁移：索引已瘦身，过程正文已拆分到分片文件')
  }

  private _recover(stored: readonly LiveTask[]): void {
    for (const task of stored.filter(isUnfinished)) {
      try {
        this.loadDetail(task)
        task._slim = false
      } catch {
        // They stay as they are, and are read when somebody opens the task.
      }
      recoverInterrupted(task)
      this._markChanged(task)
    }
  }

  /** Nothing for a task whose details needn't be written. */
  private _detailToWrite(task: LiveTask): Detail | undefined {
    if (task._slim || !this.tasks.includes(task)) return undefined
    trimFinishedSteps(task.steps)
    return detailOf(task)
  }

  private _writeDetail(task: LiveTask): void {
    const detail = this._detailToWrite(task)
    if (!detail || this._refusals.try(() => this._records.writeDetail(task, detail))) this._unsaved.delete(task)
  }

  private async _writeDetailLater(task: LiveTask): Promise<void> {
    const detail = this._detailToWrite(task)
    if (detail) await this._records.writeDetailLater(task, detail)
  }

  private _writeList(gone: readonly LiveTask[] = []): void {
    this._joinRefusedList()
    this._records.writeList(this._entries(gone))
    this._unsaved.listIsSaved()
  }

  /** Makes room first, which is for whoever isn't waited for. */
  private async _writeListLater(): Promise<void> {
    const archived = await this._archiveOver()
    this._unloadOlder()
    this._joinRefusedList()
    await this._setAsideOldest(archived)
    const oldest = teamsOldest(this._finished)
    await this._records.writeListLater(this._entries(oldest))
    this._forget(oldest.filter(task => !this._isLive(task)))
  }

  /** The steps of tasks whose time is over go. Answers these tasks. */
  private async _archiveOver(): Promise<LiveTask[]> {
    const archived: LiveTask[] = []
    for (const task of losingSteps(this._finished, this._deps.getSettings())) {
      if (!this._isAtRest(task)) continue
      const isStored = await this._refusals.tryLater(() => this._records.writeDetailLater(task, this._archiveOf(task)))
      // While the disk was waited for, the user may have continued or deleted it.
      if (!isStored || !this._isAtRest(task)) continue
      unload(task)
      archived.push(task)
    }
    return archived
  }

  /** The user's tasks that are too many leave the list. Those that weren't archived take their steps with them. */
  private async _setAsideOldest(archived: readonly LiveTask[]): Promise<void> {
    const oldest = usersOldest(this._finished).filter(task => this._isAtRest(task))
    if (oldest.length === 0) return
    for (const task of oldest) if (!archived.includes(task)) task.keepsSteps = true
    if (await this._refusals.tryLater(() => this._old.addLater([...this._archiveOld(), ...oldest]))) {
      this._leaveOut(oldest.filter(task => this._isAtRest(task)))
    }
  }

  /** Of those that have left the list. Each time that others do, a few are enough. */
  private _archiveOld(): LiveTask[] {
    const tasks = [...this._finished, ...this._old.list]
    const over = outsideRetention(tasks, this._deps.getSettings()).filter(({ keepsSteps }) => keepsSteps)
    const archived = over
      .slice(-ARCHIVED_AT_ONCE)
      .filter(task => this._refusals.try(() => this._records.writeDetail(task, this._archiveOf(task))))
    for (const task of archived) delete task.keepsSteps
    return archived
  }

  private _isAtRest(task: LiveTask): boolean {
    return this._finished.includes(task) && !this._unsaved.has(task)
  }

  private _archiveOf(task: LiveTask): Detail {
    return archiveOf({ ...detailOf(task), ...(task._slim && this._records.readDetail(task)) })
  }

  /** The list as it is stored. */
  private _entries(gone: readonly LiveTask[] = []): ListEntry[] {
    const remaining = this.tasks.filter(task => !gone.includes(task))
    return remaining.map(task => listEntry(task, !this._unsaved.has(task)))
  }

  private _leaveOut(gone: readonly LiveTask[]): void {
    this.tasks.splice(0, Number.POSITIVE_INFINITY, ...this.tasks.filter(task => !gone.includes(task)))
  }

  private _forget(gone: readonly LiveTask[]): void {
    this._leaveOut(gone)
    for (const task of gone) this._records.removeDetail(task)
  }

  /** Details that are stored can be read again when somebody opens the task. */
  private _unloadOlder(): void {
    const older = newestFirst(this._finished).slice(FINISHED_IN_MEMORY)
    for (const task of older) if (!this._unsaved.has(task)) unload(task)
    for (const task of this._opened) if (!this.tasks.includes(task)) unload(task)
    this._opened.clear()
  }

  private get _finished(): LiveTask[] {
    return this.tasks.filter(task => !this._isLive(task))
  }

  private _isLive(task: LiveTask): boolean {
    return isUnfinished(task) || this._deps.isRunning(task.id)
  }
}

/** Reads as before once it is closed, and leaves the disk as it is. */
const untilClosed = (common: Common, isClosed: () => boolean): Common => ({
  ...common,
  storeWrite: (...record) => (isClosed() ? undefined : common.storeWrite(...record)),
  storeWriteLater: async (...record) => (isClosed() ? undefined : common.storeWriteLater(...record)),
  storeRemove: name => (isClosed() ? undefined : common.storeRemove(name)),
})
