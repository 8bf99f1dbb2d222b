/**
 * The index record: one line of JSON, which for a large base is longer than a string can be. So it is written and read
 * in pieces, a chunk at a time.
 */
import { closeSync, createReadStream, openSync, readSync } from 'node:fs'
import { writeWholeFile } from '../../../../system/whole-files'
import type { KbChunk } from './chunking'
import type { FileEntry } from './scanning'
import { firstOf, pairsOf, secondOf, tfMapOf, wordsOf } from './tokens'

const BLOCK_BYTES = 1024 * 1024
const CHUNKS_IN_A_PIECE = 200
const byteOf = (sign: string): number => sign.charCodeAt(0)
const QUOTE = byteOf('"')
const BACKSLASH = byteOf('\\')
const COMMA = byteOf(',')
const COLON = byteOf(':')
const ZERO = byteOf('0')
const OPEN_LIST = byteOf('[')
const CLOSE_LIST = byteOf(']')
const OPEN_OBJECT = byteOf('{')
const CLOSE_OBJECT = byteOf('}')

export interface IndexedFile extends FileEntry {
  /** Its first chunk. */
  start: number
  count: number
}

interface VectorMeta {
  model: string
  dim: number
  mtimes: Record<string, number>
  doneAt: number
  count: number
}

export interface KbIndexRecord {
  version: number
  root: string
  savedAt: number
  fingerprint: string
  chunkSize: number
  overlap: number
  files: IndexedFile[]
  chunks: KbChunk[]
  vectorMeta: VectorMeta | null
}

/** Knows which bytes of its file stand between the brackets of `chunks`. */
export interface ReadRecord extends KbIndexRecord {
  chunkBytes: { start: number; length: number }
}

const opening = ({ version, root, savedAt, fingerprint, chunkSize, overlap, files }: KbIndexRecord) =>
  `${JSON.stringify({ version, root, savedAt, fingerprint, chunkSize, overlap, files }).slice(0, -1)},"chunks":[`

const closing = (vectorMeta: VectorMeta | null) => `],"vectorMeta":${JSON.stringify(vectorMeta)}}`

export function writeRecord(file: string, record: KbIndexRecord): Promise<void> {
  function* pieces() {
    yield Buffer.from(opening(record))
    for (let from = 0; from < record.chunks.length; from += CHUNKS_IN_A_PIECE) {
      const chunks = record.chunks.slice(from, from + CHUNKS_IN_A_PIECE)
      yield Buffer.concat(chunks.flatMap((chunk, place) => compact(chunk, from + place > 0 ? ',' : '')))
    }
    yield Buffer.from(closing(record.vectorMeta))
  }
  return writeWholeFile(file, pieces())
}

function compact({ start, text, level, heading, path }: KbChunk, separator: string): Buffer[] {
  const [words, pairs] = [wordsOf(text), pairsOf(text)]
  const wordCounts = [...tfMapOf(words)].map(([word, count]) => `"${word}":${count}`).join()
  const rest = JSON.stringify({ n: words.length + pairs.length, lv: level, h: heading, p: path }).slice(1)
  return [
    Buffer.from(`${separator}{"s":${start},"t":${JSON.stringify(text)},"tf":{${wordCounts}`),
    pairCounts(pairs).subarray(wordCounts ? 0 : 1),
    Buffer.from(`},${rest}`),
  ]
}

/** `,"中文":2` for each pair. They are most of a record, and making strings of them would be most of a build. */
function pairCounts(pairs: number[]): Buffer {
  const sorted = new Int32Array(pairs).sort()
  const bytes = Buffer.allocUnsafe(sorted.length * Buffer.byteLength(',"中文":2'))
  let at = 0
  for (let place = 0; place < sorted.length; ) {
    const pair = sorted[place]!
    const first = place
    while (place < sorted.length && sorted[place] === pair) place++
    bytes[at++] = COMMA
    bytes[at++] = QUOTE
    at = putCharacter(bytes, putCharacter(bytes, at, firstOf(pair)), secondOf(pair))
    bytes[at++] = QUOTE
    bytes[at++] = COLON
    if (place - first < 10) bytes[at++] = ZERO + place - first
    else at += bytes.write(String(place - first), at)
  }
  return bytes.subarray(0, at)
}

/** A Chinese character takes three bytes of UTF-8. */
function putCharacter(bytes: Buffer, at: number, unit: number): number {
  bytes[at] = 0xe0 | (unit >> 12)
  bytes[at + 1] = 0x80 | ((unit >> 6) & 0x3f)
  bytes[at + 2] = 0x80 | (unit & 0x3f)
  return at + 3
}

/** The chunks are copied as they stand, so the file must still be the one that was read. */
export async function writeVectorMeta(file: string, record: ReadRecord, meta: VectorMeta | null): Promise<ReadRecord> {
  const { start, length } = record.chunkBytes
  const head = Buffer.from(opening(record))
  async function* pieces() {
    yield head
    yield* createReadStream(file, { start, end: start + length - 1, highWaterMark: BLOCK_BYTES })
    yield closing(meta)
  }
  await writeWholeFile(file, pieces())
  return { ...record, vectorMeta: meta, chunkBytes: { start: head.length, length } }
}

/** Throws for what is no JSON. Tokens are counted anew from the texts, which is faster than parsing their counts. */
export function readRecord(file: string): ReadRecord {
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
  private readonly _chunks: KbChunk[] = []
  private _chunk: Buffer[] = []
  /** Where the bytes go that are passed. */
  private _kept: Buffer[] | undefined = this._around
  private _chunkBytes: ReadRecord['chunkBytes'] | undefined
  private _isInChunks = false
  private _depth = 0
  private _isInText = false
  /** 1 after a block that has ended in a backslash. */
  private _skipped = 0
  private _offset = 0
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
    this._offset += block.length
  }

  record(): ReadRecord {
    if (!this._chunkBytes) throw new SyntaxError('No list of chunks')
    return { ...parse(this._around), chunks: this._chunks, chunkBytes: this._chunkBytes }
  }

  private _open(bracket: number, after: number): void {
    const depth = ++this._depth
    if (depth === 2 && bracket === OPEN_LIST) {
      this._keepFrom(after, this._around)
      this._isInChunks = /"chunks"\s*:\s*\[$/.test(Buffer.concat(this._around).subarray(-20).toString())
      if (!this._isInChunks) return
      this._chunkBytes = { start: this._offset + after, length: 0 }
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
      const { s, t, lv, h, p } = parse(this._chunk)
      const path = Array.isArray(p) ? p.map(String) : []
      this._chunks.push({ start: s ?? 0, text: String(t ?? ''), level: lv ?? 0, heading: h ?? '', path })
    } else if (depth === 2) {
      this._keepFrom(at, this._around)
      this._chunkBytes!.length = this._offset + at - this._chunkBytes!.start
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
