/** Which names a flow makes itself, and which the user has to supply. */
import { type FlowGraph, type FlowNode, fileOf } from '../../shared/flows'
import { comesBefore, inOrder } from '../../shared/flows/links'
import { headOf, namesIn } from './templates'

export function namesMadeBy(node: FlowNode): string[] {
  if (node.kind === 'tool') return node.store.vars.map(({ name }) => name)
  if (node.kind === 'vars') return node.set.map(({ name }) => name)
  if (node.kind === 'loop') return [node.itemVar || 'item', node.indexVar || 'index', node.collect].filter(Boolean)
  return node.kind === 'llm' ? [node.outputVar] : []
}

export const templatesOf = (node: FlowNode): unknown[] => [
  ...ownTemplates(node),
  fileOf(node)?.path,
  fileOf(node)?.contentPath,
]

function ownTemplates(node: FlowNode): unknown[] {
  switch (node.kind) {
    case 'tool':
      return node.inputs.flatMap(({ from, value, path }) => (from === 'input' ? [] : [value, path]))
    case 'vars':
      return node.set.map(({ from, path, value }) => (from === 'node' ? path : value))
    case 'branch':
      return [node.cond.left, node.cond.right]
    case 'loop':
      return [node.list, node.cond?.left, node.cond?.right]
    case 'llm':
      return [node.prompt, node.system]
  }
}

export const namesReadBy = (node: FlowNode): string[] => templatesOf(node).flatMap(namesIn).map(headOf)

/** In the order in which a run meets them. What only a later node makes counts as not made. */
export function inputNames(flow: FlowGraph): string[] {
  const wanted = new Set<string>()
  for (const node of inOrder(flow)) {
    for (const { from, inputName, param } of node.kind === 'tool' ? node.inputs : []) {
      if (from === 'input') wanted.add(inputName || param)
    }
    const isMade = (name: string) =>
      name === 'last' ||
      flow.nodes.some(each => (each === node || comesBefore(flow, each, node)) && namesMadeBy(each).includes(name))
    for (const name of namesReadBy(node)) if (name && !isMade(name)) wanted.add(name)
  }
  return [...wanted]
}
