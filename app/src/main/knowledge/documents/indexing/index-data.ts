/** An index as the main thread searches it: nothing in it is an object for each chunk or file. */
import { createHash } from 'node:crypto'
import { type Postings, postingsOf } from './postings'
import type { KbIndexRecord } from './record-file'
import { entryLine, sha1 } from './scanning'
import { type Sections, sectionsOf } from './sections'
import { type TextTable, textTable } from './text-table'

/**
 * Which text stands in which row. Equal stamps mean equal texts, which is how a vector never gets to another text than
 * its own: whoever has made the rows, and whatever has happened to the folder since.
 */
export interface Layout {
  stamp: string
  /** Of each file's name, size, time and chunks. */
  fileStamps: TextTable
  /** Each file's first chunk, and the number of chunks at the end. */
  fileStarts: Uint32Array
}

export interface KbIndex {
  fingerprint: string
  indexedAt: number
  layout: Layout
  files: TextTable
  texts: TextTable
  postings: Postings
  sections: Sections
}

export interface KbVectors {
  model: string
  dim: number
  /** A row for each chunk of the layout, in memory that the threads share. */
  matrix: Float32Array
  layout: Layout
}

export const newMatrix = (rows: number, dim: number) => new Float32Array(new SharedArrayBuffer(rows * dim * 4))

export function layoutOf({ files, chunks }: Pick<KbIndexRecord, 'files' | 'chunks'>): Layout {
  const stamps = files.map(file => {
    const hash = createHash('sha1').update(entryLine(file))
    for (const { text } of chunks.slice(file.start, file.start + file.count)) hash.update(`\0${text}`, 'utf16le')
    return hash.digest('base64')
  })
  const fileStarts = Uint32Array.from([...files.map(({ start }) => start), chunks.length])
  return { stamp: sha1(stamps.join()), fileStamps: textTable(stamps), fileStarts }
}

export function indexOf(record: Pick<KbIndexRecord, 'fingerprint' | 'savedAt' | 'files' | 'chunks'>): KbIndex {
  const texts = record.chunks.map(({ text }) => text)
  return {
    fingerprint: record.fingerprint,
    indexedAt: record.savedAt || Date.now(),
    layout: layoutOf(record),
    files: textTable(record.files.map(({ rel }) => rel)),
    texts: textTable(texts),
    postings: postingsOf(texts),
    sections: sectionsOf(record.chunks),
  }
}
