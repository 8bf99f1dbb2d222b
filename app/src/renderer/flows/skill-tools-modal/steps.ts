/** A skill's tool nodes as a form, one block for each step. */
import { type FlowParamBinding, TOOL_GONE, type ToolNode } from '../../../shared/flows'
import { textOrJson } from '../../../shared/json'
import type { ToolView } from '../../../shared/tools'
import { actsOn, html, type Markup, namedGroup, numbered, say, verbatim } from '../../common'
import { type Choice, choiceField, said, textField, writeField } from '../parts'

/**
 * The first entry of each is the value kept in an input's `from`. The texts are put through `say`
 * at each draw, not here.
 */
const SOURCES: Choice[] = [
  [
    'input',
    '用户输入（Agent 或用户给）',
    '执行到这步时，这个参数让模型/用户现场给值；右边可填「给用户看的名字」，留空就用参数名',
  ],
  ['const', '固定值（写死一个值）', '每次都传同一个值（也可以写 {{变量名}}，用流程里存的变量）'],
  [
    'node',
    '上一步结果（取前面工具的结果字段）',
    '取前面某一步工具真实返回的字段，例如 data.price；右边留空=整个结果都传进去',
  ],
  ['file', '文件路径（本机某个文件）', '传本机一个文件的完整路径，例如 D:\\资料\\方案.docx；可写 {{变量名}}'],
]

/**
 * The id joins the time in base 36 with a number from 0 to 999, so two steps made in the same
 * millisecond rarely collide. The empty `toolId` marks the step as open, and it can't be stored
 * until a tool is chosen.
 */
export const newStep = (): ToolNode => ({
  id: `sk${Date.now().toString(36)}${Math.floor(Math.random() * 1000)}`,
  kind: 'tool',
  toolId: '',
  toolName: '',
  label: '',
  inputs: [],
  store: { vars: [], file: null },
  disabled: false,
  onError: 'stop',
  x: 0,
  y: 0,
})

/** The nodes hold what the form can show: a usable tool, an input for each parameter, only earlier steps. */
export function settle(nodes: ToolNode[], tools: readonly ToolView[]): void {
  for (const [index, node] of nodes.entries()) {
    const tool = tools.find(({ id }) => id === node.toolId)
    // A tool that is no longer usable is taken out of the step, and its inputs go too. The label
    // stays, so later steps can still show the old name.
    node.toolId = tool?.id ?? ''
    // Rebuilt in the order of the tool's parameters, so that position n in both lists means the
    // same parameter. With parameters city and day and stored inputs day and old, city gets a
    // fresh input, day keeps its own and old is dropped. Of duplicates the last one counts.
    node.inputs = (tool?.params ?? []).map(
      ({ name }) => node.inputs.findLast(({ param }) => param === name) ?? { param: name, from: 'input' },
    )
    for (const input of node.inputs) {
      // A step may take results only from those before it. If it is moved above its source, or the
      // source is removed, the reference is emptied.
      if (!nodes.slice(0, index).some(({ id }) => id === input.nodeId)) input.nodeId = ''
    }
  }
}

/**
 * Where each source keeps its typed text. The source "node" has no entry, so no text is carried
 * over to or from it.
 */
const TEXT_OF_SOURCE: Partial<Record<string, 'value' | 'inputName' | 'path'>> = {
  const: 'value',
  input: 'inputName',
  file: 'path',
}

/** Takes what a field of the node's block now holds. */
export function takeField(node: ToolNode, field: HTMLInputElement): void {
  // Found only when the changed field is the select for a source; for other fields it is undefined
  // and no text moves.
  const input = node.inputs.find((_, place) => field.name === `inputs.${place}.from`)
  // The old source must be read before `writeField` overwrites it. Going from "input" to "const"
  // copies what was typed as `inputName` into `value`.
  const [before, after] = [TEXT_OF_SOURCE[input?.from ?? ''], TEXT_OF_SOURCE[field.value]]
  // Many type the text first and choose its source afterwards.
  if (input && before && after) input[after] = textOrJson(input[before])
  writeField(node, field)
  // The label is the name of the tool that the step was saved with.
  if (field.name === 'toolId') Object.assign(node, { inputs: [], label: '' })
}

