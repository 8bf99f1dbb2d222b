/**
 * What the user has changed in a dialog and not saved. Typing and choosing count by themselves, as long as their field
 * is there. Changes by other ways, such as a moved card or a chosen file, are told with `noteEdit`. Whoever stores or
 * uses what was typed while the dialog stays open says so with `forgetEdits`.
 *
 * What is never saved, such as a search, or acts at once, stands in an element with `data-passing`. Switches act at once.
 */
const edited = new WeakMap<Element, Set<Element>>()

export function watchEdits(dialog: HTMLElement): void {
  edited.set(dialog, new Set())
  dialog.addEventListener('input', ({ target }) => noteEdit(target as Element))
}

export function noteEdit(changed: Element): void {
  if (!changed.closest('.switch, [data-passing]')) editsAround(changed)?.add(changed)
}

/** What the user has chosen elsewhere, such as a folder, counts like typed text. Nothing leaves the field as it is. */
export function fillIn(field: HTMLInputElement | HTMLTextAreaElement, chosen: string | null): void {
  if (chosen === null) return
  field.value = chosen
  noteEdit(field)
}

export function forgetEdits(part: Element): void {
  for (const element of editsIn(part)) editsAround(part)!.delete(element)
}

/** Of a dialog, or of a form in it. */
export const hasEdits = (part: Element): boolean => editsIn(part).length > 0

const editsIn = (part: Element): Element[] => [...(editsAround(part) ?? [])].filter(element => part.contains(element))

const editsAround = (element: Element) => edited.get(element.closest('.mask')!)
