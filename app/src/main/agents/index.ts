/**
 * Agents: a model connection with its skills, knowledge, tools and memory under one name. Each scope has its own.
 * `record.ts` says what one holds and `memory-file.ts` reads its rule files. By `migration.ts` and `import-folder.ts`
 * it moves to another machine. `workflows-service.ts` keeps the orders in which several work together.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AgentImportReport, AgentInput, AgentMemoryFile, AgentRecord } from '../../shared/agents'
import type { ModelConfig } from '../../shared/connections/chat-models'
import type { Common } from '../../system/common'
import { backendHome } from '../../system/folders'
import { listForm, ScopedRecord } from '../../system/scoped-record'
import { errorText, put, trimmed, uuid } from '../../system/util'
import { digestOf, listImportFiles, moveToDone, prepareDoneFolder, type StuckFile } from './import-folder'
import { readMemoryFile } from './memory-file'
import { type PackedAgent, packAgent, packageFileName, unpackAgent } from './migration'
import { completeAgent, normaliseAgent } from './record'

interface AgentsDependencies extends Common {
  getSettings(): { dshHome?: string }
  getModelById(id: string): Pick<ModelConfig, 'name'> | null | undefined
  listModels(): Pick<ModelConfig, 'id' | 'name'>[]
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
    return structuredClone(this._agents)
  }

  get(id: string): AgentRecord | null {
    return structuredClone(this._agents.find(agent => agent.id === id) ?? null)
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

  /** Agents of a package name their skills; the names become the ids that the skills have on this machine. */
  importSystemAgents(entries: AgentInput[], { nameToId }: { nameToId: ReadonlyMap<string, string> }): AgentRecord[] {
    let agents = this._agents
    for (const entry of Array.isArray(entries) ? entries : []) {
      if (!entry?.name || !entry.modelConfigId) continue
      // The id comes first: taking the place of a namesake could otherwise give two agents the same id.
      const stored = agents.find(agent => agent.id === entry.id) ?? agents.find(agent => agent.name === entry.name)
      const now = Date.now()
      const agent = completeAgent({
        ...structuredClone(entry),
        id: entry.id || uuid(),
        skillIds: (Array.isArray(entry.skillIds) ? entry.skillIds : [])
          .map(String)
          .map(name => nameToId.get(name) ?? name),
        system: true,
        createdAt: stored?.createdAt || entry.createdAt || now,
        updatedAt: now,
      })
      agents = put(agents, agent, stored)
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
    return packAgent(agent, this._deps.getModelById(agent.modelConfigId)?.name)
  }

  exportFileName(id: string): string {
    return packageFileName(this.get(id)?.name ?? 'agent')
  }

  /** Registers the migration files that the user put into the import folder, and moves them aside. */
  scanImports(): AgentImportReport {
    const dir = this.importDir()
    const report: AgentImportReport = { imported: 0, importedNames: [], failed: [], dir }
    if (!existsSync(dir)) return report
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
          const stored = agents.find(agent => agent.name === packed.name.trim())
          const agent = this._arrived(packed, stored)
          agents = put(agents, agent, stored)
          report.importedNames.push(agent.name)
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

  private _arrived(packed: PackedAgent, stored: AgentRecord | undefined): AgentRecord {
    const now = Date.now()
    return {
      id: stored?.id ?? uuid(),
      ...normaliseAgent({ ...packed, modelKind: 'chat' }),
      modelConfigId: this._localModelId(packed),
      system: false,
      createdAt: stored?.createdAt ?? now,
      updatedAt: now,
      importedAt: now,
    }
  }

  private _localModelId({ modelConfigId, modelName }: PackedAgent): string {
    if (this._deps.getModelById(modelConfigId)) return modelConfigId
    const namesake = modelName ? this._deps.listModels().find(model => model.name === modelName) : undefined
    if (namesake) return namesake.id
    throw new Error(`模型「${modelName || modelConfigId}」未在本机配置，请先在【大模型设置】中配置相同模型后重试`)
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
