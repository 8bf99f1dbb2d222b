/** A version may hold more changes than somebody wants, and less than others have written since it was begun. */
import type { Plan } from './changes'
import type { Compared } from './compared'
import type { Spoken } from './lines'
import type { Wish } from './wish'

/** `before` are the lines that the version's writer has read: what differs from them now is somebody else's change. */
export function leaveTheirs({ reworded, removed, added }: Plan, both: Compared, before: ReadonlySet<string>): void {
  const wasThere = ({ words }: Spoken) => before.has(words)
  const isTheirs = (own: number) => !wasThere(both.old[own]!)
  for (const [own, at] of reworded) if (isTheirs(own) && wasThere(both.new[at]!)) reworded.delete(own)
  for (const own of removed) if (isTheirs(own)) removed.delete(own)
  for (const [behind, lines] of added) {
    const own = lines.filter(at => !wasThere(both.new[at]!))
    if (own.length > 0) added.set(behind, own)
    else added.delete(behind)
  }
}

/** Where places are named, all else stays. */
export function leaveUnmeant({ reworded, removed, added, kept, unplaced }: Plan, both: Compared, wish: Wish): void {
  const places = new Set([...both.lines.keys()].filter(own => wish.changes(both.old[own]!)))
  if (places.size === 0) return
  for (const { head, end } of both.sections) {
    if (places.has(head)) for (let own = head; own < end; own++) places.add(own)
  }
  for (const changes of [reworded, removed]) {
    for (const own of changes.keys()) {
      if (places.has(own)) continue
      changes.delete(own)
      kept.push(own)
    }
  }
  for (const [behind, lines] of added) {
    if (places.has(behind) || places.has(behind + 1)) continue
    added.delete(behind)
    unplaced.push(...lines)
  }
}
