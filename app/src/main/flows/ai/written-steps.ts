/** One step of a model's drawing, in one form, whichever its model has given it. */
import type { FlowGraph, LoopNode, NodeKind } from '../../../shared/flows'
import { fieldsOf, isRecord, textOrJson } from '../../../shared/json'
import { choiceIn, type Words } from '../../../system/choices'
import { inWords } from '../../../system/model-replies'
import { inputNames, namesMadeBy } from '../inputs'
import { cutTo, entriesOf, type Fields, isSaid } from '../text'
import { inOurNames } from './own-keys'
import { type Written, writtenCondition } from './written-conditions'

/** What it doesn't say is left out. Fields that need no reading are as they were written. */
export interface Step extends Fields {
  /** By which links call it: the id of the node that it corrects, or that it will have. */
  key: string
  kind: NodeKind
  label: string
  args?: Fields
  store?: Fields[]
  set?: Fields[]
  cond?: Written | undefined
  /** Why no run may go past it. */
  unclear?: string
}

export const labelIn = ({ label, name }: Fields): string => cutTo(label || name, 60)

const KIND_ALIAS: Words<NodeKind> = {
  tool: 'tools|工具|调工具|调用工具|function|fn|action',
  vars: 'var|variable|variables|set|变量|变量组装|变量赋值|变量处理|变量追加',
  branch: 'if|cond|condition|分支|条件|条件分支|判断',
  loop: 'for|foreach|while|循环|循环节点|遍历',
  llm: 'ai|model|infer|推理|ai推理|llm推理|大模型|大模型推理|llm推理节点',
}

/** Any other word, or none, stands for a call of a tool: most steps are one. */
const kindMeant = (given: unknown): NodeKind => choiceIn(textOrJson(given).replace(/\s/g, ''), KIND_ALIAS) ?? 'tool'

const FORMATS = { text: '文本', json: '' }
const MODES = { for: '遍历|逐个|逐项|foreach|each', times: '次数|固定次数|count', while: '条件' }

/** Those who copy the example of the prompt have filled in all that it shows. */
export const modeMeant = ({ mode, list, times, cond }: Fields): LoopNode['mode'] =>
  choiceIn(mode, MODES) ?? (isSaid(list) ? 'for' : isSaid(times) ? 'times' : cond ? 'while' : 'for')

/** Names with what belongs to them. Models write a record of them or a list. */
const pairsIn = (given: unknown): Fields[] | undefined =>
  Array.isArray(given)
    ? given.map(each => (isRecord(each) ? each : { name: each }))
    : isRecord(given)
      ? Object.entries(given).map(([name, value]) => ({ name, value }))
      : undefined

const isPair = (given: unknown): boolean => isRecord(given) && Boolean(given.name) && given.value !== undefined

const FORMS: Record<NodeKind, (given: Fields) => Fields> = {
  tool: ({ args, store }) => {
    const { vars } = fieldsOf(store)
    const stored = pairsIn(Array.isArray(vars) ? vars : store)
    return {
      args: args && Object.fromEntries((pairsIn(args) ?? []).map(({ name, value }) => [inWords(name), value])),
      store: stored?.map(({ name, path, field, value }) => ({ name, path: path ?? field ?? value })),
    }
  },
  vars: ({ set, vars, name, value }) => {
    const given = set || vars || (value !== undefined && { name, value })
    // Of a record the names may be the variables' own.
    const single = inOurNames(fieldsOf(given))
    return { set: pairsIn(isPair(single) ? [single] : given) }
  },
  branch: given => ({ cond: writtenCondition(given) }),
  loop: given => ({
    cond: given.cond || choiceIn(given.mode, MODES) === 'while' ? writtenCondition(given) : undefined,
  }),
  llm: ({ format }) => ({ format: choiceIn(format, FORMATS) }),
}

/** A step can do without its other fields, and there the empty text is a value. */
const NEEDED = ['label', 'tool', 'args', 'set', 'cond', 'list', 'prompt']

/** What a correction leaves out stays, unless it makes another kind of step of the old one. */
export function stepIn({ unclear: _, ...given }: Fields, key: string, old?: Step): Step {
  const kind = isSaid(given.kind) || !old ? kindMeant(given.kind) : old.kind
  const said: Fields = { ...given, label: labelIn(given) || old?.label, ...FORMS[kind](given) }
  const isLeftOut = (name: string) =>
    name === 'unclear' ? !said.cond : NEEDED.includes(name) ? !isSaid(said[name]) : (said[name] ?? null) === null
  const kept = Object.entries(old?.kind === kind ? old : {}).filter(([name]) => isLeftOut(name))
  return { label: '', ...said, ...Object.fromEntries(kept), key, kind }
}

function namesMeant({ kind, ...step }: Step): unknown[] {
  if (kind === 'loop') return [step.collect || 'items', step.itemVar || 'item', step.indexVar || 'index']
  if (kind === 'llm') return [step.outputVar || 'aiText']
  return [step.store, step.set].flatMap(entriesOf).map(({ name }) => name)
}

export const varName = (given: unknown, fallback = 'v'): string =>
  textOrJson(given)
    .replace(/[{}]/g, '')
    .replace(/\s+/g, '_')
    .replace(/[^\w\u4e00-\u9fa5]/g, '')
    .slice(0, 40) || fallback

/**
 * How the names of a drawing are written in the flow, and those that its steps give to later ones. What the flow that it
 * corrects has already stays as it is.
 */
export function namesGiven(steps: readonly Step[], flow: FlowGraph | undefined) {
  const known = new Set(flow && [...flow.nodes.flatMap(namesMadeBy), ...inputNames(flow)])
  const nameOf: typeof varName = (name, fallback) =>
    known.has(textOrJson(name)) ? textOrJson(name) : varName(name, fallback)
  const made = new Set(['last', ...steps.flatMap(namesMeant).map(name => nameOf(name))])
  return { nameOf, made, known: new Set([...made, ...known]) }
}
