/**
 * Drawing again what already stands in the page. Only what differs is touched, so that focus, scroll positions,
 * selections, opened folds, half-typed words and half-done clicks stay. An element that stands for one of many things
 * names it in `data-id`.
 */
import { $$ } from '../../drawing/dom'
import { elementOf, type Markup, sameMarkup, setMarkup } from '../../drawing/html'

export type Keyed = readonly [key: string, markup: Markup]

type Drawn = Map<string, { element: HTMLElement; markup: Markup }>

const CONTROLS = ':is(button, input, select, textarea):not(:disabled)'

const lists = new WeakMap<Element, Drawn>()

/** The list holds one element for each item, in this order. Each key stands for one thing as long as it is there. */
export function redrawList(list: HTMLElement, items: readonly Keyed[]): void {
  const before = lists.get(list)
  const drawn: Drawn = new Map(
    items.map(([key, markup]) => [key, { element: drawItem(markup, before?.get(key)), markup }]),
  )
  lists.set(list, drawn)
  const elements = [...drawn.values()].map(({ element }) => element)
  keepKeyboard(list, () => placeChildren(list, elements))
}

/** When the element that had the keyboard goes, what takes its place gets it, not the top of the window. */
function keepKeyboard(parent: Element, change: () => void): void {
  const focused = document.activeElement
  const place = [...parent.children].findIndex(child => child.contains(focused))
  change()
  if (place < 0 || focused?.isConnected) return
  const next = parent.children[place] ?? parent.lastElementChild
  const heir =
    next?.querySelector<HTMLElement>('button') ??
    [next, parent].flatMap(around => (around ? $$(CONTROLS, around) : []))[0] ??
    parent.closest<HTMLElement>('[tabindex]')
  heir?.focus()
}

/**
 * The element holds these children, in this order. What stands already isn't moved: it would lose its selection and its
 * scroll position.
 */
export function placeChildren(parent: Element, children: readonly Element[]): void {
  const wanted = new Set(children)
  for (const child of [...parent.children]) if (!wanted.has(child)) child.remove()
  children.forEach((child, index) => {
    const standing = parent.children[index]
    if (standing !== child) parent.insertBefore(child, standing ?? null)
  })
}

function drawItem(markup: Markup, before: { element: HTMLElement; markup: Markup } | undefined): HTMLElement {
  if (!before) return elementOf(markup)
  if (!sameMarkup(before.markup, markup)) adapt(before.element, elementOf(markup))
  return before.element
}

/** The element holds what the markup describes. */
export function redraw(element: Element, markup: Markup): void {
  const wanted = document.createElement('template')
  setMarkup(wanted, markup)
  keepKeyboard(element, () => adaptChildren(element, wanted.content))
}

function adapt(element: Element, wanted: Element): void {
  for (const { name } of [...element.attributes]) {
    // Whether a fold is open is up to the user.
    if (!wanted.hasAttribute(name) && name !== 'open') element.removeAttribute(name)
  }
  for (const { name, value } of wanted.attributes) {
    if (element.getAttribute(name) !== value && name !== 'open') element.setAttribute(name, value)
  }
  if (element instanceof HTMLInputElement) adaptInput(element, wanted as HTMLInputElement)
  const chosen = wanted instanceof HTMLSelectElement && [...wanted.options].map(({ selected }) => selected)
  adaptChildren(element, wanted)
  if (chosen) choose(element as HTMLSelectElement, chosen)
}

/** Their attributes tell only how fields began. */
function adaptInput(input: HTMLInputElement, wanted: HTMLInputElement): void {
  input.checked = wanted.checked
  if (wanted.hasAttribute('value') && input.value !== wanted.value) input.value = wanted.value
}

function choose(select: HTMLSelectElement, chosen: readonly boolean[]): void {
  chosen.forEach((selected, index) => {
    const option = select.options[index]!
    if (option.selected !== selected) option.selected = selected
  })
}

function adaptChildren(parent: Element, wanted: ParentNode): void {
  const before = [...parent.childNodes]
  let next = 0
  for (const child of [...wanted.childNodes]) {
    let match = next
    while (match < before.length && !isAlike(before[match]!, child)) match++
    if (match === before.length) {
      parent.insertBefore(child, before[next] ?? null)
      continue
    }
    const node = before[match]!
    for (const passed of before.slice(next, match)) passed.remove()
    if (node instanceof Element) adapt(node, child as Element)
    else if (node.nodeValue !== child.nodeValue) changeText(node as CharacterData, child.nodeValue!)
    next = match + 1
  }
  for (const rest of before.slice(next)) rest.remove()
}

/** What stays at its beginning isn't touched, and a selection in it stays. */
function changeText(node: CharacterData, wanted: string): void {
  const { data } = node
  let same = wanted.startsWith(data) ? data.length : 0
  while (same < data.length && data[same] === wanted[same]) same++
  node.replaceData(same, data.length - same, wanted.slice(same))
}

/** No button turns into another one, which would get the click or the key that was meant for the first. */
function isAlike(one: Node, other: Node): boolean {
  if (one.nodeName !== other.nodeName) return false
  if (!(one instanceof HTMLElement)) return true
  const { dataset } = other as HTMLElement
  return one.dataset.do === dataset.do && one.dataset.id === dataset.id
}
