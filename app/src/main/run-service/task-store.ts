/**
 * The tasks of one scope. The store holds a small list of them all, and beside it the details of each in a record of
 * its own, which is read when somebody opens the task. Saving blocks everybody, so only what changed is written.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Settings } from '../../shared/settings'
import { type Common, GUEST_SCOPE, type Log } from '../common'
import { errorText, truncate } from '../util'
import { SAVE_DEBOUNCE_MS } from './limits'
import type { LiveTask } from './records'
import { recoverInterrupted } from './recovery'
import { beyondLimit, outsideRetention, trimFinishedSteps } from './retention'

type Detail = Pick<LiveTask, 'steps' | 'finalText' | 'roundMsgs' | 'artifactsByRound'>

/** A task as the list holds it; in older lists some still have their details. */
type ListEntry = Omit<LiveTask, keyof Detail> & Partial<Detail>

export interface TaskStoreDependencies extends Common {
  getSettings(): Partial<Settings>
  log: Log
  /** Whether a loop of this process still works on the task. */
  isRunning(id: string): boolean
}

const SUMMARY_LENGTH = 500

export class TaskStore {
  /** In the order of their creation. */
  readonly tasks: LiveTask[]
  /** Tasks whose details in the store are out of date. */
  private readonly _changed = new Set<LiveTask>()
  private _timer: NodeJS.Timeout | undefined
  private _saving: Promise<void> | undefined
  private _closed = false

  constructor(
    private readonly _deps: TaskStoreDependencies,
    readonly scope: string,
  ) {
    this.tasks = this._readList()
    this._moveDetailsOut()
    this._recover()
    if (this._changed.size > 0) this._try(() => this.flush())
  }

  find(id: string): LiveTask | undefined {
    return this.tasks.find(task => task.id === id)
  }

  /** Brings the details of a task into memory, as far as the store still has them. */
  loadDetail(task: LiveTask): void {
    if (!task._slim) return
    const detail = this._read<Partial<Detail> | null>(this._detailKey(task.id), null)
    if (!detail) return
    task.steps = detail.steps ?? []
    task.finalText = detail.finalText ?? ''
    task.roundMsgs = detail.roundMsgs ?? []
    task.artifactsByRound = detail.artifactsByRound ?? null
    task._slim = false
  }

  /** Loads the details of a task that is about to change. From now on they are what memory holds. */
  hold(task: LiveTask): void {
    this.loadDetail(task)
    task._slim = false
  }

  /** Saves a little later, together with whatever changes until then. */
  saveSoon(task: LiveTask): void {
    this._changed.add(task)
    this._timer ??= setTimeout(() => void this._saveInTurns(), SAVE_DEBOUNCE_MS).unref()
  }

  /** Saves now, for work that goes on whatever the disk says; the next save tries again. */
  saveNow(task: LiveTask): Promise<void> {
    this._changed.add(task)
    return this._saveInTurns()
  }

  /** Saves before it returns. */
  save(task: LiveTask): void {
    this._changed.add(task)
    this._writeDetail(task)
    this._writeList()
  }

  /** Saves everything that waits for it. */
  flush(): void {
    clearTimeout(this._timer)
    this._timer = undefined
    for (const task of [...this._changed]) this._writeDetail(task)
    this._writeList()
  }

  /** From now on nothing is saved: the next start goes on from what the last save has found. */
  close(): void {
    this._closed = true
  }

  remove(tasks: readonly LiveTask[]): void {
    const remaining = this.tasks.filter(task => !tasks.includes(task))
    // Written first: when the disk refuses, nothing is gone.
    this._write(this._listKey, { tasks: remaining.map(listEntry) })
    this.tasks.splice(0, Number.POSITIVE_INFINITY, ...remaining)
    for (const task of tasks) {
      this._changed.delete(task)
      this._deps.storeRemove(this._detailKey(task.id))
    }
  }

  /** Takes over all tasks of another scope, running ones included. */
  adopt(other: TaskStore): void {
    const tasks = [...other.tasks]
    for (const task of tasks) {
      task.username = this.scope
      const detail = task._slim ? other._read(other._detailKey(task.id), null) : null
      if (detail) this._write(this._detailKey(task.id), detail)
      this._changed.add(task)
    }
    this.tasks.push(...tasks)
    this.flush()
    other.remove(tasks)
  }

