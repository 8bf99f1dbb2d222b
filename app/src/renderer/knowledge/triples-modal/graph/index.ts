/** The tab that draws a base as a graph. The picture is for reading and for documents; it changes no data. */

import { $ } from '../../../../drawing/dom'
import { html, type Markup, setMarkup, verbatim } from '../../../../drawing/html'
import { API } from '../../../common/api'
import { button } from '../../../common/controls'
import { say } from '../../../common/say'
import { colorOf, control, entityHead, onEnter, onPress, relationLine, typeName } from '../parts'
import { answerOf, complain, confirmDone, currentKb, type Pane, storeSays, UI, whileCurrent } from '../state'
import { openPathDialog } from './path-dialog'
import { draw, type GraphNode, type Picture, pictureOf } from './picture'
import { bindCanvas } from './pointer'

const HOW_TO = '拖动节点可调整位置 · 滚轮缩放 · 点击节点查看它的邻居'
const BEGIN = '点「生成图谱」开始'

/** Outlives the dialog, but no change of the base. */
let drawn: { picture: Picture; legend: Markup; kbChanges: number } | undefined

/**
 * A drawing counts only while `UI.kbChanges` has the number it was made with. Whatever raises that
 * number makes the picture stale without having to know about this module, so read `drawn` through
 * here.
 */
const shown = () => (drawn?.kbChanges === UI.kbChanges ? drawn : undefined)

const view = () => html`
  <div class="with-button">
    <input class="input" name="focus" placeholder="${say('以某个实体为中心（留空=按关系热度取最核心的实体）')}">
    <select class="input tv-short" name="depth" aria-label="${say('最多几跳')}">
      ${[1, 2, 3].map(depth => html`<option value="${depth}" ${depth === 2 && 'selected'}>${depth} 跳</option>`)}
    </select>
    ${button('load', '生成图谱', 'main')}${button('path', '路径推理')}${button('png', '导出 PNG')}${button('pdf', '导出 PDF')}
  </div>
  <div class="tv-graph blank"><canvas></canvas><div class="tv-legend">${HOW_TO}</div></div>
  <div class="notice stack scrolling tv-neighbors">${BEGIN}</div>`

/**
 * Nodes without a type share one entry, and only the first 8 types are listed, in the order in
 * which they occur. Types A, none and A give two entries, while the count still says 3 entities.
 */
function legendOf(nodes: { type: string }[], linkCount: number): Markup {
  const types = [...new Set(nodes.map(({ type }) => type || ''))].slice(0, 8)
  const entry = (type: string) =>
    html`<span class="tv-dot clip" style="--type: ${colorOf(type)}">${typeName(type)}</span>`
  return html`<div>${nodes.length} 个实体 · ${linkCount} 条关系</div><div class="row" translate="no">${types.map(entry)}</div>`
}

