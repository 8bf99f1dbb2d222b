/**
 * The user's own tools. A tool is a name, a description, a table of parameters and one of three ways to run: a script
 * (`script-call.ts`), an HTTP interface (`http-call.ts`) or a tool of an MCP plug-in (`mcp-call.ts`).
 *
 * `ToolsService` keeps the registry of each scope. A definition passes `validation.ts`, becomes a record
 * (`records.ts`) and gets a folder (`folder.ts`), whose `tool.json` wins over the store as soon as somebody has
 * changed it (`edits.ts`). `imports.ts` and `open-api.ts` make definitions of what others wrote, `descriptions.ts`
 * tells models about tools, and in `ai/` a model drafts and repairs them.
 *
 * What a tool declares of its parameters (`param-schema.ts`) is both what models are told and what the values of each
 * call are made to fit; a call that lacks something stops there (`required-values.ts`), and so does one with a value that
 * its service doesn't know (`allowed-values.ts`). An interface gets them as its
 * document says (`placed-request.ts`), or, where somebody has written the tool by hand, by placeholders and method
 * (`http-request.ts`). `running-calls.ts` knows the calls under way.
 *
 * `invoke` never fails, counts the call and leaves a line in `tools-audit.log`. A script runs in a process of its own
 * with the user's rights, and the script guard doesn't judge it: code from a model is only compiled until the user has
 * saved it or asked for its repair.
 */
import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type {
  ToolAuditEntry,
  ToolDefinition,
  ToolInvokeResult,
  ToolRecord,
  ToolTestResult,
  ToolValues,
  ToolView,
} from '../../shared/tools'
import type { Common, Log } from '../../system/common'
import { textInFile } from '../../system/lenient-files'
import { listForm, ScopedRecord } from '../../system/scoped-record'
import { ensureDir, errorText, put, randomHex, trimmed, truncate } from '../../system/util'
import { writeWholeFile } from '../../system/whole-files'
import { appendAudit, maskSecrets, type NewAuditEntry, readAudit } from './audit'
import { failure, type InvokeContext } from './call'
import { buildSchema, describeForAgent } from './descriptions'
import { withEditsSince, withOutsideNames } from './edits'
import { manifestStamp, moveToTrash, replaceCode, withManifest, writeManifest } from './folder'
import { declaredDefinition, type McpImport, mcpDefinition, type OpenApiImport, openApiDefinition } from './imports'
import type { McpInvoke } from './mcp-call'
import { parseOpenApi } from './open-api'
import { exampleCode } from './presets'
import { functionNameOf, recordOf } from './records'
import { RunningCalls } from './running-calls'
import { hasFiles, validate } from './validation'

/** Counts of calls are gathered for so long: a flow makes hundreds of calls a second. */
const COUNTS_MS = 500

interface ToolsDependencies extends Common {
  getUserDataDir(): string
  getSettings(): { dshHome?: string }
  getDisabledSkillsDir(): string
  log: Log
}

export class ToolsService {
  /** Filled by the task runner, whose connections to the plug-ins it uses. */
  mcpInvoke?: McpInvoke

  readonly validate = validate
  readonly parseOpenApi = parseOpenApi
  readonly buildSchema = buildSchema
  readonly describeForAgent = describeForAgent

  private readonly _tools: ScopedRecord<readonly ToolRecord[]>
  private _countsTimer: NodeJS.Timeout | undefined
  /** What each tool's `tool.json` was when it was read. */
  private readonly _manifests = new WeakMap<ToolRecord, string>()
  private readonly _calls: RunningCalls

  constructor(private readonly _deps: ToolsDependencies) {
    this._tools = new ScopedRecord(_deps, 'tools', {
      ...listForm('registry', (tool: ToolRecord) => this._asWritten(tool)),
      leaving: () => void this._writeCounts(),
    })
    this._calls = new RunningCalls({
      mcpInvoke: () => this.mcpInvoke,
      surroundings: () => ({
        toolsRoot: this.toolsRoot(),
        userDataDir: _deps.getUserDataDir(),
        settings: _deps.getSettings(),
        disabledSkillsDir: _deps.getDisabledSkillsDir(),
        log: _deps.log,
      }),
    })
  }

  /** The newest first. */
  list(): ToolView[] {
    return this._tools.value
      .map(tool => this._view(this._asWritten(tool)))
      .sort((one, other) => (other.createdAt || 0) - (one.createdAt || 0))
  }

