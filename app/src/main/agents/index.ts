/**
 * Agents: a model connection with its skills, knowledge, tools and memory under one name. Each scope has its own.
 * `record.ts` says what one holds and `memory-file.ts` reads its rule files. By `migration.ts` and `import-folder.ts`
 * it moves to another machine. `workflows-service.ts` keeps the orders in which several work together.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AgentImportReport, AgentInput, AgentMemoryFile, AgentRecord } from '../../shared/agents'
import { listOf } from '../../shared/json'
import type { SkillRecord } from '../../shared/skills'
import type { Common } from '../../system/common'
import { backendHome } from '../../system/folders'
import { wasDeleted, withArrived } from '../../system/packaged-items'
import { listForm, ScopedRecord } from '../../system/scoped-record'
import { isSilent } from '../../system/silent-disks'
import { asText, errorText, put, trimmed, uuid } from '../../system/util'
import { digestOf, listImportFiles, moveToDone, prepareDoneFolder, type StuckFile } from './import-folder'
import { readMemoryFile } from './memory-file'
import {
  findModel,
  modelLabel,
  type NamedModel,
  type PackedAgent,
  packAgent,
  packageFileName,
  skillNamesOf,
  unmarked,
  unpackAgent,
} from './migration'
import { CHOSEN_HERE, completeAgent, normaliseAgent } from './record'

interface AgentsDependencies extends Common {
  getSettings(): { dshHome?: string }
  getModelById(id: string): Omit<NamedModel, 'id'> | null | undefined
  listModels(): NamedModel[]
  /** Also those whose folders are away. */
  knownSkills(): readonly Pick<SkillRecord, 'id' | 'name' | 'isGone'>[]
  /** One that isn't here yet has the answered id when it comes. */
  idOfSkill(name: string): string
}

interface AgentArrivals {
  /** Skills are named in a package; their ids differ from machine to machine. */
  nameToId: ReadonlyMap<string, string>
  /** Whether a version that marked no arrivals has brought some. */
  hasOlderArrivals?: boolean
  /** What is gone of these stays so. */
  broughtBefore?: ReadonlySet<string>
}

const STUCK_IMPORTS = 'agent-imports-stuck'

export class AgentsService {
  private readonly _stored: ScopedRecord<AgentRecord[]>

  constructor(private readonly _deps: AgentsDependencies) {
    this._stored = new ScopedRecord(_deps, 'agents', {
      ...listForm('agents', completeAgent),
      nameBeforeScopes: 'agents',
    })
  }

  list(): AgentRecord[] {
    return this._withSkills(this._agents)
  }

  get(id: string): AgentRecord | null {
    return this._withSkills(this._agents.filter(agent => agent.id === id))[0] ?? null
  }

  save(input: AgentInput): AgentRecord[] {
    const fields = normaliseAgent(input)
    if (!fields.name) throw new Error('Agent 名称不能为空')
    if (!fields.modelConfigId) throw new Error('请选择模型（仅已连通模型可选）')
    const stored = input.id ? this._agents.find(agent => agent.id === input.id) : undefined
    const now = Date.now()
    const agent: AgentRecord = {
      id: input.id || uuid(),
      ...fields,
      system: stored?.system ?? false,
      createdAt: stored?.createdAt || now,
      updatedAt: now,
      ...(stored?.arrival && { arrival: stored.arrival }),
    }
    return this._write(put(this._agents, agent, stored))
  }

  promoteToSystemAgent({
    id,
    newName,
    newDescription,
  }: {
    id?: string
    newName?: string
    newDescription?: string
  }): AgentRecord[] {
    const stored = this._find(id)
    const name = trimmed(newName)
    if (!name) throw new Error('Agent 名称不能为空')
    if (this._agents.some(agent => agent !== stored && agent.name === name)) {
      throw new Error(`Agent 名称「${name}」已存在，请更换`)
    }
    const agent = { ...stored, name, description: trimmed(newDescription), system: true, updatedAt: Date.now() }
    return this._write(put(this._agents, agent, stored))
  }

  remove(id: string): AgentRecord[] {
    const stored = this._find(id)
    if (stored.system) throw new Error('该 Agent 为系统 Agent，不可删除')
    return this._write(this._agents.filter(agent => agent !== stored))
  }

  getSystemAgentsForExport(): AgentRecord[] {
    return this.list().filter(agent => agent.system)
  }

  /**
   * Agents of a package name their skills; the names become the ids that the skills have on this machine. System agents
   * that bear no mark of where they came from are the user's, or the package's where an older version has brought some.
   */
  importSystemAgents(
    entries: AgentInput[],
    { nameToId, hasOlderArrivals = false, broughtBefore }: AgentArrivals,
  ): AgentRecord[] {
    const marked = (agent: AgentRecord) =>
      agent.system && !agent.arrival && hasOlderArrivals ? { ...agent, arrival: { id: agent.id } } : agent
    let agents = this._agents.map(marked)
    for (const entry of Array.isArray(entries) ? entries : []) {
      if (!entry?.name || !entry.modelConfigId) continue
      const { id, createdAt, packed } = unmarked(entry)
      const skillIds = listOf(packed.skillIds).map(name => nameToId.get(asText(name)) ?? asText(name))
      const fields = { ...packed, ...normaliseAgent({ ...packed, skillIds }) }
      const newcomer = { id: asText(id) || `name:${fields.name}`, fields }
      if (wasDeleted(agents, newcomer.id, broughtBefore)) continue
      agents = withArrived(agents, newcomer, {
        own: CHOSEN_HERE,
        complete: (merged, localId, stored) => ({
          ...merged,
          id: localId,
          system: true,
          createdAt: stored?.createdAt || createdAt || Date.now(),
          updatedAt: Date.now(),
        }),
      })
    }
    return this._write(agents)
  }

