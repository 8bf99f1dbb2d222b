/**
 * The tasks of one scope. The store holds a small list of them all, and beside it the details of each in a record of
 * its own, which is read when somebody opens the task. Only what changed is written, and beside the event loop
 * unless somebody waits for it.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Settings } from '../../../shared/settings'
import { type Common, type Emit, GUEST_SCOPE, type Log } from '../../../system/common'
import { refusedToSave } from '../../../system/storage'
import { errorText } from '../../../system/util'
import { SAVE_DEBOUNCE_MS } from '../limits'
import { isUnfinished, type LiveTask } from '../records'
import { OldTasks } from './old-tasks'
import { endStepsLeftRunning, recoverInterrupted } from './recovery'
import { losingSteps, newestFirst, outsideRetention, teamsOldest, trimFinishedSteps, usersOldest } from './retention'
import { archiveOf, type Detail, detailOf, fromList, type ListEntry, listEntry, restore, unload } from './stored-forms'

interface TaskStoreDependencies extends Common {
  getSettings(): Partial<Settings>
  log: Log
  emit: Emit
  /** Whether a loop of this process still works on the task. */
  isRunning(id: string): boolean
}

/** Before there were scopes, the list had no name of its own. */
const LIST_BEFORE_SCOPES = 'tasks'
/** After this time a save that the disk has refused is tried again. */
const RETRY_MS = 10_000
/** With the files that models write, the details of a hundred tasks can take more memory than there is. */
const FINISHED_IN_MEMORY = 30
const ARCHIVED_AT_ONCE = 3

export class TaskStore {
  /** In the order of their creation. */
  readonly tasks: LiveTask[]
  /** Tasks whose details in the store are out of date, each with the number of its latest change. */
  private readonly _changed = new Map<LiveTask, number>()
  private _changes = 0
  /** Old tasks whose answers are in memory. */
  private readonly _opened = new Set<LiveTask>()
  /** Whether the stored list is out of date. */
  private _listChanged = false
  private _next: { at: number; timer: NodeJS.Timeout } | undefined
  private _saving: Promise<void> | undefined
  /** When the user was last told that the disk refuses records. */
  private _refusalTold = 0
  private _closed = false
  private readonly _old: OldTasks

  constructor(
    private readonly _deps: TaskStoreDependencies,
    readonly scope: string,
  ) {
    this._old = new OldTasks(_deps, scope)
    this.tasks = this._readList()
    this._bringUpToDate(this.tasks)
    if (this._changed.size > 0) this.flush()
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
    const detail = this._readDetail(task)
    if (detail) restore(task, detail)
    this._opened.add(task)
    if (!isUnfinished(task)) endStepsLeftRunning(task)
  }

  /** Saves a little later, together with whatever changes until then. */
  saveSoon(task: LiveTask): void {
    this._markChanged(task)
    this._saveIn(SAVE_DEBOUNCE_MS)
  }

  /** Saves now, for work that goes on whatever the disk says; what it refuses is tried again later. */
  saveNow(task: LiveTask): Promise<void> {
    this._markChanged(task)
    return this._saveInTurns()
  }

  /** Saves before it returns. */
  save(task: LiveTask): void {
    this._markChanged(task)
    this._writeDetail(task)
    this._writeList()
  }

  /** Saves before it returns, for work that has begun: what the disk refuses is left to the next save. */
  trySave(task: LiveTask): void {
    this._try(() => this.save(task))
  }

  /** Saves all that isn't stored yet, also what running tasks have done since their last save. */
  flush(): void {
    this._forgetNext()
    for (const task of this.tasks) if (this._isLive(task)) this._markChanged(task)
    for (const task of [...this._changed.keys()]) this._writeDetail(task)
    this._try(() => this._writeList())
  }

  /** Whether something is in memory only, because the disk has refused it. */
  get isUnsaved(): boolean {
    return this._changed.size > 0 || this._listChanged
  }

  /** From now on the disk stays as it is: the next start goes on from what the last save has found. */
  close(): void {
    this._closed = true
  }

  remove(tasks: readonly LiveTask[]): void {
    this._joinRefusedList()
    // Written first: when the disk refuses, nothing is gone.
    this._write(this._listKey, this._listWithout(tasks))
    this._listChanged = false
    if (tasks.length > 0 && !this._closed) this._old.remove(tasks)
    this._forget(tasks)
  }

  /** Takes over all tasks of another scope, running ones included. */
  adopt(other: TaskStore): void {
    this._joinRefusedList()
    const tasks = [...other.all]
    // Written first: when the disk refuses, they stay where they are.
    for (const task of tasks) {
      const detail = task._slim ? other._readDetail(task) : detailOf(task)
      if (detail) this._write(this._detailKey(task.id), detail)
    }
    const entries = [...this.tasks, ...tasks].map(task => ({ ...listEntry(task, true), username: this.scope }))
    this._write(this._listKey, { tasks: entries })
    for (const task of tasks) task.username = this.scope
    this.tasks.push(...tasks)
    other.remove(tasks)
  }

