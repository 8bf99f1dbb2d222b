/** The temporary files of downloads. They lie in the user's own folders, where no start would know to look for them. */
import { rm } from 'node:fs/promises'
import type { Common } from '../../../system/common'

const RECORD = 'unfinished-downloads'

export class UnfinishedFiles {
  private _loaded: Set<string> | undefined

  constructor(private readonly _deps: Common) {}

  add(file: string): void {
    this._files.add(file)
    this._save()
  }

  delete(file: string): void {
    this._files.delete(file)
    this._save()
  }

  /** One that can't be removed stays noted for the next time. */
  async removeAll(): Promise<void> {
    await Promise.allSettled([...this._files].map(file => rm(file, { force: true }).then(() => this.delete(file))))
  }

  private get _files(): Set<string> {
    const { storeRead, secretProtector } = this._deps
    this._loaded ??= new Set(storeRead(secretProtector(), RECORD, { files: [] as string[] }).files)
    return this._loaded
  }

  private _save(): void {
    try {
      this._deps.storeWrite(this._deps.secretProtector(), RECORD, { files: [...this._files] })
    } catch {
      // The result has cost money, and its folder may well have room.
    }
  }
}
