/** A tool node: its parameters are gathered, the tool is called, and the result goes into variables and a file. */
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import type { FlowParamBinding, FlowValues, ToolNode } from '../../../shared/flows'
import type { FlowTraceStep } from '../../../shared/flows/runs'
import { fieldsOf, textOrJson } from '../../../shared/json'
import type { ToolParam, ToolRecord } from '../../../shared/tools'
import { deletes } from '../../../system/deletions'
import { errorText } from '../../../system/util'
import { keyMask } from '../../connections/external/masking'
import { filledArguments, oneOrLine } from '../command-words'
import { calledBy } from '../inputs'
import { fillTpl, headOf, lookupPath, namesIn, ownField, pickPath, wholeVar } from '../templates'
import { noteFiles, ownFilesIn, storeResult, withOwnNames } from './file-store'
import { fieldOf } from './missing-values'
import { addStep, type Failure, fail, keepValue, type Outcome, type RunState } from './state'
import { isTested } from './tested-answers'

export async function execTool(run: RunState, node: ToolNode): Promise<Failure | undefined> {
  const start = Date.now()
  const tool = run.tools.find(node.toolId)
  if (!tool) return { ...fail(run, node, `节点「${node.label}」用的工具已被删除`), isRefusal: true }
  const { params: given, missing } = valuesFor(run, node, tool)
  const params = withOwnNames(run, given)
  if (missing.length > 0) {
    const error = `节点「${node.label}」缺少必填输入：${missing.join('、')}`
    return { ...fail(run, node, error, { params }), isRefusal: true }
  }

  let ownFiles: string[]
  try {
    ownFiles = await ownFilesIn(run, params)
  } catch (error) {
    return fail(run, node, errorText(error), { params })
  }
  const source = run.ctx.source || 'flow'
  const outcome = await run.tools.invoke(tool, params, { ...run.ctx, source, filesDir: run.folder })
  const { success, result = null, note, refusal, error, body, path: received } = outcome
  // In a loop, one of many says enough.
  if (note && !run.notes.some(each => each.startsWith(`「${node.label}」`))) run.notes.push(`「${node.label}」${note}`)
  if (tool.runtime !== 'http') await noteFiles(run, ownFiles)
  const facts = { toolId: tool.id, toolName: tool.name, ms: Date.now() - start, params, result }
  run.results.set(node.id, result)
  return success
    ? takeAnswer(run, node, facts, refusal?.reason, received)
    : fail(run, node, withReason(facts, error || '执行失败', body), facts)
}

/** `missing` names what the user should have typed. What else the tool lacks, it says itself. */
function valuesFor(run: RunState, node: ToolNode, tool: ToolRecord) {
  const params: FlowValues = {}
  const missing: string[] = []
  for (const input of node.inputs) {
    const { param, from, inputName } = input
    const declared = tool.params.find(({ name }) => name === param)
    const value = valueFor(tool, run, input) ?? null
    const isEmpty = (value ?? '') === ''
    if (declared?.required) {
      if (from === 'input' && isEmpty) {
        // As the window calls the field.
        const label = inputName && inputName !== param ? inputName : calledBy(declared)
        if ((declared.default ?? '') === '') missing.push(label)
        // Where it was to come from there may be nothing, which is no empty text.
      } else if (value !== null) params[param] = value
    } else if (!isEmpty || !isLeftOut(run, input, declared, tool)) params[param] = value ?? ''
  }
  return { params, missing }
}

/** By the user, who means it so. An empty item among others is an oversight. */
const isLeftEmpty = ({ data }: RunState, { from, value }: FlowParamBinding): boolean =>
  from === 'input' ||
  (from !== 'node' && namesIn(value).every(name => ownField(data.inputs, headOf(name)) !== undefined))

type CallFacts = Pick<FlowTraceStep, 'toolId' | 'toolName' | 'ms' | 'params' | 'result'>

/** `reported` is what the other side says of its failure. */
async function takeAnswer(
  run: RunState,
  node: ToolNode,
  facts: CallFacts,
  reported: string | undefined,
  received: string | undefined,
): Outcome {
  const { result } = facts
  run.data.last = result
  run.typed.last = undefined
  for (const { name, path } of node.store.vars) keepValue(run, name, fieldOf(result, path))
  if (reported && !isTested(run, node, result)) {
    return fail(run, node, withReason(facts, reported, lastPrintedIn(result)), facts)
  }
  addStep(run, node, { ok: true, ...facts, ...(reported && { error: reported }) })
  if (reported) run.notes.push(`「${node.label}」返回了失败，已按编排里的判断往下走：${reported}`)
  return storeResult(run, node, result, received)
}

/** A script that breaks off says why in the last line of its errors. */
const lastPrintedIn = (result: unknown): string => textOrJson(fieldsOf(result).stderr).trim().split('\n').at(-1)!

/** What a service says about its refusal helps more than the number that it has. It may repeat a key that it was sent. */
const withReason = ({ params }: CallFacts, error: string, body = ''): string => {
  const words = body.trim()
  const isPage = words.startsWith('<')
  const reason = words && !isPage ? `${error}：${words}` : error
  return keyMask({ others: Object.entries(params ?? {}) })(reason).slice(0, error.length + 300)
}

function boundValue(run: RunState, { from, param, value, inputName, nodeId = '', path }: FlowParamBinding): unknown {
  if (from === 'input') return ownField(run.data.inputs, inputName || param) ?? ownField(run.data.inputs, param)
  if (from === 'node') return pickPath(run.results.get(nodeId), path)
  if (from !== 'file') {
    const name = typeof value === 'string' ? wholeVar(value) : undefined
    if (name) return lookupPath(name, run.data)
    return typeof value === 'string' ? fillTpl(value, run.data) : value
  }
  const filled = textOrJson(fillTpl(path, run.data))
  const absolute = resolve(run.folder, filled)
  return filled && existsSync(absolute) ? absolute : filled
}

function valueFor({ source }: ToolRecord, run: RunState, binding: FlowParamBinding): unknown {
  const { from, param, value } = binding
  if (source !== 'skill-script' || param !== 'args' || from === 'input') return boundValue(run, binding)
  const isWritten = from !== 'node' && from !== 'file' && typeof value === 'string'
  return isWritten ? filledArguments(value, run.data) : oneOrLine(boundValue(run, binding))
}

/**
 * The canvas binds every parameter, also those that nobody fills. The empty text is no number and none of a choice, and
 * a plug-in refuses the whole call for it. A deletion must hear of what an earlier step was to find and didn't.
 */
function isLeftOut(run: RunState, input: FlowParamBinding, declared: ToolParam | undefined, tool: ToolRecord): boolean {
  const { runtime, http, mcp } = tool
  const isDeletion = runtime === 'http' ? http?.method === 'DELETE' : deletes(mcp?.toolName ?? '')
  if (isDeletion) return isLeftEmpty(run, input)
  if (!declared) return false
  const { type, options, place } = declared
  return runtime === 'mcp' || type !== 'string' || Boolean(place || options?.length)
}
