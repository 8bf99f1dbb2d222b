/** A branch that goes by something which nobody has said would take a way that nobody meant. */
import { type BranchNode, type FlowNode, isBySize, type LoopNode, needsRight, operatorOf } from '../../../shared/flows'
import { reachedFrom } from '../../../shared/flows/links'
import { namesMadeBy } from '../inputs'
import { fillTpl, headOf, lookupPath, namesIn, pickPath, type TemplateContext, wholeVar } from '../templates'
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

/** Asking whether there is anything is allowed, and a field that a step's answer lacks is no. */
export function refuseMissing(run: RunState, decider: BranchNode | LoopNode): void {
  const { cond } = decider
  const op = operatorOf(cond?.op)
  if (op === 'isEmpty' || op === 'notEmpty') return
  const names = namesIn(needsRight(op) ? `${cond?.left}${cond?.right}` : cond?.left)
  const missing = names.find(name => {
    const head = headOf(name)
    if (lookupPath(name, run.data) !== undefined || (!isBySize(op) && isNotSet(run, head, decider))) return false
    if (!needsRight(op)) return lookupPath(head, run.data) === undefined
    return head !== run.loop?.itemVar || !isLeftBlank(run, name.slice(head.length))
  })
  if (missing === undefined) return
  throw new Error(
    `「${missing}」没有值${whyMissing(run, missing)}，所以两边都没有走。如果没有值也是正常的，请改用「为空」或「不为空」来判断`,
  )
}

/** A step that sets it lies on a way that the run hasn't taken: so people note what they look at later. */
const isNotSet = ({ flow, results, loop }: RunState, name: string, { id }: FlowNode): boolean =>
  flow.nodes.some(
    node => namesMadeBy(node).includes(name) && !results.has(node.id) && reachedFrom(flow, node.id, loop?.id).has(id),
  )

/** Tables leave out the cells that nothing stands in. What no row has is no column of theirs. */
const isLeftBlank = ({ items = [] }: RunState, path: string): boolean =>
  items.some(item => pickPath(item, path) !== undefined)

function whyMissing({ flow }: RunState, name: string): string {
  for (const node of flow.nodes) {
    const path = node.kind === 'tool' ? node.store.vars.find(stored => stored.name === headOf(name))?.path : ''
    if (path) return `（步骤「${node.label}」的结果里没有 ${path}）`
  }
  return '，前面没有哪一步给出它'
}
