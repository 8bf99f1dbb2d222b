/** A version may hold more changes than somebody wants, and less than others have written since it was begun. */

import type { Plan } from './changes'
import type { Spoken } from './lines'
import type { Section } from './sections'
import type { Wish } from './wish'

/** What nobody wants changed, and what somebody else has changed since the version's writer has read it. */
export function leaveOthers(
  { reworded, removed, added, kept, unplaced }: Plan,
  old: readonly Spoken[],
  version: readonly Spoken[],
  sections: readonly Section[],
  wish: Wish,
): void {
  const places = new Set(old.flatMap((line, own) => (wish.changes(line) ? own : [])))
  for (const { head, end } of places.size > 0 ? sections : []) {
    if (places.has(head)) for (let own = head; own < end; own++) places.add(own)
  }
  const isMeant = (own: number) => places.size === 0 || places.has(own)
  const before = wish.linesBefore
  const wasThere = ({ words }: Spoken) => before?.has(words) === true
  const isTheirs = (own: number) => before !== undefined && !wasThere(old[own]!)
  for (const [own, at] of reworded) {
    const isOld = isTheirs(own) && wasThere(version[at]!)
    if (isOld || !isMeant(own)) reworded.delete(own)
    if (!isOld && !isMeant(own)) kept.push(own)
  }
  for (const own of removed) {
    if (isTheirs(own) || !isMeant(own)) removed.delete(own)
    if (!isTheirs(own) && !isMeant(own)) kept.push(own)
  }
  for (const [behind, lines] of added) {
    const own = lines.filter(at => !wasThere(version[at]!))
    const isHere = isMeant(behind) || isMeant(behind + 1)
    if (!isHere) unplaced.push(...own)
    if (isHere && own.length > 0) added.set(behind, own)
    else added.delete(behind)
  }
}
