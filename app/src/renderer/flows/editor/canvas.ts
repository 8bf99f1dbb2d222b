/** The stage: cards that are dragged, and the lines between them. */
import { $, $$, pressed } from '../../../drawing/dom'
import { html } from '../../../drawing/html'
import type { FlowEdge, FlowNode, Port } from '../../../shared/flows'
import { redraw } from '../../common/redraw'
import { cardOf, EMPTY_CANVAS } from './cards'
import type { Draft } from './draft'

/**
 * Draws a flow's cards and lines on the stage and turns presses of mouse and keys into changes of
 * the draft. The draft holds nodes, edges and the selection; a gesture changes it first, and the
 * picture follows. Cards have to be drawn before lines, because the ends of a line are measured at
 * the dots of the cards in the page. A drag moves only its card and that card's lines and leaves
 * the full drawing to the release. Points count from the stage's corner, except the one that a
 * release hands on.
 */
interface Point {
  x: number
  y: number
}

/**
 * A Bézier curve that leaves a to the right and reaches b from the left. From (0, 0) to (200, 100)
 * with 40 and 0.5, dx is 100, which gives "M 0 0 C 100 0, 100 100, 200 100". If the ends are only
 * 20 apart sideways, least keeps dx at 40, so the curve still bends.
 */
function curve(a: Point, b: Point, least: number, share: number): string {
  const dx = Math.max(least, Math.abs(b.x - a.x) * share)
  return `M ${a.x} ${a.y} C ${a.x + dx} ${a.y}, ${b.x - dx} ${b.y}, ${b.x} ${b.y}`
}

export class Canvas {
  /**
   * Set only while a new line is being pulled from a port; _drawEdges draws the loose line from
   * it.
   */
  private _linking: { from: string; port: Port; end: Point } | undefined

  constructor(
    private readonly _stage: HTMLElement,
    private readonly _draft: Draft,
    private readonly _drawAll: () => void,
  ) {
    _stage.addEventListener('mousedown', event => this._onPress(event))
    _stage.addEventListener('keydown', event => this._onKey(event))
  }

  renderCanvas(): void {
    const draft = this._draft
    const cards = draft.nodes.map(node => cardOf(node, draft))
    redraw($('.flow-cards', this._stage), cards.length > 0 ? html`${cards}` : EMPTY_CANVAS)
    this._drawEdges()
  }

  reveal({ id }: FlowNode): void {
    this._cardOf(id)?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }

  private _drawEdges(): void {
    const { edges, selected } = this._draft
    // The index in draft.edges becomes the line's data-id, by which _onPress and _moveEdgesOf find
    // it again. A line that can't be drawn gives false but keeps its place, so the other indexes
    // stay right.
    const lines = edges.map((edge, index) => {
      const d = this._lineOf(edge)
      if (!d) return false
      // The second path is wider and can't be seen: nobody hits a line of two pixels.
      return html`<g class="${edge === selected && 'on'}" data-do="edge" data-id="${index}"><path d="${d}"/><path d="${d}"/></g>`
    })
    const link = this._linking
    const start = link && this._outPort(link.from, link.port)
    const loose = start && html`<path class="loose" d="${curve(start, link.end, 30, 0.4)}"/>`
    redraw($('.flow-edges', this._stage), html`<svg>${lines}${loose}</svg>`)
  }

  /** While a card is dragged, only its own lines change. */
  private _moveEdgesOf({ id }: FlowNode): void {
    // All curves are measured before the first path is changed, so the browser needn't lay out the
    // page again between the lines.
    const lines = this._draft.edges.map(edge => (edge.from === id || edge.to === id) && this._lineOf(edge))
    for (const [index, d] of lines.entries()) {
      if (d) for (const path of $$(`g[data-id="${index}"] path`, this._stage)) path.setAttribute('d', d)
    }
  }

  /**
   * An edge without a fromPort starts at the port "out". If either end isn't in the page, the
   * result is undefined and the line is left out.
   */
  private _lineOf({ from, fromPort, to }: FlowEdge): string | undefined {
    const [a, b] = [this._outPort(from, fromPort || 'out'), this._centreOf(to, '.flow-in')]
    return a && b && curve(a, b, 40, 0.5)
  }

  private _outPort(id: string, port: Port): Point | undefined {
    return this._centreOf(id, `[data-port="${port}"] .flow-dot`)
  }

  private _cardOf(id: string): HTMLElement | null {
    // An id may contain characters that mean something in a selector, hence the escape.
    return $(`.flow-card[data-id="${CSS.escape(id)}"]`, this._stage)
  }

