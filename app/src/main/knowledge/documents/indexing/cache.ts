/**
 * The cache folder, which several machines may share: for each folder of documents a file of texts and, for each model,
 * one of vectors. What can't be read counts as absent.
 */
import { existsSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { withFileLock } from '../../../../system/file-lock'
import { namesInSync } from '../../../../system/lenient-files'
import { thisComputer } from '../../../../system/this-computer'
import { randomHex } from '../../../../system/util'
import { chunksOf } from './chunking'
import { isOnServer } from './network'
import { OldCache } from './old-record'
import { sha1 } from './scanning'
import { stampOf } from './stamps'
import { readHead, readTexts, type StoredText, type TextsHead, writeTexts } from './texts-file'
import { copyRows, isComplete, type KbVectors, type Layout, newVectors, placesOf, setRow } from './vectors'
import { VectorsFile, writeVectors } from './vectors-file'

export const TEXTS = '.texts.jsonl'
/** What earlier versions have written, and may still use. */
export const OLD_RECORD = '.index.json'
const OLD_VECTORS = '.vec.bin'
/** So many of the files in two lists must have the same names if the lists are to be of one folder. */
const SAME_FOLDER = 0.5

/** A quit or a kill in the middle of a save leaves its lock, which must not keep the next start from saving. */
const locked = (file: string, work: () => Promise<void>) => withFileLock(file, work, { namesMachine: true })

interface CachedTexts {
  /** Where newer ones go. */
  file: string
  /** Nothing for those that are to be saved anew: an earlier version's, or without a sure owner. */
  savedAt?: number
  texts: StoredText[]
}

export class KbIndexStore {
  constructor(readonly cacheDir: string) {}

  /**
   * Colleagues may have different folders under one path: the texts of this one are those with its files' names. Without
   * any names the newest are taken.
   */
  load(root: string, names?: readonly string[]): CachedTexts {
    const wanted = new Set(names)
    const found = this.textFiles(root).flatMap(file => {
      try {
        const { head, texts } = readTexts(file)
        const shared = texts.filter(({ rel }) => wanted.has(rel)).length
        const share = shared / Math.min(texts.length, wanted.size) || 0
        return [{ file, savedAt: head.savedAt, texts, share, isNamesake: isNamesake(head) }]
      } catch {
        return []
      }
    })
    const [best] = found.sort((a, b) => b.share - a.share || b.savedAt - a.savedAt)
    if (best && (!names || best.share >= SAME_FOLDER)) return best.isNamesake ? { ...best, savedAt: undefined } : best
    const isFree = found.every(({ texts }) => texts.length === 0)
    const file = join(this.cacheDir, `${idOf(root)}${isFree ? '' : `-${randomHex(8)}`}${TEXTS}`)
    return { file, texts: this._old(root)?.texts() ?? [] }
  }

  async save(root: string, file: string, texts: readonly StoredText[]): Promise<void> {
    await mkdir(this.cacheDir, { recursive: true })
    const head = { root, machine: thisComputer(), isOnServer: isOnServer(root), savedAt: Date.now() }
    await locked(file, () => writeTexts(file, head, texts))
    // What this computer has saved of another folder, which was here before, would stay readable for good.
    for (const other of this.textFiles(root)) if (other !== file && isOwn(other)) await rm(other, { force: true })
  }

  /** Rows that are in memory are copied, and the cache is asked for the others. */
  loadVectors(root: string, model: string, layout: Layout, earlier?: KbVectors): KbVectors | undefined {
    const places = placesOf(layout)
    let vectors: KbVectors | undefined
    const into = (dim: number) => {
      vectors ??= newVectors(model, dim, layout, places)
      return vectors.dim === dim ? vectors : undefined
    }
    if (earlier?.model === model) copyRows(earlier, into(earlier.dim)!, places)
    if (vectors && isComplete(vectors)) return vectors
    using file = VectorsFile.open(this.vectorsPath(root, model))
    if (file) {
      const known = into(file.dim)
      file.read(({ stamp, numbers }) => known && setRow(known, places.get(stamp), numbers))
      return vectors
    }
    const old = this._old(root)?.vectors()
    const known = old?.model === model ? into(old.dim) : undefined
    if (known) for (const { stamp, numbers } of old!.rows) setRow(known, places.get(stamp), numbers)
    return vectors
  }

  /** An earlier version may replace its own vectors, and these may have been paid for. */
  async takeOverVectors(root: string): Promise<void> {
    const old = this._old(root)?.vectors()
    if (!old) return
    const file = this.vectorsPath(root, old.model)
    await locked(file, async () => {
      if (!existsSync(file)) await writeVectors(file, old.dim, old.rows)
    })
  }

  /** The stamps of all texts that are cached under this path, whoever's folder they are from. */
  stamps(root: string): Set<string> {
    const stamps = new Set<string>()
    for (const file of this.textFiles(root)) {
      try {
        for (const text of readTexts(file).texts)
          for (const chunk of chunksOf(text, text.rel)) stamps.add(stampOf(chunk.text))
      } catch {}
    }
    return stamps
  }

  textFiles(root: string): string[] {
    const names = namesInSync(this.cacheDir).filter(name => name.startsWith(idOf(root)) && name.endsWith(TEXTS))
    return names.map(name => join(this.cacheDir, name))
  }

  vectorsPath(root: string, model: string): string {
    return join(this.cacheDir, `${idOf(root)}.${sha1(model).slice(0, 8)}.vectors`)
  }

  oldPaths(root: string): { record: string; vectors: string } {
    const path = (ending: string) => join(this.cacheDir, `${idOf(root)}${ending}`)
    return { record: path(OLD_RECORD), vectors: path(OLD_VECTORS) }
  }

  private _old(root: string): OldCache | undefined {
    return OldCache.open(this.oldPaths(root), root)
  }
}

function isOwn(file: string): boolean {
  const head = readHead(file)
  return head?.machine === thisComputer() && !head.isOnServer
}

/** Saved when computers went by their names alone: by this one, or by another that is called the same. */
export const isNamesake = ({ machine, isOnServer }: Partial<TextsHead>): boolean =>
  !isOnServer && machine === hostname()

/** Of a folder, whatever the case of its path. */
export const idOf = (root: string): string => sha1(root.toLowerCase()).slice(0, 16)
