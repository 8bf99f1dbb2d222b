/** The steps of a drawing, made into nodes of a flow. What is missing is filled in, and the user is asked. */

import {
  type BranchNode,
  type FlowCondition,
  type FlowNode,
  type FlowParamBinding,
  type FlowVariable,
  LIST_MAX,
  type LoopNode,
  type ModelNode,
  type NodeBase,
  onErrorOf,
  operatorOf,
  PROMPT_MAX,
  STORE_MAX,
  type ToolNode,
  UNCLEAR_MAX,
  VARS_PER_NODE,
  type VarsNode,
} from '../../../shared/flows'
import type { PlanNotices } from '../../../shared/flows/runs'
import { fieldsOf, textOrJson } from '../../../shared/json'
import type { ToolView } from '../../../shared/tools'
import { inWords } from '../../../system/model-replies'
import { resultFile, withinRounds } from '../nodes'
import { headOf, wholeVar } from '../templates'
import { cutTo, type Fields } from '../text'
import { mayGive } from '../tool-returns'
import { type FoundTool, matchParam } from './matching'
import { modeMeant, type Step, varName } from './written-steps'

/** What a node is read with. */
export interface Reading extends PlanNotices {
  /**
   * Undefined is an expected answer: `toolNode` then leaves a node for which the user picks a
   * tool.
   */
  findTool(said: string): FoundTool | undefined
  /**
   * The one that `namesGiven` makes keeps names the corrected flow already has and cleans others
   * with `varName`, so references to existing variables still match.
   */
  nameOf: typeof varName
  /** The variables that some node sets. */
  produced: ReadonlySet<string>
}

/** Nothing of a plan is cut without a word. */
function fitted(text: string, max: number, what: string, { warnings }: Reading): string {
  // A text of exactly `max` characters passes without a warning.
  if (text.length > max) warnings.push(`${what}太长，只放进了前 ${max} 个字，请在画布上精简`)
  return text.slice(0, max)
}

/**
 * With a `max` of 3 and five items, the first three stay and the warning names the last two.
 * Callers drop nameless items afterwards, so those count towards the limit here.
 */
function fewest(items: Fields[], max: number, which: string, { warnings }: Reading): Fields[] {
  const names = items.slice(max).map(({ name }) => inWords(name))
  if (names.length > 0) warnings.push(`${which}设的变量太多，最多 ${max} 个，没有放进来的是：${names.join('、')}`)
  return items.slice(0, max)
}

/** `step` is how the notices name the node's place. */
type Convert<Node> = (given: Step, base: NodeBase, step: string, reading: Reading) => Node

const toolNode: Convert<ToolNode> = (given, base, step, reading) => {
  const { questions, nameOf } = reading
  const said = cutTo(given.tool, 120)
  const found = reading.findTool(said)
  // The node is still made, so links to its id keep their end. Without a tool there are no
  // parameters to match, so the arguments of the reply are not carried over, and `onError` is set
  // to `stop` whatever the reply said.
  if (!found) {
    const wanted = said || base.label
    reading.unmatched.push(wanted)
    questions.push(
      `${step}要用「${wanted}」，但工具库里没有对得上的工具：请先在「🔧 工具列表」里新建它，或在画布上给这个节点另选一个工具`,
    )
    return { ...base, kind: 'tool', toolId: '', inputs: [], store: { vars: [] }, onError: 'stop', needsTool: true }
  }
  const { tool, how, score } = found
  reading.matched.push({ said, toolId: tool.id, toolName: tool.name, how })
  // A `score` marks a match by similar name, which the user is asked to confirm; other matches are
  // just recorded in `matched`.
  if (score) reading.warnings.push(`${step}的「${said}」是按名称相近匹配到工具「${tool.name}」的，请在画布上确认一眼`)

  const which = `${step}（${tool.name}）`
  // A name of which nothing remains after cleaning, such as `{{}}`, becomes empty and its variable
  // is dropped.
  const vars = fewest(given.store ?? [], STORE_MAX, which, reading)
    .map(({ name, path }) => ({ name: nameOf(name, ''), path: cutTo(path, 120) }))
    .filter(({ name }) => name)
  for (const { name, path } of vars) {
    // An empty path means the whole result and needs no check. Only a plain `false` raises the
    // question, and the variable is kept with its path.
    if (path && mayGive(tool, path) === false)
      questions.push(`${which}的结果里没有「${path}」，变量「${name}」会取不到值，请在画布上改正`)
  }
  // The file belongs inside `store` for a tool, which is why `convertNode` leaves it out of `base`
  // for this kind.
  return {
    ...base,
    kind: 'tool',
    toolId: tool.id,
    inputs: inputsFor(tool, given.args ?? {}, which, reading),
    store: { vars, file: resultFile(given.file) },
  }
}