  private _markChanged(task: LiveTask): void {
    if (!this.tasks.includes(task) && this._old.list.includes(task)) this._takeBack(task)
    this._changed.set(task, ++this._changes)
    this._listChanged = true
  }

  /** An old task that is continued. It is in the list on the disk before it leaves the old ones. */
  private _takeBack(task: LiveTask): void {
    delete task.keepsSteps
    this.tasks.unshift(task)
    this._try(() => {
      this._write(this._listKey, this._listWithout([]))
      if (!this._closed) this._old.remove([task])
    })
  }

  /** A save that is due earlier stands: while many tasks run, waiting until none of them changes could last for ever. */
  private _saveIn(ms: number): void {
    const at = Date.now() + ms
    if (this._next && this._next.at <= at) return
    this._forgetNext()
    this._next = { at, timer: setTimeout(() => void this._saveInTurns(), ms).unref() }
  }

  private _forgetNext(): void {
    clearTimeout(this._next?.timer)
    this._next = undefined
  }

  /** Many tasks may end together. Between two records other work has its turn. */
  private _saveInTurns(): Promise<void> {
    this._forgetNext()
    this._saving ??= this._writeEachInTurn()
    return this._saving
  }

  private async _writeEachInTurn(): Promise<void> {
    const refused = new Set<LiveTask>()
    let isListRefused = false
    await nextTurn()
    // A task may have changed again since it was written. The list has its turn however busy the tasks are.
    for (let due = true; due; ) {
      for (const task of [...this._changed.keys()].filter(changed => !refused.has(changed))) {
        if (!(await this._tryLater(() => this._writeDetailLater(task)))) refused.add(task)
      }
      if (this._listChanged && !isListRefused) isListRefused = !(await this._tryLater(() => this._writeListLater()))
      due = [...this._changed.keys()].some(task => !refused.has(task)) || (this._listChanged && !isListRefused)
    }
    this._saving = undefined
    if (refused.size > 0 || isListRefused) this._saveIn(RETRY_MS)
    else this._refusalTold = 0
  }

  private _readList(): LiveTask[] {
    const read = (name: string) => this._read<{ tasks?: ListEntry[] }>(name, {}).tasks
    const entries = read(this._listKey) ?? (this.scope === GUEST_SCOPE ? read(LIST_BEFORE_SCOPES) : undefined) ?? []
    return entries.map(entry => fromList(entry, this.scope))
  }