  /** The record itself, which nobody else changes: a flow looks a tool up hundreds of times a second. */
  find(id: string | undefined): ToolRecord | undefined {
    const tool = this._tools.value.find(each => each.id === id)
    return tool && this._asWritten(tool)
  }

  get(id: string): ToolView | null {
    const tool = this.find(id)
    return tool ? this._view(tool) : null
  }

  /** Those of them that can be called. */
  resolveBound(ids: readonly string[] | string = []): ToolView[] {
    return [ids].flat().flatMap(id => {
      const tool = this.get(id)
      return tool?.usable ? [tool] : []
    })
  }

  readCode(id: string): string {
    const entryPath = this.get(id)?.entryPath
    return entryPath ? textInFile(entryPath) : ''
  }

  template(): string {
    return exampleCode()
  }

  toolsRoot(): string {
    return ensureDir(this.toolDir(''))
  }

  toolDir(id: string): string {
    return join(this._deps.getUserDataDir(), 'tools', id)
  }

  /** With the id of a tool that exists, that one is changed. */
  install(given: ToolDefinition, { id }: { id?: string } = {}): ToolView {
    const old = this.find(id)
    const definition = withOutsideNames(withEditsSince(given, old), old)
    const hasCode = trimmed(definition.code) !== ''
    const valid = validate(definition, { allowNoCode: old !== undefined && !hasCode })
    const tool = recordOf(definition, valid, old, this._tools.value)
    const { name, runtime, params } = tool
    const folder = ensureDir(this.toolDir(tool.id))
    const files = hasFiles(definition) ? definition.files : undefined
    const written = runtime === 'node' ? { code: hasCode ? valid.code : undefined, files } : {}
    replaceCode(folder, tool.entry, written, () => this._put(tool, old))
    this.audit({ kind: old ? 'update' : 'install', toolId: tool.id, name, runtime })
    this._deps.log(`${old ? '更新' : '安装'}工具「${name}」（${runtime}，${params.length} 个参数）→ ${folder}`)
    return this._view(tool)
  }

  setEnabled(id: string, enabled: boolean): ToolView {
    const old = this._existing(id)
    const tool = { ...old, enabled, updatedAt: Date.now() }
    this._put(tool, old)
    return this._view(tool)
  }

  remove(id: string): { ok: true; id: string; name: string } {
    const { name } = this._existing(id)
    this._tools.save(this._tools.value.filter(tool => tool.id !== id))
    try {
      moveToTrash(this.toolDir(id))
    } catch (error) {
      this._deps.log(`删除工具目录失败：${errorText(error)}`)
    }
    this.audit({ kind: 'remove', toolId: id, name })
    return { ok: true, id, name }
  }

  importFromMcp(input: McpImport): ToolView {
    const definition = mcpDefinition(input, this._tools.value)
    return this._import(definition, `mcp:${definition.mcp?.pluginId}/${definition.mcp?.toolName}`)
  }

  importFromOpenApi(input: OpenApiImport): ToolView {
    return this._import(openApiDefinition(input), 'openapi')
  }

  importFromJson(text: unknown): ToolView {
    return this._import(declaredDefinition(text), 'json')
  }

  /** Never fails. A record is used as it is given. */
  async invoke(
    wanted: string | ToolRecord,
    params: ToolValues = {},
    context: InvokeContext = {},
  ): Promise<ToolInvokeResult> {
    const tool = typeof wanted === 'string' ? this.find(wanted) : wanted
    if (!tool) return failure('工具不存在或已删除')
    const { id: toolId, name, runtime } = tool
    if (tool.needsImpl) {
      return failure(
        `工具「${name}」只导入了声明，还没有实现：请点「✏️ 编辑」补上业务函数代码，或把实现方式改成 HTTP 接口`,
      )
    }
    if (tool.enabled === false) return failure(`工具「${name}」已禁用`)
    const start = Date.now()
    const outcome = await this._calls.run(tool, params, context).catch(error => failure(errorText(error)))
    const ms = Date.now() - start
    const error = outcome.refusal?.reason ?? outcome.error ?? ''
    this._count(toolId)
    this.audit({
      kind: 'invoke',
      toolId,
      name,
      runtime,
      ok: outcome.success && !error,
      ms,
      source: context.source ?? '',
      params: truncate(jsonOf(params, maskSecrets), 500),
      error: error.slice(0, 300),
    })
    return { ...outcome, tool: name, toolId, runtime, ms }
  }

