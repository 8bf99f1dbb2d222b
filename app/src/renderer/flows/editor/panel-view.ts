/** What the panel beside the canvas shows: a guide, the selected link, or the fields of the selected node. */
import { $, $$ } from '../../../drawing/dom'
import { html, type Markup, verbatim } from '../../../drawing/html'
import { type FlowEdge, type FlowNode, KIND_LABEL } from '../../../shared/flows'
import { button, field } from '../../common/controls'
import { redraw } from '../../common/redraw'
import { say } from '../../common/say'
import { ICON } from '../parts'
import { type Draft, PORT_TEXT, titleOf } from './draft'
import { fieldsOf } from './node-fields'

const GUIDE = html`
  <h3>👋 怎么用这条画布</h3>
  <ol class="hint">
    <li>上面一排按钮加节点：<b>调工具</b>＝一个具体动作，<b>变量组装</b>＝把字段拼成变量，<b>条件分支</b>＝按条件分两路走，<b>循环</b>＝逐章/逐条重复，<b>AI 推理</b>＝让大模型判断或写内容。</li>
    <li>从节点<b>右侧圆点</b>拖到另一个节点上＝连一条线，线的走向就是执行顺序。</li>
    <li>点节点 → 这里编辑它的设置；点线 → 可以删除这条线。</li>
    <li>配好后点「🧪 试跑一次」真跑；跑通点「保存编排」。</li>
  </ol>
  <div class="hint">节点里可以写<code>{{变量名}}</code>取值（来自用户输入、变量组装、循环里的 item/index、或 {{last}} 上一步结果）。</div>`

const nodeSide = (node: FlowNode, draft: Draft) => html`
  <h3>${ICON[node.kind]} ${KIND_LABEL[node.kind]}　<span class="tag" translate="no">${node.label}</span></h3>
  ${field(
    '节点名（画布上显示的名字）',
    html`<input name="label" value="${node.label}" maxlength="60" placeholder="${say('例如：让 AI 审第 {{index}} 章')}">`,
  )}
  ${
    node.unclear &&
    html`
    <div class="notice stack">
      <div>${node.unclear}</div>
      <div>在这里或用连线改好以后，点：${button('settled', '已核对', 'small')}</div>
    </div>`
  }
  <div class="row">
    <label class="check hint grow"><input type="checkbox" name="disabled" ${node.disabled && 'checked'}>暂时禁用这一步（跑的时候跳过）</label>
    <button type="button" class="btn small" data-do="entry" ${draft.entryId === node.id && 'disabled'}>设为起点</button>
  </div>
  ${fieldsOf(node, draft)}`

function edgeSide({ from, to, fromPort }: FlowEdge, draft: Draft): Markup {
  const [source, target] = [draft.node(from)!, draft.node(to)!]
  return html`
    <h3>🔗 这条连线</h3>
    <div class="hint">${ICON[source.kind]} ${verbatim(titleOf(source))}的「${PORT_TEXT[fromPort || 'out']}」→ ${verbatim(titleOf(target))}</div>
    <div>${button('unlink', '删除这条连线', 'small danger')}</div>`
}

function sideHtml(draft: Draft): Markup {
  const node = draft.selectedNode
  const edge = draft.edges.find(each => each === draft.selected)
  // With the id, each node gets fields of its own, and the same node keeps them.
  return html`<div class="stack" data-id="${node?.id}">${node ? nodeSide(node, draft) : edge ? edgeSide(edge, draft) : GUIDE}</div>`
}

export function renderSide(panel: HTMLElement, draft: Draft): void {
  if ($('[data-id]', panel)?.dataset.id !== (draft.selectedNode?.id ?? '')) panel.scrollTop = 0
  redraw(panel, sideHtml(draft))
  // A text area that was typed in keeps its text, also when a row has gone and it now stands for the next one.
  for (const area of $$<HTMLTextAreaElement>('textarea', panel)) {
    if (area.value !== area.defaultValue) area.value = area.defaultValue
  }
}
