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
  /** Whenever the value was read. One that stands in for a record that can't be read now isn't told of. */
  opened?(): void
  /** Before the value of the next scope takes its place. Until this has returned, the old one is there and can be saved. */
  leaving?(next: string): void
}

interface Loaded<Value> {
  readonly scope: string
  value: Value
  /** The record that couldn't be read. The value then stands in for it and is never saved. */
  readonly refused: string | undefined
  mayReadAgain?: boolean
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
    if (loaded.refused) throw refusedToSave(loaded.refused)
    this._write(loaded.scope, value)
    loaded.value = value
  }

  /** For what nobody waits for: the value changes at once, and the disk is waited for beside the event loop. */
  async saveLater(value: Value): Promise<void> {
    const loaded = this._ofScope()
    loaded.value = value
    if (loaded.refused) throw refusedToSave(loaded.refused)
    const { storeWriteLater, secretProtector } = this._common
    await storeWriteLater(secretProtector(), this._nameFor(loaded.scope), this._form.stored(value))
  }

  /** Moves the guest's value into a scope that has none yet. Answers whether it did. */
  takeOverFromGuest(adapted = (value: Value, _scope: string): Value => value): boolean {
    const { scope, value } = this.load()
    const empty = this._form.open({})
    if (scope === GUEST_SCOPE || !isDeepStrictEqual(value, empty)) return false
    const guest = this._read(GUEST_SCOPE).value
    if (isDeepStrictEqual(guest, empty)) return false
    this.save(adapted(guest, scope))
    this._write(GUEST_SCOPE, empty)
    return true
  }

  /** For work that begins with the record, without waiting for its first use. */
  load(): Loaded<Value> {
    const loaded = this._ofScope()
    if (!loaded.mayReadAgain) return loaded
    const again = this._read(loaded.scope)
    if (!again.refused) return this._take(again)
    this._readAgainLater(loaded)
    return loaded
  }

  private _ofScope(): Loaded<Value> {
    const scope = this._common.getScope()
    if (this._loaded && (this._loaded.scope === scope || this._isLeaving)) return this._loaded
    if (this._loaded) this._leave(scope)
    return this._take(this._read(scope))
  }

  private _take(loaded: Loaded<Value>): Loaded<Value> {
    this._loaded = loaded
    if (loaded.refused) this._readAgainLater(loaded)
    else this._form.opened?.()
    return loaded
  }

  /** Not in this turn: whoever has asked for the value may be making the next one out of it. */
  private _readAgainLater(loaded: Loaded<Value>): void {
    loaded.mayReadAgain = false
    setImmediate(() => {
      loaded.mayReadAgain = true
    })
  }

  private _leave(next: string): void {
    this._isLeaving = true
    try {
      this._form.leaving?.(next)
    } finally {
      this._isLeaving = false
    }
  }

  private _read(scope: string): Loaded<Value> {
    const { storeRead, storeIsRefused, secretProtector } = this._common
    const { nameBeforeScopes } = this._form
    const names = [this._nameFor(scope), ...(scope === GUEST_SCOPE && nameBeforeScopes ? [nameBeforeScopes] : [])]
    for (const name of names) {
      const stored = storeRead<object | null>(secretProtector(), name, null)
      const refused = storeIsRefused(name) ? name : undefined
      if (stored || refused) return { scope, value: this._form.open(stored ?? {}), refused }
    }
    return { scope, value: this._form.open({}), refused: undefined }
  }

  private _write(scope: string, value: Value): void {
    const { storeWrite, secretProtector } = this._common
    storeWrite(secretProtector(), this._nameFor(scope), this._form.stored(value))
  }

  private _nameFor(scope: string): string {
    return scope ? `${this._name}:${scope}` : this._name
  }
}

/** A record that every scope sees. It is read at once, so that the start can tell of one that doesn't open. */
export function sharedRecord<Value>(common: Common, name: string, form: RecordForm<Value>): ScopedRecord<Value> {
  const record = new ScopedRecord({ ...common, getScope: () => '' }, name, form)
  record.load()
  return record
}

/** Most records hold one list, under a name of its own. */
export const listForm = <Entry>(key: string, complete = (entry: Entry): Entry => entry): RecordForm<Entry[]> => ({
  open: (stored: Record<string, Entry[] | undefined>) => listOf(stored[key]).map(entry => complete(entry)),
  stored: value => ({ [key]: value }),
})
