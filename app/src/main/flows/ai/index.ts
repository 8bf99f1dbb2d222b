/**
 * A model draws a flow from a description, or corrects one that fails. `prompts.ts` tells it how, and what each tool gives
 * back (`tool-returns.ts`). Each step that it writes is brought into one form (`written-steps.ts`), and all of them with
 * their links into one drawing (`drawing.ts`), which has what a correction leaves out too. In it, `written-names.ts` finds
 * what each name stands for. `drawing-doubts.ts` reads by what it decides, and has its model correct once what nobody can
 * read. `build.ts` makes a graph of the rest, whatever it is. Of a repair, `corrections.ts` keeps only what was really
 * changed.
 */

import type { FlowValues, FlowView } from '../../../shared/flows'
import type { ActingStep, FlowPlan, FlowRepairResult, ToolCatalogEntry } from '../../../shared/flows/runs'
import { textOrJson } from '../../../shared/json'
import { formatOf } from '../../../shared/service-descriptions'
import type { ToolView } from '../../../shared/tools'
import type { Log } from '../../../system/common'
import { UNFINISHED_REPLY } from '../../../system/model-replies'
import { errorText, truncate } from '../../../system/util'
import type { SkillsService } from '../../skills'
import type { ToolsService } from '../../tools'
import type { FlowsService } from '..'
import { acts } from '../acting-tools'
import type { Ai } from '../run/state'
import type { Fields } from '../text'
import { returnsOf } from '../tool-returns'
import { build } from './build'
import { changesBetween } from './changes'
import { applyCorrection } from './corrections'
import { drawingOf, readDrawing, readGraph } from './drawing'
import { withoutDoubts } from './drawing-doubts'
import { type FoundTool, namedTool, similarTool } from './matching'
import { planPrompt, repairPrompt, systemPrompt } from './prompts'

const TEXT_MAX = 8000
const CATALOG_MAX = 60
const TOOL_DESC_MAX = 140
const PARAM_DESC_MAX = 60
const MAX_REPAIR_ROUNDS = 2

interface FlowAiDependencies {
  flows: Pick<FlowsService, 'get' | 'save' | 'test' | 'audit' | 'whileRunning'>
  tools: Pick<ToolsService, 'list' | 'get'>
  skills: Pick<SkillsService, 'getSkillDirsForNames'>
  getAi(): Ai | undefined
  log: Log
}

export interface PlanRequest {
  text?: string
  modelId?: string
}

export interface FlowRepairRequest {
  id?: string
  inputs?: FlowValues
  modelId?: string
  /** How many rounds are spent already. */
  round?: number
}

export class FlowAiService {
  constructor(private readonly _deps: FlowAiDependencies) {}

  catalog(): ToolCatalogEntry[] {
    return this._usableTools()
      .slice(0, CATALOG_MAX)
      .map(tool => ({
        fn: tool.fnName,
        name: tool.name,
        desc: truncate(tool.desc, TOOL_DESC_MAX),
        params: tool.params.map(param => {
          const { name, type, required, desc, options = [] } = param
          const format = formatOf(param)
          const limits = { ...(options.length > 0 && { values: options }), ...(format && { format }) }
          return { name, type, required, desc: truncate(desc, PARAM_DESC_MAX), ...limits }
        }),
        returns: returnsOf(tool),
      }))
  }

  /** Saves nothing. */
  async plan(request: PlanRequest): Promise<FlowPlan> {
    const text = textOrJson(request.text).trim()
    if (!text) throw new Error('请先写下这条编排要做什么：一句话或按步骤写都行')
    if (text.length > TEXT_MAX) throw new Error(`描述太长了（${text.length} 字），请压缩到 ${TEXT_MAX} 字以内`)
    const ai = this._ai('自动生成编排')
    const catalog = this.catalog()
    if (catalog.length === 0) {
      throw new Error('还没有可用工具：请先到「🔧 工具列表」里做好工具（或点 AI 生成工具），再回来生成编排')
    }
    const { modelId: chosen } = request
    const question = { modelId: chosen, system: systemPrompt(), user: planPrompt(catalog, text) }
    const answer = await ai.ask(question)
    const { object: drawn, cut } = readGraph(answer.text)
    if (cut) throw new Error(UNFINISHED_REPLY)
    if (!drawn) throw new Error('模型返回的不是标准 JSON，没能读出编排图：请重试一次，或换一个更强的大模型')
    const tools = this._usableTools()
    // "归档合同" is no other word for "删除合同", however much of it is the same.
    const harmless = tools.filter(tool => !this._acts(tool))
    const findTool = (said: string) => namedTool(tools, said) ?? similarTool(harmless, said)
    const drawing = await withoutDoubts(readDrawing(drawn), aboutIt(ai, question, answer.text), findTool)
    const plan = build(drawing, { text, findTool })
    const untold = tools.slice(CATALOG_MAX).map(tool => tool.name)
    if (untold.length > 0) {
      plan.warnings.push(`工具太多，只告诉了大模型前 ${CATALOG_MAX} 个，它不知道还有：${untold.join('、')}`)
    }
    const { name, nodes, edges, questions } = plan
    const { model, modelId } = answer
    this._deps.flows.audit({ kind: 'flow-ai-plan', name, nodes: nodes.length, questions: questions.length, model })
    this._deps.log(`已生成编排：${nodes.length} 个节点，${edges.length} 条连线，${questions.length} 处待确认`)
    return { ...plan, model, modelId, raw: truncate(answer.text, 2000) }
  }

  /** What a repair will do again, since it runs the whole flow before and after each correction. */
  actingSteps(id: string): ActingStep[] {
    return this._stored(id).nodes.flatMap(node => {
      const tool = node.kind === 'tool' && !node.disabled ? this._deps.tools.get(node.toolId) : null
      return tool && this._acts(tool) ? { label: node.label, toolId: tool.id, toolName: tool.name } : []
    })
  }

