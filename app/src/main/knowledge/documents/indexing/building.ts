/** From a folder and what the cache knows of it to an index. Only files whose texts the cache doesn't have are read. */
import { dirname, join } from 'node:path'
import { WordFileReader } from '../../../documents/document-text'
import type { KbIndexStore } from './cache'
import { indexOf, type KbIndex } from './index-data'
import { isOnServer } from './network'
import {
  entryLine,
  type FileEntry,
  filesListed,
  isThere,
  type Listing,
  listedText,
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
  /** Of these files and folders that index has no text, or an older one. They may be readable by now. */
  triedAgain: readonly string[]
  /** Those of the index in memory. */
  vectors?: KbVectors
  /** Others may change the folder again in a moment. */
  savesLater?: boolean
}

export interface BuiltIndex {
  index: KbIndex
  vectors?: KbVectors
  /** The folder as it was found, with files whose texts are missing. */
  listed: string
  reused: number
  read: number
  /** Files that can't be opened now, and have no text or an older one. */
  unread: string[]
  /** Documents of kinds that aren't indexed. */
  passedOver: string[]
  isOnServer: boolean
  /** The folder can't be looked at now, and this is what the cache holds. */
  isAway?: boolean
  /** The cache has held all that the folder holds. */
  isSaved: boolean
  /** Some texts are an older reader's. */
  isOutdated: boolean
}

/** What has changed since the index in memory was made. A large base answers by both until its new index is ready. */
export interface Changes {
  index: KbIndex
  /** Files whose texts in the other index no longer hold. */
  outdated: string[]
}

/** The folder is away with its drive, or isn't where it was, or a look has found it unchanged. */
export type Found = 'away' | 'gone' | 'unchanged' | BuiltIndex

interface Work {
  found: Found
  save?(): Promise<void>
}

/**
 * Tells when it does more than look, which takes longer, and when it reads documents, which takes longest. Then it tells
 * what has changed, if that isn't most of the folder.
 */
export async function buildIndex(
  store: KbIndexStore,
  order: IndexOrder,
  tell: (news: 'changed' | 'reading' | { changes: Changes }) => void,
): Promise<Work> {
  const listing = listFolder(order.root)
  if (!listing) return { found: withoutFolder(store, order) }
  const listed = listedText(listing.entries)
  if (order.kind === 'look' && listed === order.listed && order.triedAgain.length === 0) return { found: 'unchanged' }

  tell('changed')
  await using documents = new Documents(order.root, () => tell('reading'))
  const changes = await changesIn(order, listing, documents)
  if (changes) tell({ changes })
  // Awaited here, since they are closed at the return.
  return await indexAnew(store, order, listing, documents)
}

async function indexAnew(
  store: KbIndexStore,
  order: IndexOrder,
  listing: Listing,
  documents: Documents,
): Promise<Work> {
  const { root, model, vectors } = order
  const names = listing.entries.map(({ rel }) => rel)
  const cached = store.load(root, names)
  const { texts, read, unread } = await gatherTexts(order, listing, cached.texts, documents)
  const isSaved = cached.savedAt !== undefined && read === 0 && texts.length === cached.texts.length
  const index = indexOf(texts, isSaved ? cached.savedAt : undefined)
  const found = {
    index,
    vectors: store.loadVectors(root, model, index.layout, vectors),
    listed: listedText(listing.entries),
    reused: texts.length - read,
    read,
    unread,
    passedOver: listing.passedOver,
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

/** A network drive that is away must not cost every machine its texts: the cache is left alone. */
function withoutFolder(store: KbIndexStore, order: IndexOrder): Found {
  if (isThere(dirname(order.root))) return 'gone'
  return order.listed === undefined ? cachedIndex(store, order) : 'away'
}

/** No folder's list. */
const NOT_LISTED = '\0'

/** For a start while the drive is away: its documents answer as they were. */
function cachedIndex(store: KbIndexStore, { root, model }: IndexOrder): Found {
  const { texts, savedAt } = store.load(root)
  if (texts.length === 0) return 'away'
  const index = indexOf(texts, savedAt)
  const vectors = store.loadVectors(root, model, index.layout)
  const known = { reused: texts.length, read: 0, unread: [], passedOver: [], isSaved: true, isOutdated: false }
  return { index, vectors, ...known, listed: NOT_LISTED, isOnServer: isOnServer(root), isAway: true }
}

/** Reads each document once. */
class Documents {
  private readonly _wordFiles = new WordFileReader()
  private readonly _read = new Map<string, ReturnType<typeof readText>>()

  constructor(
    private readonly _root: string,
    private readonly _onFirst: () => void,
  ) {}

  text(rel: string): ReturnType<typeof readText> {
    if (this._read.size === 0) this._onFirst()
    const text = this._read.get(rel) ?? readText(join(this._root, rel), this._wordFiles)
    this._read.set(rel, text)
    return text
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this._wordFiles[Symbol.asyncDispose]()
  }
}

async function changesIn(
  { listed, triedAgain }: IndexOrder,
  { entries, unseen }: Listing,
  documents: Documents,
): Promise<Changes | undefined> {
  if (listed === undefined) return undefined
  const lines = new Set(listed.split('\0'))
  const changed = entries.filter(entry => !lines.has(entryLine(entry)) || triedAgain.includes(entry.rel))
  if (sizeOf(changed) > sizeOf(entries) / 2) return undefined
  const texts: StoredText[] = []
  for (const entry of changed) {
    const text = await documents.text(entry.rel)
    if (text) texts.push({ ...entry, ...text, reader: readerOf(entry.rel) })
  }
  const present = new Set(entries.map(({ rel }) => rel))
  const gone = filesListed(listed).filter(rel => !present.has(rel) && !isBelow(unseen, rel))
  return { index: indexOf(texts), outdated: [...texts.map(({ rel }) => rel), ...gone] }
}

const sizeOf = (entries: readonly FileEntry[]): number => entries.reduce((sum, { size }) => sum + size, 0)

const isBelow = (paths: readonly string[], rel: string): boolean =>
  paths.some(path => rel === path || rel.startsWith(join(path, '/')))

const isOutdated = ({ rel, reader }: StoredText): boolean => reader < readerOf(rel)

async function gatherTexts(
  { root, kind }: IndexOrder,
  { entries, unseen }: Listing,
  cached: readonly StoredText[],
  documents: Documents,
) {
  const known = new Map(cached.map(text => [text.rel, text]))
  const texts: StoredText[] = []
  const unread: string[] = []
  let read = 0
  /** Then each further look could take half a minute. */
  let isAway = false
  for (const entry of entries) {
    const former = known.get(entry.rel)
    if (former && entryLine(former) === entryLine(entry) && (kind === 'look' || isSettled(former))) {
      texts.push(former)
      continue
    }
    const now = isAway ? undefined : await documents.text(entry.rel)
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
  return {
    texts: [...texts, ...cached.filter(({ rel }) => isBelow(unseen, rel))],
    read,
    unread: [...unread, ...unseen],
  }
}

/** One that gave no text may have been open in Word. */
const isSettled = (text: StoredText): boolean =>
  !isOutdated(text) && (text.text !== '' || text.size === 0 || text.isUnreadable === true)