/** What the tool needs and the reply doesn't say, the user will be asked for. */
function inputsFor(tool: ToolView, args: Fields, which: string, reading: Reading): FlowParamBinding[] {
  // Say a tool requires `path` and `mode`, and the reply gives `path: "a.txt"` and `foo: 1`. Then
  // `path` becomes a constant, `foo` is reported and dropped, and `mode` becomes an input of that
  // name. A parameter counts as given once a key matches it, whatever its value.
  const { questions, nameOf } = reading
  const given = Object.entries(args).map(([key, value]) => ({ key, value, param: matchParam(tool, key)?.name }))
  const unknown = given.filter(({ param }) => param === undefined).map(({ key }) => key)
  if (unknown.length > 0) questions.push(`${which}里 AI 给了参数 ${unknown.join('、')}，但这个工具没有这些参数，已忽略`)
  const open = tool.params
    .filter(({ name, required }) => required && !given.some(({ param }) => param === name))
    .map(({ name }) => name)
  if (open.length > 0) {
    questions.push(`${which}的必填参数 ${open.join('、')} 用户没说值，已放成「用户输入」，请在画布上确认`)
  }
  return [
    ...given.flatMap(({ value, param }) => (param ? { param, ...sourceOf(value, param, reading) } : [])),
    ...open.map((param): FlowParamBinding => ({ param, from: 'input', inputName: nameOf(param) })),
  ]
}

/**
 * Shared by tool arguments and variables; `as const` keeps `from` the literal 'node' that both of
 * their types ask for.
 */
const upstream = ({ nodeId, key, path }: Fields) =>
  ({ from: 'node', nodeId: textOrJson(nodeId || key), path: cutTo(path, 120) }) as const

/**
 * Tells a variable from an input by whether a step produces it: `{{订单.金额}}` is a `var` if 订单 is in
 * `produced`, otherwise an input. `你好{{姓名}}` is more than a reference and stays a constant, braces
 * included.
 */
function sourceOf(value: unknown, param: string, { nameOf, produced }: Reading): Omit<FlowParamBinding, 'param'> {
  const given = fieldsOf(value)
  // As a flow stores it. A period of time has other words under this name.
  switch (given.from) {
    case 'input':
      return { from: 'input', inputName: nameOf(given.inputName || given.name || param) }
    case 'var':
    case 'prev':
      return { from: 'var', value: textOrJson(given.value || given.path) }
    case 'node':
      return upstream(given)
    case 'const':
      return { from: 'const', value: textOrJson(given.value) }
  }
  // An object whose `from` is none of the words above, such as `{from: "9:00", to: "18:00"}`,
  // arrives here and is kept whole as a constant.
  const text = textOrJson(value)
  const reference = wholeVar(text.trim())
  if (!reference) return { from: 'const', value: text }
  return produced.has(headOf(reference))
    ? { from: 'var', value: `{{${reference}}}` }
    : { from: 'input', inputName: nameOf(reference) }
}

const varsNode: Convert<VarsNode> = (given, base, step, reading) => {
  const which = `${step}（${base.label}）`
  const set = fewest(given.set ?? [], VARS_PER_NODE, which, reading)
    .map((item): FlowVariable => {
      const name = reading.nameOf(item.name, '')
      if (item.from === 'node') return { name, ...upstream(item) }
      return {
        name,
        from: 'value',
        value: fitted(textOrJson(item.value), 4000, `${which}的变量「${name}」`, reading),
      }
    })
    .filter(({ name }) => name)
  // A vars node is not left without a variable. The stand-by is named after the label, so 第 2 步
  // gives 第_2_步, or `out` if the label has no usable character.
  if (set.length > 0) return { ...base, kind: 'vars', set }
  const name = varName(base.label, 'out')
  reading.questions.push(
    `${step}（${base.label}）AI 没写清楚要拼哪个变量：已先建一个空变量「${name}」，请在画布上补内容`,
  )
  return { ...base, kind: 'vars', set: [{ name, from: 'value', value: '' }] }
}

/**
 * Takes the place of a missing list or left side, so that the loop or condition still refers to
 * something.
 */
const LATEST = '{{last}}'

/** As `drawing-doubts.ts` has read it. */
function conditionIn({ cond }: Step): FlowCondition {
  const { left, op, right } = fieldsOf(cond)
  return { left: cutTo(left, 200) || LATEST, op: operatorOf(op), right: cutTo(right, 200) }
}

