/** What a model's reply says of one step, under whichever names and in whichever form it was written. */

import { KINDS, type NodeKind } from '../../../shared/flows'
import { fieldsOf, isRecord, listIn, textOrJson } from '../../../shared/json'
import { inWords } from '../../../system/model-replies'
import { cutTo, entriesOf, type Fields } from '../text'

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
