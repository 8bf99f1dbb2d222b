/**
 * The vectors of a base in one file of the cache. Each row names the text that it was made from, so it can't get to
 * another one: whoever has written it, and whatever has happened to the folder since. Rows are added at the end, by one
 * writer at a time. What a kill or a full disk has left there counts for nothing.
 */
import { chmodSync, closeSync, fstatSync, ftruncateSync, openSync, readSync, statSync, writeSync } from 'node:fs'
import { dirname } from 'node:path'
import { crc32 } from 'node:zlib'
import { forTheUser, writeWholeFile } from '../../../../system/whole-files'
import { STAMP_BYTES } from './stamps'

const MARK = 'vectors1'
const HEAD_BYTES = 16
const CHECK_BYTES = 4
const BLOCK_BYTES = 4 * 1024 * 1024

export interface VectorRow {
  stamp: string
  numbers: Float32Array
}

const sizeOf = (dim: number) => STAMP_BYTES + 4 * dim + CHECK_BYTES

function headOf(dim: number): Buffer {
  const head = Buffer.alloc(HEAD_BYTES)
  head.write(MARK, 'latin1')
  head.writeUInt32LE(dim, MARK.length)
  return head
}

function bytesOf({ stamp, numbers }: VectorRow): Buffer {
  const bytes = Buffer.allocUnsafe(sizeOf(numbers.length))
  const check = bytes.length - CHECK_BYTES
  bytes.write(stamp, 'latin1')
  bytes.set(new Uint8Array(numbers.buffer, numbers.byteOffset, numbers.byteLength), STAMP_BYTES)
  bytes.writeUInt32LE(crc32(bytes.subarray(0, check)), check)
  return bytes
}

export class VectorsFile {
  private constructor(
    private readonly _handle: number,
    readonly dim: number,
  ) {}

  /**
   * Nothing where there is none, or one that isn't whole. Whoever would write a new one in its place must know that it
   * isn't only held by another program, or closed to this user.
   */
  static open(file: string, flags: 'r' | 'r+' = 'r'): VectorsFile | undefined {
    let handle: number | undefined
    try {
      handle = openSync(file, flags)
      const head = Buffer.alloc(HEAD_BYTES)
      readSync(handle, head, 0, HEAD_BYTES, 0)
      const dim = head.readUInt32LE(MARK.length)
      if (dim > 0 && head.equals(headOf(dim))) return new VectorsFile(handle, dim)
    } catch (error) {
      const isGone = (error as NodeJS.ErrnoException).code === 'ENOENT'
      if (flags === 'r+' && handle === undefined && !isGone) throw forTheUser(error as NodeJS.ErrnoException)
    }
    if (handle !== undefined) closeSync(handle)
    return undefined
  }

  static create(file: string, dim: number): VectorsFile {
    return friendly(() => {
      const created = new VectorsFile(openSync(file, 'w+'), dim)
      created._write(headOf(dim), 0)
      openToColleagues(file)
      return created
    })
  }

  /** The numbers are there for the call alone: the next row takes their place. Answers where a new row goes. */
  read(take: (row: VectorRow) => void, from = 0): number {
    const size = sizeOf(this.dim)
    const numbers = new Float32Array(this.dim)
    const bytes = new Uint8Array(numbers.buffer)
    const block = Buffer.allocUnsafeSlow(size * Math.ceil(BLOCK_BYTES / size))
    let end = Math.max(from, HEAD_BYTES)
    for (let at = end; ; ) {
      const length = readSync(this._handle, block, 0, block.length, at)
      for (let start = 0; start + size <= length; start += size) {
        const check = start + size - CHECK_BYTES
        if (crc32(block.subarray(start, check)) !== block.readUInt32LE(check)) continue
        bytes.set(block.subarray(start + STAMP_BYTES, check))
        take({ stamp: block.toString('latin1', start, start + STAMP_BYTES), numbers })
        end = at + start + size
      }
      if (length < block.length) return end
      at += length
    }
  }

  /** Takes the room for some rows, so that nobody pays for what the disk then refuses. */
  reserve(rows: number, at: number): void {
    try {
      this._write(Buffer.alloc(rows * sizeOf(this.dim)), at)
    } catch (error) {
      ftruncateSync(this._handle, at)
      throw forTheUser(error as NodeJS.ErrnoException)
    }
  }

  /** Answers where the next row goes. */
  write(rows: readonly VectorRow[], at: number): number {
    friendly(() => this._write(Buffer.concat(rows.map(bytesOf)), at))
    return at + rows.length * sizeOf(this.dim)
  }

  /** Gives back what was reserved from here on. */
  endAt(place: number): void {
    friendly(() => ftruncateSync(this._handle, place))
  }

  /** How many rows it has room for. */
  get rows(): number {
    return Math.floor((fstatSync(this._handle).size - HEAD_BYTES) / sizeOf(this.dim))
  }

  [Symbol.dispose](): void {
    closeSync(this._handle)
  }

  private _write(bytes: Buffer, at: number): void {
    for (let written = 0; written < bytes.length; ) {
      written += writeSync(this._handle, bytes, written, bytes.length - written, at + written)
    }
  }
}

/** In place of one that holds mostly what nobody needs any more. */
export async function writeVectors(file: string, dim: number, rows: readonly VectorRow[]): Promise<void> {
  function* pieces() {
    yield headOf(dim)
    for (const row of rows) yield bytesOf(row)
  }
  await writeWholeFile(file, pieces())
  openToColleagues(file)
}

/** Whoever may write into the folder adds rows to the file, and on some servers each has an account there. */
function openToColleagues(file: string): void {
  try {
    chmodSync(file, statSync(dirname(file)).mode & 0o666)
  } catch {
    // It is another's by now.
  }
}

function friendly<Result>(work: () => Result): Result {
  try {
    return work()
  } catch (error) {
    throw forTheUser(error as NodeJS.ErrnoException)
  }
}
