/** A graph that has been laid out, and how it is painted. Sizes are in pixels of the page, not of the screen. */
import type { EntityView } from '../../../../shared/knowledge/triples'
import { shortened } from '../../../common/format'
import { colorOf } from '../parts'
import { layout, type Point, separate } from './layout'

export type GraphNode = EntityView & Point

export interface Picture {
  nodes: GraphNode[]
  links: { from: GraphNode; to: GraphNode; p: string }[]
  scale: number
  /** Where on the canvas the layout's origin lies. */
  origin: Point
  /** How large discs are when the whole graph fits the canvas, and at which scale it does. */
  discs: number
  fitted: number
  selected?: GraphNode
  /** The node below the pointer. */
  pointed?: GraphNode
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
  const view = spread(canvas, graph.nodes, points)
  const nodes = graph.nodes.map((node, index) => ({ ...node, ...points[index]! }))
  const links = joined.map(({ from, to, p }) => ({ from: nodes[from]!, to: nodes[to]!, p }))
  return { nodes, links, ...view }
}

/** The part of the canvas that discs may cover, so that links and names can be seen between them. */
const MOST_COVERED = 0.14
const MARGIN = 90
/** About what the legend takes of the lower left corner. */
const LEGEND = { width: 320, height: 56 }

/** Fits the points into the canvas, in each direction by itself, and gives every disc its own place. */
function spread(canvas: HTMLCanvasElement, nodes: EntityView[], points: Point[]) {
  const { width, height } = canvasSize(canvas)
  const box = { width: width - MARGIN, height: height - MARGIN }
  const span = (values: number[]) => Math.max(60, Math.max(...values) - Math.min(...values))
  const scaleX = Math.min(box.width / span(points.map(({ x }) => x)), 1.8)
  const scaleY = Math.min(box.height / span(points.map(({ y }) => y)), 1.8)
  const scale = Math.min(scaleX, scaleY)
  const covered = nodes.reduce((sum, node) => sum + Math.PI * (fullRadius(node) + 3) ** 2, 0)
  const discs = Math.min(1, Math.sqrt((MOST_COVERED * box.width * box.height) / Math.max(1, covered)))
  const [x, y] = [evenly(points.map(({ x }) => x * scaleX)), evenly(points.map(({ y }) => y * scaleY))]
  const places = points.map((_, index) => ({ x: x[index]!, y: y[index]! }))
  separate(
    places,
    nodes.map(node => fullRadius(node) * discs),
    { width: width - 24, height: height - 40 },
    LEGEND,
  )
  for (const [index, { x, y }] of places.entries()) Object.assign(points[index]!, { x: x / scale, y: y / scale })
  return { scale, fitted: scale, discs, origin: { x: width / 2, y: height / 2 } }
}

/** A crowd round the middle takes room from the empty edges: the more points, the more their order counts. */
function evenly(values: number[]): number[] {
  const order = values.map((_, index) => index).sort((a, b) => values[a]! - values[b]!)
  const [low, high] = [Math.min(...values), Math.max(...values)]
  const share = Math.min(0.75, values.length / 300)
  const even = new Map(order.map((index, rank) => [index, low + ((high - low) * (rank + 0.5)) / values.length]))
  return values.map((value, index) => value * (1 - share) + even.get(index)! * share)
}

export const toScreen = ({ scale, origin }: Picture, { x, y }: Point): Point => ({
  x: x * scale + origin.x,
  y: y * scale + origin.y,
})

const fullRadius = ({ degree }: EntityView): number => 7 + Math.min(13, 1.4 * degree)

/** Zoomed out, discs shrink with the rest, or they would lie over each other. Zoomed in, they grow to their full size. */
export const radiusOf = ({ discs, scale, fitted }: Picture, node: GraphNode): number =>
  fullRadius(node) * Math.min(1, (discs * scale) / fitted)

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
  drawNames(pen, picture, { width, height })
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
  const radius = radiusOf(picture, node)
  const isChosen = node === picture.selected
  pen.beginPath()
  pen.arc(x, y, radius, 0, 2 * Math.PI)
  pen.fillStyle = `${colorOf(node.type)}eb`
  pen.fill()
  pen.strokeStyle = isChosen ? '#ffffff' : COLORS.ground
  pen.lineWidth = isChosen ? 3 : 1.4
  pen.stroke()
}

interface Box {
  left: number
  right: number
  top: number
  bottom: number
}

const LINE_HEIGHT = 15

const meet = (a: Box, b: Box): boolean => a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom

/** The best connected nodes first, each where its name hides neither a disc nor another name. */
function drawNames(pen: CanvasRenderingContext2D, picture: Picture, canvas: { width: number; height: number }): void {
  const { nodes, selected, pointed } = picture
  const boxes = new Map(
    nodes.map(node => {
      const { x, y } = toScreen(picture, node)
      const radius = radiusOf(picture, node)
      return [node, { left: x - radius, right: x + radius, top: y - radius, bottom: y + radius }]
    }),
  )
  const discs = [...boxes.values()]
  const names: Box[] = [{ left: 0, right: LEGEND.width, top: canvas.height - LEGEND.height, bottom: canvas.height }]
  const isWanted = (node: GraphNode) => Number(node === pointed) * 2 + Number(node === selected)
  // A rim in the colour of the ground keeps a name readable above lines and their words.
  Object.assign(pen, { strokeStyle: COLORS.ground, lineWidth: 3, lineJoin: 'round', textBaseline: 'top' })
  for (const node of nodes.toSorted((a, b) => isWanted(b) - isWanted(a) || b.degree - a.degree)) {
    const disc = boxes.get(node)!
    const isChosen = isWanted(node) > 0
    const text = shortened(node.name, isChosen ? 40 : 12)
    pen.font = `${isChosen ? 'bold ' : ''}12px ${FONT}`
    const width = pen.measureText(text).width
    const [x, y] = [(disc.left + disc.right) / 2, (disc.top + disc.bottom) / 2]
    const boxAt = (left: number, top: number): Box => ({ left, right: left + width, top, bottom: top + LINE_HEIGHT })
    const places = [
      boxAt(x - width / 2, disc.bottom + 3),
      boxAt(disc.right + 4, y - LINE_HEIGHT / 2),
      boxAt(disc.left - 4 - width, y - LINE_HEIGHT / 2),
      boxAt(x - width / 2, disc.top - LINE_HEIGHT - 1),
    ]
    const isFree = (box: Box) =>
      box.left >= 0 && box.right <= canvas.width && ![...names, ...discs].some(other => meet(other, box))
    // What the user asks for is shown in any case, and within the canvas.
    const inSight = boxAt(Math.max(0, Math.min(canvas.width - width, x - width / 2)), disc.bottom + 3)
    const box = places.find(isFree) ?? (isChosen ? inSight : undefined)
    if (!box) continue
    names.push(box)
    pen.fillStyle = COLORS.name
    pen.strokeText(text, box.left + width / 2, box.top)
    pen.fillText(text, box.left + width / 2, box.top)
  }
}
