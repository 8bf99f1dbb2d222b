/**
 * The bases below one folder: a JSON file for each, and `index.json`, which lists them. The application and any number
 * of runs of the command-line tool work on them at once, so whoever changes a file holds its lock from reading to saving.
 */

import { readFileSync, statSync } from 'node:fs'
import { copyFile, rename, rm } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import { parseJson } from '../../../../shared/json'
import type { TavrinKbSummary } from '../../../../shared/knowledge/triples'
import { withFileLock } from '../../../../system/file-lock'
import { namesInSync } from '../../../../system/lenient-files'
import { isFileName } from '../../../../system/paths'
import { ensureDir, trimmed } from '../../../../system/util'
import { writeJsonFile } from '../../../../system/whole-files'
import { kbFile, TavrinKb } from './base'
import { stats } from './graph'
import { type Input, type KbData, normKey, uid } from './records'

export type KbInput = Input<'name' | 'desc'>

interface Index {
  version: number
  kbs: { id: string; name: string; createdAt: number }[]
}

const locked = <Result>(file: string, work: () => Promise<Result>) =>
  withFileLock(file, work, { namesMachine: true, pauseMs: 25 })

export class Tavrin {
  readonly root: string
  readonly indexFile: string
  /** By id, with the state of the file that each was taken from. None for a file that holds no base. */
  private readonly _summaries = new Map<string, { stamp: string; summary?: TavrinKbSummary }>()

  constructor(root: string) {
    this.root = ensureDir(resolve(root))
    this.indexFile = join(this.root, 'index.json')
  }

  async ensureIndex(): Promise<void> {
    if (!stampOf(this.indexFile)) await this._changeIndex(() => {})
  }

  /** Oldest first. Reads only the files that have changed. */
  list(): TavrinKbSummary[] {
    return this._readIndex()
      .index.kbs.flatMap(({ id }) => this._summaryOf(id) ?? [])
      .sort(byAge)
  }

  overview() {
    const top = (rows: { name: string; count: number }[] = []) =>
      rows.slice(0, 8).map(({ name, count }) => `${name}(${count})`)
    return this.list().map(summary => {
      const kb = this._read(summary.id)
      const figures = kb && stats(kb)
      return { ...summary, topPredicates: top(figures?.predicates), topTypes: top(figures?.types) }
    })
  }

  has(id: string): boolean {
    return this._readIndex().index.kbs.some(entry => entry.id === id)
  }

  /** By id or by name, for reading. */
  open(reference: unknown): TavrinKb {
    return this._require(this._idOf(reference))
  }

  /** Saves once after the work. When that throws, the file stays as it was. */
  async change<Result>(reference: unknown, work: (kb: TavrinKb) => Result) {
    const id = this._idOf(reference)
    return locked(kbFile(this.root, id), async () => {
      const kb = this._require(id)
      const result = work(kb)
      return { result, kb: this._remember(await kb.save()) }
    })
  }

  async create(input: KbInput): Promise<TavrinKbSummary> {
    const name = trimmed(input.name)
    if (!name) throw new Error('知识库名称不能为空')
    const id = uid('kb_')
    const created = this._changeIndex(async index => {
      if (this._named(index, name)) throw new Error(`已存在同名知识库「${name}」`)
      const now = Date.now()
      const head = { version: 1, id, name, desc: trimmed(input.desc), createdAt: now, updatedAt: now }
      index.kbs.push({ id, name, createdAt: now })
      const kb = new TavrinKb(this.root, { ...head, entities: [], triples: [], predicates: [] })
      return this._remember(await kb.save(now))
    })
    // Where the list can't be written, no base is left that isn't in it.
    return created.catch(async error => {
      await rm(kbFile(this.root, id), { force: true })
      throw error
    })
  }

  async rename(reference: unknown, patch: KbInput): Promise<TavrinKbSummary> {
    const { kb } = await this.change(reference, ({ data }) => {
      data.name = trimmed(patch.name) || data.name
      if (patch.desc !== undefined) data.desc = trimmed(patch.desc)
    })
    await this._followInIndex(({ kbs }) => {
      for (const entry of kbs) if (entry.id === kb.id) entry.name = kb.name
    })
    return kb
  }

  async remove(reference: unknown) {
    const id = this._idOf(reference)
    const name = await locked(kbFile(this.root, id), async () => {
      const kb = this._require(id)
      await rm(kb.file(), { maxRetries: 3 })
      return kb.name
    })
    await this._followInIndex(index => {
      index.kbs = index.kbs.filter(entry => entry.id !== id)
    })
    return { removed: true, name }
  }

