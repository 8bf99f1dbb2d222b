/*
 * Squeezes a laid-out tree of 300 nodes, lets separate move the discs in place, then measures each
 * pair of discs and each centre against the box.
 */
import { expect, test } from 'vitest'
import { layout, separate } from './layout'

test('three hundred discs find room on the canvas, none over another or below the legend', () => {
  const points = layout(
    300,
    Array.from({ length: 299 }, (_, index) => [index + 1, Math.floor(index / 4)] as [number, number]),
  ).map(({ x, y }) => ({ x: x / 3, y: y / 5 }))
  // Nodes 0 to 74 are the parents, since Math.floor(298 / 4) is 74; they get the larger discs.
  const radii = points.map((_, index) => (index < 75 ? 9 : 4))
  separate(points, radii, { width: 876, height: 420 }, { width: 320, height: 56 })
  const gaps = points.flatMap((a, first) =>
    points
      .slice(first + 1)
      .map((b, more) => Math.hypot(a.x - b.x, a.y - b.y) - radii[first]! - radii[first + 1 + more]!),
  )
  expect(Math.min(...gaps)).toBeGreaterThan(0)
  const outside = points.filter(({ x, y }) => Math.abs(x) > 438 || Math.abs(y) > 210 || (x < -130 && y > 154))
  expect(outside).toEqual([])
})
