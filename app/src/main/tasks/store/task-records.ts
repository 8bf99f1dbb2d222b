/** The records of one scope's tasks: a small list of them all, and the details of each in a record of its own. */
import { type Common, GUEST_SCOPE } from '../../../system/common'
import { refusedToSave } from '../../../system/storage'
import type { LiveTask } from '../records'
import { type Detail, fromList, type ListEntry } from './stored-forms'

/** Before there were scopes, the list had no name of its own. */
const LIST_BEFORE_SCOPES = 'tasks'

interface StoredList {
  tasks: ListEntry[]
}

export class TaskRecords {
  constructor(
    private readonly _common: Common,
    private readonly _scope: string,
  ) {}

  readList(): LiveTask[] {
    const read = (name: string) => this._read<Partial<StoredList>>(name, {}).tasks
    const entries = read(this._list) ?? (this._scope === GUEST_SCOPE ? read(LIST_BEFORE_SCOPES) : undefined) ?? []
    return entries.map(entry => fromList(entry, this._scope))
  }

  /** The tasks of a list that could not be read before. Fails when it still can't; nothing where it could. */
  readRefusedList(): LiveTask[] | undefined {
    const isRefused = () => [this._list, LIST_BEFORE_SCOPES].some(name => this._common.storeIsRefused(name))
    if (!isRefused()) return undefined
    const tasks = this.readList()
    if (isRefused()) throw refusedToSave(this._list)
    return tasks
  }

  writeList(tasks: ListEntry[]): void {
    this._common.storeWrite(this._common.secretProtector(), this._list, { tasks } satisfies StoredList)
  }

  async writeListLater(tasks: ListEntry[]): Promise<void> {
    await this._common.storeWriteLater(this._common.secretProtector(), this._list, { tasks } satisfies StoredList)
  }

  readDetail({ id }: LiveTask): Partial<Detail> | null {
    const name = this._detailKey(id)
    const detail = this._read<Partial<Detail> | null>(name, null)
    if (this._common.storeIsRefused(name)) throw new Error('这个任务的过程记录现在读不出来，请稍后再试')
    return detail
  }

  writeDetail({ id }: LiveTask, detail: Partial<Detail>): void {
    this._common.storeWrite(this._common.secretProtector(), this._detailKey(id), detail)
  }

  async writeDetailLater({ id }: LiveTask, detail: Detail): Promise<void> {
    await this._common.storeWriteLater(this._common.secretProtector(), this._detailKey(id), detail)
  }

  removeDetail({ id }: LiveTask): void {
    this._common.storeRemove(this._detailKey(id))
  }

  private _read<T>(name: string, fallback: T): T {
    return this._common.storeRead(this._common.secretProtector(), name, fallback)
  }

  private get _list(): string {
    return `tasks:${this._scope}`
  }

  private _detailKey(id: string): string {
    return `taskdetail:${this._scope}:${id}`
  }
}
