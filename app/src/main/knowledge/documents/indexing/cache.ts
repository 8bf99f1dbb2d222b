/**
 * The cache folder, which several machines may share: a record and a file of vectors for each folder of documents.
 * What can't be read counts as absent. Only `remove` is for the main thread.
 */
import { closeSync, fstatSync, openSync, readSync, statSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { withFileLock } from '../../../../system/file-lock'
import { writeWholeFile } from '../../../../system/whole-files'
import { CHUNK_SIZE } from './chunking'
import { type KbVectors, layoutOf, newMatrix } from './index-data'
import { type KbIndexRecord, type ReadRecord, readRecord, writeRecord, writeVectorMeta } from './record-file'
import { sha1 } from './scanning'

export const CACHE_VERSION = 2
const LONGEST_READ = 2 ** 30

/** A quit or a kill in the middle of a save leaves its lock, which must not keep the next start from saving. */
const locked = <Result>(file: string, work: () => Promise<Result>): Promise<Result> =>
  withFileLock(file, work, { namesMachine: true })

interface CachedRecord extends ReadRecord {
  /** Tells the file that was read from one that has replaced it. */
  fileIdentity: string
}

export class KbIndexStore {
  constructor(readonly cacheDir: string) {}

  idFor(root: string): string {
    return sha1(root.toLowerCase()).slice(0, 16)
  }

  jsonPath(root: string): string {
    return join(this.cacheDir, `${this.idFor(root)}.index.json`)
  }

  vecPath(root: string): string {
    return join(this.cacheDir, `${this.idFor(root)}.vec.bin`)
  }

  load(root: string): CachedRecord | undefined {
    try {
      const fileIdentity = identityOf(this.jsonPath(root))
      const record = { ...readRecord(this.jsonPath(root)), fileIdentity }
      return record.version === CACHE_VERSION && record.root === root && isSound(record) ? record : undefined
    } catch {
      return undefined
    }
  }

  loadVectors(record: CachedRecord, model: string): KbVectors | undefined {
    const { root, vectorMeta, chunks } = record
    if (vectorMeta?.model !== model || !vectorMeta.dim || chunks.length === 0) return undefined
    try {
      const matrix = readMatrix(this.vecPath(root), chunks.length, vectorMeta.dim)
      // Whoever replaces the vectors changes the record first.
      if (!matrix || identityOf(this.jsonPath(root)) !== record.fileIdentity) return undefined
      return { model, dim: vectorMeta.dim, matrix, layout: layoutOf(record) }
    } catch {
      return undefined
    }
  }

  async save(record: KbIndexRecord): Promise<void> {
    const file = this.jsonPath(record.root)
    await mkdir(this.cacheDir, { recursive: true })
    await locked(file, () => writeRecord(file, record))
  }

  /**
   * Only beside a record of the very same texts. That says nothing of vectors while their file is replaced, so a kill
   * at any moment leaves no rows that pass for those of other chunks.
   */
  saveVectors(root: string, { model, dim, matrix, layout }: KbVectors): Promise<boolean> {
    const [recordFile, vectorFile] = [this.jsonPath(root), this.vecPath(root)]
    const replace = async () => {
      let record: ReadRecord | undefined = this.load(root)
      if (!record || layoutOf(record).stamp !== layout.stamp) return false
      if (record.vectorMeta) record = await writeVectorMeta(recordFile, record, null)
      await writeWholeFile(vectorFile, new Uint8Array(matrix.buffer))
      const mtimes = Object.fromEntries(record.files.map(({ rel, mtimeMs }) => [rel, mtimeMs]))
      await writeVectorMeta(recordFile, record, { model, dim, mtimes, doneAt: Date.now(), count: record.chunks.length })
      return true
    }
    return locked(vectorFile, () => locked(recordFile, replace))
  }

  async remove(root: string): Promise<void> {
    await Promise.allSettled([this.jsonPath(root), this.vecPath(root)].map(file => rm(file, { maxRetries: 3 })))
  }
}

function identityOf(file: string): string {
  const { ino, size, mtimeMs } = statSync(file)
  return `${ino}|${size}|${mtimeMs}`
}

/** Every chunk belongs to one file, and none is longer than the postings can count. */
function isSound({ files, chunks }: KbIndexRecord): boolean {
  let next = 0
  for (const { rel, start, count } of files) {
    if (typeof rel !== 'string' || start !== next || !Number.isInteger(count) || count < 0) return false
    next += count
  }
  return next === chunks.length && chunks.every(({ text }) => text.length <= CHUNK_SIZE)
}

function readMatrix(file: string, rows: number, dim: number): Float32Array | undefined {
  const handle = openSync(file, 'r')
  try {
    if (fstatSync(handle).size !== rows * dim * 4) return undefined
    const matrix = newMatrix(rows, dim)
    const bytes = new Uint8Array(matrix.buffer)
    for (let at = 0; at < bytes.length; ) {
      const length = readSync(handle, bytes.subarray(at, at + LONGEST_READ))
      if (length === 0) return undefined
      at += length
    }
    return matrix
  } finally {
    closeSync(handle)
  }
}
