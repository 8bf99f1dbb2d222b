/** Which names a flow makes itself, and which the user has to supply. */
import { type FlowGraph, type FlowNode, fileOf, type ToolNode } from '../../shared/flows'
import { comesBefore, inOrder } from '../../shared/flows/links'
import type { FlowInput } from '../../shared/flows/runs'
import type { ToolParam, ToolView } from '../../shared/tools'
import { headOf, namesIn } from './templates'

/**
 * A branch gives an empty list. `last` isn't listed for any kind, so `inputNames` treats it
 * separately.
 */
export function namesMadeBy(node: FlowNode): string[] {
  if (node.kind === 'tool') return node.store.vars.map(({ name }) => name)
  if (node.kind === 'vars') return node.set.map(({ name }) => name)
  // Names left blank count as `item` and `index`, the same ones that `loopNode` fills in. A blank
  // `collect` drops out.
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
      // A binding from `input` is left out because `inputNames` takes its name straight from the
      // binding.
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
    // What a binding asks the user for is wanted even if an earlier step makes the same name, so
    // `isMade` isn't consulted here.
    for (const { from, inputName, param } of node.kind === 'tool' ? node.inputs : []) {
      if (from === 'input') wanted.add(inputName || param)
    }
    // A node counts among its own makers, so a `while` condition may read its loop's index without
    // the user being asked for it.
    const isMade = (name: string) =>
      name === 'last' ||
      flow.nodes.some(each => (each === node || comesBefore(flow, each, node)) && namesMadeBy(each).includes(name))
    for (const name of namesReadBy(node)) if (name && !isMade(name)) wanted.add(name)
  }
  return [...wanted]
}

/** The beginning of a parameter's description, as far as it is a name: some only list what may stand there. */
export const calledBy = ({ name, desc, options = [] }: ToolParam): string => {
  const [beginning = ''] = desc.trim().split(/[，。；：:;,.（(\n]/)
  // With the options "A4" and "A3", the description "A4, A3 or letter" begins with a value, so the
  // parameter keeps its name. "Paper size: A4 or A3" gives "Paper size".
  const isValue = options.some(option => beginning.startsWith(String(option)))
  return beginning && beginning.length <= 30 && !isValue ? beginning.trim() : name
}

/** In the same order. */
export function inputsOf(flow: FlowGraph, getTool: (id: string) => Pick<ToolView, 'params'> | null): FlowInput[] {
  const read = flow.nodes.flatMap(namesReadBy)
  // Holds every input's name from the start, so no label can be mistaken for another input. Labels
  // join as they are given: of two parameters described as "Date", the first input gets "Date" and
  // the second keeps its name.
  const taken = new Set(inputNames(flow))
  return [...taken].map(name => {
    const params = flow.nodes.flatMap(node =>
      (node.kind === 'tool' ? node.inputs : []).flatMap(({ from, inputName, param }) => {
        const declared = getTool((node as ToolNode).toolId)?.params.find(each => each.name === param)
        return from === 'input' && (inputName || param) === name && declared ? declared : []
      }),
    )
    const [param] = params
    // What texts call it too keeps its name.
    const known = param && !read.includes(name) && [param.name, param.orig].includes(name) ? calledBy(param) : name
    const label = taken.has(known) ? name : known
    taken.add(label)
    // An input that is only read in texts has no parameter to make it optional, so it is required.
    // Otherwise one required parameter is enough.
    const isOptional = params.length > 0 && !read.includes(name) && !params.some(({ required }) => required)
    return { name, label, isOptional, limits: { options: param?.options ?? [], schema: param?.schema } }
  })
}
