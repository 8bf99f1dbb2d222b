/*
 * Checks how `Draft.load` completes the inputs of a tool node whose drawing names just some of the
 * parameters.
 */
import { expect, test } from 'vitest'
import type { FlowNode } from '../../../shared/flows'
import type { ToolView } from '../../../shared/tools'
import { Draft } from './draft'

// The missing `date` is required and becomes a user input, `status` an empty constant, and `shop`
// keeps its variable, in the order of the parameters.
test('what a drawing leaves out of an optional parameter is asked of nobody', () => {
  const params = [{ name: 'date', required: true }, { name: 'status' }, { name: 'shop' }]
  const draft = new Draft('', [{ id: 'list', params }] as ToolView[], undefined)
  const inputs = [{ param: 'shop', from: 'var', value: '{{shop}}' }]
  const node = { id: 'a', kind: 'tool', toolId: 'list', inputs } as Partial<FlowNode> as FlowNode
  draft.load({ nodes: [node], edges: [], entryId: 'a' })
  expect(draft.nodes[0]).toMatchObject({ inputs: [{ from: 'input' }, { from: 'const', value: '' }, { from: 'var' }] })
})