  private _centreOf(id: string, dot: string): Point | undefined {
    const box = this._cardOf(id)?.querySelector(dot)?.getBoundingClientRect()
    return box && this._onStage({ x: box.x + box.width / 2, y: box.y + box.height / 2 })
  }

  private _onStage({ x, y }: Point): Point {
    // Measured at each call, as the stage may have moved in the window since the last one.
    const { left, top } = this._stage.getBoundingClientRect()
    return { x: x - left, y: y - top }
  }

  private _onPress(event: MouseEvent): void {
    if (event.button !== 0) return
    const draft = this._draft
    const { action, id } = pressed(event)
    const port = (event.target as Element).closest<HTMLElement>('[data-port]')?.dataset.port as Port
    const node = draft.node(id)
    // No text is selected by dragging, and a field of the panel is left while it still belongs to its node.
    event.preventDefault()
    // preventDefault also keeps the browser from moving the focus, so it is moved by hand; the
    // stage needs it for its keys.
    this._stage.focus({ preventScroll: true })
    // Exactly one branch runs. A press on the bare stage finds no node and so ends in the last
    // one, which clears the selection.
    if (action === 'edge') draft.selected = draft.edges[Number(id)]
    else if (node && action === 'remove') draft.removeNode(node)
    else if (node && action === 'link') this._link(node, port, event)
    else draft.selected = node
    // The card was selected just above, so a single press both selects it and starts the drag.
    if (node && action === 'drag') this._drag(node, event)
    this._drawAll()
  }

  private _onKey(event: KeyboardEvent): void {
    const { action, id } = pressed(event)
    const node = this._draft.node(id)
    // Other keys, and presses outside a card, keep their usual effect.
    if (!node || (event.key !== 'Enter' && event.key !== ' ')) return
    // Otherwise the space bar would scroll, and a focused button would be clicked as well.
    event.preventDefault()
    if (action === 'remove') this._draft.removeNode(node)
    else this._draft.selected = node
    this._drawAll()
  }

  private _drag(node: FlowNode, press: MouseEvent): void {
    const start = this._onStage(press)
    // Keeps the card under the pointer at the spot where it was taken. Pressed at (130, 90), a
    // card at (100, 80) has the offset (30, 10); with the pointer at (250, 50) it moves to (220,
    // 40).
    const offset = { x: start.x - node.x, y: start.y - node.y }
    const move = ({ x, y }: Point) => {
      // Cards can't leave the stage at the left or top: with that offset, a pointer at x = 10
      // gives -20, which becomes 0.
      node.x = Math.max(0, Math.round(x - offset.x))
      node.y = Math.max(0, Math.round(y - offset.y))
      // Looked up by id at each move, because the drawing that follows the press may have replaced
      // the element.
      this._cardOf(node.id)?.setAttribute('style', `left: ${node.x}px; top: ${node.y}px`)
      this._moveEdgesOf(node)
    }
    this._follow(move, () => this._drawAll())
  }

  private _link({ id: from }: FlowNode, port: Port, press: MouseEvent): void {
    // The loose end starts at the pointer, so a line can be drawn before the first move.
    const link = { from, port, end: this._onStage(press) }
    this._linking = link
    this._draft.selected = undefined
    this._follow(
      point => {
        link.end = point
        this._drawEdges()
      },
      ({ x, y }) => {
        // elementFromPoint wants window coordinates, which is why the release isn't converted to
        // the stage. Let go beside all cards, the pointer finds no target and no edge is made.
        const to = document.elementFromPoint(x, y)?.closest<HTMLElement>('.flow-card')?.dataset.id
        if (to) this._draft.link(from, port, to)
        // Has to be cleared before the drawing, or the loose line would be painted once more and
        // stay.
        this._linking = undefined
        this._drawAll()
      },
    )
  }

  /** The window is listened to only as long as the button is down, so a closed editor leaves nothing there. */
  private _follow(onMove: (onStage: Point) => void, onRelease?: (inWindow: Point) => void): void {
    const gesture = new AbortController()
    const move = (event: MouseEvent) => onMove(this._onStage(event))
    const release = (event: MouseEvent) => {
      // Ends both listeners before the release is handled, so they are gone even if the handler
      // throws.
      gesture.abort()
      onRelease?.(event)
    }
    addEventListener('mousemove', move, { signal: gesture.signal })
    addEventListener('mouseup', release, { signal: gesture.signal })
  }
}