  /** When the list could not be read at the start, its tasks join those that have come since before it is written. */
  private _joinRefusedList(): void {
    const isRefused = () => [this._listKey, LIST_BEFORE_SCOPES].some(name => this._deps.storeIsRefused(name))
    if (!isRefused()) return
    const stored = this._readList().filter(({ id }) => !this.find(id))
    if (isRefused()) throw refusedToSave(this._listKey)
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
      if (!this._changed.has(task) && !isUnfinished(task)) unload(task)
    }
    this._try(() => this._writeList())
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
    if (task._slim || !this.tasks.includes(task)) this._changed.delete(task)
    if (!this._changed.has(task)) return undefined
    trimFinishedSteps(task.steps)
    return detailOf(task)
  }

  private _writeDetail(task: LiveTask): void {
    const detail = this._detailToWrite(task)
    if (detail && this._try(() => this._write(this._detailKey(task.id), detail))) this._changed.delete(task)
  }

  private async _writeDetailLater(task: LiveTask): Promise<void> {
    const detail = this._detailToWrite(task)
    const change = this._changed.get(task)
    if (detail) await this._writeLater(this._detailKey(task.id), detail)
    if (this._changed.get(task) === change) this._changed.delete(task)
    // What the list may say of a task depends on whether its details are stored.
    this._listChanged = true
  }

  /**
   * Tasks whose time is over lose their steps with this. The user's oldest leave the list for a record of their own, those
   * of teams go.
   */
  private _writeList(): void {
    const losing = losingSteps(this._finished, this._deps.getSettings())
    const refused = losing.filter(task => !this._try(() => this._archive(task)))
    for (const task of losing) if (!refused.includes(task)) unload(task)
    this._unloadOlder()
    const old = this._leaving(losing, refused)
    if (!this._closed && this._try(() => this._old.add(old))) this._leaveOut(old)
    this.remove(teamsOldest(this._finished))
  }

  private async _writeListLater(): Promise<void> {
    const losing = losingSteps(this._finished, this._deps.getSettings())
    const refused: LiveTask[] = []
    for (const task of losing) {
      // While the disk is waited for, the user may continue or delete any of them.
      const isArchived =
        this._isAtRest(task) &&
        (await this._tryLater(async () => this._writeLater(this._detailKey(task.id), archiveOf(this._detailFor(task)))))
      if (isArchived && this._isAtRest(task)) unload(task)
      else refused.push(task)
    }
    this._unloadOlder()
    this._joinRefusedList()
    const old = this._leaving(losing, refused)
    const changed = old.length > 0 ? [...this._archiveOld(), ...old] : []
    if (!this._closed && (await this._tryLater(() => this._old.addLater(changed)))) {
      this._leaveOut(old.filter(task => this._isAtRest(task)))
    }
    const oldest = teamsOldest(this._finished)
    const changes = this._changes
    await this._writeLater(this._listKey, this._listWithout(oldest))
    if (this._changes === changes) this._listChanged = false
    this._forget(oldest.filter(task => !this._isLive(task)))
  }

  private _archive(task: LiveTask): void {
    this._write(this._detailKey(task.id), archiveOf(this._detailFor(task)))
  }

  /** The user's tasks that are too many for the list. Those whose time isn't over take their steps with them. */
  private _leaving(losing: readonly LiveTask[], refused: readonly LiveTask[]): LiveTask[] {
    const leaving = usersOldest(this._finished).filter(task => this._isAtRest(task) && !refused.includes(task))
    for (const task of leaving) if (!losing.includes(task)) task.keepsSteps = true
    return leaving
  }

  /** Of those that have left the list. Each time that others do, a few are enough. */
  private _archiveOld(): LiveTask[] {
    const tasks = [...this._finished, ...this._old.list]
    const over = outsideRetention(tasks, this._deps.getSettings()).filter(({ keepsSteps }) => keepsSteps)
    const archived = over.slice(-ARCHIVED_AT_ONCE).filter(task => this._try(() => this._archive(task)))
    for (const task of archived) delete task.keepsSteps
    return archived
  }

  private _isAtRest(task: LiveTask): boolean {
    return this._finished.includes(task) && !this._changed.has(task)
  }

  private _detailFor(task: LiveTask): Detail {
    return { ...detailOf(task), ...(task._slim && this._readDetail(task)) }
  }

  private _listWithout(gone: readonly LiveTask[]): { tasks: ListEntry[] } {
    const remaining = this.tasks.filter(task => !gone.includes(task))
    return { tasks: remaining.map(task => listEntry(task, !this._changed.has(task))) }
  }

  private _leaveOut(gone: readonly LiveTask[]): void {
    this.tasks.splice(0, Number.POSITIVE_INFINITY, ...this.tasks.filter(task => !gone.includes(task)))
  }

  private _forget(gone: readonly LiveTask[]): void {
    this._leaveOut(gone)
    for (const task of gone) {
      this._changed.delete(task)
      if (!this._closed) this._deps.storeRemove(this._detailKey(task.id))
    }
  }

  /** Details that are stored can be read again when somebody opens the task. */
  private _unloadOlder(): void {
    const older = newestFirst(this._finished).slice(FINISHED_IN_MEMORY)
    for (const task of older) if (!this._changed.has(task)) unload(task)
    for (const task of this._opened) if (!this.tasks.includes(task)) unload(task)
    this._opened.clear()
  }

  private get _finished(): LiveTask[] {
    return this.tasks.filter(task => !this._isLive(task))
  }

  private _isLive(task: LiveTask): boolean {
    return isUnfinished(task) || this._deps.isRunning(task.id)
  }

  private _try(action: () => void): boolean {
    try {
      action()
      return true
    } catch (error) {
      return this._tellRefusal(error)
    }
  }

  private _tryLater(action: () => Promise<void>): Promise<boolean> {
    return action().then(
      () => true,
      error => this._tellRefusal(error),
    )
  }

  /** With each try, so that it stands in the window until all is stored. */
  private _tellRefusal(error: unknown): false {
    const now = Date.now()
    if (now - this._refusalTold >= RETRY_MS / 2) {
      const reason = errorText(error)
      if (this._refusalTold === 0) this._deps.log(`[run] 任务记录保存失败：${reason}`)
      this._refusalTold = now
      this._deps.emit('warning', { message: `${reason}。任务记录会自动重试保存，在此之前请不要关闭软件` })
    }
    return false
  }

  private _readDetail({ id }: LiveTask): Partial<Detail> | null {
    const name = this._detailKey(id)
    const detail = this._read<Partial<Detail> | null>(name, null)
    if (this._deps.storeIsRefused(name)) throw new Error('这个任务的过程记录现在读不出来，请稍后再试')
    return detail
  }

  private _read<T>(name: string, fallback: T): T {
    return this._deps.storeRead(this._deps.secretProtector(), name, fallback)
  }

  private _write(name: string, record: unknown): void {
    if (!this._closed) this._deps.storeWrite(this._deps.secretProtector(), name, record)
  }

  private async _writeLater(name: string, record: unknown): Promise<void> {
    if (!this._closed) await this._deps.storeWriteLater(this._deps.secretProtector(), name, record)
  }

  private get _listKey(): string {
    return `tasks:${this.scope}`
  }

  private _detailKey(id: string): string {
    return `taskdetail:${this.scope}:${id}`
  }
}
