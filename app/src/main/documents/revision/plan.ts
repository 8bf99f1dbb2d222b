/**
 * What a new version changes in a text. The version may be whole or a part, in the text's order or in another one, and
 * may lack what nobody has spoken of. So a line of the text stays unless the version says it otherwise, or the user wants
 * it gone and the version, which has its neighbours, lacks it.
 */
import { addNewLines, placeAlone } from './additions'
import type { Plan } from './changes'
import { Compared } from './compared'
import { missingLines } from './gaps'
import type { Line, Spoken } from './lines'
import { leaveTheirs, leaveUnmeant } from './others'
import { removeLines } from './removals'
import type { Wish } from './wish'

export function planOf(lines: readonly Line[], version: readonly Line[], wish: Wish): Plan {
  const both = new Compared(lines, version, wish.isOnlyMore)
  const plan: Plan = {
    reworded: new Map(),
    removed: new Set(),
    added: new Map(),
    order: undefined,
    unplaced: [],
    known: both.known,
    kept: [],
  }
  if (both.matches.size === 0) placeAlone(both, wish, plan)
  else {
    const missing = missingLines(both, plan, wish.isOnlyMore)
    addNewLines(both, plan)
    removeLines(both, wish, plan, missing)
    plan.order = newOrder(both)
  }
  rewordMatched(both, plan)
  if (wish.linesBefore) leaveTheirs(plan, both, wish.linesBefore)
  leaveUnmeant(plan, both, wish)
  return plan
}

/** Whoever names single places names them in any order. Only a version that has all between them has moved something. */
function newOrder(both: Compared): number[] | undefined {
  const found = [...both.matches].sort(([one], [other]) => one - other).map(([, own]) => own)
  if (found.every((own, index) => index === 0 || own > found[index - 1]!)) return undefined
  const [first, last] = [Math.min(...found), Math.max(...found)]
  if (!both.isCovered(first, last)) return undefined
  const end = both.sections.find(({ head }) => head === last)?.end ?? last + 1
  const order = Array.from({ length: first }, (_, own) => own)
  for (const head of found) {
    order.push(head)
    // What the version doesn't speak of goes with the line before it.
    for (let own = head + 1; own < end && !both.placeOf.has(own); own++) order.push(own)
  }
  for (let own = end; own < both.lines.length; own++) order.push(own)
  return order
}

function rewordMatched(both: Compared, { reworded, removed, added }: Plan): void {
  const marks: [number, number][] = []
  for (const [at, own] of both.matches) {
    const [line, now] = [both.old[own]!, both.new[at]!]
    if (!both.isUnchanged(at)) reworded.set(own, at)
    else if (line.exact !== now.exact || line.number !== now.number) marks.push([own, at])
  }
  // Models are careless with marks: these count when they are all that has changed. Numbers follow what was taken out.
  const isAll = reworded.size + removed.size + added.size === 0
  const isWhole = both.isCovered(0, both.lines.length - 1)
  const isCounted = ([own, at]: [number, number]) =>
    both.old[own]!.number !== both.new[at]!.number && both.new[at]!.number !== '' && !both.lines[own]!.number
  const renumbered = new Set(marks.filter(isCounted).map(([own]) => own))
  for (const [own, at] of marks) {
    const isFree = () => {
      const holder = nearest(both.old, own, both.new[at]!.number)
      return holder === undefined || removed.has(holder) || renumbered.has(holder)
    }
    if (isAll || (renumbered.has(own) && (isWhole || isFree()))) reworded.set(own, at)
  }
}

/** The line with a number that stands nearest to another. */
function nearest(lines: readonly Spoken[], own: number, number: string): number | undefined {
  for (let far = 1; far < lines.length; far++) {
    for (const other of [own - far, own + far]) if (lines[other]?.number === number) return other
  }
  return undefined
}