/**
 * Takes `onError` out of `base`, since a branch is stored without it.
 */
const branchNode: Convert<BranchNode> = (given, { onError: _, ...base }) => ({
  ...base,
  kind: 'branch',
  cond: conditionIn(given),
})

/**
 * The mode decides which further fields are kept. A reply that copied the prompt's example with
 * mode `for` also carries `times: 3` and a `cond`, and both are dropped here.
 */
const loopNode: Convert<LoopNode> = (given, base, step, reading) => {
  const { nameOf } = reading
  const node: LoopNode = {
    ...base,
    kind: 'loop',
    mode: modeMeant(given),
    itemVar: nameOf(given.itemVar, 'item'),
    indexVar: nameOf(given.indexVar, 'index'),
    maxIter: roundsOf(given.maxIter, 50),
    collect: nameOf(given.collect || '', ''),
  }
  if (node.mode === 'times') return { ...node, times: roundsOf(given.times, 1) }
  if (node.mode === 'for') return { ...node, ...collectionOf(given, `${step}（${base.label}）`, reading) }
  return { ...node, cond: conditionIn(given) }
}

/**
 * Other types are refused before `Number` sees them, because it would turn null into 0 and true
 * into 1. "5" gives 5, while "五" is no number and gives `usual`; either way `withinRounds` has the
 * last word.
 */
function roundsOf(given: unknown, usual: number): number {
  const count = typeof given === 'number' || typeof given === 'string' ? Number(given) : Number.NaN
  return withinRounds(Number.isNaN(count) ? usual : count)
}

function collectionOf(given: Step, which: string, reading: Reading): Pick<LoopNode, 'list' | 'maxItems'> {
  const list = fitted(textOrJson(given.list).trim(), LIST_MAX, `${which}的集合`, reading)
  if (!list) {
    reading.questions.push(`${which}没说要遍历哪个集合：已先按「上一步结果」循环，请在画布上改成真正的集合变量`)
  }
  // A copied example brings `maxItems: 0` along with its `maxIter: 50`, so it draws no warning;
  // one that sets `maxIter` alone does.
  if (given.maxItems === undefined && Number(given.maxIter)) {
    reading.warnings.push(
      `${which}里 AI 写的轮数上限不限制对集合的循环：只想处理前几项的话，请在画布上填「只处理前几项」`,
    )
  }
  // "3" gives 3, while a negative number or words give 0, the value in the prompt's example.
  return { list: list || LATEST, maxItems: Math.max(0, Number(textOrJson(given.maxItems)) || 0) }
}

/**
 * An empty prompt is replaced by a general one that works on `{{last}}`, and the user is asked to
 * rewrite it. Any `format` other than exactly `json` is read as text.
 */
const modelNode: Convert<ModelNode> = (given, base, step, reading) => {
  const { questions, nameOf } = reading
  const which = `${step}（${base.label}）`
  const asked = inWords(given.prompt)
  const prompt = fitted(asked, PROMPT_MAX, `${which}的提示词`, reading).trim()
  if (!prompt) {
    questions.push(`${step}（${base.label}）没写让 AI 做什么：已先放一个通用提示词，请在画布上改成你真正要它做的事`)
  }
  return {
    ...base,
    kind: 'llm',
    modelId: '',
    system: fitted(inWords(given.system), 2000, `${which}的系统提示`, reading),
    prompt: prompt || '根据下面的内容完成任务，直接给出结果：\n{{last}}',
    outputVar: nameOf(given.outputVar, 'aiText'),
    format: given.format === 'json' ? 'json' : 'text',
  }
}

/**
 * Looked up by `kind`, so a new kind of node needs its converter here.
 */
const CONVERT = { tool: toolNode, vars: varsNode, branch: branchNode, loop: loopNode, llm: modelNode }

/**
 * The key becomes the id unchanged, so links that name the key still fit. The label is settled
 * before the converter runs, because notices and the stand-by variable are built from it.
 * `unclear` is set only where there is something to say; `nodeForAi` later blanks the operator of
 * such a node.
 */
export function convertNode(given: Step, position: number, reading: Reading): FlowNode {
  const { key: id, kind, unclear, onError } = given
  const step = `第 ${position} 步`
  const base = {
    id,
    label: given.label || step,
    disabled: false,
    x: 0,
    y: 0,
    ...(unclear && { unclear: cutTo(unclear, UNCLEAR_MAX) }),
    onError: onErrorOf(onError),
    ...(given.file && kind !== 'tool' ? { file: resultFile(given.file) } : {}),
  }
  return CONVERT[kind](given, base, step, reading)
}
