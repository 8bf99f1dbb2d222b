/**
 * In many tables one cell names the group of several rows. Whoever puts their texts into another order writes the name into
 * each row, and a row that named none of its own does so then.
 */
import type { NewLine, Plan } from './body'
import type { Line } from './lines'

export function withOwnTitles(lines: readonly Line[], version: readonly NewLine[], plan: Plan): readonly NewLine[] {
  if (plan.order) return version
  const now = [...version]
  /** What stands above in each column now, and whether a row has got that for itself. */
  let above = new Map<number, { title: string; isOwn: boolean }>()
  for (const [own, { cells, typed = '' }] of lines.entries()) {
    if (!cells || plan.removed.has(own)) {
      if (!cells) above = new Map()
      continue
    }
    const row = version[plan.reworded.get(own) ?? -1]
    if (row?.columns) return version
    const shared = typed.split('\t')
    const written = [...(row?.cells ?? cells)]
    const titles = new Set<number>()
    for (const [column, cell] of cells.entries()) {
      const [old = '', said = ''] = [shared[column], written[column]]
      const isBelow = !cell.trim() && old.trim() !== ''
      const last = above.get(column)
      // What nobody has spoken of stays in its group.
      const title = said.trim() || (isBelow && !row && last?.isOwn ? old : '')
      if (!isBelow) above.set(column, { title: said, isOwn: false })
      else if (last && title && !isSame(title, last.title)) {
        written[column] = title
        titles.add(column)
        above.set(column, { title, isOwn: true })
      }
    }
    if (titles.size > 0)
      plan.reworded.set(own, now.push({ level: 0, ...row, text: written.join('\t'), cells: written, titles }) - 1)
  }
  return now
}

const isSame = (one: string, other: string): boolean => one.replace(/\s/g, '') === other.replace(/\s/g, '')
