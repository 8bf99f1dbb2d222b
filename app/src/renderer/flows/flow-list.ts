/** What the tools dialog's second tab shows. */
import { type FlowView, KINDS, TOOL_GONE } from '../../shared/flows'
import { inOrder } from '../../shared/flows/links'
import { actsOn, button, html, type Markup, say, verbatim } from '../common'
import { ICON } from './parts'

const EXAMPLE =
  '例：PDF解析Tool → 输出章节文本；Tavrin检索Tool → 输出评审三元组要点；两个结果一起送进 LLM推理节点 出评审意见；最后变量追加存入快照'

/**
 * The model picker starts empty and the list shows a waiting text; `watchFlowsTab` fills both. The
 * status span takes the messages of the planner.
 */
export const flowsPanel = (): Markup => html`
  <div class="hint">把「调工具 / 变量组装 / 条件分支 / 循环 / AI 推理」这些节点拖到画布上，一个接一个连成一条流程：循环负责逐章、逐条重复，分支按判断结果分路，AI 推理让大模型判断或写内容。每个工具节点都能设定参数从哪来（用户输入、固定值、上游结果、文件路径、变量）、结果存到哪去（变量、文件）。跑通的编排可以一键封装成技能，在「技能项」里交给 Agent 使用。</div>
  <div class="row">${button('new', '➕ 新建编排', 'main plus')}${button('reload', '🔄 刷新列表')}</div>
  <div class="notice stack flow-planner">
    <b>✨ 说一句话（或按步骤写），自动生成编排</b>
    <div>把要做的事写成一句话或编号提纲，点「🚀 发送」：平台会识别要用的工具，把节点和连线画到画布上，并填好每个节点的参数。你只需在画布上改掉不对的地方；都没问题就点「✅ 就这样执行」。</div>
    <textarea class="input" rows="4" placeholder="${say(EXAMPLE)}"></textarea>
    <div class="row">
      <select class="input" aria-label="${say('大模型')}"></select>
      ${button('plan', '🚀 发送')}
      <span class="grow" role="status"></span>
    </div>
  </div>
  <div class="list flow-list"><div class="empty">正在加载…</div></div>`

export const NO_FLOWS =
  '还没有编排：点「➕ 新建编排」进画布，先放一个工具节点，再放「循环 / AI 推理 / 条件分支」，从节点右侧圆点拖线连起来即可（例如：读清单 → 循环每章 → 让 AI 评审 → 把结果写文件）'

/**
 * Empty strings for `hover` and `kind` leave a plain tag without a tooltip text or an extra class.
 */
const tag = (text: string, hover = '', kind = '') =>
  html`<span class="tag ${kind}" title="${say(hover)}">${text}</span>`

/**
 * Joins the names of the steps in running order, not in the order they are stored. The names of
 * tools belong to the user and stay as they are; the other names are the program's own words and
 * go through `say`.
 */
function orderOf(flow: FlowView): Markup | string {
  const names = inOrder(flow).map(node => {
    // `toolNames` runs parallel to `flow.nodes`, so the place in the stored list counts, not the
    // place in the sorted one. If nodes a, b run as b, a, the first name shown is `toolNames[1]`.
    // The lookup goes by identity, so `inOrder` has to hand back the same node objects.
    const name = flow.toolNames[flow.nodes.indexOf(node)] ?? ''
    // The mark for a deleted tool stands in the place of a tool's name but is also the program's
    // own wording.
    return node.kind !== 'tool' || name === TOOL_GONE ? say(name) : name
  })
  // A flow without nodes joins to an empty text and shows a dash.
  return verbatim(names.join(' → ') || '—')
}

/** A run whose page was loaded anew is seen and ended here. */
export const flowRow = (flow: FlowView, isRunning: boolean): Markup => html`
  <div class="card" ${actsOn(flow.id, flow.name)}>
    <div class="card-title">
      ${verbatim(flow.name)}
      ${tag(`${flow.nodeCount} 个节点`)}
      ${flow.version >= 2 && tag('🧩 画布', '画布编排：有连线/分支/循环')}
      ${KINDS.map(kind => flow.kinds[kind] > 0 && tag(`${ICON[kind]} ${flow.kinds[kind]}`))}
      ${isRunning && tag('正在运行')}
      ${flow.skillName && tag('已封装技能')}
      ${flow.missingTools > 0 && tag(`${flow.missingTools} 个工具已删除`, '有节点用的工具已被删除，这条编排跑不通', 'warn')}
    </div>
    <div class="card-text">${flow.desc ? verbatim(flow.desc) : '（没写说明）'}</div>
    <div class="card-text">顺序：${orderOf(flow)}｜已运行 ${Number(flow.runs) || 0} 次</div>
    <div class="row">
      ${button('test', '🧪 测试', 'small')}
      ${button('edit', '✏️ 画布编辑', 'small')}
      ${button('export', '📦 封装成技能', 'small')}
      ${isRunning && button('stop', '■ 停止运行', 'small')}
      ${button('remove', '删除', 'small danger')}
    </div>
  </div>`