  reset(): AgentRecord[] {
    return this._write([])
  }

  /** Moves the guest's agents into a scope that has none yet. */
  mergeFromGuest(): boolean {
    return this._stored.takeOverFromGuest()
  }

  readMemoryFile(filePath: string): Promise<AgentMemoryFile> {
    return readMemoryFile(filePath)
  }

  importDir(): string {
    return join(backendHome(this._deps.getSettings()), 'agent-imports')
  }

  exportPackage(id: string): string {
    const agent = this._find(id)
    return packAgent(agent, this._deps.getModelById(agent.modelConfigId), this._deps.knownSkills())
  }

  exportFileName(id: string): string {
    return packageFileName(this.get(id)?.name ?? 'agent')
  }

  /** Registers the migration files that the user put into the import folder, and moves them aside. */
  scanImports(): AgentImportReport {
    const dir = this.importDir()
    const report: AgentImportReport = { imported: 0, importedNames: [], failed: [], dir }
    if (isSilent(dir) || !existsSync(dir)) return report
    prepareDoneFolder(dir)

    const { storeRead, storeWrite, secretProtector } = this._deps
    const known = storeRead(secretProtector(), STUCK_IMPORTS, { files: [] as StuckFile[] }).files
    const fail = (file: string, error: unknown) => report.failed.push({ file, error: errorText(error) })
    const stuck: StuckFile[] = []
    const done: (StuckFile & { isNew: boolean })[] = []
    let agents = this._agents

    for (const file of listImportFiles(dir)) {
      try {
        const bytes = readFileSync(join(dir, file))
        const digest = digestOf(bytes)
        const isNew = !known.some(other => other.digest === digest)
        if (isNew) {
          const packed = unpackAgent(bytes)
          const id = `file:${packed.name.trim()}`
          agents = this._withMigrated(agents, id, packed)
          report.importedNames.push(agents.find(({ arrival }) => arrival?.id === id)!.name)
        }
        done.push({ file, digest, isNew })
      } catch (error) {
        fail(file, error)
        // Perhaps a file that was imported before and can't be read at this moment.
        stuck.push(...known.filter(other => other.file === file))
      }
    }
    report.imported = report.importedNames.length
    // Stored before the files go, so that a full disk loses no agent.
    if (report.imported > 0) this._write(agents)

    for (const { file, digest, isNew } of done) {
      try {
        moveToDone(dir, file)
      } catch (error) {
        // Remembered, or every start would import it again over the user's later changes.
        stuck.push({ file, digest })
        if (isNew) fail(file, error)
      }
    }
    if (JSON.stringify(stuck) !== JSON.stringify(known)) storeWrite(secretProtector(), STUCK_IMPORTS, { files: stuck })
    return report
  }

  /** A file names no id, so an agent is known by the name that it has there. */
  private _withMigrated(agents: AgentRecord[], id: string, packed: PackedAgent): AgentRecord[] {
    const marked = agents.map(agent =>
      agent.importedAt && !agent.arrival && agent.name === packed.name.trim() ? { ...agent, arrival: { id } } : agent,
    )
    const modelConfigId = this._localModelId(packed)
    const skillIds = skillNamesOf(packed).map(name => this._deps.idOfSkill(name))
    const fields = normaliseAgent({ ...packed, skillIds, modelConfigId, modelKind: 'chat' })
    const now = Date.now()
    return withArrived<AgentRecord, typeof fields>(
      marked,
      { id, fields },
      {
        own: CHOSEN_HERE,
        complete: (merged, _id, stored) => ({
          ...merged,
          id: stored?.id ?? uuid(),
          system: stored?.system ?? false,
          createdAt: stored?.createdAt ?? now,
          updatedAt: now,
          importedAt: now,
        }),
      },
    )
  }

  private _localModelId(packed: PackedAgent): string {
    const { modelConfigId } = packed
    if (this._deps.getModelById(modelConfigId)) return modelConfigId
    const model = findModel(packed, this._deps.listModels())
    if (model) return model.id
    throw new Error(`模型「${modelLabel(packed)}」未在本机配置，请先在【大模型设置】中配置相同模型后重试`)
  }

  /** Skills that were missing when their agent came are known to it by their names. They may be here by now. */
  private _withSkills(agents: AgentRecord[]): AgentRecord[] {
    const skills = this._deps.knownSkills()
    const ids = new Set(skills.map(({ id }) => id))
    const idOf = (given: string) =>
      ids.has(given) ? given : (skills.find(({ name, isGone }) => name === given && !isGone)?.id ?? given)
    return structuredClone(agents).map(agent => ({ ...agent, skillIds: agent.skillIds.map(idOf) }))
  }

  private _find(id: string | undefined): AgentRecord {
    const agent = this._agents.find(other => other.id === id)
    if (!agent) throw new Error('Agent 不存在')
    return agent
  }

  private get _agents(): AgentRecord[] {
    return this._stored.value
  }

  private _write(agents: AgentRecord[]): AgentRecord[] {
    this._stored.save(agents)
    return this.list()
  }
}
