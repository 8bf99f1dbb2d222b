/** What can be set of a node, a form for each kind. Fields are named by the way to their value in the node. */
import { html, type Markup } from '../../../drawing/html'
import {
  type BranchNode,
  type FlowCondition,
  type FlowNode,
  type FlowParamBinding,
  type LoopNode,
  MAX_LOOP,
  type ModelNode,
  maxItemsOf,
  needsRight,
  OP_WORDS,
  OPS,
  type ResultFile,
  type ToolNode,
  type VarsNode,
} from '../../../shared/flows'
import { textOrJson } from '../../../shared/json'
import { button, field } from '../../common/controls'
import { namedGroup } from '../../common/groups'
import { limitsOf } from '../../common/limits'
import { say } from '../../common/say'
import { type Choice, choiceField, ICON, said, textField } from '../parts'
import { type Draft, titleOf } from './draft'

const group = (label: string | Markup, rows: Markup) => html`<div class="field"><span>${label}</span>${rows}</div>`
const hint = (text: string) => html`<div class="hint">${text}</div>`

/**
 * For counts that start at 1. `maxItems` has an input of its own in `loopFields`, because 0 is a
 * valid choice there.
 */
const countField = (name: string, value: number) =>
  html`<input type="number" name="${name}" value="${value}" min="1" max="${MAX_LOOP}">`

// A line break right after the tag is swallowed, and one that begins the text must not be.
const textArea = (name: string, value: string, rows: number, placeholder: string) =>
  html`<textarea name="${name}" rows="${rows}" placeholder="${say(placeholder)}">${`\n${value}`}</textarea>`

/** A field of one line would take the line breaks out of what a model has planned. */
const contentField = (name: string, value: unknown, placeholder: string) =>
  textOrJson(value).includes('\n')
    ? textArea(name, textOrJson(value), 3, placeholder)
    : textField(name, value, placeholder)

/**
 * The button carries the position its row had when drawn. After a removal the later rows move up,
 * so the panel must be drawn again before the next press.
 */
const removeButton = (index: number) =>
  html`<button type="button" class="btn-icon" data-do="remove-row" value="${index}" title="${say('删除')}">✕</button>`

/**
 * The stored values are `stop` and `continue` for each kind that has this field; just the wording
 * differs.
 */
const onErrorField = (label: string, { onError }: FlowNode, stop: string, goOn: string) =>
  field(label, choiceField('onError', onError, said(['stop', stop], ['continue', goOn])))

/**
 * Offers the other nodes as a source. It leaves out `draft.selected`, so it relies on the fields
 * being drawn for the selected node.
 */
function nodeOptions(name: string, chosen: string | undefined, draft: Draft): Markup {
  const others = draft.nodes.filter(node => node !== draft.selected)
  const choices = others.map((node): Choice => [node.id, `${ICON[node.kind]} ${titleOf(node)}`])
  if (others.length === 0) return choiceField(name, '', said(['', '（没有其它节点）']), '上游结果')
  // If the chosen node was removed, its id stays as the value of the added first entry. The select
  // then shows that a choice is due, instead of seeming to point at some other node.
  if (!others.some(({ id }) => id === chosen)) choices.unshift(...said([chosen ?? '', '（请选择节点）']))
  return choiceField(name, chosen, choices, '上游结果')
}

/**
 * The last line is for `node` alone, which needs both a node and a path into its result. Whatever
 * isn't named before it, such as `var`, is edited as a variable name.
 */
function sourceFields(way: string, { param, from, inputName, value, nodeId, path }: FlowParamBinding, draft: Draft) {
  if (from === 'input') return textField(`${way}.inputName`, inputName || param, '输入参数名')
  if (from === 'const') return contentField(`${way}.value`, value, '固定值，可写 {{变量}}')
  if (from === 'file') return textField(`${way}.path`, path, '文件路径，可写 {{变量}}')
  if (from !== 'node') return textField(`${way}.value`, value, '变量名，如 {{summary}}')
  return html`${nodeOptions(`${way}.nodeId`, nodeId, draft)}${textField(`${way}.path`, path, '取字段，如 data.price')}`
}

/**
 * Reads `node.inputs` by the position of the parameter, so `syncInputs` must have run for the
 * present tool: one input each, in the same order. The second parameter thus writes to
 * `inputs.1.from` and, as a constant, to `inputs.1.value`.
 */
