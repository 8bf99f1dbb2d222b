/**
 * Finding elements. Typed as found, because most callers look for what their own markup holds; the answer is null all
 * the same when nothing matches, so test it where an element may be missing.
 */

export function $<Kind extends Element = HTMLElement>(selector: string, root: ParentNode = document): Kind {
  return root.querySelector(selector) as Kind
}

export function $$<Kind extends Element = HTMLElement>(selector: string, root: ParentNode = document): Kind[] {
  return [...root.querySelectorAll<Kind>(selector)]
}

/** What a press in a list means: the `data-do` of the button, and the `data-id` of the entry around it. */
export function pressed({ target }: Event): { action?: string; id?: string } {
  const closest = (member: string) => (target as Element).closest<HTMLElement>(`[data-${member}]`)?.dataset[member]
  return { action: closest('do'), id: closest('id') }
}
