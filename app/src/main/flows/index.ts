/**
 * Flows: tool calls, variables, branches, loops and questions to a model, linked into a graph that is run for real.
 *
 * `FlowsService` keeps the flows of each scope. A definition passes `validation.ts` and `nodes.ts`; `run/` executes a
 * flow with `templates.ts` and `conditions.ts`, and `verdicts.ts` reads a yes or no; `skill-text.ts` words a flow as a
 * skill. In `ai/` a model plans and repairs flows, and `skill-tools/` gives skills a row of tool nodes and makes tools
 * of their scripts. `acting-tools.ts` knows what nobody should repeat unasked; `tool-params.ts` brings steps along
 * when a tool's parameters get other names.
 *
 * Whatever draws a flow (the canvas, the planner, a repair) goes through the same validation. A model sees it in a
 * simpler form than is stored, so of a repair only what differs from what it was shown is taken (`ai/corrections.ts`),
 * and what it leaves out stays (`ai/drawing.ts`).
 *
 * Nothing decides by a guess: a branch stops the run where no step can say what it goes by (`run/missing-values.ts`), and
 * a step that a drawing has left unclear stops it until somebody has seen to that (`unclear`). A list without items and a
 * value that was left out are normal.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import {
  countKinds,
  type FlowDefinition,
  type FlowNode,
  type FlowRecord,
  type FlowValues,
  type FlowView,
  KIND_LABEL,
  kindOf,
  maxItemsOf,
  TOOL_GONE,
} from '../../shared/flows'
import type { FlowInput, FlowRunResult, LoopProgress } from '../../shared/flows/runs'
import { fieldsOf, textOrJson } from '../../shared/json'
import type { ProjectRecord } from '../../shared/settings/projects'
import type { ToolAuditEntry, ToolView } from '../../shared/tools'
import type { Common, Emit, Log } from '../../system/common'
import { listForm, ScopedRecord } from '../../system/scoped-record'
import { ensureDir, errorText, pastedValues, put, randomHex } from '../../system/util'
import { writeJsonFile, writeWholeFile } from '../../system/whole-files'
import type { SkillsService } from '../skills'
import { projectRootDir } from '../tasks/files/output-folders'
import type { ToolsService } from '../tools'
import type { NewAuditEntry } from '../tools/audit'
import type { Renamed } from '../tools/edits'
import { inputNames, inputsOf } from './inputs'
import { runFlow } from './run'
import type { Ai, RunContext } from './run/state'
import { skillTextOf, slugAscii } from './skill-text'
import { withParams } from './tool-params'
import { type ValidFlow, validate } from './validation'

const skillNamesOf = ({ skillName, formerSkills = [] }: FlowRecord): string[] =>
  [skillName, ...formerSkills].filter(Boolean)

const STOPPED = '已停止运行，后面的步骤没有执行'

interface FlowsDependencies extends Common {
  tools: Pick<ToolsService, 'find' | 'get' | 'resolveBound' | 'invoke' | 'audit' | 'auditTail'>
  skills: Pick<SkillsService, 'installFromDir' | 'getSkillDirsForNames'>
  getAi(): Ai | undefined
  projects: { current(): ProjectRecord | null }
  getUserDataDir(): string
  emit: Emit
  log: Log
}

export class FlowsService {
  readonly inputNames = inputNames

  private readonly _flows: ScopedRecord<readonly FlowRecord[]>
  /** What ends the runs and repairs under way, each with its flow's id. */
  private readonly _underWay = new Map<AbortController, string>()

  constructor(private readonly _deps: FlowsDependencies) {
    this._flows = new ScopedRecord(_deps, 'flows', listForm('registry'))
  }

  /** The newest first. */
  list(): FlowView[] {
    return this._flows.value
      .map(flow => this._view(flow))
      .sort((one, other) => (other.createdAt || 0) - (one.createdAt || 0))
  }

  get(id: string): FlowView | null {
    const flow = this._find(id)
    return flow ? this._view(flow) : null
  }

  existing(id: string): FlowView {
    const flow = this.get(id)
    if (!flow) throw new Error('编排不存在')
    return flow
  }

  validate(definition: FlowDefinition): ValidFlow {
    return validate(definition, id => this._deps.tools.get(id))
  }

  /** With the id of a flow that exists, that one is changed. */
  install(definition: FlowDefinition, { id }: { id?: string } = {}): FlowView {
    const old = this._find(id)
    const now = Date.now()
    const flow: FlowRecord = {
      ...(old ?? { id: `flow_${randomHex(12)}`, runs: 0, lastRunAt: 0, skillName: '' }),
      ...this.validate(definition),
      createdAt: old?.createdAt || now,
      updatedAt: now,
    }
    this._flows.save(put(this._flows.value, flow, old))
    const { name, nodes, edges } = flow
    const kind = old ? 'flow-update' : 'flow-install'
    this.audit({ kind, flowId: flow.id, name, nodes: nodes.length, edges: edges.length })
    return this._view(flow)
  }

  save(definition: FlowDefinition): FlowView {
    return this.install(definition, { id: definition.id })
  }

  /** Ends its runs too. */
  remove(id: string): { ok: true; id: string; name: string } {
    const { name } = this.existing(id)
    this._flows.save(this._flows.value.filter(flow => flow.id !== id))
    this.stop(id)
    this.audit({ kind: 'flow-remove', flowId: id, name })
    return { ok: true, id, name }
  }

  inputs(id: string): FlowInput[] {
    return inputsOf(this.existing(id), toolId => this._deps.tools.get(toolId))
  }

  toggleNode(id: string, nodeId: string, enabled: boolean): FlowView {
    const { nodes } = this.existing(id)
    const node = nodes.find(each => each.id === nodeId)
    if (!node) throw new Error('节点不存在')
    node.disabled = !enabled
    this._update(id, { nodes, updatedAt: Date.now() })
    return this.existing(id)
  }

  reset(): void {
    this._flows.save([])
  }

  /** The ids of the flows that are being run or repaired. What is being stopped begins nothing more. */
  running(): string[] {
    const goingOn = [...this._underWay].filter(([{ signal }]) => !signal.aborted)
    return [...new Set(goingOn.map(([, id]) => id))]
  }

  stop(id: string): void {
    for (const [work, flowId] of this._underWay) if (flowId === id) work.abort(new Error(STOPPED))
  }

  async whileRunning<Result>(id: string, work: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    const stopping = new AbortController()
    this._underWay.set(stopping, id)
    try {
      return await work(stopping.signal)
    } finally {
      this._underWay.delete(stopping)
    }
  }

  /** Never throws. */
  async run(id: string, inputs?: FlowValues, context: RunContext = {}): Promise<FlowRunResult> {
    const flow = this.get(id)
    if (!flow) return { ok: false, error: '编排不存在或已删除' }
    const { tools, getAi, emit, log } = this._deps
    const folder = context.workDir || projectRootDir(this._deps)
    const tell = (progress: LoopProgress) => emit('flowProgress', { flowId: id, ...progress })
    const result = await this.whileRunning(id, signal =>
      runFlow(flow, pastedValues(fieldsOf(inputs)), { ...context, signal }, { tools, ai: getAi, folder, tell }),
    )
    const { ok, ms, trace, soft, error } = result
    const counted = (each: FlowRecord) => ({ ...each, runs: (each.runs || 0) + 1, lastRunAt: Date.now(), lastOk: ok })
    this._flows
      .saveLater(this._flows.value.map(each => (each.id === id ? counted(each) : each)))
      .catch(problem => log(`保存运行次数失败：${errorText(problem)}`))
    this.audit({
      kind: 'flow',
      flowId: id,
      name: flow.name,
      ok,
      ms,
      source: context.source ?? '',
      steps: trace.length,
      skipped: soft.length,
      error: error.slice(0, 300),
    })
    return result
  }

  test(id: string, inputs?: FlowValues): Promise<FlowRunResult> {
    return this.run(id, inputs, { source: 'flow-test' })
  }

  async exportSkill(id: string, options: { skillName?: string } = {}) {
    const { tools, skills, log } = this._deps
    const flow = this.existing(id)
    const ending = id.toLowerCase().replace(/[^a-z0-9]/g, '')
    const skillName = `${slugAscii(textOrJson(options.skillName) || flow.name)}-${ending.slice(-4)}`
    const dir = ensureDir(this._exportFolder(skillName))
    const md = skillTextOf(flow, skillName, toolId => tools.get(toolId))
    await this._writeSkill(dir, md, flow)
    const { formerSkills, updatedAt } = flow
    const others = this.skillsOf(id).filter(name => name !== skillName)
    // Noted first: a skill that no flow knows would have none of its tools.
    this._update(id, { skillName, formerSkills: others, updatedAt: Date.now() })
    try {
      await skills.installFromDir(dir, true)
    } catch (error) {
      this._update(id, { skillName: flow.skillName, formerSkills, updatedAt })
      throw error
    }
    this.audit({ kind: 'flow-export-skill', flowId: id, name: flow.name, skill: skillName })
    log(`编排「${flow.name}」已封装成技能 ${skillName}`)
    return { ok: true, skillName, dir, steps: flow.nodes.length, md }
  }

  /** The skills that it was exported as, the latest first. */
  skillsOf(id: string): string[] {
    const flow = this._find(id)
    return flow ? skillNamesOf(flow) : []
  }

  /**
   * Agents go on with the skills of a flow that has changed, so these follow it. What somebody has edited since its
   * export stays; the answer names it.
   */
  async updateSkills(id: string): Promise<string[]> {
    const { tools, skills } = this._deps
    const edited: string[] = []
    for (const { name, dir } of skills.getSkillDirsForNames(this.skillsOf(id))) {
      const flow = this.get(id)
      if (!flow) break
      const exported = this._exportFolder(name)
      const md = skillTextOf(flow, name, toolId => tools.get(toolId))
      const [installed, last] = await Promise.all(
        [dir, exported].map(folder => readFile(join(folder, 'SKILL.md'), 'utf8').catch(() => '')),
      )
      if (installed === md) continue
      if (installed !== last) edited.push(name)
      else for (const folder of [dir, exported]) await this._writeSkill(folder, md, flow)
    }
    return edited
  }

  followParams(toolId: string, renamed: Renamed): void {
    this._flows.save(this._flows.value.map(flow => ({ ...flow, nodes: withParams(flow.nodes, toolId, renamed) })))
  }

  /** Without a new name, the skill is gone. */
  followSkillRename(from: string, to?: string): void {
    const flows = this._flows.value
    if (!flows.some(flow => skillNamesOf(flow).includes(from))) return
    const renamed = (flow: FlowRecord): FlowRecord => {
      const [skillName = '', ...formerSkills] = skillNamesOf(flow).flatMap(name => (name === from ? (to ?? []) : name))
      return { ...flow, skillName, formerSkills }
    }
    this._flows.save(flows.map(flow => (skillNamesOf(flow).includes(from) ? renamed(flow) : flow)))
  }

  /** What a model needs in order to follow the skill that a flow was exported as. */
  toolsOfSkill(skillName: string): ToolView[] {
    const nodes = this._flows.value.flatMap(flow => (skillNamesOf(flow).includes(skillName) ? flow.nodes : []))
    return this._deps.tools.resolveBound(
      nodes.flatMap(node => (node.kind === 'tool' && !node.disabled ? node.toolId : [])),
    )
  }

  /** What each node is called in lists, and how many have lost their tool. */
  toolFacts(nodes: readonly FlowNode[]): Pick<FlowView, 'nodeCount' | 'toolNames' | 'missingTools'> {
    let missingTools = 0
    const toolNames = nodes.map(node => {
      if (node.kind !== 'tool') return KIND_LABEL[node.kind]
      const tool = this._deps.tools.get(node.toolId)
      if (!tool) missingTools++
      return tool?.name || node.toolName || TOOL_GONE
    })
    return { nodeCount: nodes.length, toolNames, missingTools }
  }

  audit(entry: NewAuditEntry): void {
    this._deps.tools.audit(entry)
  }

  /** The lines of flows among the latest of the tools' audit log, the newest first. */
  auditTail(count?: number): ToolAuditEntry[] {
    const lines = this._deps.tools.auditTail(Math.max(50, 3 * (Number(count) || 100)))
    return lines.filter(({ kind }) => textOrJson(kind).startsWith('flow'))
  }

  private _exportFolder(skillName: string): string {
    return join(this._deps.getUserDataDir(), 'flow-skills', skillName)
  }

  private async _writeSkill(folder: string, md: string, flow: FlowView): Promise<void> {
    await writeWholeFile(join(folder, 'SKILL.md'), md)
    const failed = (error: unknown) => this._deps.log(`写 flow.json 失败：${errorText(error)}`)
    await writeJsonFile(join(folder, 'flow.json'), flow).catch(failed)
  }

  private _find(id: string | undefined): FlowRecord | undefined {
    return this._flows.value.find(flow => flow.id === id)
  }

  /** Looks the flow up anew: it may have been saved or removed while somebody waited. */
  private _update(id: string, changes: Partial<FlowRecord>): void {
    const old = this._find(id)
    if (old) this._flows.save(put(this._flows.value, { ...old, ...changes }, old))
  }

  private _view(stored: FlowRecord): FlowView {
    const flow = structuredClone(stored)
    // The first flows were lists of tool calls, without kinds and links.
    const nodes = flow.nodes.map(node => ({ ...node, kind: kindOf(node) }) as FlowNode)
    for (const node of nodes) if (node.kind === 'loop' && node.mode === 'for') node.maxItems = maxItemsOf(node)
    const edges = flow.edges ?? []
    const kinds = countKinds(nodes)
    const version = flow.version || (edges.length > 0 ? 2 : 1)
    return { ...flow, nodes, edges, version, kinds, hasControl: kinds.tool < nodes.length, ...this.toolFacts(nodes) }
  }
}
