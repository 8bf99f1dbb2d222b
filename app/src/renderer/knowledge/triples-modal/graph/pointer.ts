/** The wheel zooms, a drag moves a node or the whole picture, and a click selects. */
import type { Point } from './layout'
import { draw, type GraphNode, type Picture, radiusOf, toScreen } from './picture'

const ZOOM_STEP = 1.12

function nodeAt(picture: Picture, pointer: Point): GraphNode | undefined {
  // Compared in page pixels, as toScreen and radiusOf give them, so the 2 pixels of grace stay the
  // same at every zoom.
  return picture.nodes.find(node => {
    const { x, y } = toScreen(picture, node)
    return Math.hypot(x - pointer.x, y - pointer.y) <= radiusOf(picture, node) + 2
  })
}

export function bindCanvas(
  canvas: HTMLCanvasElement,
  shown: () => Picture | undefined,
  onSelect: (node: GraphNode) => unknown,
): void {
  const pointerOf = ({ clientX, clientY }: MouseEvent): Point => {
    const { left, top } = canvas.getBoundingClientRect()
    return { x: clientX - left, y: clientY - top }
  }

  function zoom(event: WheelEvent): void {
    event.preventDefault()
    const picture = shown()
    if (!picture) return
    const { x, y } = pointerOf(event)
    const scale = Math.min(4, Math.max(0.15, picture.scale * (event.deltaY < 0 ? ZOOM_STEP : 1 / ZOOM_STEP)))
    // Taken from the clamped scale, so at either limit it is 1 and the origin stays. Otherwise the
    // spot below the pointer holds still: pointer at 300, origin at 200 and growth 1.12 give a new
    // origin of 188.
    const growth = scale / picture.scale
    picture.origin = { x: x - (x - picture.origin.x) * growth, y: y - (y - picture.origin.y) * growth }
    picture.scale = scale
    draw(canvas, picture)
  }

  function press(event: MouseEvent): void {
    const picture = shown()
    if (!picture || event.button !== 0) return
    // Or a drag that leaves the canvas would select the text around it.
    event.preventDefault()
    let last = pointerOf(event)
    let hasMoved = false
    const node = nodeAt(picture, last)
    const move = (event: MouseEvent) => {
      const { x, y } = pointerOf(event)
      // A mousemove without a change of place must not turn a click into a drag.
      if (x === last.x && y === last.y) return
      // Read anew each time, as the wheel may zoom during a drag.
      const { origin, scale } = picture
      // Back from page pixels to layout units. Links hold the same node objects, so their ends
      // follow.
      if (node) Object.assign(node, { x: (x - origin.x) / scale, y: (y - origin.y) / scale })
      else picture.origin = { x: origin.x + x - last.x, y: origin.y + y - last.y }
      last = { x, y }
      hasMoved = true
      draw(canvas, shown())
    }
    const release = () => {
      window.removeEventListener('mousemove', move)
      canvas.classList.remove('dragging')
      // Only a press on a node without movement selects, and only while the same picture is shown.
      if (!node || hasMoved || picture !== shown()) return
      picture.selected = node
      draw(canvas, picture)
      onSelect(node)
    }
    canvas.classList.add('dragging')
    // On the window, so that a drag goes on outside the canvas.
    window.addEventListener('mousemove', move)
    window.addEventListener('mouseup', release, { once: true })
  }

  /** Names that found no room show on demand. */
  function point(event: MouseEvent): void {
    const picture = shown()
    // With a button held, the former node stays pointed, so a drag does not switch names on its
    // way.
    const pointed = picture && event.buttons === 0 ? nodeAt(picture, pointerOf(event)) : picture?.pointed
    if (!picture || pointed === picture.pointed) return
    picture.pointed = pointed
    draw(canvas, picture)
  }

  canvas.addEventListener('mousemove', point)
  // In a passive listener, preventDefault could not stop the page from scrolling.
  canvas.addEventListener('wheel', zoom, { passive: false })
  canvas.addEventListener('mousedown', press)
}
