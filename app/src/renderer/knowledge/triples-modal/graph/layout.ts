/** Places the nodes: all push each other away, links pull like springs, and a weak force keeps them round the middle. */

export interface Point {
  x: number
  y: number
}

const REPULSION = 2600
const LINK_LENGTH = 90
const LONGEST_STEP = 28

const jitter = (width: number): number => (Math.random() - 0.5) * width

/** Links are pairs of places in the list of nodes. The mean of the points is the origin. */
export function layout(count: number, links: [number, number][]): Point[] {
  // Grows with the count up to 320: 10 nodes start at radius 100, 47 or more at 320.
  const radius = Math.min(320, 40 + 6 * count)
  const onCircle = (wave: (angle: number) => number) =>
    Float64Array.from({ length: count }, (_, index) => radius * wave((2 * Math.PI * index) / count) + jitter(20))
  const bodies = {
    x: onCircle(Math.cos),
    y: onCircle(Math.sin),
    vx: new Float64Array(count),
    vy: new Float64Array(count),
  }
  const rounds = count > 160 ? 160 : 300
  for (let round = 0; round < rounds; round++) {
    // The last three tenths of the rounds run at 0.4 of the forces, so the picture settles. repel
    // and pull change speeds alone, so both measure the same places before move shifts them.
    const strength = round < 0.7 * rounds ? 1 : 0.4
    repel(bodies, strength)
    pull(bodies, links, strength)
    move(bodies.x, bodies.vx, strength)
    move(bodies.y, bodies.vy, strength)
  }
  const [meanX, meanY] = [meanOf(bodies.x), meanOf(bodies.y)]
  return Array.from(bodies.x, (x, index) => ({ x: x - meanX, y: bodies.y[index]! - meanY }))
}

const meanOf = (values: Float64Array): number => values.reduce((sum, value) => sum + value, 0) / values.length

type Bodies = Record<'x' | 'y' | 'vx' | 'vy', Float64Array>

function repel({ x, y, vx, vy }: Bodies, strength: number): void {
  for (let a = 0; a < x.length; a++) {
    for (let b = a + 1; b < x.length; b++) {
      let dx = x[b]! - x[a]!
      let dy = y[b]! - y[a]!
      let square = dx * dx + dy * dy
      // Two nodes in the same place have no direction between them, and the division below would
      // fail. A random direction is taken, with the distance counted as 1.
      if (square < 1) {
        dx = jitter(1)
        dy = jitter(1)
        square = 1
      }
      // The cube of the distance, as dx and dy still carry one factor of it: the force falls with
      // the square, to 0.26 at distance 100.
      const push = (REPULSION * strength) / (square * Math.sqrt(square))
      vx[a]! -= dx * push
      vy[a]! -= dy * push
      vx[b]! += dx * push
      vy[b]! += dy * push
    }
  }
}

function pull({ x, y, vx, vy }: Bodies, links: [number, number][], strength: number): void {
  for (const [a, b] of links) {
    const dx = x[b]! - x[a]!
    const dy = y[b]! - y[a]!
    const distance = Math.max(1, Math.sqrt(dx * dx + dy * dy))
    // Positive beyond LINK_LENGTH and negative below it, so short links push. At distance 190 each
    // end gains 100 * 0.06 = 6 in speed towards the other.
    const tension = ((distance - LINK_LENGTH) * 0.06 * strength) / distance
    vx[a]! += dx * tension
    vy[a]! += dy * tension
    vx[b]! -= dx * tension
    vy[b]! -= dy * tension
  }
}

function move(places: Float64Array, speeds: Float64Array, strength: number): void {
  for (let index = 0; index < places.length; index++) {
    speeds[index] = (speeds[index]! - 0.006 * strength * places[index]!) * 0.82
    places[index]! += Math.max(-LONGEST_STEP, Math.min(LONGEST_STEP, speeds[index]!))
  }
}

const GAP = 5
const MOST_ROUNDS = 400

interface Size {
  width: number
  height: number
}

/** Moves discs that lie over each other apart, none out of the box around the origin or into its lower left corner. */
export function separate(points: Point[], radii: number[], box: Size, corner: Size): void {
  for (let round = 0; round < MOST_ROUNDS; round++) {
    let most = 0
    for (let a = 0; a < points.length; a++) {
      for (let b = a + 1; b < points.length; b++) {
        most = Math.max(most, pushApart(points[a]!, points[b]!, radii[a]! + radii[b]! + GAP))
      }
    }
    for (const [index, point] of points.entries()) keepInside(point, radii[index]!, box, corner)
    // GAP is part of the measured overlap, so a rest below 1 is tolerated. keepInside has run by
    // then, so the box holds even if the rounds run out while some discs still overlap.
    if (most < 1) return
  }
}

/** Answers by how much they were too near each other. */
function pushApart(first: Point, second: Point, room: number): number {
  let dx = second.x - first.x
  let dy = second.y - first.y
  if (Math.abs(dx) >= room || Math.abs(dy) >= room) return 0
  const lack = room - Math.hypot(dx, dy)
  if (lack <= 0) return 0
  if (room - lack < 0.01) [dx, dy] = [jitter(1), jitter(1)]
  // Each disc takes half: with room 18 and 12 between the centres, lack is 6 and push 0.25, so
  // both move by 3.
  const push = lack / 2 / Math.max(0.01, Math.hypot(dx, dy))
  first.x -= dx * push
  first.y -= dy * push
  second.x += dx * push
  second.y += dy * push
  return lack
}

function keepInside(point: Point, radius: number, box: Size, corner: Size): void {
  const [x, y] = [box.width / 2 - radius, box.height / 2 - radius]
  point.x = Math.max(-x, Math.min(x, point.x))
  // y grows downwards. x is clamped first, as it decides which floor holds: in a box of 876 by 420
  // with a corner of 320 by 56, a disc of radius 9 left of -109 may sink to 145, elsewhere to 201.
  const lowest = point.x < corner.width - x ? y - corner.height : y
  point.y = Math.max(-y, Math.min(lowest, point.y))
}
