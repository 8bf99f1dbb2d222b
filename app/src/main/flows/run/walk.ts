/** The way through a flow: along its links, or down its list where it has none. */
import {
  type BranchNode,
  entryOf,
  type FlowNode,
  type LoopNode,
  type Port,
  type ToolNode,
  type VarsNode,
} from '../../../shared/flows'
import { exactJson } from '../../../system/exact-json'
import { readValue } from '../../../system/model-replies'
import { condText, evalCond } from '../conditions'
import { fillTpl, lookupPath, pickPath } from '../templates'
import { execLlm } from './model-node'
import { addStep, type Failure, fail, noValues, passOver, type RunState } from './state'
import { execTool } from './tool-node'

const MAX_STEPS = 500

/** Nothing when all went well. */
type Outcome = Promise<Failure | undefined>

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
    const failure = await execTool(run, node)
    if (!failure) continue
    if (node.onError !== 'continue') return failure
    if (failure.isRefusal) run.soft.push(failure.error)
    else passOver(run, node, failure.error)
  }
  return undefined
}

/** Links without an exit were saved before there were exits. */
function nextId({ flow }: RunState, { id }: FlowNode, port: Port): string | undefined {
  const leaving = flow.edges.filter(({ from }) => from === id)
  const link = leaving.find(({ fromPort }) => (fromPort || 'out') === port)
  return (link ?? leaving.find(({ fromPort }) => port === 'body' && !fromPort))?.to
}

async function walk(run: RunState, startId: string, stopId?: string): Outcome {
  let nodeId: string | undefined = startId
  while (nodeId && nodeId !== stopId) {
    run.ctx.signal?.throwIfAborted()
    if (++run.steps > MAX_STEPS) {
      const error = `这条编排跑了 ${MAX_STEPS} 步还没结束（多半是循环没有退出条件），已自动停下`
      return { nodeId, label: '编排', error }
    }
    const node = run.flow.nodes.find(({ id }) => id === nodeId)
    if (!node) return { nodeId, label: nodeId, error: `编排里少了一个节点（${nodeId}），请重新保存这条编排` }
    const exit = await visit(run, node)
    if (typeof exit !== 'string') return exit
    nodeId = nextId(run, node, exit)
  }
  return undefined
}

/** The exit by which the run goes on, or why it doesn't. */
async function visit(run: RunState, node: FlowNode): Promise<Port | Failure> {
  if (node.disabled) {
    addStep(run, node, { skipped: true })
    return node.kind === 'branch' ? 'yes' : node.kind === 'loop' ? 'done' : 'out'
  }
  if (node.kind === 'branch') return execBranch(run, node)
  if (node.kind === 'vars') return execVars(run, node)
  if (node.kind === 'loop') return (await execLoop(run, node)) ?? 'done'
  const failure = await (node.kind === 'llm' ? execLlm(run, node) : execTool(run, node))
  if (failure && node.onError !== 'continue') return failure
  if (failure) passOver(run, node, failure.error)
  return 'out'
}

function execBranch(run: RunState, node: BranchNode): Port {
  const { cond } = node
  const picked = evalCond(cond, run.data) ? 'yes' : 'no'
  const [left, right] = [fillTpl(cond.left, run.data), fillTpl(cond.right, run.data)]
  addStep(run, node, { ok: true, picked, condText: condText(cond), left, right })
  run.results.set(node.id, picked)
  return picked
}

function execVars(run: RunState, node: VarsNode): Port | Failure {
  const start = Date.now()
  const wrote = noValues()
  try {
    for (const { name, from, value, nodeId = '', path } of node.set) {
      const found = from === 'node' ? pickPath(run.results.get(nodeId), path) : fillTpl(value, run.data)
      // {{vars}} would otherwise come to hold itself.
      wrote[name] = found === run.data.vars ? { ...run.data.vars } : found
      run.data.vars[name] = wrote[name]
    }
  } catch (error) {
    return fail(run, node, (error as Error).message)
  }
  run.data.last = wrote
  run.results.set(node.id, wrote)
  addStep(run, node, { ok: true, ms: Date.now() - start, wrote })
  return 'out'
}

/** A model that was asked for a text may still answer with a list in a fence. */
function fencedIn(text: string): unknown {
  const found = text.includes('```') ? readValue(text) : undefined
  return found?.isCut ? undefined : found?.value
}

function itemsOf(collection: unknown): unknown[] {
  const value = typeof collection === 'string' ? (exactJson(collection) ?? fencedIn(collection)) : collection
  if (typeof value === 'object' && value !== null) return Object.values(value)
  if (typeof collection !== 'string' || value !== undefined) return []
  return collection.split(/[\r\n]+/).flatMap(line => line.trim() || [])
}

async function execLoop(run: RunState, node: LoopNode): Outcome {
  const start = Date.now()
  const failed = (error: string) => fail(run, node, error, { ms: Date.now() - start })
  const { data } = run
  const { label, mode, list = '', collect } = node
  const bodyId = nextId(run, node, 'body')
  if (!bodyId) return failed(`循环节点「${label}」的循环体没有连线：请把要重复执行的节点连到它的「循环体」出口上`)
  const items = mode === 'for' ? itemsOf(lookupPath(list, data) ?? fillTpl(list, data)).slice(0, node.maxIter) : []
  const total = { for: items.length, times: node.times ?? 1, while: node.maxIter }[mode]
  if (total === 0) return failed(`循环节点「${label}」要循环的集合是空的（${list}），没法循环`)

  const outerLocals = data.locals
  const collected: unknown[] = []
  let rounds = 0
  try {
    while (rounds < total && (mode !== 'while' || evalCond(node.cond, data))) {
      data.locals = { [node.itemVar]: items[rounds], [node.indexVar]: ++rounds }
      const failure = await walk(run, bodyId, node.id)
      if (failure) {
        const error = `循环第 ${rounds} 轮里出错：${failure.error}`
        if (node.onError !== 'continue' || run.steps > MAX_STEPS) return failed(error)
        run.soft.push(error)
      } else if (data.last !== undefined) collected.push(data.last)
    }
  } finally {
    data.locals = outerLocals
  }

  if (collect) data.vars[collect] = collected
  if (mode !== 'for') data.last = collected
  run.results.set(node.id, collected)
  addStep(run, node, {
    ok: true,
    ms: Date.now() - start,
    mode,
    rounds,
    total,
    collect,
    collectedCount: collected.length,
  })
  return rounds === 0 ? failed(`循环节点「${label}」一轮都没执行（条件一开始就不成立）`) : undefined
}
