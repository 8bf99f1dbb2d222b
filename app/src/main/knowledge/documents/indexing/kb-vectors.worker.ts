/**
 * Keeps the cache's file of vectors while others are made. Whoever makes some holds the file's lock until they are
 * stored, a portion at a time: colleagues who start on the same morning take turns, and nobody pays for what another
 * has.
 */
import { on } from 'node:events'
import { mkdir } from 'node:fs/promises'
import { parentPort, workerData } from 'node:worker_threads'
import { withFileLock } from '../../../../system/file-lock'
import { errorText } from '../../../../system/util'
import { KbIndexStore } from './cache'
import type { Encoded, VectorNews, VectorOrder } from './jobs'
import { BLANK_STAMP } from './stamps'
import { type KbVectors, newVectors, type Places, placesOf, rowOf, setRow, stampAt } from './vectors'
import { type VectorRow, VectorsFile, writeVectors } from './vectors-file'

const PORTION = 256
/** Rows that nobody needs stay, since a colleague's folder may be a little behind. These are too many. */
const spareRows = (needed: number) => 2 * needed + 1000

const { cacheDir, root, model, dim, layout, earlier, mustStore } = workerData as VectorOrder

async function work(): Promise<void> {
  const store = new KbIndexStore(cacheDir)
  const places = placesOf(layout)
  const loaded = store.loadVectors(root, model, layout, earlier)
  const vectors = loaded?.dim === dim ? loaded : newVectors(model, dim, layout, places)
  tell({ vectors })
  const path = store.vectorsPath(root, model)
  const keeper = new Keeper(vectors, places, path)
  try {
    await mkdir(cacheDir, { recursive: true })
    const patience = { namesMachine: true, pauseMs: 500, patienceMs: Number.POSITIVE_INFINITY }
    while (await withFileLock(path, () => keeper.portion(), patience));
    if (keeper.isCrowded) await withFileLock(path, () => keeper.tidy(store.stamps(root)), patience)
  } catch (error) {
    // What costs nothing but time is made all the same, and kept in memory.
    if (mustStore) throw new Error(`向量无法保存，为免重复付费已停止生成：${errorText(error)}`)
    while (await keeper.portionInMemory());
  }
}

class Keeper {
  isCrowded = false
  private readonly _stored = new Set<string>()
  private _end = 0

  constructor(
    private readonly _vectors: KbVectors,
    private readonly _places: Places,
    private readonly _path: string,
  ) {}

  /** Answers whether there is more to do. */
  async portion(): Promise<boolean> {
    using file = this._open()
    this._end = file.read(({ stamp, numbers }) => {
      this._stored.add(stamp)
      setRow(this._vectors, this._places.get(stamp), numbers)
    }, this._end)
    this._add(file, this._unstored())
    file.endAt(this._end)
    const missing = this._missing()
    this.isCrowded = file.rows > spareRows(this._places.size)
    if (missing.length === 0) return false
    file.reserve(missing.length, this._end)
    // The application may quit before the rest has come.
    const isLast = await this._encode(missing, rows => this._add(file, rows))
    file.endAt(this._end)
    return !isLast
  }

  /** Keeps what is needed, also by colleagues who have another folder under this path, and of the rest the newest. */
  async tidy(cached: ReadonlySet<string>): Promise<void> {
    const rows = new Map<string, VectorRow>()
    let stored = 0
    // Nobody can replace a file that is open.
    {
      using file = this._open()
      stored = file.rows
      file.read(({ stamp, numbers }) => void rows.set(stamp, { stamp, numbers: numbers.slice() }))
    }
    const spare = [...rows.keys()].filter(stamp => !this._places.has(stamp) && !cached.has(stamp))
    for (const stamp of spare.slice(0, -this._places.size)) rows.delete(stamp)
    if (rows.size === stored) return
    await writeVectors(this._path, this._vectors.dim, [...rows.values()])
  }

  async portionInMemory(): Promise<boolean> {
    const missing = this._missing()
    return missing.length > 0 && !(await this._encode(missing))
  }

  private _open(): VectorsFile {
    const file = VectorsFile.open(this._path, 'r+')
    if (file?.dim === this._vectors.dim) return file
    file?.[Symbol.dispose]()
    this._end = 0
    this._stored.clear()
    return VectorsFile.create(this._path, this._vectors.dim)
  }

  /** One row for each text that has no vector yet. */
  private _missing(): number[] {
    const missing: number[] = []
    for (const [row = 0] of this._places.values()) {
      if (!this._vectors.known[row] && missing.push(row) === PORTION) break
    }
    return missing
  }

  /** Those that an earlier version has made, or that couldn't be stored before. */
  private _unstored(): number[] {
    const rows: number[] = []
    for (const [stamp, [row = 0]] of this._places) {
      if (stamp !== BLANK_STAMP && this._vectors.known[row] && !this._stored.has(stamp)) rows.push(row)
    }
    return rows
  }

  /** `keep` is given the rows of each answer. Answers whether no more are to be made. */
  private async _encode(missing: number[], keep: (rows: number[]) => void = () => {}): Promise<boolean> {
    const replies = on(parentPort!, 'message') as AsyncIterable<[Encoded]>
    tell({ missing })
    for await (const [{ rows, end }] of replies) {
      for (const row of rows) {
        setRow(this._vectors, this._places.get(stampAt(this._vectors.layout, row)), rowOf(this._vectors, row))
      }
      keep(rows)
      if (end) return end === 'pass'
    }
    return true
  }

  private _add(file: VectorsFile, rows: readonly number[]): void {
    const { layout } = this._vectors
    const added = rows.map(row => ({ stamp: stampAt(layout, row), numbers: rowOf(this._vectors, row) }))
    this._end = file.write(added, this._end)
    for (const { stamp } of added) this._stored.add(stamp)
  }
}

const tell = (news: VectorNews) => parentPort!.postMessage(news)

void work()
