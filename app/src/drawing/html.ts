/**
 * Markup for the page. Names, file contents and model answers can hold anything, so every inserted value becomes text;
 * only a piece that was itself made with `html` keeps its tags.
 */

// Registered globally: the window's scripts are bundled apart, and a piece made in one is inserted by another.
const TEXT: unique symbol = Symbol.for('oltrane.markup') as never

/** Made by `html` alone. */
export interface Markup {
  readonly [TEXT]: string
}

/** Nothing, and the `false` of `condition && html…`, insert nothing. */
type Insertable = string | number | false | null | undefined | Markup | readonly Insertable[]

const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
  // A browser that reads markup makes it a line feed.
  '\r': '&#13;',
}

/** A value's text, safe inside markup and inside quoted attributes. */
export function esc(value: unknown): string {
  return String(value ?? '').replace(/[&<>"'\r]/g, character => ENTITIES[character]!)
}

export function html(strings: TemplateStringsArray, ...values: Insertable[]): Markup {
  refuseBareAttributes(strings)
  return { [TEXT]: strings.reduce((text, next, index) => text + insert(values[index - 1]) + next) }
}

function insert(value: Insertable): string {
  if (Array.isArray(value)) return value.map(insert).join('')
  if (typeof value === 'object' && value !== null && TEXT in value) return value[TEXT]
  return value === false ? '' : esc(value)
}

const known = new WeakSet<TemplateStringsArray>()

/** Without quotes around it, a blank in a value would end the attribute and start another. */
function refuseBareAttributes(strings: TemplateStringsArray): void {
  if (known.has(strings)) return
  let before = ''
  for (const part of strings.slice(0, -1)) {
    before += part
    const tag = before.slice(before.lastIndexOf('<')).replace(/"[^"]*"/g, '')
    if (/^<[^">]*=$/.test(tag)) throw new Error(`Quote the attribute: ${before.slice(before.lastIndexOf('<'))}"…"`)
  }
  known.add(strings)
}

export const sameMarkup = (one: Markup, other: Markup): boolean => one[TEXT] === other[TEXT]

/** Words of the user, a model or a file: no translation touches them. */
export const verbatim = (text: string): Markup => html`<span translate="no">${text}</span>`

/** Replaces what the element holds. */
export function setMarkup(element: Element, markup: Markup): void {
  element.innerHTML = markup[TEXT]
}

/** The one element that the markup describes, not yet in the page. */
export function elementOf<Kind extends HTMLElement = HTMLElement>(markup: Markup): Kind {
  const template = document.createElement('template')
  template.innerHTML = markup[TEXT].trim()
  return template.content.firstElementChild as Kind
}
