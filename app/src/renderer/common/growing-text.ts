/**
 * Texts that grow while they are read. A browser lays a whole paragraph out anew when its end changes, which takes 60 ms
 * at 100,000 characters. So a text stands in blocks of some lines each, and only the last of them changes.
 */
import { elementOf, html, type Markup } from '../../drawing/html'
import { redraw } from './redraw'
import { type Fences, typeset } from './typesetting'

const BLOCK_CHARS = 1000
/** Enough to find the place again from which a text goes on. */
const SAMPLE_CHARS = 200

type Setting = typeof typeset

interface Block {
  element: HTMLElement
  text: string
  /** As the text before it has left them. */
  fences: Fences
}

interface Shown {
  text: string
  blocks: Block[]
}

const shown = new WeakMap<Element, Shown>()

const plainly: Setting = (text, fences = []) => ({ markup: html`<span>${text}</span>`, fences })

/**
 * The element shows the text, whatever it holds. It needs `white-space: pre-wrap`. Selections and scroll positions stay
 * as long as the text only grows, also when it loses its beginning to a limit.
 */
export const showText = (element: HTMLElement, text: string): void => grow(element, text, plainly)

/** The same for what a model has written to be read: it is set like a document. */
export const showWriting = (element: HTMLElement, text: string): void => grow(element, text, typeset)

/** A text that doesn't grow, set like a document. */
export const writing = (text: string): Markup =>
  html`${blocksOf(text, [], typeset).map(({ markup }) => blockOf(markup))}`

const blockOf = (markup?: Markup): Markup => html`<span class="text-block">${markup}</span>`

function grow(element: HTMLElement, text: string, setting: Setting): void {
  const before = shown.get(element)
  if (before?.text === text) return
  const cut = before && charsCut(before.text, text)
  const blocks = cut === undefined ? [] : withoutStart(before!.blocks, cut, setting)
  if (blocks.length === 0) element.replaceChildren()
  const last = blocks.pop()
  const added = last ? text.slice(before!.text.length - cut!) : text
  for (const [index, block] of blocksOf((last?.text ?? '') + added, last?.fences ?? [], setting).entries()) {
    const box = (index === 0 && last?.element) || element.appendChild(elementOf(blockOf()))
    redraw(box, block.markup)
    blocks.push({ element: box, text: block.text, fences: block.fences })
  }
  shown.set(element, { text, blocks })
}

/** How many characters the text has lost at its beginning; nothing when it is another text. */
function charsCut(before: string, text: string): number | undefined {
  if (text.startsWith(before)) return 0
  const start = before.indexOf(text.slice(0, SAMPLE_CHARS))
  return start > 0 && text.startsWith(before.slice(start)) ? start : undefined
}

function withoutStart(blocks: readonly Block[], cut: number, setting: Setting): Block[] {
  const [first, ...rest] = blocks
  if (!first || cut === 0) return [...blocks]
  if (first.text.length <= cut && rest.length > 0) {
    first.element.remove()
    return withoutStart(rest, cut - first.text.length, setting)
  }
  const { fences } = setting(first.text.slice(0, cut), first.fences)
  const text = first.text.slice(cut)
  redraw(first.element, setting(text, fences).markup)
  return [{ ...first, text, fences }, ...rest]
}

/** One at least, so that an empty text has its place. */
function blocksOf(text: string, fences: Fences, setting: Setting) {
  const blocks: { text: string; fences: Fences; markup: Markup }[] = []
  let start = 0
  do {
    const end = blockEnd(text, start)
    const piece = text.slice(start, end)
    const set = setting(piece, fences)
    blocks.push({ text: piece, fences, markup: set.markup })
    fences = set.fences
    start = end
  } while (start < text.length)
  return blocks
}

/** A block ends with a line. Ending earlier would break one in two, and a table's rows stay together. */
function blockEnd(text: string, start: number): number {
  let end = start + BLOCK_CHARS
  do end = text.indexOf('\n', end) + 1 || text.length
  while (text[end] === '|')
  return end
}
