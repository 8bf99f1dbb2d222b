/**
 * Whoever sorts a table by pairs quotes each row, and beside it what is to stand there. Where that is another of its rows,
 * this one goes there with its colours.
 */
import type { NewLine, Plan } from './body'
import type { Line } from './lines'

/** `rows` are those of one table, by their places among the lines. */
export function putRowsInOrder(
  lines: readonly Line[],
  rows: readonly number[],
  version: readonly NewLine[],
  plan: Plan,
): void {
  const saying = Map.groupBy(
    rows.flatMap(own => textsIn(lines[own]!.cells!).map(text => ({ own, text }))),
    ({ text }) => text,
  )
  /** Which row stands in each place. */
  const standing = new Map<number, number>()
  for (const place of rows) {
    const { cells } = version[plan.reworded.get(place) ?? -1] ?? {}
    if (!cells) continue
    // What few rows say tells them apart.
    const worths = new Map<number, number>()
    for (const text of textsIn(cells)) {
      const own = saying.get(text) ?? []
      for (const row of own) worths.set(row.own, (worths.get(row.own) ?? 0) + 1 / own.length)
    }
    const [best = place, worth = 0] = [...worths].sort(([, one], [, other]) => other - one)[0] ?? []
    if (worth > 2 * (worths.get(place) ?? 0) && worth > 1) standing.set(place, best)
  }
  const moved = new Set(standing.values())
  const left = [...standing.keys()].filter(row => !moved.has(row))
  const places = [...moved].filter(row => !standing.has(row))
  // What another row has taken the place of is gone instead of that.
  if (moved.size < standing.size || places.some(row => !plan.removed.has(row))) return
  for (const [index, place] of places.entries()) standing.set(place, left[index]!)
  const [reworded, added] = [new Map(plan.reworded), new Map(plan.added)]
  for (const changes of [plan.reworded, plan.added]) for (const place of standing.keys()) changes.delete(place)
  for (const [place, own] of standing) {
    if (reworded.has(place)) plan.reworded.set(own, reworded.get(place)!)
    if (added.has(place)) plan.added.set(own, added.get(place)!)
  }
  for (const row of places) plan.removed.delete(row)
  for (const row of left) plan.removed.add(row)
  const order = plan.order ?? [...lines.keys()]
  if (standing.size > 0) plan.order = order.map(own => standing.get(own) ?? own)
}

const textsIn = (cells: readonly string[]): string[] => [
  ...new Set(cells.map(text => text.replace(/[\s*]/g, '')).filter(Boolean)),
]
