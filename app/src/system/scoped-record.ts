/**
 * A record that each scope has one of. It is read at the first use, and again when the scope has changed, so that
 * whoever works with it needn't think of the scope.
 */
import { isDeepStrictEqual } from 'node:util'
import { listOf } from '../shared/json'
import { type Common, GUEST_SCOPE } from './common'
import { refusedToSave } from './storage'

export interface RecordForm<Value> {
  /** What the value is made of. Any version may have stored it; for what isn't stored, it is an empty object. */
  open(stored: object): Value
  stored(value: Value): object
  /** What versions without scopes called the record. It is the guest's until that one has its own. */
  nameBeforeScopes?: string
  /** Each time the value was read. */
  opened?(scope: string): void
  /** Before the value of another scope takes its place. Until this has returned, the old one is there and can be saved. */
  leaving?(): void
}

interface Loaded<Value> {
  readonly scope: string
  value: Value
}

export class ScopedRecord<Value> {
  private _loaded: Loaded<Value> | undefined
  private _isLeaving = false

  /** The record of a scope is stored as `name:scope`. */
  constructor(
    private readonly _common: Common,
    private readonly _name: string,
    private readonly _form: RecordForm<Value>,
  ) {}

  get value(): Value {
    return this.load().value
  }

  /** When the disk refuses, the value stays as it was. */
  save(value: Value): void {
    const loaded = this._ofScope()
    this._write(loaded.scope, value)
    loaded.value = value
  }

  /** For what nobody waits for: the value changes at once, and the disk is waited for beside the event loop. */
  saveLater(value: Value): Promise<void> {
    const loaded = this._ofScope()
    const refused = this._refusedName(loaded.scope)
    if (refused) return Promise.reject(refusedToSave(refused))
    loaded.value = value
    const { storeWriteLater, secretProtector } = this._common
    return storeWriteLater(secretProtector(), this._nameFor(loaded.scope), this._form.stored(value))
  }

  /** Moves the guest's value into a scope that has none yet. Answers whether it did. */
  takeOverFromGuest(adapted = (value: Value, _scope: string): Value => value): boolean {
    const { scope, value } = this.load()
    const empty = this._form.open({})
    if (scope === GUEST_SCOPE || !isDeepStrictEqual(value, empty)) return false
    const guest = this._read(GUEST_SCOPE)
    if (isDeepStrictEqual(guest, empty)) return false
    this.save(adapted(guest, scope))
    this._write(GUEST_SCOPE, empty)
    return true
  }

  /** For work that begins with the record, without waiting for its first use. */
  load(): Loaded<Value> {
    const loaded = this._ofScope()
    if (!this._refusedName(loaded.scope)) return loaded
    // What is saved is made of the value that was asked for. So a refused record is read anew here, and by no save.
    loaded.value = this._read(loaded.scope)
    if (!this._refusedName(loaded.scope)) this._form.opened?.(loaded.scope)
    return loaded
  }

  private _ofScope(): Loaded<Value> {
    const scope = this._common.getScope()
    if (this._loaded && (this._loaded.scope === scope || this._isLeaving)) return this._loaded
    if (this._loaded) this._leave()
    this._loaded = { scope, value: this._read(scope) }
    this._form.opened?.(scope)
    return this._loaded
  }

  private _leave(): void {
    this._isLeaving = true
    try {
      this._form.leaving?.()
    } finally {
      this._isLeaving = false
    }
  }

  private _read(scope: string): Value {
    const { storeRead, secretProtector } = this._common
    const read = (name: string) => storeRead<object | null>(secretProtector(), name, null)
    const { nameBeforeScopes } = this._form
    const older = () => (scope === GUEST_SCOPE && nameBeforeScopes ? read(nameBeforeScopes) : null)
    return this._form.open(read(this._nameFor(scope)) ?? older() ?? {})
  }

  private _refusedName(scope: string): string | undefined {
    const { nameBeforeScopes: older } = this._form
    return [this._nameFor(scope), ...(older && scope === GUEST_SCOPE ? [older] : [])].find(name =>
      this._common.storeIsRefused(name),
    )
  }

  private _write(scope: string, value: Value): void {
    const refused = this._refusedName(scope)
    if (refused) throw refusedToSave(refused)
    const { storeWrite, secretProtector } = this._common
    storeWrite(secretProtector(), this._nameFor(scope), this._form.stored(value))
  }

  private _nameFor(scope: string): string {
    return `${this._name}:${scope}`
  }
}

/** Most records hold one list, under a name of its own. */
export const listForm = <Entry>(key: string, complete = (entry: Entry): Entry => entry): RecordForm<Entry[]> => ({
  open: (stored: Record<string, Entry[] | undefined>) => listOf(stored[key]).map(entry => complete(entry)),
  stored: value => ({ [key]: value }),
})
