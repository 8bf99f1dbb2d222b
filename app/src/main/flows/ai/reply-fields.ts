/** What a model's reply says of one step, under whichever names and in whichever form it was written. */

import { type FlowGraph, KINDS, type LoopNode, type NodeKind } from '../../../shared/flows'
import { fieldsOf, isRecord, listIn, textOrJson } from '../../../shared/json'
import { choiceIn } from '../../../system/choices'
import { inWords } from '../../../system/model-replies'
import { inputNames, namesMadeBy } from '../inputs'
import { cutTo, entriesOf, type Fields } from '../text'

export const isSaid = (value: unknown): boolean => (value ?? '') !== ''

/** Of a field that models call by several names. */
export const firstSaid = (fields: Fields, names: readonly string[]): unknown =>
  names.map(name => fields[name]).find(isSaid)

/** Keyed by their names, or a single one without a list, they count too. */
export function nodesIn({ nodes, steps }: Fields): Fields[] {
  const given = nodes ?? steps
  if (!isRecord(given)) return entriesOf(given)
  const isNode = !Object.values(given).every(isRecord)
  const named = Object.entries(given).map(([key, node]) => ({ key, ...fieldsOf(node) }))
  return isNode ? [given] : named
}

/** Where a link begins and where it leads, also in the names of drawing programs. */
export const endsOf = (link: Fields): [from: unknown, to: unknown] => [
  firstSaid(link, ['from', 'fromKey', 'source']),
  firstSaid(link, ['to', 'toKey', 'target']),
]

export const keyIn = ({ key, id }: Fields): string => inWords(key || id)

/** Of a correction that changes one step, some models write nothing else. */
export function writtenSteps(reply: Fields, shown: FlowGraph | undefined): Fields[] {
  const nodes = nodesIn(reply)
  return nodes.length === 0 && shown && keyIn(reply) ? [reply] : nodes
}

/** How models call the kinds of steps. Any other word, or none, stands for a call of a tool: most steps are one. */
const KIND_ALIAS: Record<NodeKind, string> = {
  tool: 'tool tools 工具 调工具 调用工具 function fn action',
  vars: 'vars var variable variables set 变量 变量组装 变量赋值 变量处理 变量追加',
  branch: 'branch if cond condition 分支 条件 条件分支 判断',
  loop: 'loop for foreach while 循环 循环节点 遍历',
  llm: 'llm ai model infer 推理 ai推理 llm推理 大模型 大模型推理 llm推理节点',
}

export function kindMeant(given: Fields): NodeKind {
  const word = textOrJson(given.kind || given.type)
    .replace(/\s/g, '')
    .toLowerCase()
  return KINDS.find(kind => KIND_ALIAS[kind].split(' ').includes(word)) ?? 'tool'
}

export const varName = (given: unknown, fallback = 'v'): string =>
  textOrJson(given)
    .replace(/[{}]/g, '')
    .replace(/\s+/g, '_')
    .replace(/[^\w\u4e00-\u9fa5]/g, '')
    .slice(0, 40) || fallback

const MODES = { for: '遍历|逐个|逐项|foreach|each', times: '次数|固定次数|count', while: '条件' }

/** Those who copy the example of the prompt have filled in all that it shows. */
export const modeMeant = ({ mode, kind2, list, over, items, times, cond, condition }: Fields): LoopNode['mode'] =>
  choiceIn(mode || kind2, MODES) ??
  ([list, over, items].some(isSaid) ? 'for' : isSaid(times) ? 'times' : (cond ?? condition) ? 'while' : 'for')

export const labelIn = ({ label, name, title }: Fields): string => cutTo(label || name || title, 60)

/** Some models write a list of names and values. */
export function argsOf({ args, params }: Fields): Fields {
  const given = isRecord(args) || listIn(args).length > 0 ? args : params
  if (!Array.isArray(given)) return fieldsOf(given)
  return Object.fromEntries(
    entriesOf(given).map(entry => [inWords(entry.name ?? entry.param ?? entry.key), entry.value]),
  )
}

export function storeOf({ store }: Fields): Fields[] {
  if (typeof store === 'string') return [{ name: store }]
  const vars = Array.isArray(store) ? store : fieldsOf(store).vars
  if (Array.isArray(vars)) return vars.map(entry => (typeof entry === 'string' ? { name: entry } : fieldsOf(entry)))
  return Object.entries(fieldsOf(store)).map(([name, path]) => ({ name, path }))
}

export function itemsOf(given: Fields): Fields[] {
  if (Array.isArray(given.set)) return entriesOf(given.set)
  if (isRecord(given.set)) {
    const isItem = given.set.name !== undefined && given.set.value !== undefined
    return isItem ? [given.set] : Object.entries(given.set).map(([name, value]) => ({ name, value }))
  }
  if (isRecord(given.vars)) return Object.entries(given.vars).map(([name, value]) => ({ name, value }))
  return given.name && given.value !== undefined ? [{ name: given.name, value: given.value }] : []
}

export function namesMeant(given: Fields): unknown[] {
  const kind = kindMeant(given)
  if (kind === 'loop') return [given.collect || 'items', given.itemVar || 'item', given.indexVar || 'index']
  if (kind === 'llm') return [given.outputVar || 'aiText']
  if (kind === 'branch') return []
  const named = kind === 'tool' ? storeOf(given) : itemsOf(given)
  return [...named.map(({ name }) => name), ...Object.keys(fieldsOf(given.vars))]
}

/**
 * How the names of a reply are written in the flow, and those that its steps give to later ones. What the flow that it
 * corrects has already stays as it is.
 */
export function namesGiven(steps: readonly Fields[], shown: FlowGraph | undefined) {
  const known = new Set(shown && [...shown.nodes.flatMap(namesMadeBy), ...inputNames(shown)])
  const nameOf: typeof varName = (name, fallback) =>
    known.has(textOrJson(name)) ? textOrJson(name) : varName(name, fallback)
  const made = new Set(['last', ...steps.flatMap(namesMeant).map(name => nameOf(name))])
  return { nameOf, made, known: new Set([...made, ...known]) }
}
