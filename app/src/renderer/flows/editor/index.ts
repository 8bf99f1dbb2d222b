/**
 * The dialog in which a flow is drawn. `Draft` is the flow as it stands in the editor; the canvas and the panel beside
 * it change it and have both drawn anew, and the run area below runs it once it is saved.
 */
import { $, pressed } from '../../../drawing/dom'
import { html, verbatim } from '../../../drawing/html'
import {
  countKinds,
  DESC_MAX,
  type FlowDefinition,
  KIND_LABEL,
  KINDS,
  NAME_MAX,
  type NodeKind,
  oneOf,
} from '../../../shared/flows'
import type { FormOf } from '../../../shared/form'
import { answerOf } from '../../common/answers'
import { API } from '../../common/api'
import { button } from '../../common/controls'
import { say } from '../../common/say'
import { type EditorOptions, ICON, kindsText, tellEdited, unlessMovedOn } from '../parts'
import { mayLeaveRun } from '../running'
import { Canvas } from './canvas'
import { type CutText, cutTexts } from './cut-texts'
import { Draft } from './draft'
import { watchPanel } from './panel'
import { renderSide } from './panel-view'
import { firstWords, openRunPanel } from './run-area'

/**
 * Each button that adds a node carries its kind as the action, which the click handler in
 * `watchEditor` looks up in `KINDS`. The stage and the side panel start empty and are filled by
 * `drawAll`.
 */
const body = ({ name = '', desc = '' }, notices: readonly string[]) => html`
  <div class="flow-editor">
    <div class="flow-top">
      <input class="input" name="flow-name" value="${name}" maxlength="${NAME_MAX}"
        placeholder="${say('编排名称（例如：逐章评审并出汇总）')}">
      <input class="input" name="flow-desc" value="${desc}" maxlength="${DESC_MAX}"
        placeholder="${say('编排说明（给 Agent 看：这条流程干什么）')}">
      <span class="hint flow-counts"></span>
    </div>
    <div class="row">
      <span class="hint">加节点：</span>
      ${KINDS.map(kind => button(kind, `${ICON[kind]} ${KIND_LABEL[kind]}`, 'small'))}
      <span class="hint push">拖节点移动 · 从右侧圆点拖到另一个节点＝连线 · 点连线可删除</span>
    </div>
    <div class="flow-main">
      <div class="flow-canvas">
        <div class="flow-stage" tabindex="-1"><div class="flow-edges"></div><div class="flow-cards"></div></div>
      </div>
      <div class="flow-side"></div>
    </div>
    <div class="stack flow-run">${firstWords(notices)}</div>
  </div>`

const foot = () => html`
  ${button('try', '🧪 试跑一次')}
  ${button('go', '✅ 就这样执行')}
  <button type="button" class="btn push" data-close>取消</button>
  ${button('save', '保存编排', 'main')}`

const UNREADABLE = '编排读取失败'

/** A new flow has no id, and isn't stored. */
async function load(flowId: string) {
  // The three requests run side by side. Without an id nothing is read, and `read` stays
  // undefined, which doesn't count as a failure.
  const [tools, models, read] = await Promise.all([
    answerOf(API.toolList(), ''),
    answerOf(API.modelList(), ''),
    flowId ? answerOf(API.flowGet(flowId), UNREADABLE) : undefined,
  ])
  // A tool or model list that can't be read doesn't keep the editor from opening: the tools are
  // then empty and the models undefined.
  const usable = tools.ok ? tools.value.filter(tool => tool.usable) : []
  const draft = new Draft(flowId, usable, models.ok ? models.value : undefined)
  const stored = read?.ok ? read.value : null
  // A request that fails gives its own message, and one that succeeds without a flow gives
  // `UNREADABLE`. For a new flow or one that was read, this is falsy.
  return { draft, stored, failure: read && !stored && (read.ok ? UNREADABLE : read.message) }
}

export async function openEdit(flowId: string, onSaved?: () => unknown, options: EditorOptions = {}): Promise<void> {
  const loaded = await unlessMovedOn(load(flowId))
  if (!loaded) return
  const { draft, stored, failure } = loaded
  if (failure) return window.toast(failure, 'error')
  const flow = stored ?? options.draft
  if (flow) draft.load(flow)
  // Taken after `load`, which fills in positions, inputs and links; compared with the raw flow, a
  // dialog just opened could count as changed. A draft from `options` skips this, so it differs
  // from the empty graph and counts as unsaved.
  if (stored) draft.saved = draft.graph
  const title = stored ? html`🧩 编排画布：${verbatim(stored.name)}` : '🧩 新建工具编排（画布）'
  const mask = window.openModal(window.modalShell(title, body(flow ?? {}, options.notice ?? []), foot()), {
    // The id is read when the dialog is about to close, since the first save of a new flow sets it
    // only later.
    mayClose: () => mayLeaveRun(draft.id),
  })
  watchEditor(mask, draft, onSaved)
}

