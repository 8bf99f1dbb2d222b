/**
 * A skill may carry a row of tool nodes, which a model must call in order whenever it uses the skill. They are kept
 * beside the skill, whose own text is never changed. `instruction.ts` words them for a step; `scan.ts` and
 * `script-tools.ts` find in a skill what could become tools.
 */
import {
  type InterfaceScanResult,
  MAX_NODES,
  type ScriptToolsResult,
  type SkillToolConfig,
  type SkillToolView,
} from '../../../shared/flows/skill-tools'
import { textOrJson } from '../../../shared/json'
import type { ToolView } from '../../../shared/tools'
import type { Common, Log } from '../../../system/common'
import { listForm, ScopedRecord } from '../../../system/scoped-record'
import { put, trimmed } from '../../../system/util'
import type { SkillsService } from '../../skills'
import type { ToolsService } from '../../tools'
import type { Renamed } from '../../tools/edits'
import type { FlowsService } from '..'
import { entriesOf } from '../text'
import { withParams } from '../tool-params'
import { instructionFor } from './instruction'
import { scanText } from './scan'
import { createToolsForScripts, moveScriptTools, scriptToolsOf } from './script-tools'

/**
 * Keeps one list of configs, found by skill name, and answers questions about a skill from its
 * entry. Changes build a new list and save it whole, while readers get a clone enriched with facts
 * about the tools. Wording and scanning start from that same read, so a skill without an entry
 * behaves like one with no nodes. Renamed skills and parameters must be reported here, since
 * entries hold names and tool ids rather than links to the things themselves.
 */
interface SkillToolsDependencies extends Common {
  tools: Pick<ToolsService, 'get' | 'list' | 'install' | 'readCode'>
  skills: Pick<SkillsService, 'readSkillContent' | 'listPrograms'>
  flows: Pick<FlowsService, 'validate' | 'toolFacts'>
  log: Log
}

/**
 * Names are compared exactly, so those that come from outside are trimmed first. A blank name is
 * harmless when reading or clearing, but saving and making tools throw for it.
 */
export class SkillToolsService {
  private readonly _configs: ScopedRecord<readonly SkillToolConfig[]>

  constructor(private readonly _deps: SkillToolsDependencies) {
    this._configs = new ScopedRecord(_deps, 'skill-tools', listForm('registry'))
  }

  /** The latest saved first. */
  list(): SkillToolView[] {
    // The sort works on the new array from `map`, so the stored list keeps its own order.
    return this._configs.value
      .map(({ skillName }) => this.read(skillName))
      .sort((one, other) => other.updatedAt - one.updatedAt)
  }

  read(name: string): SkillToolView {
    const skillName = trimmed(name)
    const config = this._find(skillName)
    // An unknown skill is no error. `isEmpty` tells it from a skill that was saved with an empty
    // row, for which it is false.
    if (!config) return { skillName, nodes: [], updatedAt: 0, isEmpty: true }
    // Cloned so that a caller who edits the nodes doesn't change the stored list unsaved.
    const { nodes = [], updatedAt = 0 } = structuredClone(config)
    return { skillName, nodes, updatedAt, isEmpty: false, ...this._deps.flows.toolFacts(nodes) }
  }

  save(name: string, given: unknown): SkillToolView {
    const skillName = required(name)
    const wanted = entriesOf(given)
    if (wanted.length > MAX_NODES) throw new Error(`一个技能最多 ${MAX_NODES} 个工具节点`)
    // Nodes are checked as a flow with a makeshift name, of which only the nodes are used. An
    // empty row skips the check and is saved as such.
    const valid = wanted.length > 0 ? this._deps.flows.validate({ name: '技能', nodes: wanted }).nodes : []
    const nodes = valid.filter(node => node.kind === 'tool')
    // A shorter list after the filter shows that some node was of another kind. The whole save is
    // refused then, rather than dropping that node silently.
    if (nodes.length < valid.length) throw new Error('技能上只能挂工具节点')
    this._configs.save(put(this._configs.value, { skillName, nodes, updatedAt: Date.now() }, this._find(skillName)))
    this._deps.log(`技能「${skillName}」工具节点已保存：${nodes.length} 个`)
    return this.read(skillName)
  }

  clear(name: string): { ok: true; skillName: string } {
    const skillName = trimmed(name)
    const old = this._find(skillName)
    // Nothing is written for a skill that has no entry. The entry is recognised by identity, so
    // both reads of the list must yield the same objects.
    if (old) this._configs.save(this._configs.value.filter(config => config !== old))
    return { ok: true, skillName }
  }

  reset(): void {
    this._configs.save([])
  }

  /** What a removed skill has left under the new name gives way. */
  followRename(from: string, to: string): void {
    // Comes before the early return, because a skill can have script tools without having a row of
    // nodes.
    moveScriptTools(this._deps.tools, from, to, this._deps.log)
    const moved = this._find(from)
    if (!moved) return
    // Both names are taken out before the moved entry is added, so the new name ends up with one
    // entry. It keeps its `updatedAt`, and so its place in `list`.
    const others = this._configs.value.filter(({ skillName }) => skillName !== from && skillName !== to)
    this._configs.save([...others, { ...moved, skillName: to }])
  }

  followParams(toolId: string, renamed: Renamed): void {
    // Each skill's row is rewritten, since several may use the tool. The time of saving stays as
    // it was.
    this._configs.save(
      this._configs.value.map(config => ({ ...config, nodes: withParams(config.nodes, toolId, renamed) })),
    )
  }

  /** The tools that run one of the skill's scripts. */
  toolsOfScripts(name: string): ToolView[] {
    return scriptToolsOf(this._deps.tools, name)
  }

  describe(name: string): string {
    return instructionFor(this.read(name).nodes, id => this._deps.tools.get(id))
  }

  scanInterfaces(name: string): InterfaceScanResult {
    const { skillName, nodes } = this.read(name)
    const text = this._textOf(skillName)
    if (!text) return { skillName, found: [], text: '' }
    const bases = nodes.flatMap(({ toolId }) => {
      const tool = this._deps.tools.get(toolId)
      // The empty array makes flatMap drop nodes whose tool is gone, isn't HTTP or has no base
      // address.
      return (tool?.runtime === 'http' && tool.http?.baseUrl) || []
    })
    const found = scanText(text, bases)
    // `coveredCount` counts nodes with a base address, not addresses found: two nodes on one tool
    // make 2.
    return { skillName, found, total: found.length, coveredCount: bases.length }
  }

  async programsToTools(name: string, scripts: unknown): Promise<ScriptToolsResult> {
    const skillName = required(name)
    const { found, msg, programs } = await this._deps.skills.listPrograms(skillName)
    if (!found) throw new Error(msg || '读不到这个技能的目录')
    // Anything but an array counts as an empty list of scripts, and items that aren't text are
    // turned into it.
    return createToolsForScripts(
      this._deps.tools,
      skillName,
      programs,
      Array.isArray(scripts) ? scripts.map(textOrJson) : [],
    )
  }

  private _find(skillName: string): SkillToolConfig | undefined {
    return this._configs.value.find(config => config.skillName === skillName)
  }

  private _textOf(skillName: string): string | null {
    // A skill that can't be read counts as one without text, so a scan finds nothing instead of
    // failing.
    try {
      return this._deps.skills.readSkillContent(skillName)
    } catch {
      return null
    }
  }
}

function required(name: string): string {
  const skillName = trimmed(name)
  if (!skillName) throw new Error('缺少技能名')
  return skillName
}