  /** Many tasks may end together. Between two records other work has its turn. */
  private _saveInTurns(): Promise<void> {
    clearTimeout(this._timer)
    this._timer = undefined
    this._saving ??= this._writeEachInTurn()
    return this._saving
  }

  private async _writeEachInTurn(): Promise<void> {
    const refused = new Set<LiveTask>()
    for (;;) {
      await nextTurn()
      // A task may have changed again since it was written.
      const task = [...this._changed].find(changed => !refused.has(changed))
      if (!task) break
      this._writeDetail(task)
      if (this._changed.has(task)) refused.add(task)
    }
    this._saving = undefined
    this._try(() => this._writeList())
  }

  private _readList(): LiveTask[] {
    const legacy = this.scope === GUEST_SCOPE ? this._read<{ tasks?: ListEntry[] }>('tasks', {}) : {}
    const { tasks = legacy.tasks ?? [] } = this._read<{ tasks?: ListEntry[] }>(this._listKey, {})
    return tasks.map(entry => ({
      finalText: '',
      roundMsgs: [],
      artifactsByRound: null,
      ...entry,
      username: this.scope,
      steps: entry.steps ?? [],
      _slim: !entry.steps?.length,
    }))
  }

  /** Older lists hold whole tasks. */
  private _moveDetailsOut(): void {
    const whole = this.tasks.filter(({ _slim }) => !_slim)
    if (whole.length === 0) return
    const { trimmedSteps, trimmedEvents } = trimFinishedSteps(whole.flatMap(({ steps }) => steps))
    if (trimmedSteps > 0) {
      this._deps.log(`任务记录载入瘦身：精简 ${trimmedSteps} 个步骤、${trimmedEvents} 条过程事件`)
    }
    for (const task of whole) {
      this._changed.add(task)
      this._writeDetail(task)
      if (!this._changed.has(task) && !isUnfinished(task)) unload(task)
    }
    this._try(() => this._writeList())
    this._deps.log('任务库迁移：索引已瘦身，过程正文已拆分到分片文件')
  }

  private _recover(): void {
    for (const task of this.tasks.filter(isUnfinished)) {
      this.hold(task)
      recoverInterrupted(task)
      this._changed.add(task)
    }
  }

  private _writeDetail(task: LiveTask): void {
    if (!this._changed.has(task)) return
    if (task._slim || !this.tasks.includes(task)) {
      this._changed.delete(task)
      return
    }
    trimFinishedSteps(task.steps)
    const { finalText, roundMsgs, artifactsByRound } = task
    const steps = task.steps.map(({ abortController, ...step }) => step)
    const written = this._try(() =>
      this._write(this._detailKey(task.id), { steps, finalText, roundMsgs, artifactsByRound }),
    )
    if (written) this._changed.delete(task)
  }

  /** Old tasks lose their details here, and the oldest go. */
  private _writeList(): void {
    const finished = this.tasks.filter(task => !isUnfinished(task) && !this._deps.isRunning(task.id))
    for (const task of outsideRetention(finished, this._deps.getSettings())) {
      if (task._slim) continue
      this._deps.storeRemove(this._detailKey(task.id))
      unload(task)
    }
    this.remove(beyondLimit(finished))
  }

  private _try(action: () => void): boolean {
    try {
      action()
      return true
    } catch (error) {
      this._deps.log(`[run] 任务记录保存失败：${errorText(error)}`)
      return false
    }
  }

  private _read<T>(name: string, fallback: T): T {
    return this._deps.storeRead(this._deps.secretProtector(), name, fallback)
  }

  private _write(name: string, record: unknown): void {
    if (!this._closed) this._deps.storeWrite(this._deps.secretProtector(), name, record)
  }

  private get _listKey(): string {
    return `tasks:${this.scope}`
  }

  private _detailKey(id: string): string {
    return `taskdetail:${this.scope}:${id}`
  }
}

const isUnfinished = ({ status }: LiveTask): boolean => status === 'running' || status === 'stopping'

function listEntry(task: LiveTask): ListEntry {
  const { finalText, roundMsgs, artifactsByRound, _gateText, _tvKbIds, ...entry } = task
  if (task._slim) return entry
  return {
    ...entry,
    steps: [],
    stepsCount: task.steps.length,
    summary: truncate(finalText, SUMMARY_LENGTH),
    _slim: true,
  }
}

/** Leaves in memory what the list holds. References to the task stay good. */
function unload(task: LiveTask): void {
  Object.assign(task, { finalText: '', roundMsgs: [], artifactsByRound: null }, listEntry(task))
}
