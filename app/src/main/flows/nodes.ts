/** One node on its way into the store: cut to size, filled with defaults, or refused. */
import {
  type FlowCondition,
  type FlowNode,
  type FlowParamBinding,
  type FlowVariable,
  KIND_LABEL,
  kindOf,
  LIST_MAX,
  LOOP_MODES,
  type LoopNode,
  MAX_LOOP,
  type ModelNode,
  type NodeBase,
  needsRight,
  onErrorOf,
  oneOf,
  operatorOf,
  PROMPT_MAX,
  type ResultFile,
  SOURCES,
  STORE_MAX,
  type ToolNode,
  UNCLEAR_MAX,
  VARS_PER_NODE,
} from '../../shared/flows'
import { fieldsOf, textOrJson } from '../../shared/json'
import type { ToolRecord } from '../../shared/tools'
import { cutTo, entriesOf, type Fields, numberOf } from './text'

export type FindTool = (id: string) => Pick<ToolRecord, 'name' | 'params'> | null | undefined

export const nodeAt = (index: number): string => `第 ${index + 1} 个节点`

/**
 * The node is built from known fields only, so whatever else was given is left behind. Throws with
 * the node's position in the message where a part that it can't do without is missing.
 */
export function normaliseNode(given: Fields, index: number, findTool: FindTool): FlowNode {
  const kind = kindOf(given)
  const unclear = cutTo(given.unclear, UNCLEAR_MAX)
  // Nodes without coordinates are laid out four to a row: index 5 gets the id "n6", x = 60 + 1 *
  // 240 = 300 and y = 60 + 1 * 150 = 210. A branch gets neither `onError` nor `file`, even if they
  // were given.
  const base: NodeBase = {
    id: cutTo(given.id, 60) || `n${index + 1}`,
    label: cutTo(given.label, 60) || KIND_LABEL[kind],
    disabled: Boolean(given.disabled),
    x: coordinate(given.x, 60 + (index % 4) * 240),
    y: coordinate(given.y, 60 + Math.floor(index / 4) * 150),
    ...(unclear && { unclear }),
    ...(kind !== 'branch' && {
      onError: onErrorOf(given.onError),
      ...(given.file ? { file: resultFile(given.file) } : {}),
    }),
  }
  const which = `${nodeAt(index)}（${KIND_LABEL[kind]}）`
  switch (kind) {
    case 'tool':
      return toolNode(given, base, nodeAt(index), findTool)
    case 'vars':
      return { ...base, kind, set: variables(given.set, which) }
    case 'branch':
      return { ...base, kind, cond: condition(given.cond, which) }
    case 'loop':
      return loopNode(given, base, which)
    case 'llm':
      return modelNode(given, base, which)
  }
}

function coordinate(given: unknown, usual: number): number {
  const number = numberOf(given)
  // Text that is no number, and infinity, would leave the node without a place, so both take the
  // usual one. 12.6 becomes 13.
  return Number.isFinite(number) ? Math.round(number) : usual
}

function toolNode(given: Fields, base: NodeBase, which: string, findTool: FindTool): ToolNode {
  const toolId = textOrJson(given.toolId).trim()
  if (!toolId) throw new Error(`${which}没选工具`)
  const tool = findTool(toolId)
  if (!tool) throw new Error(`${which}选的工具已不存在，请重新选`)
  // A binding for a parameter that the tool doesn't declare is dropped without an error, so a tool
  // that has lost a parameter doesn't block its flows.
  const inputs = entriesOf(given.inputs).flatMap(input => {
    const param = textOrJson(input.param).trim()
    return tool.params.some(({ name }) => name === param) ? [binding(input, param, which)] : []
  })
  const store = fieldsOf(given.store)
  // The list is cut before nameless entries are removed, so these use up places too.
  const vars = entriesOf(store.vars)
    .slice(0, STORE_MAX)
    .map(({ name, path }) => ({ name: cutTo(name, 40), path: cutTo(path, 120) }))
    .filter(({ name }) => name)
  // `label` has to come after `base`, which has already put the general name of the kind there. An
  // unnamed node is called after its tool instead.
  return {
    ...base,
    kind: 'tool',
    label: cutTo(given.label, 60) || tool.name,
    toolId,
    toolName: tool.name,
    inputs,
    store: { vars, file: resultFile(store.file) },
  }
}

/**
 * A plain string stands for the path alone. Without a path there is no file, whatever
 * `contentPath` says.
 */
export function resultFile(given: unknown): ResultFile | null {
  const { path, contentPath } = typeof given === 'string' ? { path: given } : fieldsOf(given)
  const file = { path: cutTo(path, 500), contentPath: cutTo(contentPath, 120) }
  return file.path ? file : null
}

