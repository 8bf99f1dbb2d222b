import type { Common } from '../../system/common'

/** A list that each scope has one of. It is read at the first use, and again when the scope has changed. */
export class ScopedRegistry<Entry> {
  private _record = ''
  private _entries: readonly Entry[] = []

  constructor(
    private readonly _common: Common,
    private readonly _name: string,
  ) {}

  read(): readonly Entry[] {
    const { getScope, storeRead, secretProtector } = this._common
    const record = `${this._name}:${getScope()}`
    if (record !== this._record) {
      const stored = storeRead<{ registry?: Entry[] } | null>(secretProtector(), record, null)?.registry
      this._entries = Array.isArray(stored) ? stored : []
      this._record = record
    }
    return this._entries
  }

  /** When the disk refuses, the list stays as it was. */
  change(changed: (entries: readonly Entry[]) => Entry[]): void {
    const registry = changed(this.read())
    this._common.storeWrite(this._common.secretProtector(), this._record, { registry })
    this._entries = registry
  }

  /** For what nobody waits for: the list changes at once, and the disk is waited for beside the event loop. */
  changeLater(changed: (entries: readonly Entry[]) => Entry[]): Promise<void> {
    this._entries = changed(this.read())
    return this._common.storeWriteLater(this._common.secretProtector(), this._record, { registry: this._entries })
  }
}