function paramRows(node: ToolNode, draft: Draft): Markup {
  const params = draft.toolOf(node)?.params
  // An unusable tool and a tool without parameters are told apart: the first has no list at all,
  // the second an empty one.
  if (!params) return hint('选一个可用的工具后，这里才能设置参数')
  if (params.length === 0) return hint('这个工具没有参数，直接执行')
  const sources = said(
    ['input', '用户输入'],
    ['const', '固定值'],
    ['node', '上游结果'],
    ['file', '文件路径'],
    ['var', '变量'],
  )
  return html`${params.map((param, index) => {
    const { name, desc, required } = param
    const input = node.inputs[index]!
    const limits = limitsOf(param)
    return html`
      <div class="flow-param" ${namedGroup(name)}>
        <span class="hint" translate="no" title="${desc}">${name}${required && html`<span class="hint bad"> *</span>`}</span>
        <div class="flow-row">${choiceField(`inputs.${index}.from`, input.from, sources, '值从哪来')}${sourceFields(`inputs.${index}`, input, draft)}</div>
        ${limits && html`<div class="hint path" translate="no">${limits}</div>`}
      </div>`
  })}`
}

/**
 * `way` leads to the file within the node: `store.file` for a tool, `file` for the other kinds
 * that write one. With no file set, both fields are empty.
 */
const fileFields = (way: string, file: ResultFile | null | undefined) => html`
  <div class="flow-row flow-file">
    ${textField(`${way}.path`, file?.path, '（可选）结果写成文件：路径')}
    ${textField(`${way}.contentPath`, file?.contentPath, '写哪一层')}
  </div>`

const ownFile = ({ file }: FlowNode) => group('结果存到哪去', fileFields('file', file))

function toolFields(node: ToolNode, draft: Draft): Markup {
  const { toolId, store } = node
  const tools = draft.tools.map(
    ({ id, name, fnName }): Choice => [id, `${name}${say('（')}${fnName || id}${say('）')}`],
  )
  // A tool that is no longer usable is still listed under its old id, so drawing the form doesn't
  // make another tool look chosen.
  if (!draft.toolOf(node)) {
    const text = tools.length === 0 ? '（还没有可用工具）' : toolId ? '（原来的工具已删除或不可用）' : '（请选择工具）'
    tools.unshift(...said([toolId, text]))
  }
  // A row without a name is called by its position, counted from 1: the third one is number 3,
  // though its fields are `store.vars.2.name` and `store.vars.2.path`.
  const stored = store.vars.map(
    ({ name, path }, index) => html`
      <div class="flow-row" ${namedGroup(name || `${say('变量名')} ${index + 1}`)}>
        ${textField(`store.vars.${index}.name`, name, '变量名')}
        ${textField(`store.vars.${index}.path`, path, '取字段（留空=整个结果）')}
        ${removeButton(index)}
      </div>`,
  )
  return html`
    ${field('调用哪个工具', choiceField('toolId', toolId, tools))}
    ${group('参数从哪来', paramRows(node, draft))}
    ${group('结果存到哪去', html`<div class="list">${stored}</div><div>${button('add-row', '➕ 存一个变量', 'small')}</div>`)}
    ${fileFields('store.file', store.file)}
    ${onErrorField('这一步失败时', node, '停下来（推荐）', '跳过它继续往下走')}`
}

/**
 * Each row has its own way into the node, such as `set.0`. Its source decides the fields: a node
 * and a path for `node`, otherwise one text that may hold variables.
 */
function varsFields({ set }: VarsNode, draft: Draft): Markup {
  const rows = set.map(({ name, from, value, nodeId, path }, index) => {
    const way = `set.${index}`
    const source =
      from === 'node'
        ? html`${nodeOptions(`${way}.nodeId`, nodeId, draft)}${textField(`${way}.path`, path, '取字段，留空=整个结果')}`
        : contentField(`${way}.value`, value, '内容，可写 {{变量}} 或 {{last}}')
    return html`
      <div class="card" ${namedGroup(name || `${say('变量名')} ${index + 1}`)}>
        <div class="flow-row">
          ${textField(`${way}.name`, name, '变量名')}
          ${choiceField(`${way}.from`, from, said(['value', '写内容'], ['node', '取上游']), '值从哪来')}
          ${removeButton(index)}
        </div>
        <div class="flow-row">${source}</div>
      </div>`
  })
  return group(
    html`把字段拼成变量（下游用<code>{{变量名}}</code>取）`,
    html`<div class="list">${rows.length > 0 ? rows : hint('还没有变量')}</div><div>${button('add-row', '➕ 加一个变量', 'small')}</div>`,
  )
}

/**
 * A set keeps the first place of each value, so the two tests without a right side lead the list
 * and aren't repeated if `OPS` has them too.
 */
const OP_LIST = [...new Set(['truthy', 'falsy', ...OPS] as const)]

/**
 * Shared by branches and `while` loops, since both keep the operator at `cond.op`. The changed
 * words are for this list alone; the card shows `OP_WORDS` as they are.
 */
const operatorChoice = ({ op }: Partial<FlowCondition>) => {
  const words = { ...OP_WORDS, truthy: '成立（非空/非0/非“否”）', notContains: '不包含' }
  return choiceField('cond.op', op, said(...OP_LIST.map((each): Choice => [each, words[each]])), '怎么判断')
}