/**
 * `way` is the path to the input within its node, such as "inputs.0", and becomes the start of the
 * field names by which `writeField` finds the value. A source that is none of the other three is
 * shown as user input.
 */
function sourceFields(way: string, { from, value, inputName, nodeId, path }: FlowParamBinding, earlier: Choice[]) {
  if (from === 'const') return textField(`${way}.value`, value, '固定值，可写 {{变量名}}')
  if (from === 'file') return textField(`${way}.path`, path, '本机文件完整路径，可写 {{变量名}}')
  if (from !== 'node') return textField(`${way}.inputName`, inputName, '给用户看的名字（留空=参数名）')
  return html`
    ${choiceField(`${way}.nodeId`, nodeId, [...said(['', '（选第几步）']), ...earlier], '上游结果')}
    ${textField(`${way}.path`, path, '取哪个字段，如 data.price（留空=整个结果）')}`
}

/**
 * The action must be a key of the dialog's handlers, which get the id of the surrounding block
 * with it.
 */
const sign = (action: string, text: string, hover: string) =>
  html`<button type="button" class="btn-icon" data-do="${action}" title="${say(hover)}">${text}</button>`

/**
 * Draws one step from its node. `earlier` holds the steps whose results it may use.
 */
function block(node: ToolNode, index: number, tools: readonly ToolView[], earlier: Choice[]): Markup {
  const tool = tools.find(({ id }) => id === node.toolId)
  const choices = [...said(['', '（请选择工具）']), ...tools.map(({ id, name }): Choice => [id, name])]
  const rows = (tool?.params ?? []).map(({ name, required, desc }, place) => {
    // Relies on `settle` having given the node an input for each parameter at the same position.
    const input = node.inputs[place]!
    return html`
      <div class="flow-param" ${namedGroup(name)}>
        <span class="path" translate="no">${name}${required && html`<span class="hint warn">*</span>`}</span>
        <div class="flow-row">${choiceField(`inputs.${place}.from`, input.from, said(...SOURCES), '值从哪来')}${sourceFields(`inputs.${place}`, input, earlier)}</div>
        ${desc && html`<div class="hint" translate="no">${__i18n.translateRemarks(desc)}</div>`}
      </div>`
  })
  return html`
    <div class="card skill-step" ${actsOn(node.id, numbered('task.step', index + 1))}>
      <div class="row">
        <b>${numbered('task.step', index + 1)}</b>
        ${choiceField('toolId', node.toolId, choices, '调用哪个工具')}
        <span class="hint grow">${tool && html`函数名 ${verbatim(tool.fnName)}`}</span>
        <span>${sign('up', '↑', '上移')}${sign('down', '↓', '下移')}${sign('remove', '✕', '删除')}</span>
      </div>
      <div class="list">${rows.length > 0 ? rows : html`<div class="hint">${tool ? '这个工具没有参数，会直接被调用。' : '选一个可用的工具后，这里才能设置参数'}</div>`}</div>
      <label class="row hint">这一步失败时：${choiceField('onError', node.onError, said(['stop', '停下来（推荐）'], ['continue', '跳过它，继续下一步']))}</label>
    </div>`
}

export function stepsHtml(nodes: readonly ToolNode[], tools: readonly ToolView[]): Markup {
  if (nodes.length === 0) {
    return html`<div class="empty">还没有工具节点：点上方「➕ 添加一个工具节点」，选一个工具，再定每个参数的来源。</div>`
  }
  // A step is named by the label it was saved with, else by its tool's present name, else by the
  // text for a tool that is gone.
  const steps = nodes.map(({ id, label, toolId }, index): Choice => {
    const name = label || tools.find(tool => tool.id === toolId)?.name || say(TOOL_GONE)
    return [id, `${numbered('skill.step', index + 1)} · ${name}`]
  })
  // Each step is offered only those before it: the first gets none, the third gets two. `settle`
  // holds the nodes to the same rule.
  return html`${nodes.map((node, index) => block(node, index, tools, steps.slice(0, index)))}`
}
