/** A tool's parameters may get other names. The steps that fill them follow. */
import type { FlowNode } from '../../shared/flows'
import type { Renamed } from '../tools/edits'

export const withParams = <Node extends FlowNode>(nodes: Node[], toolId: string, renamed: Renamed): Node[] =>
  nodes.map(node =>
    node.kind === 'tool' && node.toolId === toolId
      ? { ...node, inputs: node.inputs.map(input => ({ ...input, param: renamed.get(input.param) ?? input.param })) }
      : node,
  )

/** Whether some step fills a parameter that the tool has no more. */
export const fillsLost = (nodes: readonly FlowNode[], toolId: string, lost: readonly string[]): boolean =>
  nodes.some(
    node => node.kind === 'tool' && node.toolId === toolId && node.inputs.some(({ param }) => lost.includes(param)),
  )
