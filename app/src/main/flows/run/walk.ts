/** The way through a flow: along its links, or down its list where it has none. */
import { type BranchNode, entryOf, type FlowNode, type Port, type ToolNode, type VarsNode } from '../../../shared/flows'
import { exitPassingOver, nextId, nodeOf } from '../../../shared/flows/links'
import { textOrJson } from '../../../shared/json'
import { errorText } from '../../../system/util'
import { condText } from '../conditions'
import { fillTpl, pickPath } from '../templates'
import { storeResult } from './file-store'
import { holds } from './judgement'
import { execLoop } from './loop-node'
import { copyOf } from './missing-values'
import { execLlm } from './model-node'
import {
  addStep,
  type Failure,
  fail,
  goOnAfter,
  isTyped,
  keepValue,
  noValues,
  type Outcome,
  passOver,
  type RunState,
} from './state'
import { execTool } from './tool-node'

/**
 * Takes a flow's nodes one after another until the run ends or a failure stops it. Unlinked tool
 * nodes go down their list; any other flow starts at its entry, and each visit yields either a
 * port to follow or a failure that ends the walk. A loop calls back into the walk for its body, so
 * nested walks share one run, with its values, results and step count. An undefined outcome means
 * that the way came to its end.
 */
const MAX_STEPS = 500

export function execute(run: RunState): Outcome {
  const { nodes, edges } = run.flow
  return edges.length === 0 && nodes.every(node => node.kind === 'tool')
    ? runLinear(run, nodes)
    : walk(run, entryOf(run.flow))
}

async function runLinear(run: RunState, nodes: ToolNode[]): Outcome {
  for (const node of nodes) {
    run.ctx.signal?.throwIfAborted()
    if (node.disabled) {
      addStep(run, node, { kind: 'node', skipped: true })
      continue
    }
    // Before the tool is called, and whatever `onError` says: an unclear step stops the run even
    // where failures may be passed over.
    if (node.unclear) return failAtUnclear(run, node)
    const failure = await execTool(run, node)
    if (!failure) continue
    if (node.onError !== 'continue') return failure
    // execTool marks a failure as a refusal when it never called the tool, because the tool is
    // gone or a required input is empty.
    if (failure.isRefusal) goOnAfter(run, failure.error)
    else passOver(run, node, failure.error)
  }
  return undefined
}

/**
 * For a loop's body `stopId` is the loop itself, so the link back to it ends the round instead of
 * entering the loop again.
 */
async function walk(run: RunState, startId: string, stopId?: string): Outcome {
  let nodeId: string | undefined = startId
  while (nodeId && nodeId !== stopId) {
    run.ctx.signal?.throwIfAborted()
    // Counted on the run, so rounds of a loop add up, and disabled nodes count too. The 500th step
    // still runs and the 501st is refused.
    if (++run.steps > MAX_STEPS) {
      const error = `这条编排跑了 ${MAX_STEPS} 步还没结束（多半是循环没有退出条件），已自动停下`
      return { nodeId, label: '编排', error, isFinal: true }
    }
    const node = nodeOf(run.flow, nodeId)
    if (!node) return { nodeId, label: nodeId, error: `编排里少了一个节点（${nodeId}），请重新保存这条编排` }
    const exit = await visit(run, node)
    // Ports are strings and failures are objects, so the type alone tells whether to go on.
    if (typeof exit !== 'string') return exit
    nodeId = nextId(run.flow, node, exit)
  }
  return undefined
}

/** The exit by which the run goes on, or why it doesn't. */
async function visit(run: RunState, node: FlowNode): Promise<Port | Failure> {
  if (node.disabled) {
    addStep(run, node, { skipped: true })
    return exitPassingOver(node)
  }
  if (node.unclear) return failAtUnclear(run, node)
  if (node.kind === 'branch') return execBranch(run, node)
  if (node.kind === 'vars') return execVars(run, node)
  // The body's walk may run many times, and a failure inside comes back through execLoop. Without
  // one the loop is left by 'done'. `onError` is heeded only for the model and tool nodes below.
  if (node.kind === 'loop') return (await execLoop(run, node, bodyId => walk(run, bodyId, node.id))) ?? 'done'
  const failure = await (node.kind === 'llm' ? execLlm(run, node) : execTool(run, node))
  if (failure && node.onError !== 'continue') return failure
  if (failure) passOver(run, node, failure.error)
  return 'out'
}

const failAtUnclear = (run: RunState, node: FlowNode): Failure =>
  fail(run, node, `${node.unclear}。请在画布上改好这一步，再点「已核对」`)

/**
 * The condition is judged before its sides are filled for the trace, so a condition that can't be
 * judged still leaves a failure with its text and left side.
 */
async function execBranch(run: RunState, node: BranchNode): Promise<Port | Failure> {
  const { cond } = node
  let picked: 'yes' | 'no'
  try {
    picked = (await holds(run, node)) ? 'yes' : 'no'
  } catch (error) {
    return fail(run, node, errorText(error), { condText: condText(cond), left: fillTpl(cond.left, run.data) })
  }
  const [left, right] = [fillTpl(cond.left, run.data), fillTpl(cond.right, run.data)]
  addStep(run, node, { ok: true, picked, condText: condText(cond), left, right })
  run.results.set(node.id, picked)
  return picked
}

async function execVars(run: RunState, node: VarsNode): Promise<Port | Failure> {
  const start = Date.now()
  const wrote = noValues()
  let isAllTyped = true
  try {
    // Values are kept one by one in the order of the list, so a failure midway leaves the earlier
    // ones in place.
    for (const { name, from, value, nodeId = '', path } of node.set) {
      const found = from === 'node' ? pickPath(run.results.get(nodeId), path) : copyOf(value, run.data)
      const isFromUser = from !== 'node' && isTyped(run, value)
      // One value that isn't the user's own makes the whole record count as not typed.
      isAllTyped &&= isFromUser
      // {{vars}} would otherwise come to hold itself.
      wrote[name] = found === run.data.vars ? { ...run.data.vars } : found
      keepValue(run, name, wrote[name], isFromUser)
    }
  } catch (error) {
    return fail(run, node, errorText(error))
  }
  run.data.last = wrote
  run.typed.last = isAllTyped ? wrote : undefined
  run.results.set(node.id, wrote)
  addStep(run, node, { ok: true, ms: Date.now() - start, wrote })
  const values = Object.values(wrote)
  // A single value keeps its type; several become one text with blank lines between them, so "a"
  // and "b" give "a", an empty line, "b".
  const whole = values.length === 1 ? values[0] : values.map(textOrJson).join('\n\n')
  return (await storeResult(run, node, node.file?.contentPath ? wrote : whole)) ?? 'out'
}
