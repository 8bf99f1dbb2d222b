/**
 * Whether a flow itself looks at what a tool has answered, before it does anything else. Then the user has said what
 * follows a reported failure, and the run goes on; otherwise nothing may be built on it.
 */
import { type FlowNode, type FlowValues, PORTS, type ToolNode } from '../../../shared/flows'
import { exitPassingOver, nextId, nodeOf } from '../../../shared/flows/links'
import { headOf, namesIn, ownField, pickPath } from '../templates'
import { noValues, type RunState } from './state'

/** What is made of the answer later has a form that nobody knows beforehand. */
const ANYTHING = Symbol('anything')

export function isTested({ flow, loop }: RunState, tool: ToolNode, answer: unknown): boolean {
  /** `known` has the names under which the answer can be found on this way. */
  function isTestedFrom(nodeId: string | undefined, known: FlowValues, passed: readonly FlowNode[]): boolean {
    // A round that ends leads back to its loop.
    const node = nodeOf(flow, nodeId) ?? loop
    if (!node || passed.includes(node)) return false
    const goesOn = (now: FlowValues, ports = PORTS[node.kind]) =>
      ports.every(port => isTestedFrom(nextId(flow, node, port), now, [...passed, node]))
    if (node.disabled) return goesOn(known, [exitPassingOver(node)])
    switch (node.kind) {
      case 'tool':
        return false
      case 'branch':
        return reads(known, node.cond.left, node.cond.right) || goesOn(known)
      case 'loop':
        return node.mode === 'while' && reads(known, node.cond?.left, node.cond?.right)
      case 'llm':
        return goesOn(withNames(known, { [node.outputVar]: reads(known, node.prompt, node.system) }))
      case 'vars': {
        const made = node.set.map(({ name, from, nodeId, value }) => [
          name,
          from === 'node' ? nodeId === tool.id : reads(known, value),
        ])
        return goesOn(withNames(known, Object.fromEntries(made)))
      }
    }
  }

  const stored = tool.store.vars.map(({ name, path }) => [name, pickPath(answer, path)])
  const known = Object.assign(noValues(), Object.fromEntries(stored), { last: answer })
  return isTestedFrom(nextId(flow, tool, 'out'), known, [])
}

/** The names that a node writes, each with whether the answer is in it. */
const withNames = (known: FlowValues, made: Record<string, boolean>): FlowValues => ({
  ...known,
  ...Object.fromEntries(Object.entries(made).map(([name, isOfAnswer]) => [name, isOfAnswer ? ANYTHING : undefined])),
  last: Object.values(made).includes(true) ? ANYTHING : undefined,
})

/** A field that the answer doesn't have says nothing about it. */
const reads = (known: FlowValues, ...templates: unknown[]): boolean =>
  templates.flatMap(namesIn).some(name => {
    const head = headOf(name)
    const value = ownField(known, head)
    return value === ANYTHING || pickPath(value, name.slice(head.length)) !== undefined
  })