/**
 * Answers false, so that `send` can tell the reason and give up in one statement.
 */
function refuse(...news: Parameters<typeof window.toast>): false {
  window.toast(...news)
  return false
}

function tellCut({ label, kept }: CutText): void {
  const news = html`步骤「${verbatim(label)}」里有一处内容太长，只存下了前 ${kept} 个字，请精简后再保存`
  window.toast(news, 'error', 9000)
}

function watchEditor(mask: HTMLElement, draft: Draft, onSaved?: () => unknown): void {
  // `drawAll` uses `canvas`, so it must not run before this assignment is done. The first call is
  // at the end of `watchEditor`.
  const canvas = new Canvas($('.flow-stage', mask), draft, drawAll)
  let saving = Promise.resolve(false)

  function drawAll(): void {
    const { nodes, edges } = draft
    const kinds = kindsText(countKinds(nodes), '个 AI') || '空'
    $('.flow-counts', mask).textContent = `${nodes.length} 个节点（${kinds}）· ${edges.length} 条连线`
    canvas.renderCanvas()
    renderSide($('.flow-side', mask), draft)
    noteChanges()
  }

  /** A field of the panel is gone as soon as another card is chosen, and what was typed there is not. */
  function noteChanges(): void {
    // The whole graph is compared as JSON, so moving a card back to its old place makes the draft
    // unchanged again. Name and description aren't part of the graph, so only the marks within
    // `.flow-main` are dropped here.
    if (draft.graph === draft.saved) window.forgetEdits($('.flow-main', mask))
    else window.noteEdit($('.flow-stage', mask))
  }

  function addNode(kind: NodeKind): void {
    // `Draft` takes the first tool for a new tool node without checking that there is one.
    if (kind === 'tool' && draft.tools.length === 0) {
      window.toast('还没有可用的工具：先到「🔧 工具列表」新建工具，再回来编排', 'warn', 7000)
      return
    }
    draft.addNode(kind)
    drawAll()
    // Adding has selected the new node, and its card exists only once all is drawn, so this comes
    // last.
    canvas.reveal(draft.selectedNode!)
  }

  // The nodes are cloned because `send` compares them with the answer after waiting, and the user
  // may go on editing meanwhile. An empty id is left out, as the flow isn't stored yet.
  function entered() {
    const typed = (field: string) => $<HTMLInputElement>(`[name=flow-${field}]`, mask).value.trim()
    const { id, edges, entryId, note } = draft
    return {
      ...(id && { id }),
      name: typed('name'),
      desc: typed('desc'),
      nodes: structuredClone(draft.nodes),
      edges,
      entryId,
      note,
    } satisfies FormOf<FlowDefinition, 'id'>
  }

  /** Answers whether all of it is stored. */
  async function send(): Promise<boolean> {
    const definition = entered()
    const { name, nodes } = definition
    if (!name) return refuse('请先填编排名称', 'warn')
    if (nodes.length === 0) return refuse('至少要放 1 个节点', 'warn')
    // Remembered before the wait: what is changed while the request runs then still differs from
    // `draft.saved` and is marked again by `noteChanges`.
    const sent = draft.graph
    const answer = await answerOf(API.flowSave(definition), '保存失败')
    if (!answer.ok) return refuse(answer.message, 'error', 9000)
    // Set before the check for cut texts, so that the next save names the same flow even if this
    // one was incomplete.
    draft.id = answer.value.id
    // Only the first cut text is told. `draft.saved` then stays as it was and the answer is false,
    // so the draft still counts as changed and no run starts. `onSaved` is called all the same,
    // because something was stored.
    const [cut] = cutTexts(nodes, answer.value.nodes)
    if (cut) tellCut(cut)
    else {
      draft.saved = sent
      window.forgetEdits(mask)
      noteChanges()
      window.toast('✅ 编排已保存', 'success')
      tellEdited(answer.value.editedSkills)
    }
    onSaved?.()
    return !cut
  }

  /** One after the other: a second press must know the id that the first has brought. */
  function save(): Promise<boolean> {
    saving = saving.then(send)
    return saving
  }

  watchPanel($('.flow-side', mask), draft, drawAll)
  mask.addEventListener('click', async event => {
    const { action } = pressed(event)
    const kind = oneOf(KINDS, action)
    if (kind) addNode(kind)
    if (action === 'save') await save()
    // A run starts only when everything was stored, and only if the dialog wasn't closed during
    // the save.
    if ((action === 'try' || action === 'go') && (await save()) && mask.isConnected) {
      await openRunPanel($('.flow-run', mask), draft, drawAll, action === 'go')
    }
  })
  drawAll()
}
