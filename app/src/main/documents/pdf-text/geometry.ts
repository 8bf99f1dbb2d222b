/** Where something stands on a page. */
export interface Box {
  left: number
  right: number
  bottom: number
  top: number
}

/** What is no sign of the file, but room between two. */
export const GAP = ''

/** A line break and a gap have the box of what stands before them. */
export interface Sign extends Box {
  text: string
}

export type Point = readonly [x: number, y: number]
export type Matrix = readonly number[]

export function boxOf(points: readonly Point[]): Box {
  const box = { left: Infinity, right: -Infinity, bottom: Infinity, top: -Infinity }
  for (const [x, y] of points) {
    box.left = Math.min(box.left, x)
    box.right = Math.max(box.right, x)
    box.bottom = Math.min(box.bottom, y)
    box.top = Math.max(box.top, y)
  }
  return box
}

export const moved = ([x, y]: Point, [a = 1, b = 0, c = 0, d = 1, e = 0, f = 0]: Matrix): Point => [
  a * x + c * y + e,
  b * x + d * y + f,
]

/** First the one, then the other. */
export function product([a = 1, b = 0, c = 0, d = 1, e = 0, f = 0]: Matrix, outer: Matrix): Matrix {
  const [oa = 1, ob = 0, oc = 0, od = 1] = outer
  return [a * oa + b * oc, a * ob + b * od, c * oa + d * oc, c * ob + d * od, ...moved([e, f], outer)]
}

/** To how it is read. The quarters count with the clock. */
export function turned({ left, right, bottom, top }: Box, quarters: number): Box {
  if (quarters === 1) return { left: -top, right: -bottom, bottom: left, top: right }
  if (quarters === 2) return { left: -right, right: -left, bottom: -top, top: -bottom }
  return quarters === 3 ? { left: bottom, right: top, bottom: -right, top: -left } : { left, right, bottom, top }
}
