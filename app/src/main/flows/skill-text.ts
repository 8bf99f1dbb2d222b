/** A flow as a skill: a text that tells a model, step by step, which tools to call. */
import {
  entryOf,
  type FlowNode,
  type FlowParamBinding,
  type FlowRecord,
  fileOf,
  type LoopNode,
  maxItemsOf,
  type Port,
  type ToolNode,
} from '../../shared/flows'
import { bodyOf, exitPassingOver, inOrder, nextId, reachedFrom } from '../../shared/flows/links'
import type { FlowInput } from '../../shared/flows/runs'
import { textOrJson } from '../../shared/json'
import type { ToolView } from '../../shared/tools'
import { headOf } from '../skills/front-matter'
import { inputsOf } from './inputs'
import { type SkillWords, skillWords } from './skill-words'

/**
 * Turns a flow into the text of a skill: front matter, inputs, numbered steps, long texts and
 * rules, in the words that skillWords supplies. The nodes are put in one order first, and each
 * step number is a place in that order counted from 1, so the helpers must all get the same order.
 * A step's line joins what its kind says with remarks, titles of longer texts and the road onward.
 * Texts that the line doesn't hold in full follow in a section of their own, under those titles.
 */
type GetTool = (toolId: string) => ToolView | null

/**
 * The dash in front goes before the cut to 30 and the one at the end after it, since the cut
 * itself can leave a dash there. "My Flow!" becomes "my-flow-" and then "my-flow"; a text without
 * Latin letters or digits shrinks to nothing and becomes "flow".
 */
export const slugAscii = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-/, '')
    .slice(0, 30)
    .replace(/-$/, '') || 'flow'

/** The number by which texts speak of a step. */
export const placeOf = (order: readonly FlowNode[], id: string | undefined): number =>
  order.findIndex(node => node.id === id) + 1

function sourceText(input: FlowParamBinding, order: readonly FlowNode[], words: SkillWords): string {
  // All five wordings are made before one is picked, so each must bear the fields that the other
  // origins leave undefined. A node that isn't in the order has the number 0.
  const texts = {
    const: words.constant(textOrJson(input.value)),
    input: words.input(input.inputName || input.param),
    node: words.result(placeOf(order, input.nodeId), input.path),
    file: words.file(textOrJson(input.path)),
    var: words.variable(textOrJson(input.value)),
  }
  return texts[input.from === 'prev' ? 'var' : input.from] ?? '?'
}

function toolLine(node: ToolNode, order: readonly FlowNode[], words: SkillWords, getTool: GetTool): string {
  const { label, toolId, inputs, store } = node
  const params = inputs.map(input => `${input.param}=${sourceText(input, order, words)}`).join(words.gap)
  // A tool that is gone still gets its line, with the label but without a function name.
  return [words.call(label, getTool(toolId)?.fnName, params), ...store.vars.map(words.stored)].join(words.gap)
}

/** What differs from how loops usually are. */
function loopRemarks(node: LoopNode, words: SkillWords): (string | false)[] {
  const { mode, itemVar, indexVar, maxIter } = node
  // Zero for a `while` loop, which drops the remark about items. Remarks that don't apply are
  // false, and skillTextOf filters them out.
  const most = mode === 'for' ? maxItemsOf(node) : 0
  return [
    most > 0 && words.firstItems(most),
    mode === 'while' && words.mostRounds(maxIter),
    mode === 'for' && itemVar !== 'item' && words.itemName(itemVar),
    indexVar !== 'index' && words.indexName(indexVar),
  ]
}

/**
 * A line break would end the numbered line of a step. The same flattening lets skillTextOf compare
 * a text with its line regardless of breaks.
 */
const inOneLine = (text: string): string => text.replace(/\s+/g, ' ')

function stepLine(node: FlowNode, order: readonly FlowNode[], words: SkillWords, getTool: GetTool): string {
  switch (node.kind) {
    case 'tool':
      return toolLine(node, order, words, getTool)
    case 'vars': {
      const items = node.set.map(item =>
        item.from === 'node'
          ? `${item.name}=${words.result(placeOf(order, item.nodeId), item.path)}`
          : `${item.name}=${words.quoted(textOrJson(item.value).slice(0, 60))}`,
      )
      return words.vars(items.join(words.gap))
    }
    case 'branch':
      return words.branch(node.cond)
    case 'loop':
      return words.loop(node)
    case 'llm':
      // Flattened before the cut, so the 120 characters count single blanks. The cut leaves no
      // mark here; skillTextOf finds it by comparing the line with the whole prompt.
      return words.model(inOneLine(node.prompt).slice(0, 120), node.outputVar, node.format === 'json')
  }
}

/** The texts that a step works with, of which its line may hold only the beginning. */
function textsOf(node: FlowNode, words: SkillWords): [what: string, text: string][] {
  switch (node.kind) {
    case 'llm':
      return [
        [words.prompt, node.prompt],
        [words.system, node.system],
      ]
    case 'vars':
      // A value taken from another step has no text of its own to show, as the line already names
      // that step.
      return node.set.map(({ name, from, value }) => [
        words.variableText(name),
        from === 'node' ? '' : textOrJson(value),
      ])
    case 'branch':
    case 'loop':
      return [
        [words.left, node.cond?.left ?? ''],
        [words.right, node.cond?.right ?? ''],
      ]
    case 'tool':
      // toolLine passes its values on uncut, so nothing is left to show.
      return []
  }
}

