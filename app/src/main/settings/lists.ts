/** What the two lists of scripts have in common. */

/** A "no" that belongs to normal use, with the sentence for the user. */
export interface Refusal {
  ok: false
  message: string
}

export const refuse = (message: string): Refusal => ({ ok: false, message })

export type ListAnswer<View> = { ok: true; list: View[] } | Refusal

/** Goes through a list of unknown origin and keeps what `accept` makes of its elements, up to the limit. */
export function sanitizeList<Item>(
  value: unknown,
  limit: number,
  accept: (element: Record<string, unknown>, accepted: Item[]) => Item | undefined,
): Item[] {
  const accepted: Item[] = []
  for (const element of Array.isArray(value) ? value : []) {
    if (accepted.length >= limit) break
    const item = element ? accept(element, accepted) : undefined
    if (item) accepted.push(item)
  }
  return accepted
}