export function graphPane(pane: HTMLElement): Pane & { loadAround(entityName: string): Promise<void> } {
  setMarkup(pane, view())
  const canvas = $<HTMLCanvasElement>('canvas', pane)
  const board = $('.tv-graph', pane)
  const focus = control('focus', pane)
  const details = $('.tv-neighbors', pane)
  const tell = (content: string | Markup) => setMarkup(details, html`${content}`)

  // Picture, blank state and legend all come from `shown()`, so a stale drawing disappears from
  // all three together.
  function paint(): void {
    draw(canvas, shown()?.picture)
    board.classList.toggle('blank', !shown())
    setMarkup($('.tv-legend', pane), shown()?.legend ?? html`${HOW_TO}`)
  }

  // The field is read only when no argument is given. An empty string is a value of its own and
  // asks for a graph without a centre.
  async function loadGraph(around = focus.value.trim()): Promise<void> {
    const kb = currentKb()
    if (!kb) return tell('请先创建/选择知识库')
    const options = { focus: around, depth: Number(control('depth', pane).value), limit: 300 }
    const graph = await whileCurrent(answerOf(API.tvGraph(kb.id, options)))
    // After a failed call the earlier drawing stays.
    if (!graph) return
    const { nodes, links } = graph
    // An empty graph also clears `drawn`, so that `paint` goes back to the blank board and the
    // hint, and an export is refused.
    if (nodes.length === 0) tell('这个库还没有可画的节点。先加几条三元组吧。')
    drawn =
      nodes.length === 0
        ? undefined
        : { picture: pictureOf(canvas, graph), legend: legendOf(nodes, links.length), kbChanges: UI.kbChanges }
    paint()
  }

  /** In a low window half of the canvas is out of sight, and the wheel above it zooms instead of scrolling. */
  async function loadIntoSight(around?: string): Promise<void> {
    // The wait is needed because `shown()` tells whether there is a picture to scroll to, and that
    // is known only after loading.
    await loadGraph(around)
    if (shown()) board.scrollIntoView({ block: 'nearest', behavior: 'smooth' })
  }

  function loadAround(entityName: string): Promise<void> {
    focus.value = entityName
    // Not by way of the field, which drops the line breaks of a name.
    return loadIntoSight(entityName)
  }

  // Asks for one step around the node, then keeps only the links that start or end at it, as the
  // answer could also hold links between two neighbours. A relation from the node to itself passes
  // both filters and is listed under both.
  async function showNodeNeighbors(node: GraphNode): Promise<void> {
    tell('查询邻居…')
    const answer = await whileCurrent(API.tvNeighbors(UI.kbRef, node.id, { depth: 1 }))
    if (!answer) return
    if (!answer.ok) return tell(storeSays(answer.error.message))
    const out = answer.value.links.filter(({ s }) => s === node.id)
    const incoming = answer.value.links.filter(({ o }) => o === node.id)
    // The last row carries the node's name as `data-id`, not its id, because its button hands that
    // value to `loadAround`, which takes a name.
    tell(html`
      <div class="card-title">${entityHead(node)}</div>
      <div>出边 ${out.length} · 入边 ${incoming.length}</div>
      ${[...out, ...incoming].map(relationLine)}
      <div data-id="${node.name}">${button('around', '以它为中心展开 2 跳', 'small')}</div>`)
    // In most windows the canvas fills what is seen of the dialog.
    details.scrollIntoView({ block: 'nearest', behavior: 'smooth' })
  }

  // Saves the canvas as it stands, including whatever the user has moved. After a change of the
  // base the picture is stale and is refused until it is generated again.
  async function exportGraph(kind: 'png' | 'pdf'): Promise<void> {
    if (!shown()) return complain('先点「生成图谱」')
    const dataUrl = kind === 'pdf' ? canvas.toDataURL('image/jpeg', 0.94) : canvas.toDataURL('image/png')
    const name = `知识图谱-${currentKb()?.name ?? 'tavrin'}`
    // `canvas.width` and `canvas.height` are the pixels of the bitmap, which match the image data;
    // the size on the page can differ from them.
    const saved = await answerOf(API.tvSaveGraph({ kind, dataUrl, width: canvas.width, height: canvas.height, name }))
    if (saved?.ok) confirmDone(html`已导出：${verbatim(saved.file)}`)
  }

  // Gets a function instead of the picture, because `loadGraph` replaces the drawing and a change
  // of the base makes it stale.
  bindCanvas(canvas, () => shown()?.picture, showNodeNeighbors)
  // Also when its tab is shown. A canvas is only stretched, and the pointer would miss what it shows.
  new ResizeObserver(() => canvas.clientWidth > 0 && paint()).observe(canvas)
  onEnter(focus, loadIntoSight)
  onPress(pane, {
    load: () => loadIntoSight(),
    around: loadAround,
    path: () => openPathDialog(pane),
    png: () => exportGraph('png'),
    pdf: () => exportGraph('pdf'),
  })
  // A hidden tab loads nothing. Once the base has changed, `shown()` is empty and `show` fetches
  // the graph when the tab is opened.
  const reload = () => UI.tab === 'graph' && loadGraph()
  return {
    loadAround,
    // A drawing that is still valid is kept, so going to another tab and back doesn't lose the
    // positions of the nodes.
    show: () => shown() ?? loadGraph(),
    reload,
    // The field is cleared before `reload`, because `loadGraph` would otherwise take the old
    // entity as the centre. Painting comes before the loading, so a stale picture is gone while
    // the new one is on its way.
    reset() {
      focus.value = ''
      tell(BEGIN)
      paint()
      return reload()
    },
  }
}