  /** What has happened to a base's own file counts, whatever the list still says of it. */
  private _followInIndex(work: (index: Index) => void): Promise<void> {
    return this._changeIndex(work).catch(() => {})
  }

  private _idOf(reference: unknown): string {
    const wanted = trimmed(reference)
    if (!wanted) throw new Error('请先选择知识库')
    const { index } = this._readIndex()
    const entry = index.kbs.find(({ id }) => id === wanted) ?? this._named(index, wanted)
    if (!entry) throw new Error(`未找到知识库「${wanted}」`)
    if (!isPlainId(entry.id)) throw missing(entry.id)
    return entry.id
  }

  private _named({ kbs }: Index, name: string) {
    return kbs.find(({ id }) => normKey(this._summaryOf(id)?.name) === normKey(name))
  }

  private _require(id: string): TavrinKb {
    const kb = this._read(id)
    if (!kb) throw missing(id)
    return kb
  }

  private _read(id: string): TavrinKb | undefined {
    const file = kbFile(this.root, id)
    const stamp = stampOf(file)
    const text = readIfPossible(file)
    // A file that another program holds for a moment is tried again the next time.
    if (text === undefined) return undefined
    const data = parsed<KbData>(text)
    const kb = data && isBase(data) ? new TavrinKb(this.root, Object.assign(data, { id })) : undefined
    this._summaries.set(id, { stamp, summary: kb?.summary() })
    return kb
  }

  private _summaryOf(id: string): TavrinKbSummary | undefined {
    if (!isPlainId(id)) return undefined
    const known = this._summaries.get(id)
    if (known?.stamp === stampOf(kbFile(this.root, id))) return known.summary && { ...known.summary }
    return this._read(id)?.summary()
  }

  private _remember(summary: TavrinKbSummary): TavrinKbSummary {
    this._summaries.set(summary.id, { stamp: stampOf(summary.file), summary })
    return { ...summary }
  }

  /** Where it is there but can't be read, the bases are found from their files. */
  private _readIndex(): { index: Index; isDamaged: boolean } {
    if (!stampOf(this.indexFile)) return { index: { version: 1, kbs: [] }, isDamaged: false }
    const index = parsed<Index>(readIfPossible(this.indexFile) ?? '')
    if (Array.isArray(index?.kbs)) return { index: { ...index, kbs: index.kbs.filter(Boolean) }, isDamaged: false }
    const kbs = namesInSync(this.root)
      .flatMap(name => (name.endsWith('.json') && this._summaryOf(basename(name, '.json'))) || [])
      .sort(byAge)
      .map(({ id, name, createdAt }) => ({ id, name, createdAt }))
    return { index: { version: 1, kbs }, isDamaged: true }
  }

  private _changeIndex<Result>(work: (index: Index) => Result | Promise<Result>): Promise<Result> {
    ensureDir(this.root)
    return locked(this.indexFile, async () => {
      const { index, isDamaged } = this._readIndex()
      const result = await work(index)
      if (isDamaged) {
        const aside = `${this.indexFile}.unreadable-${Date.now()}`
        // A copy leaves readers no moment without an index.
        await copyFile(this.indexFile, aside).catch(() => rename(this.indexFile, aside))
      }
      await writeJsonFile(this.indexFile, index)
      return result
    })
  }
}

const missing = (id: string) => new Error(`知识库文件缺失：${id}.json`)

const byAge = (a: TavrinKbSummary, b: TavrinKbSummary) => (a.createdAt || 0) - (b.createdAt || 0)

/** These files are passed around, and an id becomes part of a path. */
const isPlainId = (id: unknown): boolean => typeof id === 'string' && isFileName(id) && id.toLowerCase() !== 'index'

/** Fills in the lists that are left out. */
function isBase(data: KbData): boolean {
  if (!isPlainId(data.id)) return false
  data.entities ??= []
  data.triples ??= []
  data.predicates ??= []
  return [data.entities, data.triples, data.predicates].every(Array.isArray)
}

/** Changes with every save. Empty for a file that isn't there. */
function stampOf(file: string): string {
  try {
    const { ino, size, mtimeMs, ctimeMs } = statSync(file)
    return `${ino} ${size} ${mtimeMs} ${ctimeMs}`
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? '' : `unknown ${performance.now()}`
  }
}

function readIfPossible(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return undefined
  }
}

function parsed<Value>(text: string): Value | undefined {
  // Editors on Windows put a mark at the beginning.
  return parseJson(text.replace(/^\uFEFF/, '')) as Value | undefined
}
