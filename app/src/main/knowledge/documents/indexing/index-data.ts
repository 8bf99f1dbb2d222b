/** An index as the main thread searches it: nothing in it is an object for each chunk or file. */
import { isDocx } from '../../../documents/file-kinds'
import { chunksOf } from './chunking'
import { type Postings, postingsOf } from './postings'
import { isCutOff, sha1 } from './scanning'
import { type Sections, sectionsOf } from './sections'
import { stampOf } from './stamps'
import { type TextTable, textTable } from './text-table'
import type { StoredText } from './texts-file'
import type { Layout } from './vectors'

export interface KbIndex {
  indexedAt: number
  layout: Layout
  files: TextTable
  /** Each file's first chunk, and the number of chunks at the end. */
  fileStarts: Uint32Array
  texts: TextTable
  /** What stands beside each text. */
  leads: TextTable
  postings: Postings
  sections: Sections
  /** Files of which only the beginning was read. */
  cutOff: string[]
  /** Files that would take too much memory or time. */
  unreadable: string[]
  /** Word files that are broken, locked by a password, or hold pictures only. */
  wordless: string[]
}

export function indexOf(files: readonly StoredText[], indexedAt = Date.now()): KbIndex {
  const chunks = files.map(file => chunksOf(file, file.rel))
  const all = chunks.flat()
  const texts = all.map(({ text }) => text)
  const stamps = Buffer.from(texts.map(stampOf).join(''), 'latin1')
  const fileStarts = new Uint32Array(files.length + 1)
  for (const [file, own] of chunks.entries()) fileStarts[file + 1] = fileStarts[file]! + own.length
  return {
    indexedAt,
    layout: { stamp: sha1(stamps.toString('latin1')), stamps: Uint8Array.from(stamps) },
    files: textTable(files.map(({ rel }) => rel)),
    fileStarts,
    texts: textTable(texts),
    leads: textTable(all.map(({ lead }) => lead)),
    postings: postingsOf(all),
    sections: sectionsOf(chunks),
    cutOff: files.filter(isCutOff).map(({ rel }) => rel),
    unreadable: files.filter(({ isUnreadable }) => isUnreadable).map(({ rel }) => rel),
    wordless: files.filter(isWordless).map(({ rel }) => rel),
  }
}

const isWordless = ({ rel, size, text, isUnreadable }: StoredText): boolean =>
  size > 0 && !text && !isUnreadable && isDocx(rel)
