/**
 * The record of earlier versions: one line of JSON, which for a large base is longer than a string can be. So it is read
 * in pieces, a chunk at a time. It is never written: those versions may still run.
 */
import { closeSync, openSync, readFileSync, readSync, statSync } from 'node:fs'
import { CHUNK_SIZE, markdownHeadings } from './chunking'
import { FIRST_READER, type FileEntry } from './scanning'
import { stampOf } from './stamps'
import type { StoredText } from './texts-file'
import type { VectorRow } from './vectors-file'

const VERSION = 2
const BLOCK_BYTES = 1024 * 1024
const byteOf = (sign: string): number => sign.charCodeAt(0)
const QUOTE = byteOf('"')
const BACKSLASH = byteOf('\\')
const OPEN_LIST = byteOf('[')
const CLOSE_LIST = byteOf(']')
const OPEN_OBJECT = byteOf('{')
const CLOSE_OBJECT = byteOf('}')

interface OldChunk {
  start: number
  text: string
}

interface OldRecord {
  version: number
  root: string
  files: (FileEntry & { start: number; count: number })[]
  chunks: OldChunk[]
  vectorMeta: { model: string; dim: number } | null
}

/** What an earlier version has cached of a folder. */
export class OldCache {
  private constructor(
    private readonly _record: OldRecord,
    private readonly _files: { record: string; vectors: string },
    /** Tells the record that was read from one that has replaced it. */
    private readonly _identity: string,
  ) {}

  static open(files: { record: string; vectors: string }, root: string): OldCache | undefined {
    try {
      const identity = identityOf(files.record)
      const record = readRecord(files.record)
      return record.version === VERSION && record.root === root && isSound(record)
        ? new OldCache(record, files, identity)
        : undefined
    } catch {
      return undefined
    }
  }

  /** The pieces stay as they were cut, since their vectors may have been paid for. */
  texts(): StoredText[] {
    const { files, chunks } = this._record
    return files.map(({ rel, size, mtimeMs, start, count }) => {
      let text = ''
      const cuts: number[] = []
      for (const chunk of chunks.slice(start, start + count)) {
        text += chunk.text.slice(text.length - chunk.start)
        cuts.push(chunk.start, chunk.start + chunk.text.length)
      }
      return { rel, size, mtimeMs, text, headings: markdownHeadings(text), cuts, reader: FIRST_READER }
    })
  }

  vectors(): { model: string; dim: number; rows: VectorRow[] } | undefined {
    const { vectorMeta, chunks } = this._record
    if (!vectorMeta?.dim) return undefined
    const { model, dim } = vectorMeta
    try {
      const bytes = readFileSync(this._files.vectors)
      // Whoever replaces the vectors changes the record first.
      if (bytes.length !== chunks.length * dim * 4 || identityOf(this._files.record) !== this._identity)
        return undefined
      const numbers = new Float32Array(Uint8Array.from(bytes).buffer)
      const numbersOf = (row: number) => numbers.subarray(row * dim, (row + 1) * dim)
      const rows = chunks.map(({ text }, row) => ({ stamp: stampOf(text), numbers: numbersOf(row) }))
      return { model, dim, rows }
    } catch {
      return undefined
    }
  }
}

function identityOf(file: string): string {
  const { ino, size, mtimeMs } = statSync(file)
  return `${ino}|${size}|${mtimeMs}`
}

/** Every chunk belongs to one file, and goes on where the one before it has ended or earlier. */
function isSound({ files, chunks }: OldRecord): boolean {
  let next = 0
  for (const { rel, start, count } of files) {
    if (typeof rel !== 'string' || start !== next || !Number.isInteger(count) || count < 0) return false
    next += count
    let end = 0
    for (const chunk of chunks.slice(start, next)) {
      if (chunk.start < 0 || chunk.start > end || chunk.text.length > CHUNK_SIZE) return false
      end = chunk.start + chunk.text.length
    }
  }
  return next === chunks.length
}

/** Throws for what is no JSON. */
function readRecord(file: string): OldRecord {
  const reader = new RecordReader()
  const handle = openSync(file, 'r')
  try {
    for (;;) {
      const block = Buffer.allocUnsafe(BLOCK_BYTES)
      const length = readSync(handle, block)
      if (length === 0) return reader.record()
      reader.take(block.subarray(0, length))
    }
  } finally {
    closeSync(handle)
  }
}

/** Follows brackets and quotes, and sorts the bytes: those of each chunk without its counts, and all around them. */
class RecordReader {
  private readonly _around: Buffer[] = []
  private readonly _chunks: OldChunk[] = []
  private _chunk: Buffer[] = []
  /** Where the bytes go that are passed. */
  private _kept: Buffer[] | undefined = this._around
  private _isInChunks = false
  private _depth = 0
  private _isInText = false
  /** 1 after a block that has ended in a backslash. */
  private _skipped = 0
  private _block: Buffer = Buffer.alloc(0)
  private _from = 0

  take(block: Buffer): void {
    this._block = block
    this._from = 0
    let isInText = this._isInText
    let at = this._skipped
    for (; at < block.length; at++) {
      const byte = block[at]!
      if (byte === QUOTE) isInText = !isInText
      else if (byte === BACKSLASH) at++
      else if (isInText) continue
      else if (byte === OPEN_OBJECT || byte === OPEN_LIST) this._open(byte, at + 1)
      else if (byte === CLOSE_OBJECT || byte === CLOSE_LIST) this._close(byte, at)
    }
    this._keepFrom(block.length, this._kept)
    this._isInText = isInText
    this._skipped = at - block.length
  }

  record(): OldRecord {
    return { ...parse(this._around), chunks: this._chunks }
  }

  private _open(bracket: number, after: number): void {
    const depth = ++this._depth
    if (depth === 2 && bracket === OPEN_LIST) {
      this._keepFrom(after, this._around)
      this._isInChunks = /"chunks"\s*:\s*\[$/.test(Buffer.concat(this._around).subarray(-20).toString())
      if (!this._isInChunks) return
      this._kept = undefined
    } else if (this._isInChunks && depth === 3) {
      this._chunk = []
      this._keepFrom(after - 1, this._chunk)
    } else if (this._isInChunks && depth === 4 && bracket === OPEN_OBJECT) this._keepFrom(after, undefined)
  }

  private _close(bracket: number, at: number): void {
    const depth = this._depth--
    if (!this._isInChunks) return
    if (depth === 4 && bracket === CLOSE_OBJECT) this._keepFrom(at, this._chunk)
    else if (depth === 3) {
      this._keepFrom(at + 1, undefined)
      const { s, t } = parse(this._chunk)
      this._chunks.push({ start: s ?? 0, text: String(t ?? '') })
    } else if (depth === 2) {
      this._keepFrom(at, this._around)
      this._isInChunks = false
    }
  }

  private _keepFrom(place: number, kept: Buffer[] | undefined): void {
    this._kept?.push(this._block.subarray(this._from, place))
    this._from = place
    this._kept = kept
  }
}

const parse = (pieces: Buffer[]) => JSON.parse(Buffer.concat(pieces).toString())
