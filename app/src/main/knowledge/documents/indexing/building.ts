/** From a folder and what the cache knows of it to an index. Only files whose texts the cache doesn't have are read. */
import { dirname, join } from 'node:path'
import { WordFileReader } from '../../../documents/document-text'
import type { KbIndexStore } from './cache'
import { indexOf, type KbIndex } from './index-data'
import { isOnServer } from './network'
import {
  entryLine,
  type FileEntry,
  fingerprintOf,
  isThere,
  type Listing,
  listFolder,
  readerOf,
  readText,
} from './scanning'
import type { StoredText } from './texts-file'
import type { KbVectors } from './vectors'

export interface IndexOrder {
  root: string
  /** Vectors of another model are of no use. */
  model: string
  /**
   * A look takes every text whose file is unchanged. A build also reads those anew that an older reader has made, and
   * tries files again that gave no text.
   */
  kind: 'look' | 'build'
  /** What a look would find if nothing had changed since the index in memory was made. */
  listed?: string
  /** Those of the index in memory. */
  vectors?: KbVectors
  /** Others may change the folder again in a moment. */
  savesLater?: boolean
}

interface BuiltIndex {
  index: KbIndex
  vectors?: KbVectors
  /** The folder as it was found, with files whose texts are missing. */
  listed: string
  reused: number
  read: number
  /** Files that can't be opened now, and have no text or an older one. */
  unread: string[]
  isOnServer: boolean
  /** The folder can't be looked at now, and this is what the cache holds. */
  isAway?: boolean
  /** The cache has held all that the folder holds. */
  isSaved: boolean
  /** Some texts are an older reader's. */
  isOutdated: boolean
}

/** The folder is away with its drive, or isn't where it was, or a look has found it unchanged. */
export type Found = 'away' | 'gone' | 'unchanged' | BuiltIndex

interface Work {
  found: Found
  save?(): Promise<void>
}

/** Tells when it does more than look, which takes longer, and when it reads documents, which takes longest. */
export async function buildIndex(
  store: KbIndexStore,
  order: IndexOrder,
  tell: (stage: 'changed' | 'reading') => void,
): Promise<Work> {
  const { root, model, kind, vectors } = order
  const listing = listFolder(root)
  // A network drive that is away must not cost every machine its texts: the cache is left alone.
  if (!listing && isThere(dirname(root))) return { found: 'gone' }
  if (!listing) return { found: order.listed === undefined ? cachedIndex(store, order) : 'away' }
  const listed = fingerprintOf(listing.entries)
  if (kind === 'look' && listed === order.listed) return { found: 'unchanged' }

  tell('changed')
  const cached = store.load(
    root,
    listing.entries.map(({ rel }) => rel),
  )
  const { texts, read, unread } = await gatherTexts(order, listing, cached.texts, () => tell('reading'))
  const isSaved = cached.savedAt !== undefined && read === 0 && texts.length === cached.texts.length
  const index = indexOf(texts, isSaved ? cached.savedAt : undefined)
  const found = {
    index,
    vectors: store.loadVectors(root, model, index.layout, vectors),
    listed,
    reused: texts.length - read,
    read,
    unread,
    isOnServer: isOnServer(root),
    isSaved,
    isOutdated: texts.some(isOutdated),
  }
  const save = async () => {
    await store.save(root, cached.file, texts)
    if (cached.savedAt === undefined) await store.takeOverVectors(root)
  }
  return { found, save: isSaved ? undefined : save }
}

/** For a start while the drive is away: its documents answer as they were. */
function cachedIndex(store: KbIndexStore, { root, model }: IndexOrder): Found {
  const { texts, savedAt } = store.load(root)
  if (texts.length === 0) return 'away'
  const index = indexOf(texts, savedAt)
  const vectors = store.loadVectors(root, model, index.layout)
  const known = { reused: texts.length, read: 0, unread: [], isSaved: true, isOutdated: false }
  return { index, vectors, ...known, listed: '', isOnServer: isOnServer(root), isAway: true }
}

const isOutdated = ({ rel, reader }: StoredText): boolean => reader < readerOf(rel)

async function gatherTexts(
  { root, kind }: IndexOrder,
  { entries, unseen }: Listing,
  cached: readonly StoredText[],
  onReading: () => void,
) {
  const known = new Map(cached.map(text => [text.rel, text]))
  const texts: StoredText[] = []
  const unread: string[] = []
  let read = 0
  let isAway = false
  await using wordFiles = new WordFileReader()
  for (const entry of entries) {
    const former = known.get(entry.rel)
    if (former && entryLine(former) === entryLine(entry) && (kind === 'look' || isSettled(former))) {
      texts.push(former)
      continue
    }
    if (read + unread.length === 0) onReading()
    const now = isAway ? undefined : await readText(join(root, entry.rel), wordFiles)
    if (now) {
      read++
      texts.push({
        ...entry,
        ...now,
        cuts: former?.text === now.text ? former.cuts : now.cuts,
        reader: readerOf(entry.rel),
      })
      continue
    }
    // Whoever may read it, or reads it when Word has let go of it, has the text that is there.
    isAway ||= !isThere(root)
    unread.push(entry.rel)
    if (former) texts.push(former)
  }
  const isUnseen = ({ rel }: FileEntry) => unseen.some(path => rel === path || rel.startsWith(join(path, '/')))
  return { texts: [...texts, ...cached.filter(isUnseen)], read, unread: [...unread, ...unseen] }
}

/** One that gave no text may have been open in Word. */
const isSettled = (text: StoredText): boolean =>
  !isOutdated(text) && (text.text !== '' || text.size === 0 || text.isUnreadable === true)
