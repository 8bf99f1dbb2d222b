/** Paragraphs of several lines, as people type them with Shift and Enter: a new line between these, or one more item, is such a line. */
import { withoutEmphasis } from '../emphasis'
import { type Body, type NewLine, type Plan, placesIn } from './body'
import { kindOf } from './list-places'

export function withLinesWithin(body: Body, version: readonly NewLine[], plan: Plan): readonly NewLine[] {
  const written = [...version]
  const places = placesIn(body)
  for (const [own, added] of plan.added) {
    const { line, piece, index = -1 } = places[own] ?? { piece: -1 }
    const count = body.pieces[piece]?.lines.length ?? 0
    const lines = added.map(at => version[at]!)
    const isText = lines.every(({ cells, level, source }) => !cells && level === 0 && source === undefined)
    const kind = line && kindOf(line)
    const isWithin = index < count - 1 || (kind !== '' && lines.every(each => kindOf(each) === kind))
    if (!line || line.cells || index < 0 || count < 2 || !isText || !isWithin) continue
    const at = plan.reworded.get(own)
    const now = plan.removed.has(own) ? [] : [at === undefined ? line : version[at]!]
    const text = [...now, ...lines].map(each => withoutEmphasis(each.text)).join('\n')
    plan.reworded.set(own, written.push({ level: 0, text, isQuoted: true }) - 1)
    plan.removed.delete(own)
    plan.added.delete(own)
  }
  return written
}
