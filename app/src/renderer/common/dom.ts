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
