/**
 * The panel beside the canvas. Every key goes into the node at once and draws nothing; a field that is left, a choice
 * and a button draw anew, which touches only what differs.
 */
import { pressed } from '../../../drawing/dom'
import type { FlowNode, ToolNode } from '../../../shared/flows'
import { writeField } from '../parts'
import type { Draft } from './draft'

const rowsOf = (node?: FlowNode): { name: string }[] =>
  node?.kind === 'tool' ? node.store.vars : node?.kind === 'vars' ? node.set : []

export function watchPanel(panel: HTMLElement, draft: Draft, drawAll: () => void): void {
  let isPressed = false
  let isPutOff = false

  function commit(): void {
    isPutOff = false
    const node = draft.selectedNode
    if (node) tidy(node, draft)
    drawAll()
  }

  panel.addEventListener('input', ({ target }) => {
    const node = draft.selectedNode
    const field = target as HTMLInputElement
    if (!node) return
    const former = node.kind === 'tool' ? draft.toolOf(node)?.name : undefined
    writeField(node, field)
    if (node.kind === 'tool' && field.name === 'toolId') changeTool(node, draft, former)
  })
  panel.addEventListener('change', ({ target }) => {
    // A field that is left by a press must not move what is being pressed.
    isPutOff = isPressed && !(target instanceof HTMLSelectElement)
    if (!isPutOff) commit()
  })
  panel.addEventListener('mousedown', () => {
    isPressed = true
  })
  panel.addEventListener('mouseleave', () => {
    if (isPutOff) commit()
    isPressed = false
  })
  panel.addEventListener('keydown', () => {
    isPressed = false
  })

  const actions: Partial<Record<string, (node: FlowNode | undefined, button: HTMLButtonElement) => unknown>> = {
    unlink: () => {
      draft.edges = draft.edges.filter(edge => edge !== draft.selected)
    },
    entry: node => {
      draft.entryId = node!.id
    },
    settled: node => {
      delete node!.unclear
    },
    'add-row': node => {
      tidy(node!, draft)
      const name = `v${rowsOf(node).length + 1}`
      if (node?.kind === 'tool') node.store.vars.push({ name, path: '' })
      if (node?.kind === 'vars') node.set.push({ name, from: 'value', value: '' })
    },
    'remove-row': (node, { value }) => rowsOf(node).splice(Number(value), 1),
  }
  panel.addEventListener('click', event => {
    isPressed = false
    const target = event.target as HTMLButtonElement
    const action = actions[pressed(event).action ?? '']
    action?.(draft.selectedNode, target)
    // A tick box tells of its change only after the click.
    if (action || (isPutOff && !target.closest('.check'))) commit()
  })
}

/** A step that nobody has named, or that has only a remark in brackets for a name, is called what its tool is called. */
function changeTool(node: ToolNode, draft: Draft, former: string | undefined): void {
  const tool = draft.toolOf(node)
  if (tool && (!node.label || node.label.startsWith('（') || node.label === former)) node.label = tool.name
  draft.syncInputs(node)
}

/** Rows without a name go, and a source that has just become another node gets the first one. */
function tidy(node: FlowNode, draft: Draft): void {
  const isNamed = ({ name }: { name: string }) => name.trim() !== ''
  if (node.kind === 'tool') node.store.vars = node.store.vars.filter(isNamed)
  if (node.kind === 'vars') node.set = node.set.filter(isNamed)
  for (const source of node.kind === 'tool' ? node.inputs : node.kind === 'vars' ? node.set : []) {
    if (source.from === 'node') source.nodeId ||= draft.nodes.find(other => other !== node)?.id
  }
}
