/** From a folder and what the cache knows of it to an index. Only files that the record doesn't have are read. */
import { join } from 'node:path'
import type { KbCacheInfo } from '../../../../shared/knowledge/documents'
import { WordFileReader } from '../../../documents/document-text'
import { CACHE_VERSION, type KbIndexStore } from './cache'
import { CHUNK_OVERLAP, CHUNK_SIZE, chunkText, type KbChunk } from './chunking'
import { indexOf, type KbIndex, type KbVectors } from './index-data'
import type { IndexedFile, KbIndexRecord } from './record-file'
import { entriesOf, entryLine, type FileEntry, fingerprintOf, readText } from './scanning'

export interface IndexOrder {
  root: string
  /** Vectors of another model are of no use. */
  model: string
  /** A restore takes the record of an unchanged folder as it is. A build tries files again that gave no text. */
  isRestore: boolean
  /** That of the index in memory: a restore has nothing to do while it is the folder's too. */
  fingerprint?: string
}

export interface BuiltIndex {
  index: KbIndex
  /** Those of the record that was found: the index' own after a hit, otherwise rows to use again. */
  vectors?: KbVectors
  cache: Omit<KbCacheInfo, 'ms'>
}

/** `unsaved` is the record that the cache is to get. `onBuilding` tells that it takes more than restoring one. */
export async function buildIndex(
  store: KbIndexStore,
  { root, model, isRestore, fingerprint: known }: IndexOrder,
  onBuilding: () => void,
): Promise<{ built?: BuiltIndex; unsaved?: KbIndexRecord }> {
  const entries = entriesOf(root)
  const fingerprint = entries ? fingerprintOf(entries) : ''
  if (isRestore && fingerprint === known) return {}
  if (!entries) {
    // A network drive that is away must not cost every machine its vectors: the cache is left alone.
    const index = indexOf({ fingerprint, savedAt: Date.now(), files: [], chunks: [] })
    return { built: { index, cache: { hit: false, reused: 0, read: 0 } } }
  }

  const cached = store.load(root)
  const vectors = cached && store.loadVectors(cached, model)
  const hit = (record: KbIndexRecord) => ({
    built: { index: indexOf(record), vectors, cache: { hit: true, reused: record.files.length, read: 0 } },
  })
  if (isRestore && cached?.fingerprint === fingerprint) return hit(cached)

  onBuilding()
  const reusable = cached?.chunkSize === CHUNK_SIZE && cached.overlap === CHUNK_OVERLAP ? cached : undefined
  const { files, chunks, read } = await gatherChunks(root, entries, reusable)
  if (reusable?.fingerprint === fingerprint && chunks.length === reusable.chunks.length) return hit(reusable)

  const cutting = { chunkSize: CHUNK_SIZE, overlap: CHUNK_OVERLAP }
  const head = { version: CACHE_VERSION, root, savedAt: Date.now(), fingerprint, ...cutting }
  const unsaved = { ...head, files, chunks, vectorMeta: null }
  const cache = { hit: false, reused: files.length - read, read }
  return { built: { index: indexOf(unsaved), vectors, cache }, unsaved }
}

async function gatherChunks(root: string, entries: FileEntry[], record: KbIndexRecord | undefined) {
  // One that gave no text may have been open in Word.
  const known = new Map(record?.files.filter(file => file.count > 0 || !file.size).map(file => [entryLine(file), file]))
  const files: IndexedFile[] = []
  const chunks: KbChunk[] = []
  let read = 0
  await using wordFiles = new WordFileReader()
  for (const entry of entries) {
    const same = known.get(entryLine(entry))
    if (!same) read++
    const own = same
      ? record!.chunks.slice(same.start, same.start + same.count)
      : chunkText(await readText(join(root, entry.rel), wordFiles))
    files.push({ ...entry, start: chunks.length, count: own.length })
    for (const chunk of own) chunks.push(chunk)
  }
  return { files, chunks, read }
}
