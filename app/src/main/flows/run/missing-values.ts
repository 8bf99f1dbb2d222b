/**
 * What a name finds is one of three things. A value, which may be empty: null, "" and [] are. No value, because the step that
 * gives it has failed, was passed over or has left it out, as services do with empty fields: that is normal, too. Or no
 * value, because no step can give it: going on would take a way that nobody meant.
 */
import { type BranchNode, type FlowNode, isBySize, type LoopNode, needsRight, operatorOf } from '../../../shared/flows'
import { bodyOf, comesBefore, nodeOf } from '../../../shared/flows/links'
import { namesMadeBy } from '../inputs'
import { fillTpl, headOf, lookupPath, namesIn, pickPath, type TemplateContext, wholeVar } from '../templates'
import { mayGive } from '../tool-returns'
import type { RunState } from './state'

/** What tools say of a failure, and leave out where there was none. */
const REASON = /(?:^|\.)(?:error|message|msg|errmsg)$/

const orNoReason = (value: unknown, path = ''): unknown => (value === undefined && REASON.test(path) ? '' : value)

export const fieldOf = (result: unknown, path: string | undefined): unknown => orNoReason(pickPath(result, path), path)

/** What a variable is set to. A copy of nothing stays nothing, since the empty text would count as 0. */
export function copyOf(template: string | undefined, data: TemplateContext): unknown {
  const name = wholeVar(template ?? '')
  return name === undefined ? fillTpl(template, data) : orNoReason(lookupPath(name, data), name)
}

/**
 * Whether a condition compares the size of what has no value this time: that is neither more nor less than anything, but
 * for a cell that a table leaves blank. Fails for a name that no step can give. Asking whether there is anything is allowed.
 */
export function comparesNothing(run: RunState, decider: BranchNode | LoopNode): boolean {
  const { cond } = decider
  const op = operatorOf(cond?.op)
  if (op === 'isEmpty' || op === 'notEmpty') return false
  const names = namesIn(needsRight(op) ? `${cond?.left}${cond?.right}` : cond?.left)
  const missing = names.filter(name => lookupPath(name, run.data) === undefined)
  const isField = (name: string) => !needsRight(op) && lookupPath(headOf(name), run.data) !== undefined
  const isCell = (name: string) => headOf(name) === run.loop?.itemVar
  const mistake = missing.find(name => {
    const isGiven = isField(name) || maySet(run, name, decider)
    // An amount that no row has is called otherwise there, and what is wrong with it would leave unseen.
    return isGiven === false || (isGiven === undefined && isBySize(op) && isCell(name))
  })
  if (mistake !== undefined) {
    throw new Error(
      `「${mistake}」没有值${whyMissing(run, mistake)}，所以两边都没有走。如果没有值也是正常的，请改用「为空」或「不为空」来判断`,
    )
  }
  const unknown = isBySize(op) ? missing.find(name => !isCell(name)) : undefined
  if (unknown === undefined) return false
  const note = `「${unknown}」没有值，所以「${decider.label}」按不成立处理`
  if (!run.notes.includes(note)) run.notes.push(note)
  return true
}

/** Its step has run, and what it answered lacks the field. Such a field is blank, as the cell of a table. */
function isLeftOut({ data }: RunState, name: string): boolean {
  const head = headOf(name)
  return head !== 'last' ? [data.locals, data.vars].some(place => place && Object.hasOwn(place, head)) : name !== head
}

/** Null for a list that its step is known to leave out where there is none. Of any other nobody knows what is in it. */
export const valueLeftOut = (run: RunState, name: string | undefined, reader: FlowNode): null | undefined =>
  name !== undefined && isLeftOut(run, name) && maySet(run, name, reader) ? null : undefined

/** Whether a step that comes before the reader can give it, though it hasn't now. Nothing where nobody knows. */
function maySet(run: RunState, name: string, reader: FlowNode): boolean | undefined {
  const { flow, results, data, items = [] } = run
  const head = headOf(name)
  const rest = name.slice(head.length)
  if (head === 'last' && data.last !== undefined) {
    const giver = flow.nodes.find(({ id }) => results.get(id) === data.last)
    return resultMayHave(run, giver, rest)
  }
  const loop = flow.nodes.find((node): node is LoopNode => node.kind === 'loop' && bodyOf(flow, node).includes(reader))
  if (loop && head === loop.itemVar) {
    // What no row has may be left out of all of them, unless the rows are written in the flow itself.
    const list = wholeVar(loop.list ?? '') ?? loop.list ?? ''
    return items.some(item => pickPath(item, rest) !== undefined) || maySet(run, `${list}[0]${rest}`, loop)
  }
  const answers = flow.nodes.map(node => {
    if (!comesBefore(flow, node, reader)) return false
    if (head === 'last') return node.kind !== 'branch'
    return namesMadeBy(node).includes(head) && valueMayHave(run, node, head, rest)
  })
  return answers.includes(true) || (answers.includes(undefined) ? undefined : false)
}

function valueMayHave(run: RunState, giver: FlowNode, name: string, rest: string): boolean | undefined {
  switch (giver.kind) {
    case 'tool':
      return resultMayHave(run, giver, `${giver.store.vars.find(stored => stored.name === name)?.path ?? ''}.${rest}`)
    case 'vars': {
      const { from, value = '', nodeId, path = '' } = giver.set.findLast(item => item.name === name)!
      if (from === 'node') return resultMayHave(run, nodeOf(run.flow, nodeId), `${path}.${rest}`)
      const copied = wholeVar(value)
      return copied === undefined || headOf(copied) === name ? rest === '' : maySet(run, copied + rest, giver)
    }
    case 'loop':
      return giver.collect === name
    default:
      return resultMayHave(run, giver, rest)
  }
}

function resultMayHave({ tools, trace }: RunState, giver: FlowNode | undefined, path: string): boolean | undefined {
  if (giver?.kind === 'llm') return giver.format === 'json' ? undefined : !path
  if (giver?.kind === 'vars') return giver.set.some(({ name }) => path.includes(name))
  if (giver?.kind !== 'tool') return giver ? undefined : false
  const tool = tools.get(giver.toolId)
  const hasFailed = trace.findLast(({ nodeId }) => nodeId === giver.id)?.ok === false
  return hasFailed || !tool ? undefined : mayGive(tool, path)
}

function whyMissing({ flow }: RunState, name: string): string {
  for (const node of flow.nodes) {
    const path = node.kind === 'tool' ? node.store.vars.find(stored => stored.name === headOf(name))?.path : ''
    if (path) return `（步骤「${node.label}」的结果里没有 ${path}）`
  }
  return '，前面没有哪一步给出它'
}
