/**
 * The tasks of all scopes on the disk. One whose scope is no longer the current one goes on, and is saved where it
 * belongs.
 */
import { GUEST_SCOPE } from '../../../system/common'
import { isUnfinished, type LiveTask } from '../records'
import { TaskStore, type TaskStoreDependencies } from './task-store'

export class TaskStores {
  private readonly _stores = new Map<string, TaskStore>()

  /** `_onOpened` hears of each store once it is read. */
  constructor(
    private readonly _deps: TaskStoreDependencies,
    private readonly _onOpened: (store: TaskStore) => void,
  ) {
    // What the last run has left unfinished is looked after now, not when somebody first asks.
    this._of(_deps.getScope())
  }

  get current(): TaskStore {
    return this._of(this._deps.getScope())
  }

  /** The store that the task belongs to. */
  of({ username }: Pick<LiveTask, 'username'>): TaskStore {
    return this._of(username)
  }

  /** Also where the scope has changed since the task was started. */
  find(id: string): LiveTask | undefined {
    return this.current.find(id) ?? [...this._stores.values()].map(store => store.find(id)).find(Boolean)
  }

  /** Takes over the guest's tasks when the current scope has none of its own. Answers whether it did. */
  mergeFromGuest(): boolean {
    const { current } = this
    if (current.scope === GUEST_SCOPE || current.all.length > 0) return false
    const guest = this._of(GUEST_SCOPE)
    if (guest.all.length === 0) return false
    current.adopt(guest)
    return true
  }

  /** Saves what is still waiting for it, and answers whether all is on the disk. */
  flush(): boolean {
    for (const store of this._stores.values()) store.flush()
    return [...this._stores.values()].every(({ isUnsaved }) => !isUnsaved)
  }

  /** The last save. The next start tells of the tasks that end with the application. */
  saveAtQuit(): void {
    for (const { tasks } of this._stores.values())
      for (const task of tasks) if (isUnfinished(task)) task.endedByQuit = true
    this.flush()
  }

  /** From now on the disk stays as it is. Answers the tasks that are in memory. */
  close(): LiveTask[] {
    const stores = [...this._stores.values()]
    for (const store of stores) store.close()
    return stores.flatMap(({ tasks }) => tasks)
  }

  private _of(scope: string): TaskStore {
    const known = this._stores.get(scope)
    if (known) return known
    const store = new TaskStore(this._deps, scope)
    this._stores.set(scope, store)
    this._onOpened(store)
    return store
  }
}