  /** Every round that saves changes the flow for good, also when the repair gives up in the end. */
  repair(request: FlowRepairRequest): Promise<FlowRepairResult> {
    return this._deps.flows.whileRunning(request.id ?? '', signal => this._repair(request, signal))
  }

  private async _repair(
    { id = '', inputs, modelId, round: spent = 0 }: FlowRepairRequest,
    signal: AbortSignal,
  ): Promise<FlowRepairResult> {
    const { flows, log } = this._deps
    const before = this._stored(id)
    let shown = before
    const ai = this._ai('AI 修复编排')
    const known = this.actingSteps(id).map(({ toolId }) => toolId)
    let result = await flows.test(id, inputs)
    let round = Math.max(0, Math.floor(spent))
    const outcome = (ok: boolean, note: string) => {
      const flow = flows.get(id)
      return { ok, fixed: false, round, note, result, flow, changes: flow ? changesBetween(before, flow) : [] }
    }
    const audit = (facts: Fields) =>
      flows.audit({ kind: 'flow-ai-repair', flowId: id, name: shown.name, round, ...facts })
    if (result.ok) return { ...outcome(true, '这次直接跑通了，不需要修'), round: 0 }

    const catalog = this.catalog()
    const history: string[] = []
    while (round < MAX_REPAIR_ROUNDS) {
      signal.throwIfAborted()
      round++
      shown = flows.get(id) ?? shown
      const user = repairPrompt(catalog, shown, result, history)
      const question = { modelId, system: systemPrompt(), user, signal }
      const answer = await ai.ask(question).catch(errorText)
      signal.throwIfAborted()
      if (typeof answer === 'string') {
        return { ...outcome(false, `第 ${round} 次修复没成功：调模型出错（${answer}）`), error: answer }
      }
      const saved = await this._saveCorrection(shown, answer.text, round, { ai, ...question })
      if (typeof saved === 'string') {
        history.push(saved)
        continue
      }
      const added = this.actingSteps(id).filter(({ toolId }) => !known.includes(toolId))
      if (added.length > 0) return { ...outcome(false, waitingFor(added)), ...saved }
      result = await flows.test(id, inputs)
      if (result.ok) {
        audit({ ok: true, model: answer.model })
        log(`第 ${round} 轮修复后跑通：${id}`)
        return { ...outcome(true, `第 ${round} 次修复后跑通了`), ...saved, fixed: true, model: answer.model }
      }
      history.push(`第 ${round} 轮改完仍然失败：${result.error || '未知原因'}`)
    }
    audit({ ok: false, error: result.error.slice(0, 200) })
    return { ...outcome(false, `AI 改了 ${round} 轮还是没跑通，需要你手动看一下`), error: result.error, history }
  }

  /** A text says why nothing was saved. */
  private async _saveCorrection(
    shown: FlowView,
    text: string,
    round: number,
    { ai, ...question }: { ai: Ai } & Question,
  ) {
    const { flows, tools } = this._deps
    const { object: drawn, cut } = readGraph(text)
    if (cut) return UNFINISHED_REPLY
    if (!drawn) return '模型返回的不是 JSON'
    const usable = this._usableTools()
    // Whatever is saved runs at once. An id that comes back as it was shown means that tool, also a disabled one.
    const findTool = (said: string): FoundTool | undefined => {
      if (!shown.nodes.some(node => node.kind === 'tool' && node.toolId === said)) return namedTool(usable, said)
      const tool = tools.get(said)
      return tool ? { tool, how: 'id 一致' } : undefined
    }
    try {
      const drawing = await withoutDoubts(readDrawing(drawn, drawingOf(shown)), aboutIt(ai, question, text))
      question.signal?.throwIfAborted()
      const built = build(drawing, { findTool })
      const { questions, warnings, matched, unmatched } = built
      if (unmatched.length > 0) return `模型给的工具名对不上工具库：${unmatched.join('、')}`
      const stored = this._stored(shown.id)
      const graph = applyCorrection({ given: drawing.steps, built, shown, stored, getTool: id => tools.get(id) })
      return { saved: flows.save({ ...stored, ...graph }), questions, warnings, matched }
    } catch (error) {
      question.signal?.throwIfAborted()
      return `第 ${round} 轮改完存不进去：${errorText(error)}`
    }
  }

  private _acts(tool: ToolView): boolean {
    return acts(tool, name => this._deps.skills.getSkillDirsForNames([name])[0]?.dir)
  }

  private _stored(id: string): FlowView {
    const flow = this._deps.flows.get(id)
    if (!flow) throw new Error('编排不存在或已删除')
    return flow
  }

  private _ai(purpose: string): Ai {
    const ai = this._deps.getAi()
    if (!ai) throw new Error(`${purpose}需要大模型：请先到「🔌 大模型设置」里配置一个模型`)
    return ai
  }

  private _usableTools(): ToolView[] {
    return this._deps.tools.list().filter(({ usable }) => usable)
  }
}

type Question = Parameters<Ai['ask']>[0]

/** Puts a question about a drawing to the model that has given it. */
const aboutIt = (ai: Ai, asked: Question, drawing: string) => async (question: string) => {
  const user = `${asked.user}\n\n【你画的编排图】\n${drawing.slice(0, 20_000)}\n\n${question}`
  return (await ai.ask({ ...asked, user })).text
}

function waitingFor(steps: readonly ActingStep[]): string {
  const names = steps.map(({ label, toolName }) => `${label}（${toolName}）`)
  return `AI 换上了会发送或改动东西的步骤，已存好但没有自动运行，请核对后自己试跑：${names.join('、')}`
}
