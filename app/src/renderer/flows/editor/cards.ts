/** A node as it stands on the canvas. */
import { html, type Markup, verbatim } from '../../../drawing/html'
import {
  type FlowCondition,
  type FlowNode,
  fileOf,
  type LoopNode,
  needsRight,
  OP_WORDS,
  operatorOf,
  PORTS,
  TOOL_GONE,
  type ToolNode,
} from '../../../shared/flows'
import { actsOn } from '../../common/groups'
import { say } from '../../common/say'
import { code, ICON, joined } from '../parts'
import { type Draft, PORT_TEXT, titleOf } from './draft'

export const EMPTY_CANVAS = html`
  <div class="hint flow-empty">
    <div>画布是空的。</div>
    <div>点上面的「🔧 调工具 / 📦 变量组装 / 🔀 条件分支 / 🔁 循环 / 🤖 AI 推理」加第一个节点。</div>
    <div>最典型的一条：调工具读清单 → 🔁 循环每一章 → 🤖 让 AI 评审 → 🔀 不合格就记下来 → 调工具写汇总。</div>
  </div>`

/**
 * The empty default lets a `while` loop without a condition be drawn too. The right side is shown
 * just for operators that compare with something, so a value left over from an earlier operator
 * doesn't appear.
 */
function condText({ left, op, right = '' }: Partial<FlowCondition> = {}): Markup {
  const operator = operatorOf(op)
  return html`${left ? verbatim(left) : '（空）'} ${OP_WORDS[operator]}${needsRight(operator) && html` ${verbatim(right)}`}`
}

/**
 * The draft knows only usable tools, so a stored `toolId` that it can't find shows `TOOL_GONE`,
 * while an empty one asks for a choice.
 */
function toolLines(node: ToolNode, draft: Draft): (Markup | false)[] {
  const tool = draft.toolOf(node)
  // Rows without a name are dropped before counting: a row just added doesn't yet make the card
  // speak of stored variables.
  const stored = node.store.vars.flatMap(({ name }) => (name ? verbatim(name) : []))
  return [
    html`<b>${tool ? verbatim(tool.name) : node.toolId ? TOOL_GONE : '（请选择工具）'}</b>`,
    html`${node.inputs.length} 个参数${stored.length > 0 && html` · 存变量 ${joined(stored, '、')}`}`,
  ]
}

function loopLines({ mode, times, cond, list, itemVar, indexVar, collect }: LoopNode): Markup[] {
  // All three texts are built before `mode` picks one, so each must bear the fields of its mode
  // being absent: no `times` reads as 1, no `cond` as an empty condition.
  const what = {
    times: html`重复 ${times || 1} 次`,
    while: html`当 ${condText(cond)}`,
    for: html`遍历 ${list ? verbatim(list) : '（未填）'}`,
  }
  const names = verbatim(`${itemVar || 'item'} / ${indexVar || 'index'}`)
  return [what[mode], html`每轮变量：${names}${collect && html` · 收集到 ${verbatim(collect)}`}`]
}

function linesOf(node: FlowNode, draft: Draft): (Markup | false)[] {
  switch (node.kind) {
    case 'tool':
      return toolLines(node, draft)
    case 'vars': {
      // Unnamed rows go first, then the cut is made: of five rows with the second unnamed, the
      // card names the first, third and fourth.
      const names = node.set.flatMap(({ name }) => (name ? code(name) : [])).slice(0, 3)
      return [html`设变量：${names.length > 0 ? joined(names, '、') : '（还没设）'}`]
    }
    case 'branch':
      return [condText(node.cond)]
    case 'loop':
      return loopLines(node)
    // White space is collapsed before the cut, so line breaks and indents don't use up the 60
    // characters.
    case 'llm':
      return [
        html`输出存成变量 ${code(node.outputVar || 'aiText')}`,
        verbatim(node.prompt.replace(/\s+/g, ' ').slice(0, 60)),
      ]
  }
}

/**
 * A line that is `false` gets no `<div>`, which is how the file line stays away while the path is
 * empty.
 */
function bodyHtmlOf(node: FlowNode, draft: Draft): Markup {
  const path = fileOf(node)?.path
  const lines = [...linesOf(node, draft), Boolean(path) && html`写文件 ${verbatim(path!)}`]
  return html`${lines.map(line => line && html`<div>${line}</div>`)}`
}

/**
 * Selection is compared by identity, so `draft.selected` must be the very object in `draft.nodes`,
 * not a copy. Exits stand 26px apart in the order of `PORTS`: the first at 20px, the second at
 * 46px.
 */
export const cardOf = (node: FlowNode, draft: Draft): Markup => html`
  <div class="flow-card ${node.disabled && 'off'} ${draft.selected === node && 'on'}" ${actsOn(node.id, titleOf(node))}
    data-kind="${node.kind}" style="left: ${node.x}px; top: ${node.y}px" tabindex="0"
    aria-current="${String(draft.selected === node)}">
    <div class="flow-card-head" data-do="drag">
      ${ICON[node.kind]}
      <b class="clip grow" translate="no" title="${titleOf(node)}">${titleOf(node)}</b>
      ${draft.entryId === node.id && html`<span class="tag">起点</span>`}
      ${node.unclear && html`<span class="tag warn">待核对</span>`}
      <button type="button" class="bare" data-do="remove" title="${say('删除这个节点')}">✕</button>
    </div>
    <div class="flow-card-body">${bodyHtmlOf(node, draft)}</div>
    <i class="flow-dot flow-in" title="${say('入口')}"></i>
    ${PORTS[node.kind].map(
      (port, index) => html`
        <div class="flow-out" data-do="link" data-port="${port}" style="top: ${20 + 26 * index}px"><span>${PORT_TEXT[port]}</span><i class="flow-dot"></i></div>`,
    )}
  </div>`