/**
 * The right side is offered only when the operator needs it, so a change of operator calls for the
 * panel to be drawn again. The `while` form differs: it shows that field at any time.
 */
const branchFields = ({ cond }: BranchNode) => html`
  ${field('判断什么（左边）', textField('cond.left', cond.left, '例如 {{评分}} 或 {{aiText}}'))}
  ${field('怎么判断', operatorChoice(cond))}
  ${needsRight(cond.op) && field('比较值（右边）', textField('cond.right', cond.right, '例如 70、合格、{{阈值}}'))}
  ${hint('成立走「是」那条线，不成立走「否」。')}`

function loopFields(node: LoopNode): Markup {
  const modes = said(['for', '逐个处理一个集合（最常用）'], ['times', '重复固定次数'], ['while', '条件成立就一直循环'])
  // `ofMode` builds the forms of all three modes before one is picked, so a loop without a
  // condition needs this empty one even when it merely repeats or goes through a list.
  const cond: Partial<FlowCondition> = node.cond ?? {}
  const ofMode = {
    for: html`
      ${field('循环哪个集合', textArea('list', node.list ?? '', 2, '例如 {{chapters}}'))}
      ${field('只处理前几项（0＝整份清单）', html`<input type="number" name="maxItems" value="${maxItemsOf(node)}" min="0">`)}`,
    times: field('重复几次', countField('times', node.times || 1)),
    while: html`
      ${group(
        '继续循环的条件',
        html`${textField('cond.left', cond.left, '例如 {{more}}')}
          <div class="flow-row">${operatorChoice(cond)}${textField('cond.right', cond.right, '比较值（可为空）')}</div>`,
      )}
      ${field('最多循环几轮（防跑飞）', countField('maxIter', node.maxIter || 20))}`,
  }
  // Emptied names fall back to `item` and `index`, the same as on the card, so the panel and the
  // canvas agree.
  return html`
    ${field('怎么循环', choiceField('mode', node.mode, modes))}
    <div class="stack">${ofMode[node.mode]}</div>
    <div class="pair">
      ${field('每轮当前项', textField('itemVar', node.itemVar || 'item'))}
      ${field('序号', textField('indexVar', node.indexVar || 'index'))}
    </div>
    ${field('每轮结果收集到（变量名，可留空）', textField('collect', node.collect, '例如 verdicts'))}
    ${onErrorField('有一轮失败时', node, '整条停下（推荐）', '跳过失败的那一轮')}
    ${hint('把要重复执行的节点连到它的「循环体」出口上，循环结束后的步骤连「结束」出口。')}`
}

/**
 * A model is labelled by its name, else by its model, else by its id. Without a model list, the
 * default stands alone at first.
 */
function modelFields(node: ModelNode, { models }: Draft): Markup {
  const choices = [
    ...said(['', '用默认模型（推荐）']),
    ...(models?.configs ?? []).map(
      ({ id, name, model, standalone }): Choice => [
        id,
        (name || model || id) + say(standalone ? '（直连）' : '（后台）'),
      ],
    ),
  ]
  // An unknown id is added as an entry of its own, so the node's setting stays visible. An empty
  // id is found in any case, as it is the default's.
  if (!choices.some(([id]) => id === node.modelId)) choices.push(...said([node.modelId, '（原来的模型已删除）']))
  const example = '例如：请审阅下面这一章，只回答「合格」或「不合格：原因」。第 {{index}} 章内容：{{item}}'
  const formats = said(['text', '文本（推荐）'], ['json', 'JSON（要用 r.xxx 取字段时选）'])
  return html`
    ${field('用哪个模型', choiceField('modelId', node.modelId, choices))}
    ${field('让 AI 做什么（必须写清楚，可用 {{变量}}）', textArea('prompt', node.prompt, 6, example))}
    ${field('系统提示（可留空）', textArea('system', node.system, 3, '留空用默认：严谨的业务助手，直接给结论'))}
    ${field('结果存成变量', textField('outputVar', node.outputVar || 'aiText'))}
    ${field('输出格式', choiceField('format', node.format, formats))}
    ${onErrorField('失败了怎么办', node, '整条停下（推荐）', '跳过它继续往下走')}`
}

/**
 * Tools bring their file fields within `toolFields`, under `store`, and a branch has none; the
 * other three kinds get `ownFile` after their own fields. The switch has no default, so a new kind
 * needs its case here.
 */
export function fieldsOf(node: FlowNode, draft: Draft): Markup {
  switch (node.kind) {
    case 'tool':
      return toolFields(node, draft)
    case 'vars':
      return html`${varsFields(node, draft)}${ownFile(node)}`
    case 'branch':
      return branchFields(node)
    case 'loop':
      return html`${loopFields(node)}${ownFile(node)}`
    case 'llm':
      return html`${modelFields(node, draft)}${ownFile(node)}`
  }
}
