/**
 * The record of earlier versions: one line of JSON. Most of it are counts that nobody needs, so it is read without them.
 * It is never written: those versions may still run.
 */
import { readFileSync, statSync } from 'node:fs'
import { CHUNK_SIZE, markdownHeadings } from './chunking'
import { FIRST_READER, type FileEntry } from './scanning'
import { stampOf } from './stamps'
import type { StoredText } from './texts-file'
import type { VectorRow } from './vectors-file'

const VERSION = 2
/** How often each token stands in a chunk: tokens are letters, digits and Chinese characters. In a text its quotes differ. */
const COUNTS = '"tf":{'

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
  const bytes = readFileSync(file)
  const kept: Buffer[] = []
  let from = 0
  for (let at = bytes.indexOf(COUNTS); at >= 0; at = bytes.indexOf(COUNTS, from)) {
    kept.push(bytes.subarray(from, at + COUNTS.length))
    from = bytes.indexOf('}', at)
  }
  const record = JSON.parse(Buffer.concat([...kept, bytes.subarray(from)]).toString())
  return { ...record, chunks: record.chunks.map(({ s = 0, t = '' }) => ({ start: s, text: String(t) })) }
}
