/**
 * Merged cells keep the rows of a group together, so that these can't change places as they are. Where a version has them in
 * another order, each place of the table says what stands there now, with the name of its group. Only where somebody quotes
 * rows, a free first cell means the group above.
 */
import { areTogether, type Body, type NewLine, type Plan, placesIn } from './body'
import { withBreaks } from './changed-lines'

export function withRowsInPlace(body: Body, version: readonly NewLine[], plan: Plan): readonly NewLine[] {
  if (!plan.order) return version
  const written = [...version]
  const places = placesIn(body)
  const sources = body.pieces.map(({ source }) => source)
  const blockOf = (own: number) => body.pieces[places[own]!.piece]!.block
  const isRow = (own: number) => places[own]!.line.cells !== undefined
  let order = plan.order
  for (const rows of Map.groupBy(order.filter(isRow), blockOf).values()) {
    const sorted = rows.toSorted((one, other) => one - other)
    const pieceOf = (own: number) => places[own]!.piece
    if (areTogether(rows.map(pieceOf), sorted.map(pieceOf), sources)) continue
    const first = rows.findIndex((own, at) => own !== sorted[at])
    let end = rows.findLastIndex((own, at) => own !== sorted[at]) + 1
    // What names no group any longer belongs to the one before.
    const isNamed = ([group = '']: readonly string[] = []) => group.trim() !== ''
    const hasLeft = (own: number) =>
      isNamed(places[own]!.line.cells) && plan.reworded.has(own) && !isNamed(version[plan.reworded.get(own)!]!.cells)
    while (end < rows.length && hasLeft(rows[end]!)) end++
    const free = sorted.slice(first, end)
    const linesOf = (own: number) => withBreaks(places[own]!.line).split('\t')
    const said = rows.slice(first, end).flatMap(own => {
      const now = plan.reworded.get(own)
      const added = (plan.added.get(own) ?? []).map(at => version[at]!.cells ?? [])
      return [now === undefined ? linesOf(own) : version[now]!.cells!, ...added]
    })
    const width = places[free[0]!]!.line.cells!.length
    if (said.some(({ length }) => length !== width) || free.some(own => places[own]!.line.starts)) continue
    const grouped = [...Array(width).keys()].filter(column =>
      free.some(own => isBelow(places[own]!.line.cells!, places[own]!.line.typed, column)),
    )
    const before = places[sorted[first - 1] ?? -1]?.line
    const titles = new Map(
      grouped.map(column => [column, (before?.typed?.split('\t') ?? before?.cells)?.[column] ?? '']),
    )
    const texts = said.map((cells, at) => {
      const stoodThere = free[at] === undefined ? [] : linesOf(free[at])
      return cells.map((text, column) => {
        if (!titles.has(column)) return text && withoutMoreLines(text, stoodThere[column])
        if (text.trim()) titles.set(column, text)
        return titles.get(column)!
      })
    })
    for (const own of free) {
      plan.reworded.delete(own)
      plan.added.delete(own)
    }
    const ats = texts.map(cells => written.push({ level: 0, text: cells.join('\t'), cells, isQuoted: true }) - 1)
    for (const [at, own] of free.entries()) plan.reworded.set(own, ats[at]!)
    if (ats.length > free.length) plan.added.set(free.at(-1)!, ats.slice(free.length))
    order = order.map(own => (rows.includes(own) ? sorted[rows.indexOf(own)]! : own))
  }
  plan.order = order.every((own, at) => at === 0 || own > order[at - 1]!) ? undefined : order
  return written
}

const isBelow = (cells: readonly string[], typed: string | undefined, column: number): boolean =>
  !cells[column]?.trim() && typed !== undefined && typed.split('\t')[column]?.trim() !== ''

/** What stands in one line leaves none free where there were several. */
const withoutMoreLines = (text: string, before = ''): string =>
  before.includes('\v') && !text.includes('\v') ? `${text}\n` : text
