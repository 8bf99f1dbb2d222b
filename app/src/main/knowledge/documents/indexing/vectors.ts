/** The vectors of an index: a row for each of its chunks, in memory that the threads share. */
import { BLANK_STAMP, STAMP_BYTES } from './stamps'

/** Which text stands in which row. */
export interface Layout {
  /** Of all texts together. */
  stamp: string
  /** Of each, one after the other. */
  stamps: Uint8Array
}

export interface KbVectors {
  model: string
  dim: number
  layout: Layout
  matrix: Float32Array
  /** 1 for each row that is filled. */
  known: Uint8Array
}

/** For each text its rows. */
export type Places = ReadonlyMap<string, readonly number[]>

export const stampAt = ({ stamps }: Layout, row: number): string =>
  Buffer.from(stamps.buffer, stamps.byteOffset + row * STAMP_BYTES, STAMP_BYTES).toString('latin1')

export function placesOf(layout: Layout): Places {
  const places = new Map<string, number[]>()
  for (let row = 0; row < layout.stamps.length / STAMP_BYTES; row++) {
    const stamp = stampAt(layout, row)
    const rows = places.get(stamp)
    if (rows) rows.push(row)
    else places.set(stamp, [row])
  }
  return places
}

export function newVectors(model: string, dim: number, layout: Layout, places: Places): KbVectors {
  const rows = layout.stamps.length / STAMP_BYTES
  const vectors = {
    model,
    dim,
    layout,
    matrix: new Float32Array(new SharedArrayBuffer(rows * dim * 4)),
    known: new Uint8Array(new SharedArrayBuffer(rows)),
  }
  // A blank text means nothing, which is what an empty row says.
  for (const row of places.get(BLANK_STAMP) ?? []) vectors.known[row] = 1
  return vectors
}

export function setRow({ dim, matrix, known }: KbVectors, rows: readonly number[] = [], numbers: Float32Array): void {
  for (const row of rows) {
    matrix.set(numbers, row * dim)
    known[row] = 1
  }
}

export const rowOf = ({ dim, matrix }: KbVectors, row: number): Float32Array =>
  matrix.subarray(row * dim, (row + 1) * dim)

export const knownCount = ({ known }: KbVectors): number => known.reduce((sum, one) => sum + one, 0)

export const isComplete = ({ known }: KbVectors): boolean => !known.includes(0)

/** Takes over the rows of another index' vectors for the same texts. */
export function copyRows(from: KbVectors, to: KbVectors, places: Places): void {
  for (const [row, isKnown] of from.known.entries()) {
    if (isKnown) setRow(to, places.get(stampAt(from.layout, row)), rowOf(from, row))
  }
}
