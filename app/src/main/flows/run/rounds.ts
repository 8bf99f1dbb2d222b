/** What a round of a loop over a list begins without: whatever the last round has left behind for its own item. */
import type { FlowGraph, FlowNode, LoopNode } from '../../../shared/flows'
import { bodyOf, reachedFrom } from '../../../shared/flows/links'
import { namesMadeBy, templatesOf } from '../inputs'
import { headOf, namesIn } from '../templates'
import type { RunState } from './state'

interface ListRounds {
  begin(): void
  /** After the last one, or when the run ends in the middle. */
  end(): void
}

/**
 * A variable gets the value back that it had before the loop. The limits of steps and questions guard against what goes
 * on for ever, and a list has an end: so each round has them anew, and the loop counts as its longest round.
 */
export function listRounds(run: RunState, loop: LoopNode): ListRounds {
  const { data, typed, results } = run
  const { steps, llmCalls } = run
  const longest = { steps, llmCalls }
  const body = bodyOf(run.flow, loop)
  const names = body.flatMap(madeBy).filter(name => !isBuiltUp(run.flow, loop, body, name))
  const before = names.flatMap(name => (Object.hasOwn(data.vars, name) ? { name, value: data.vars[name] } : []))
  const typedBefore = before.filter(({ name }) => Object.hasOwn(typed.vars, name))

  function end(): void {
    longest.steps = Math.max(longest.steps, run.steps)
    longest.llmCalls = Math.max(longest.llmCalls, run.llmCalls)
    Object.assign(run, longest)
  }

  function begin(): void {
    end()
    Object.assign(run, { steps, llmCalls })
    data.last = undefined
    typed.last = undefined
    for (const { id } of body) results.delete(id)
    for (const name of names) {
      delete data.vars[name]
      delete typed.vars[name]
    }
    for (const { name, value } of before) data.vars[name] = value
    for (const { name, value } of typedBefore) typed.vars[name] = value
  }

  return { begin, end }
}

/** Item and number of a loop are no variables. */
const madeBy = (node: FlowNode): string[] => (node.kind === 'loop' ? [node.collect].filter(Boolean) : namesMadeBy(node))

/**
 * A variable that the body reads before it writes it, such as a sum, is one that grows from round to round. Where a
 * step has written it already, or nothing writes it any more, the reader means this round's value.
 */
function isBuiltUp(flow: FlowGraph, loop: LoopNode, body: readonly FlowNode[], name: string): boolean {
  const writers = body.filter(node => madeBy(node).includes(name))
  const leadsTo = (from: FlowNode, to: FlowNode) => reachedFrom(flow, from.id, loop.id).has(to.id)
  return body.some(
    reader =>
      readsFirst(reader, name) &&
      writers.some(writer => writer === reader || leadsTo(reader, writer)) &&
      !writers.some(writer => writer !== reader && leadsTo(writer, reader)),
  )
}

/** Whether a node reads a variable before it writes it itself. */
function readsFirst(node: FlowNode, name: string): boolean {
  const reads = (templates: readonly unknown[]) =>
    templates.flatMap(namesIn).some(placeholder => headOf(placeholder.replace(/^vars\./, '')) === name)
  if (node.kind === 'tool') return reads(node.inputs.flatMap(({ value, path }) => [value, path]))
  if (node.kind !== 'vars') return reads(templatesOf(node))
  const written = node.set.findIndex(item => item.name === name)
  return reads((written < 0 ? node.set : node.set.slice(0, written + 1)).map(({ value }) => value))
}
