/** A graph that has been laid out, and how it is painted. Sizes are in pixels of the page, not of the screen. */
import type { EntityView } from '../../../../shared/knowledge/triples'
import { colorOf } from '../parts'
import { layout, type Point } from './layout'

export type GraphNode = EntityView & Point

export interface Picture {
  nodes: GraphNode[]
  links: { from: GraphNode; to: GraphNode; p: string }[]
  scale: number
  /** Where on the canvas the layout's origin lies. */
  origin: Point
  selected?: GraphNode
}

const COLORS = { ground: '#141b2d', link: '#94a3b880', chosenLink: '#7dd3fcf2', predicate: '#b6c2d6', name: '#eef2f8' }
const FONT = '"Microsoft YaHei UI", "PingFang SC", "Noto Sans CJK SC", system-ui, sans-serif'

function canvasSize(canvas: HTMLCanvasElement) {
  return { width: Math.max(320, canvas.clientWidth || 900), height: Math.max(240, canvas.clientHeight || 460) }
}

/** Laid out, and fitted into the canvas. */
export function pictureOf(
  canvas: HTMLCanvasElement,
  graph: { nodes: EntityView[]; links: { s: string; p: string; t?: string; o?: string }[] },
): Picture {
  const places = new Map(graph.nodes.map(({ id }, index) => [id, index]))
  const joined = graph.links.flatMap(({ s, p, t, o }) => {
    const [from, to] = [places.get(s), places.get(t ?? o ?? '')]
    return from === undefined || to === undefined ? [] : [{ from, to, p }]
  })
  const points = layout(
    graph.nodes.length,
    joined.map(({ from, to }) => [from, to]),
  )
  const nodes = graph.nodes.map((node, index) => ({ ...node, ...points[index]! }))
  const links = joined.map(({ from, to, p }) => ({ from: nodes[from]!, to: nodes[to]!, p }))
  return { nodes, links, ...fitView(canvas, nodes) }
}

function fitView(canvas: HTMLCanvasElement, nodes: Point[]): Pick<Picture, 'scale' | 'origin'> {
  const { width, height } = canvasSize(canvas)
  const span = (values: number[]) => Math.max(60, Math.max(...values) - Math.min(...values))
  const fitting = Math.min((width - 90) / span(nodes.map(({ x }) => x)), (height - 90) / span(nodes.map(({ y }) => y)))
  return { scale: Math.max(0.25, Math.min(fitting, 1.8)), origin: { x: width / 2, y: height / 2 } }
}

export const toScreen = ({ scale, origin }: Picture, { x, y }: Point): Point => ({
  x: x * scale + origin.x,
  y: y * scale + origin.y,
})

export const radiusOf = ({ degree }: GraphNode): number => 7 + Math.min(13, 1.4 * degree)

export function draw(canvas: HTMLCanvasElement, picture?: Picture): void {
  const { width, height } = canvasSize(canvas)
  const ratio = devicePixelRatio || 1
  const buffer = { width: Math.round(width * ratio), height: Math.round(height * ratio) }
  if (canvas.width !== buffer.width || canvas.height !== buffer.height) Object.assign(canvas, buffer)
  const pen = canvas.getContext('2d')!
  pen.setTransform(ratio, 0, 0, ratio, 0, 0)
  pen.fillStyle = COLORS.ground
  pen.fillRect(0, 0, width + 1, height + 1)
  pen.textAlign = 'center'
  if (!picture) return
  drawLinks(pen, picture)
  for (const node of picture.nodes) drawNode(pen, picture, node)
}

function drawLinks(pen: CanvasRenderingContext2D, picture: Picture): void {
  const { links, selected, scale } = picture
  for (const link of links) {
    const isChosen = link.from === selected || link.to === selected
    const [from, to] = [toScreen(picture, link.from), toScreen(picture, link.to)]
    pen.strokeStyle = isChosen ? COLORS.chosenLink : COLORS.link
    pen.lineWidth = isChosen ? 2 : 1
    pen.beginPath()
    pen.moveTo(from.x, from.y)
    pen.lineTo(to.x, to.y)
    pen.stroke()
  }
  if (links.length > 90 || scale < 0.65) return
  Object.assign(pen, { font: `10px ${FONT}`, fillStyle: COLORS.predicate, textBaseline: 'alphabetic' })
  for (const { from, to, p } of links) {
    const { x, y } = toScreen(picture, { x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 })
    if (p) pen.fillText(p.slice(0, 10), x, y - 3)
  }
}

function drawNode(pen: CanvasRenderingContext2D, picture: Picture, node: GraphNode): void {
  const { x, y } = toScreen(picture, node)
  const radius = radiusOf(node)
  const isChosen = node === picture.selected
  pen.beginPath()
  pen.arc(x, y, radius, 0, 2 * Math.PI)
  pen.fillStyle = `${colorOf(node.type)}eb`
  pen.fill()
  pen.strokeStyle = isChosen ? '#ffffff' : COLORS.ground
  pen.lineWidth = isChosen ? 3 : 1.4
  pen.stroke()
  if (picture.scale < 0.5 && !isChosen) return
  Object.assign(pen, { font: `${isChosen ? 'bold ' : ''}12px ${FONT}`, fillStyle: COLORS.name, textBaseline: 'top' })
  // A rim in the colour of the ground keeps the name readable above lines and their words.
  Object.assign(pen, { strokeStyle: COLORS.ground, lineWidth: 3, lineJoin: 'round' })
  const label = [node.name.slice(0, 12), x, y + radius + 3] as const
  pen.strokeText(...label)
  pen.fillText(...label)
}
