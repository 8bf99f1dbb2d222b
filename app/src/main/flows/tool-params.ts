/** A tool's parameters may get other names. The steps that fill them follow. */
import type { FlowNode } from '../../shared/flows'
import type { ToolParam } from '../../shared/tools'

export type Renamed = ReadonlyMap<string, string>
type Params = readonly Pick<ToolParam, 'name'>[]

/** One that stands where the old one stood is the same under another name, as long as none came or went. */
export function renamedParams(before: Params, after: Params): Renamed {
  const has = (params: Params, wanted: string) => params.some(({ name }) => name === wanted)
  const pairs = before.flatMap(({ name }, index): [string, string][] => {
    const now = after[index]?.name
    return now && !has(after, name) && !has(before, now) ? [[name, now]] : []
  })
  return new Map(before.length === after.length ? pairs : [])
}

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
