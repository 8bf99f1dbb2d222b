/**
 * Agents: a model connection with its skills, knowledge, tools and memory under one name. Each scope has its own.
 * `record.ts` says what one holds and `memory-file.ts` reads its rule files. As a file (`migration.ts`) that is put into
 * a folder (`import-folder.ts`), or in a package, it gets to another machine, and `arrivals.ts` makes it one of the agents
 * there. `workflows-service.ts` keeps the orders in which several work together.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AgentImportReport, AgentInput, AgentMemoryFile, AgentRecord } from '../../shared/agents'
import { listOf } from '../../shared/json'
import type { SkillRecord } from '../../shared/skills'
import type { Common } from '../../system/common'
import { backendHome } from '../../system/folders'
import { broughtOf, modelHere } from '../../system/packaged-items'
import { listForm, ScopedRecord } from '../../system/scoped-record'
import { isSilent } from '../../system/silent-disks'
import { errorText, put, trimmed, uuid } from '../../system/util'
import { type PackageArrivals, type Surroundings, withMigrated, withPackaged } from './arrivals'
import { digestOf, listImportFiles, moveToDone, prepareDoneFolder, type StuckFile } from './import-folder'
import { readMemoryFile } from './memory-file'
import { packAgent, packageFileName, unpackAgent } from './migration'
import { completeAgent, normaliseAgent } from './record'

interface AgentsDependencies extends Common, Surroundings {
  getSettings(): { dshHome?: string }
  getActiveModel(): { id: string } | null
  knownTools(): readonly { id: string; name: string }[]
  /** Also those whose folders are away. */
  knownSkills(): readonly Pick<SkillRecord, 'id' | 'name' | 'isGone'>[]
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
    return this._asHere(this._agents)
  }

  get(id: string): AgentRecord | null {
    return this._asHere(this._agents.filter(agent => agent.id === id))[0] ?? null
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

  importSystemAgents(entries: AgentInput[], arrivals: PackageArrivals): AgentRecord[] {
    return this._write(withPackaged(this._agents, listOf(entries), arrivals))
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
    const { getModelById, knownSkills, knownTools } = this._deps
    return packAgent(agent, getModelById(agent.modelConfigId), { skills: knownSkills(), tools: knownTools() })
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
          const arrived = withMigrated(agents, unpackAgent(bytes), this._deps)
          agents = arrived.agents
          report.importedNames.push(arrived.name)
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

    for (const { file, digest, isNew, error } of moveToDone(dir, done)) {
      // Remembered, or every start would import it again over the user's later changes.
      stuck.push({ file, digest })
      if (isNew) fail(file, error)
    }
    if (JSON.stringify(stuck) !== JSON.stringify(known)) storeWrite(secretProtector(), STUCK_IMPORTS, { files: stuck })
    return report
  }

  /**
   * Skills that were missing when their agent came are known to it by their names. They may be here by now, and so may a
   * model.
   */
  private _asHere(agents: AgentRecord[]): AgentRecord[] {
    const models = { get: this._deps.getModelById, getActive: this._deps.getActiveModel }
    const skills = this._deps.knownSkills()
    const ids = new Set(skills.map(({ id }) => id))
    const idOf = (given: string) =>
      ids.has(given) ? given : (skills.find(({ name, isGone }) => name === given && !isGone)?.id ?? given)
    const modelOf = ({ modelKind, modelConfigId, arrival }: AgentRecord) =>
      modelKind === 'chat'
        ? modelHere(modelConfigId, broughtOf(arrival?.brought, 'modelConfigId'), models)
        : modelConfigId
    return structuredClone(agents).map(agent => ({
      ...agent,
      modelConfigId: modelOf(agent),
      skillIds: agent.skillIds.map(idOf),
    }))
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
