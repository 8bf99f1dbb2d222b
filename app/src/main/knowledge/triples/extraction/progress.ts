/**
 * Which pieces of an extraction are done, so that a stopped or killed one goes on where it was. A file for each base,
 * beside the store. With another model, other relations or other texts nothing is done yet.
 */
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { listIn, recordIn } from '../../../../shared/json'
import { writeJsonFile } from '../../../../system/whole-files'

const KEPT_RUNS = 20

interface Run {
  key: string
  /** Places of pieces. */
  done: number[]
}

export class Progress {
  private readonly _done: Set<number>

  constructor(
    private readonly _file: string,
    private readonly _key: string,
  ) {
    this._done = new Set(this._runs().find(({ key }) => key === _key)?.done)
  }

  get count(): number {
    return this._done.size
  }

  has(place: number): boolean {
    return this._done.has(place)
  }

  async add(place: number): Promise<void> {
    this._done.add(place)
    await this._write([{ key: this._key, done: [...this._done] }])
  }

  /** The next extraction of the same begins anew. */
  forget(): Promise<void> {
    return this._write([])
  }

  /** Without it a later job asks again, which is no reason to end this one. */
  private _write(own: Run[]): Promise<void> {
    const others = this._runs().filter(({ key }) => key !== this._key)
    return writeJsonFile(this._file, { runs: [...others, ...own].slice(-KEPT_RUNS) }).catch(() => {})
  }

  private _runs(): Run[] {
    try {
      return listIn(recordIn(readFileSync(this._file, 'utf8')).runs) as Run[]
    } catch {
      return []
    }
  }
}

export const progressFile = (root: string, kbId: string): string => join(root, 'extraction', `${kbId}.json`)

export const keyOf = (...parts: unknown[]): string => createHash('sha256').update(JSON.stringify(parts)).digest('hex')