  /** A definition is tried in place of what is stored, and not saved. */
  async test(id: string, params: ToolValues = {}, definition?: ToolDefinition): Promise<ToolTestResult> {
    const stored = this.find(id)
    if (!stored) return { ok: false, error: '工具不存在' }
    const start = Date.now()
    const call = (tool: ToolRecord) => this.invoke(tool, params, { source: 'test' })
    const tried = definition && withOutsideNames(withEditsSince(definition, stored), stored)
    const outcome = await (tried ? this._withTrial(tried, stored, call) : call(stored))
    const { success, result = null, note = '', refusal, error, stdout = '', stderr = '' } = outcome
    return {
      ok: success,
      ms: Date.now() - start,
      result,
      note,
      ...(refusal && { refusal: refusal.reason }),
      error: success ? '' : error || '执行失败',
      logs: stdout,
      stderr,
      preview: (jsonOf('result' in outcome ? result : outcome) || String(result)).slice(0, 4000),
    }
  }

  audit(entry: NewAuditEntry): void {
    appendAudit(this.auditPath(), entry)
  }

  auditTail(limit = 100): ToolAuditEntry[] {
    return readAudit(this.auditPath(), limit)
  }

  auditPath(): string {
    return join(this._deps.getUserDataDir(), 'tools-audit.log')
  }

  /** For the quit. */
  async dispose(): Promise<void> {
    await this._calls.end()
    // The calls that have just ended count themselves first.
    await new Promise(setImmediate)
    await this._writeCounts()
  }

  /** Its code lies beside the stored one, whose further files it may load. */
  private async _withTrial<Outcome>(
    definition: ToolDefinition,
    stored: ToolRecord,
    use: (trial: ToolRecord) => Promise<Outcome>,
  ): Promise<Outcome> {
    const valid = validate(definition, { allowNoCode: true })
    const trial = recordOf(definition, valid, stored, this._tools.value)
    if (trial.runtime !== 'node' || !trimmed(valid.code)) return use(trial)
    trial.entry = `trial-${randomHex(8)}.js`
    const file = join(ensureDir(this.toolDir(trial.id)), trial.entry)
    await writeWholeFile(file, valid.code!)
    return use(trial).finally(() => rm(file, { force: true }))
  }

  private _import(definition: ToolDefinition, from: string): ToolView {
    const tool = this.install(definition)
    this.audit({ kind: 'import', toolId: tool.id, name: tool.name, runtime: tool.runtime, from })
    return tool
  }

  private _view(tool: ToolRecord): ToolView {
    const entryPath = tool.runtime === 'node' ? join(this.toolDir(tool.id), tool.entry) : ''
    const exists = !entryPath || existsSync(entryPath)
    return {
      ...structuredClone(tool),
      paramCount: tool.params.length,
      fnName: functionNameOf(tool),
      exists,
      entryPath,
      usable: tool.enabled && exists && !tool.needsImpl,
    }
  }

  /** What people write into `tool.json`, such as a new token, holds from the next call on. */
  private _asWritten(tool: ToolRecord): ToolRecord {
    const folder = this.toolDir(tool.id)
    const stamp = manifestStamp(folder)
    if (this._manifests.get(tool) === stamp) return tool
    this._manifests.set(tool, stamp)
    return Object.assign(tool, withManifest(tool, folder))
  }

  private _existing(id: string): ToolRecord {
    const tool = this.find(id)
    if (!tool) throw new Error('工具不存在')
    return tool
  }

  private _put(tool: ToolRecord, old: ToolRecord | undefined): void {
    this._tools.save(put(this._tools.value, tool, old))
    try {
      writeManifest(tool, this.toolDir(tool.id))
    } catch (error) {
      this._deps.log(`写 tool.json 失败：${errorText(error)}`)
    }
  }

  private _count(id: string): void {
    const tool = this._tools.value.find(each => each.id === id)
    if (!tool) return
    tool.calls = (Number(tool.calls) || 0) + 1
    tool.lastCallAt = Date.now()
    this._countsTimer ??= setTimeout(() => void this._writeCounts(), COUNTS_MS).unref()
  }

  private async _writeCounts(): Promise<void> {
    if (!this._countsTimer) return
    clearTimeout(this._countsTimer)
    this._countsTimer = undefined
    try {
      await this._tools.saveLater(this._tools.value)
    } catch (error) {
      this._deps.log(`保存调用次数失败：${errorText(error)}`)
    }
  }
}

/** Empty for what has none. */
function jsonOf(value: unknown, replacer?: typeof maskSecrets): string {
  try {
    return JSON.stringify(value, replacer) ?? ''
  } catch {
    return ''
  }
}