/** In a fence that no line of the text can end. */
function wholeText(title: string, text: string): string[] {
  // A Markdown fence closes only with at least as many backticks as opened it. The minimum of 2
  // gives the usual three, and a text that holds three gets a fence of four.
  const longest = Math.max(2, ...(text.match(/`+/g) ?? []).map(({ length }) => length))
  const fence = '`'.repeat(longest + 1)
  return ['', `### ${title}`, fence, text, fence]
}

/** Where a run goes on from each step, as far as that isn't the next line. */
function roadsOf(flow: FlowRecord, order: readonly FlowNode[], words: SkillWords): string[] {
  const place = (id: string | undefined) => placeOf(order, id)
  const reached = reachedFrom(flow, entryOf(flow))
  return order.map((node, index) => {
    if (!reached.has(node.id)) return words.unreached
    // The first loop in the order whose body holds the node; its id tells a link back from a link
    // onward.
    const loop = order.find(each => each.kind === 'loop' && bodyOf(flow, each).includes(node))
    const after = (port: Port) => {
      const next = nextId(flow, node, port)
      // Inside a loop, a link back to it and no link at all both mean that the round ends.
      // Outside, no link means the end of the flow.
      if (next && next !== loop?.id) return words.goTo(place(next))
      return loop ? words.roundEnds(place(loop.id)) : words.ends
    }
    // A disabled branch decides nothing, so it falls through to the single exit by which a run
    // passes it over.
    if (node.kind === 'branch' && !node.disabled) return words.branches(after('yes'), after('no'))
    if (node.kind === 'loop' && !node.disabled) {
      const body = bodyOf(flow, node).map(({ id }) => place(id))
      // Compared as numbers, since the default sort would put 10 before 9.
      const steps = body.toSorted((one, other) => one - other).join(words.comma)
      const first = place(nextId(flow, node, 'body'))
      return [...(steps ? [words.loopBody(steps, first)] : []), words.loopDone(after('done'))].join(words.gap)
    }
    const exit = exitPassingOver(node)
    const next = nextId(flow, node, exit)
    // `index` counts from 0 and places from 1: for the third step `index` is 2, and the next line
    // is place 4. Without a next step, only the last line outside a loop may stay silent.
    const goesDown = next ? place(next) === index + 2 : !loop && index === order.length - 1
    return goesDown ? '' : after(exit)
  })
}

/** The same flow, whose inputs have the names by which people know them. */
function withLabels(flow: FlowRecord, inputs: readonly FlowInput[]): FlowRecord {
  const labels = new Map(inputs.map(({ name, label }) => [name, label]))
  // An input without a known label gets an undefined `inputName`, and sourceText then falls back
  // to the parameter's name.
  const labelled = (input: FlowParamBinding) => ({ ...input, inputName: labels.get(input.inputName || input.param) })
  const nodes = flow.nodes.map(node =>
    node.kind === 'tool'
      ? { ...node, inputs: node.inputs.map(input => (input.from === 'input' ? labelled(input) : input)) }
      : node,
  )
  return { ...flow, nodes }
}

export function skillTextOf(stored: FlowRecord, skillName: string, getTool: GetTool): string {
  const words = skillWords()
  // Read before the relabelling, because withLabels looks labels up by the names in the stored
  // flow.
  const inputs = inputsOf(stored, getTool)
  const flow = withLabels(stored, inputs)
  const order = inOrder(flow)
  // Without links the steps simply run downward, so no line gets a road and the rule about roads
  // is left out too.
  const roads = flow.edges.length > 0 ? roadsOf(flow, order, words) : []
  const steps = order.map((node, index) => {
    const line = stepLine(node, order, words, getTool)
    // Only a text that its line doesn't contain is given in full. A prompt of 100 characters fits
    // the line, while one of 200 was cut at 120 and gets a title.
    const cut = textsOf(node, words).flatMap(([what, text]) =>
      inOneLine(line).includes(inOneLine(text).trim())
        ? []
        : { title: words.textTitle(index + 1, what), text: text.trim() },
    )
    const file = fileOf(node)
    // The order here is the order of the words in the line. What doesn't apply is false, empty or
    // undefined and is filtered out before the joining.
    const told = [
      line,
      file && words.written(file.path, file.contentPath),
      ...(node.kind === 'loop' ? loopRemarks(node, words) : []),
      ...cut.map(({ title }) => words.needsText(title)),
      node.unclear && words.unclear,
      node.onError === 'continue' && words.mayFail,
      roads[index],
    ]
    return { line: `${index + 1}. ${told.filter(Boolean).join(words.gap)}${node.disabled ? words.disabled : ''}`, cut }
  })
  const cut = steps.flatMap(step => step.cut)
  const rules = [...words.ruleLines, ...(roads.some(Boolean) ? [words.roadRule] : [])]
  return [
    ...headOf({ name: skillName, description: (flow.desc || flow.name).slice(0, 300) }),
    '',
    `# ${flow.name}`,
    '',
    flow.desc ? `${flow.desc}\n` : '',
    `> ${words.origin}`,
    '',
    `## ${words.inputs}`,
    ...(inputs.length > 0 ? inputs.map(words.inputLine) : [words.noInputs]).map(line => `- ${line}`),
    '',
    `## ${words.steps}`,
    ...steps.map(({ line }) => line),
    '',
    ...(cut.length > 0 ? [`## ${words.texts}`, ...cut.flatMap(({ title, text }) => wholeText(title, text)), ''] : []),
    `## ${words.rules}`,
    ...rules.map((rule, index) => `${index + 1}. ${rule}`),
    '',
  ].join('\n')
}
