/**
 * Tavrin: knowledge bases of entities and the relations between them, in plain files that can be copied and shared.
 *
 * `store/` keeps and queries them, `formats/` reads and writes other programs' texts. Two owners stand on both: this
 * service, for the page, the runner and `extraction/`, and the command-line tool (`tavrin-cli.ts`), which `bridge.ts`
 * lays into the skills folder for agents. Scripts get its answers as JSON, and models in lines (`brief.ts`). No base
 * stays open between two operations, so each sees what the other wrote.
 *
 * Both hold a lock file from reading to saving and replace a file whole; readers take no lock. The tool and the guard
 * that keeps an agent to its own bases read arguments with one parser.
 */
import { existsSync } from 'node:fs'
import { extname, join, resolve } from 'node:path'
import type { Settings } from '../../../shared/settings'
import type { Log } from '../../../system/common'
import { builtFile } from '../../../system/folders'
import { isSilent, refuseSilent } from '../../../system/silent-disks'
import { errorText, trimmed, tryEnsureDir } from '../../../system/util'
import { readWholeText } from '../../documents/document-text'
import { isLaid, layBridge } from './bridge'
import { exportFile, exportText, formatOfFile, importAuto } from './formats'
import { importNeo4j } from './formats/neo4j'
import type { EntityInput, TavrinKb, TripleInput, TriplePatch } from './store/base'
import { type KbInput, Tavrin } from './store/collection'
import { type GraphOptions, graph, type NeighborOptions, neighbors, shortestPath, stats } from './store/graph'
import type { Input } from './store/records'
import { entityDetail, searchEntities, searchTriples } from './store/search'

interface TavrinDependencies {
  getUserDataDir(): string
  getDshHome(): string
  getDisabledSkillsDir(): string
  getSettings(): Pick<Settings, 'tavrinDir'>
  log: Log
}

export const SKILL_NAME = 'tavrin'
const CLI_FILE = 'tavrin-cli.js'

/** A base's id or its name. */
type KbRef = string

export class TavrinService {
  private _opened?: { root: string; store: Tavrin }

  constructor(private readonly _deps: TavrinDependencies) {}

  rootDir(): string {
    return tryEnsureDir(this._chosenRoot() || join(this._deps.getUserDataDir(), 'tavrin', 'store'))
  }

  /** Follows the skill when the user disables it: a second folder would enable it again, and for good. */
  skillDir(): string {
    const enabled = join(this._deps.getDshHome(), 'skills', SKILL_NAME)
    if (isSilent(enabled)) return enabled
    return [enabled, join(this._deps.getDisabledSkillsDir(), SKILL_NAME)].find(existsSync) ?? enabled
  }

  cliPath(): string {
    return join(this.skillDir(), CLI_FILE)
  }

  /** Tells the tool where the data lies. */
  dataRootFile(): string {
    return join(this.skillDir(), 'root.json')
  }

  cliSource(): string {
    return builtFile(`main/${CLI_FILE}`)
  }

  coreSource(): string {
    return builtFile('main/tavrin-core.js')
  }

  /** The bases of the present data folder. Agents' tool is pointed to each new one. */
  store(): Tavrin {
    const root = this.rootDir()
    if (this._opened?.root === root) return this._opened.store
    const store = new Tavrin(root)
    this._opened = { root, store }
    this.layBridge()
    return store
  }

  /** Puts the agents' tool into the skills folder. Never fails. */
  layBridge(): void {
    try {
      refuseSilent(this.skillDir())
      layBridge(this._bridge())
    } catch (error) {
      this._deps.log(`技能桥接铺设失败：${errorText(error)}`)
    }
  }

  skillInfo() {
    try {
      this.store()
    } catch {
      // The paths can be told all the same.
    }
    return { ...this._places(), rootFile: this.dataRootFile() }
  }

  async list() {
    const store = await this._indexedStore()
    return { ...this._places(), kbs: store.list() }
  }

  async overview() {
    const store = await this._indexedStore()
    return { root: this.rootDir(), kbs: store.overview() }
  }

  /** Those of an agent's bases that still exist. Never fails. */
  boundKbs(ids: readonly string[]) {
    try {
      const wanted = ids.map(trimmed).filter(Boolean)
      if (wanted.length === 0) return []
      // The agent is about to be told of the tool, whose skill may have been deleted, left in another home, or
      // replaced by a package's copy, which points to the data folder of the machine that it came from.
      if (!isSilent(this.skillDir()) && !isLaid(this._bridge())) this.layBridge()
      return this.store()
        .list()
        .filter(({ id }) => wanted.includes(id))
        .map(({ id, name, desc, entities, triples }) => ({ id, name, desc, entities, triples }))
    } catch {
      return []
    }
  }

  create(input: KbInput) {
    return this.store().create(input)
  }

  rename(ref: KbRef, patch: KbInput) {
    return this.store().rename(ref, patch)
  }

  has(id: string): boolean {
    return this.store().has(id)
  }