function binding(given: Fields, param: string, which: string): FlowParamBinding {
  // An unknown or absent source counts as a constant.
  const from = oneOf(SOURCES, given.from) ?? 'const'
  if (from === 'input') return { param, from, inputName: cutTo(given.inputName || given.name || param, 40) || param }
  // Kept with its type and at full length. `??` lets 0 and false through, where `||` would turn
  // them into an empty text.
  if (from === 'const') return { param, from, value: given.value ?? '' }
  if (from === 'file') return { param, from, path: cutTo(given.path || given.value, 500) }
  if (from !== 'node') return { param, from, value: textOrJson(given.value || given.path).slice(0, 500) }
  const nodeId = textOrJson(given.nodeId).trim()
  // Only that a node was named is checked here, not that the flow has it.
  if (!nodeId) throw new Error(`${which}的参数「${param}」选了“上游结果”，但没选是哪个节点`)
  return { param, from, nodeId, path: cutTo(given.path, 120) }
}

function variables(given: unknown, which: string): FlowVariable[] {
  const set = entriesOf(given)
    .slice(0, VARS_PER_NODE)
    .map(
      ({ name, from, value, nodeId, path }): FlowVariable =>
        from === 'node'
          ? { name: cutTo(name, 40), from, nodeId: cutTo(nodeId, 60), path: cutTo(path, 120) }
          : { name: cutTo(name, 40), from: 'value', value: textOrJson(value).slice(0, 4000) },
    )
    .filter(({ name }) => name)
  // Also reached when entries were given but none has a name, since those are filtered out first.
  if (set.length === 0) throw new Error(`${which}至少要设 1 个变量：写个变量名，再选它的值从哪来`)
  return set
}

function condition(given: unknown, which: string): FlowCondition {
  const { left, op, right } = fieldsOf(given)
  const cond = { left: cutTo(left, 200), op: operatorOf(op), right: cutTo(right, 200) }
  if (!cond.left) throw new Error(`${which}要写「判断什么」：例如 {{评分}}`)
  // Looks at the operator as `operatorOf` has read it, which is also the one that gets stored.
  if (needsRight(cond.op) && !cond.right) throw new Error(`${which}用了「${cond.op}」，但没写比较值`)
  return cond
}

/**
 * NaN would pass through both bounds, so callers put a default in its place first.
 */
export const withinRounds = (count: number): number => Math.min(MAX_LOOP, Math.max(1, count))

function loopNode(given: Fields, base: NodeBase, which: string): LoopNode {
  // `maxIter` is set for every mode. A missing, unreadable or zero count becomes 20, while -5 is
  // raised to 1.
  const node: LoopNode = {
    ...base,
    kind: 'loop',
    mode: oneOf(LOOP_MODES, given.mode) ?? 'for',
    itemVar: cutTo(given.itemVar, 40) || 'item',
    indexVar: cutTo(given.indexVar, 40) || 'index',
    maxIter: withinRounds(numberOf(given.maxIter) || 20),
    collect: cutTo(given.collect, 40),
  }
  if (node.mode === 'times') return { ...node, times: withinRounds(numberOf(given.times) || 1) }
  if (node.mode === 'while') return { ...node, cond: condition(given.cond, which) }
  const list = cutTo(given.list, LIST_MAX)
  if (!list) throw new Error(`${which}要写清楚「循环哪个集合」：填变量名或 {{变量名}}，例如 {{章节列表}}`)
  // `maxIter` stands in only where `maxItems` is absent. A `maxItems` of 0 stays 0 and isn't
  // raised to 1, but -3 is. `MAX_LOOP` doesn't apply to this figure.
  const most = numberOf(given.maxItems ?? given.maxIter) || 0
  return { ...node, list, maxItems: most && Math.max(1, most) }
}

function modelNode(given: Fields, base: NodeBase, which: string): ModelNode {
  const prompt = textOrJson(given.prompt).slice(0, PROMPT_MAX)
  // Trimmed for the check only: the prompt is stored with its own spaces and line breaks.
  if (!prompt.trim()) throw new Error(`${which}要写「让 AI 做什么」的提示词`)
  // Without a name of its own the answer goes to `aiText`, so `namesMadeBy` has a name to report
  // for it. A format other than "json" becomes "text".
  return {
    ...base,
    kind: 'llm',
    modelId: cutTo(given.modelId, 80),
    system: textOrJson(given.system).slice(0, 2000),
    prompt,
    outputVar: cutTo(given.outputVar, 40) || 'aiText',
    format: given.format === 'json' ? 'json' : 'text',
  }
}
