/**
 * A model that repairs a flow may write only the steps that it changes. What it leaves out is put back as it was shown,
 * so that nothing goes but what the reply names under "remove".
 */
import { type FlowEdge, type FlowGraph, type FlowNode, MAX_NODES, PORTS } from '../../../shared/flows'
import { textOrJson } from '../../../shared/json'
import { inWords, itemAtPlace, textsIn } from '../../../system/model-replies'
import { entriesOf, type Fields } from '../text'
import { claimId } from '../validation'
import { NO_STEPS } from './build'
import { nodeForAi } from './prompts'
import { endsOf, keyIn, kindMeant, labelIn, writtenSteps } from './reply-fields'

type Link = Omit<FlowEdge, 'id'>

/** A step of the reply, with the node that it corrects. */
interface Step {
  key: string
  old?: FlowNode
  fields: Fields
}

export function completed(reply: Fields, shown: FlowGraph): Fields {
  const given = writtenSteps(reply, shown)
  if (given.length === 0 && !reply.remove) throw new Error(NO_STEPS)
  const olds = correctedNodes(given, shown.nodes)
  const taken = new Set(shown.nodes.map(({ id }) => id))
  const steps = given.map((fields, index): Step => {
    const old = olds[index]
    if (old) return { key: old.id, old, fields: restored(fields, old) }
    const key = claimId(taken, keyIn(fields) || `n${index + 1}`, index + 1)
    return { key, fields: { ...fields, key } }
  })
  const keyMeant = (said: unknown): unknown => {
    const written = steps[given.findIndex(fields => keyIn(fields) !== '' && keyIn(fields) === inWords(said))]
    const isShown = shown.nodes.some(({ id }) => id === inWords(said))
    return (written ?? (isShown ? undefined : itemAtPlace(steps, said)))?.key ?? said
  }
  const dropped = textsIn(reply.remove).map(keyMeant)
  const kept = shown.nodes.filter(({ id, label }) => !dropped.includes(id) && !dropped.includes(label))
  const all = withOthers(steps, kept)
  if (all.length > MAX_NODES) throw new Error(`一条编排最多 ${MAX_NODES} 个节点`)
  const links = entriesOf([reply.edges ?? []].flat()).map(link => {
    const [from, to] = endsOf(link).map(keyMeant)
    return { from, to, fromPort: link.fromPort || link.port }
  })
  const isThere = (id: string) => all.some(({ key }) => key === id)
  const before = shown.edges.filter(({ from, to }) => isThere(from) && isThere(to))
  return {
    ...reply,
    nodes: all.map(({ fields }) => fields),
    edges:
      links.length === 0
        ? withInserted(before, all)
        : kept.every(node => olds.includes(node))
          ? links
          : merged(before, links, all),
    entry: keyMeant(reply.entry || reply.entryKey) || shown.entryId,
  }
}

/** By key and name, else by the name alone, since models number anew; then by the key, and last by the place. */
function correctedNodes(given: readonly Fields[], nodes: readonly FlowNode[]): (FlowNode | undefined)[] {
  const found: (FlowNode | undefined)[] = given.map(() => undefined)
  const isNamed = (node: FlowNode, fields: Fields) => node.label.trim() === labelIn(fields)
  const isKeyed = (node: FlowNode, fields: Fields) => node.id === keyIn(fields)
  const ways: ((node: FlowNode, fields: Fields, index: number) => boolean)[] = [
    (node, fields) => isKeyed(node, fields) && isNamed(node, fields),
    (node, fields) => isNamed(node, fields) && nodes.filter(other => isNamed(other, fields)).length === 1,
    isKeyed,
    (node, fields, index) => given.length === nodes.length && !keyIn(fields) && node === nodes[index],
  ]
  for (const isMeant of ways) {
    for (const [index, fields] of given.entries()) {
      found[index] ??= nodes.find(node => !found.includes(node) && isMeant(node, fields, index))
    }
  }
  return found
}

/** What a step is shown with, and the other names under which models write it. */
const ALSO_WRITTEN: Record<string, string[]> = {
  toolId: ['tool', 'fn', 'fnName', 'action'],
  args: ['params'],
  set: ['vars', 'value'],
  cond: ['condition', 'left', 'field', 'subject'],
  list: ['over', 'items'],
  prompt: ['question', 'task'],
  label: ['name', 'title'],
  unclear: ['cond', 'condition', 'left', 'field', 'subject'],
}

const fieldsFrom = (node: FlowNode): Fields => ({ ...nodeForAi(node), ...(node.unclear && { unclear: node.unclear }) })

function restored(fields: Fields, old: FlowNode): Fields {
  const said = fields.kind || fields.type
  if (said && kindMeant(fields) !== old.kind) return { ...fields, key: old.id }
  const isSaid = (name: string) => {
    const others = ALSO_WRITTEN[name]
    // A step can do without some of its fields, and there the empty text is a value.
    if (!others) return fields[name] !== undefined && fields[name] !== null
    return [name, ...others].some(each => textOrJson(fields[each] ?? '') !== '')
  }
  const left = Object.entries(fieldsFrom(old)).filter(([name]) => !isSaid(name))
  return { ...fields, ...Object.fromEntries(left), key: old.id, kind: old.kind }
}

/** Each behind the one that it stood behind, and behind what the reply has put there. */
function withOthers(steps: readonly Step[], nodes: readonly FlowNode[]): Step[] {
  const all = [...steps]
  for (const [index, node] of nodes.entries()) {
    if (all.some(({ old }) => old === node)) continue
    let place = all.findIndex(({ old }) => old !== undefined && old === nodes[index - 1]) + 1
    while (place > 0 && all[place] && !all[place]!.old) place++
    all.splice(place, 0, { key: node.id, old: node, fields: fieldsFrom(node) })
  }
  return all
}

type GivenLink = Record<keyof Link, unknown>

/** Of an exit that the reply links anew the old link goes, unless it led to a step of which the reply says nothing. */
function merged(before: readonly Link[], links: readonly GivenLink[], all: readonly Step[]): GivenLink[] {
  const exitOf = ({ from, fromPort }: GivenLink) => {
    const step = all.find(({ key }) => key === from)
    const ports = PORTS[step ? kindMeant(step.fields) : 'tool']
    return `${from}.${ports.find(port => port === fromPort) ?? ports[0]}`
  }
  const exits = new Set(links.map(exitOf))
  const named = new Set(links.flatMap(({ from, to }) => [from, to]))
  const stays = before.filter(link => !exits.has(exitOf(link)) || !named.has(link.to))
  const held = new Set(stays.map(exitOf))
  return [...stays, ...links.filter(link => !held.has(exitOf(link)))]
}

/** A new step that nothing links comes between the one before it and what followed that one. */
function withInserted(before: readonly Link[], all: readonly Step[]): Link[] {
  const links = [...before]
  for (const [index, { key, old, fields }] of all.entries()) {
    const previous = all[index - 1]
    const place = links.findIndex(({ from }) => from === previous?.key)
    if (old || place < 0) continue
    const { from, fromPort, to } = links[place]!
    links.splice(place, 1, { from, fromPort, to: key }, { from: key, fromPort: PORTS[kindMeant(fields)][0], to })
  }
  return links
}