  remove(ref: KbRef) {
    return this.store().remove(ref)
  }

  entities(ref: KbRef, options: Input<'q' | 'type' | 'limit'> = {}) {
    return this._read(ref, kb => ({ rows: searchEntities(kb, options.q, options), total: kb.entities.length }))
  }

  entityDetail(ref: KbRef, entity: string) {
    return entityDetail(this.store().open(ref), entity)
  }

  upsertEntity(ref: KbRef, input: EntityInput) {
    return this._change(ref, kb => kb.upsertEntity(input))
  }

  removeEntity(ref: KbRef, entity: string) {
    return this._change(ref, kb => kb.removeEntity(entity))
  }

  mergeEntities(ref: KbRef, source: string, target: string) {
    return this._change(ref, kb => kb.mergeEntities(source, target))
  }

  triples(ref: KbRef, options: Input<'q' | 'limit'> = {}) {
    return this._read(ref, kb => ({ rows: searchTriples(kb, options.q, options), total: kb.triples.length }))
  }

  addTriple(ref: KbRef, input: TripleInput) {
    return this._change(ref, kb => kb.addTriple(input))
  }

  /** Many for one save. One that is refused doesn't keep the others out. */
  addTriples(ref: KbRef, inputs: TripleInput[]) {
    return this._change(ref, kb => {
      const failed: { input: TripleInput; reason: string }[] = []
      const rows = inputs.flatMap(input => {
        try {
          const { triple, created, sName, oName } = kb.addTriple(input ?? {})
          const { id, p, lit, source } = triple
          return [{ ok: true, created, id, s: sName, p, o: oName, lit, source }]
        } catch (error) {
          failed.push({ input, reason: errorText(error) })
          return []
        }
      })
      const created = rows.filter(row => row.created).length
      return { ok: true, created, dup: rows.length - created, failed, rows }
    })
  }

  updateTriple(ref: KbRef, id: string, patch: TriplePatch) {
    return this._change(ref, kb => ({ triple: kb.updateTriple(id, patch) }))
  }

  removeTriple(ref: KbRef, id: string) {
    return this._change(ref, kb => kb.removeTriple(id))
  }

  graph(ref: KbRef, options?: GraphOptions) {
    return this._read(ref, kb => graph(kb, options))
  }

  neighbors(ref: KbRef, entity: string, options?: NeighborOptions) {
    return this._read(ref, kb => neighbors(kb, entity, options))
  }

  path(ref: KbRef, from: string, to: string, options?: Input<'maxDepth'>) {
    return this._read(ref, kb => shortestPath(kb, from, to, options))
  }

  stats(ref: KbRef) {
    return stats(this.store().open(ref))
  }

  importText(ref: KbRef, { text, format }: Input<'text' | 'format'>) {
    return this._change(ref, kb => importAuto(kb, text, format))
  }

  async importFile(ref: KbRef, path: string) {
    const file = trimmed(path)
    if (!existsSync(file)) throw new Error(`文件不存在：${file}`)
    const extension = extname(file).toLowerCase()
    if (extension === '.doc') throw new Error('旧版 .doc 请先另存为 .docx 或导出成 csv/txt 再导入')
    const kind = /^\.xlsx?$/.test(extension) ? 'first-sheet' : extension === '.docx' ? 'docx' : 'text'
    const text = await readWholeText(kind, file)
    return this._change(ref, kb => ({ ...importAuto(kb, text, formatOfFile(file)), file }))
  }

  importNeo4j(ref: KbRef, nodesText: string, relationsText: string) {
    return this._change(ref, kb => importNeo4j(kb, nodesText, relationsText))
  }

  exportText(ref: KbRef, format?: string) {
    return this._read(ref, kb => ({ text: exportText(kb, format) }))
  }

  async exportFile(ref: KbRef, format: string, target: string) {
    const kb = this.store().open(ref)
    if (!trimmed(target)) throw new Error('请先选择保存位置')
    return { ok: true as const, ...(await exportFile(kb, format, trimmed(target))), kb: kb.summary() }
  }

  private _chosenRoot(): string {
    try {
      return trimmed(this._deps.getSettings().tavrinDir)
    } catch {
      return ''
    }
  }

  private _places() {
    return { root: this.rootDir(), cli: this.cliPath(), skillDir: this.skillDir() }
  }

  private _bridge() {
    const sources = [this.cliSource(), this.coreSource()]
    return { ...this._places(), root: resolve(this.rootDir()), rootFile: this.dataRootFile(), sources }
  }

  private async _indexedStore(): Promise<Tavrin> {
    const store = this.store()
    await store.ensureIndex()
    return store
  }

  private _read<Result extends object>(ref: KbRef, query: (kb: TavrinKb) => Result) {
    const kb = this.store().open(ref)
    return { kb: kb.summary(), ...query(kb) }
  }

  private async _change<Result extends object>(ref: KbRef, work: (kb: TavrinKb) => Result) {
    const { result, kb } = await this.store().change(ref, work)
    return { ...result, kb }
  }
}
