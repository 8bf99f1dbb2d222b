/**
 * Texts that grow while they are read. A browser lays a whole paragraph out anew when its end changes, which takes 60 ms
 * at 100,000 characters. So a text stands in blocks of some lines each, and only the last of them changes.
 *
 * A long writing is set like a document where it is read first, at its beginning and its end. The blocks between hold
 * their plain text until they come near the view: dense Markdown takes an element for every ten characters.
 */
import { elementOf, html, type Markup, setMarkup } from '../../drawing/html'
import { mayPlace } from './placed-lines'
import { redraw } from './redraw'
import { type Open, openBehind, typeset } from './typesetting'

const BLOCK_CHARS = 1000
/** The last block is set anew for each word that comes. */
const SET_BLOCK_CHARS = 400
/** By then a table's columns have their widths, which its rows in further blocks keep. */
const TABLE_CHARS = 4000
/** Such a block fills a view. More would only make each new row slower: the last block is set and laid out anew for it. */
const FURTHER_ROWS = 25
/** Enough to find the place again from which a text goes on. */
const SAMPLE_CHARS = 200
/** As many fill a view. */
const READ_FIRST = 6

/** No line may break between them, and a browser looks for a place where it may through all that a model repeats. */
const MARKS = /\p{P}{1000}/u

type Setting = typeof typeset

interface Block {
  element: HTMLElement
  text: string
  /** What the text before it has left open. */
  before: Open
}

interface Shown {
  text: string
  blocks: Block[]
}

const shown = new WeakMap<Element, Shown>()

const plainly: Setting = (text, open = []) => ({ markup: html`<span>${text}</span>`, open })

/**
 * The element shows the text, whatever it holds. It needs `white-space: pre-wrap`. Selections and scroll positions stay
 * as long as the text only grows, also when it loses its beginning to a limit.
 */
export const showText = (element: HTMLElement, text: string): void => grow(element, text, plainly)

/** The same for what a model has written to be read: it is set like a document. */
export const showWriting = (element: HTMLElement, text: string): void => grow(element, text, typeset)

/** A text that doesn't grow, set like a document. */
export const writing = (text: string): Markup => html`${blocksOf(text, [], typeset).map(blockOf)}`

/** The same of one among many, where others are read first. */
export const writingAside = (text: string): Markup => html`${blocksOf(text, [], typeset, 1).map(blockOf)}`

/** Its words alone, without the tags that place a line. */
export const wordsOfWriting = (text: string): string =>
  mayPlace(text) ? elementOf(html`<div>${writing(text)}</div>`).textContent : text

const blockOf = ({ text, before, markup, isSet, waiting }: NewBlock): Markup =>
  html`<span class="text-block ${isSet && 'set-block'} ${MARKS.test(text) && 'marks-only'}" data-fences="${waiting ? JSON.stringify(before) : ''}">${markup}</span>`

/** Once, when the page starts. */
export function watchWritings(): void {
  const onNear = ({ target, skipped }: ContentVisibilityAutoStateChangeEvent) => {
    if (!skipped) setWaiting(target as HTMLElement)
  }
  document.addEventListener('contentvisibilityautostatechange', onNear as (event: Event) => void, true)
  // What the browser's search has marked would lose its mark when it is set.
  document.addEventListener('keydown', ({ key, ctrlKey, metaKey }) => {
    const isSearch = key === 'F3' || ((ctrlKey || metaKey) && key.toLowerCase() === 'f')
    if (isSearch) document.querySelectorAll<HTMLElement>('.set-block').forEach(setWaiting)
  })
}

function setWaiting(block: HTMLElement): void {
  const { fences } = block.dataset
  if (!fences) return
  block.dataset.fences = ''
  const { markup } = typeset(block.textContent, JSON.parse(fences))
  keepSelection(block, () => setMarkup(block, markup))
}

/** The block's characters stay the same, and so does what is selected of them. */
function keepSelection(block: HTMLElement, change: () => void): void {
  const selection = getSelection()!
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
  const text = block.firstChild
  change()
  if (!text || (anchorNode !== text && focusNode !== text)) return
  const placeOf = (node: Node, offset: number) => (node === text ? textAt(block, offset) : ([node, offset] as const))
  selection.setBaseAndExtent(...placeOf(anchorNode!, anchorOffset), ...placeOf(focusNode!, focusOffset))
}

function textAt(block: HTMLElement, place: number): readonly [Node, number] {
  const walker = document.createTreeWalker(block, NodeFilter.SHOW_TEXT)
  let rest = place
  while (walker.nextNode()) {
    const { length } = walker.currentNode as Text
    if (rest <= length) return [walker.currentNode, rest]
    rest -= length
  }
  return [block, block.childNodes.length]
}

function grow(element: HTMLElement, text: string, setting: Setting): void {
  const before = shown.get(element)
  if (before?.text === text) return
  const cut = before && charsCut(before.text, text)
  const blocks = cut === undefined ? [] : withoutStart(before!.blocks, cut, setting)
  if (blocks.length === 0) element.replaceChildren()
  const last = blocks.pop()
  const added = last ? text.slice(before!.text.length - cut!) : text
  for (const [index, block] of blocksOf((last?.text ?? '') + added, last?.before ?? [], setting).entries()) {
    const standing = index === 0 && last?.element
    const box = standing || element.appendChild(elementOf(blockOf(block)))
    if (standing) {
      redraw(box, block.markup)
      box.classList.toggle('marks-only', MARKS.test(block.text))
    }
    blocks.push({ element: box, text: block.text, before: block.before })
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
  const before = setting(first.text.slice(0, cut), first.before).open
  const text = first.text.slice(cut)
  first.element.dataset.fences = ''
  redraw(first.element, setting(text, before).markup)
  return [{ ...first, text, before }, ...rest]
}

interface NewBlock extends Omit<Block, 'element'> {
  markup: Markup
  isSet: boolean
  /** It is to be set once it comes near the view. */
  waiting?: boolean
}

/** One at least, so that an empty text has its place. */
function blocksOf(text: string, open: Open, setting: Setting, readFirst = READ_FIRST): NewBlock[] {
  const isSet = setting === typeset
  const texts: string[] = []
  let start = 0
  do {
    const goesOn = start > 0 ? isBetweenRows(text, start) : open.some(each => 'columns' in each)
    const mostRows = goesOn ? FURTHER_ROWS : Number.POSITIVE_INFINITY
    const end = blockEnd(text, start, isSet ? SET_BLOCK_CHARS : BLOCK_CHARS, mostRows)
    texts.push(text.slice(start, end))
    start = end
  } while (start < text.length)
  return texts.map((piece, index) => {
    const before = open
    // What is copied from afar holds no tags either.
    if (isSet && index >= readFirst && index < texts.length - readFirst && !mayPlace(piece)) {
      open = openBehind(piece, before)
      return { text: piece, before, markup: html`${piece}`, isSet, waiting: true }
    }
    const set = setting(piece, before)
    open = set.open
    return { text: piece, before, markup: set.markup, isSet }
  })
}

/** A block ends with a line. Ending earlier would break one in two. A table's rows stay together until there are many. */
function blockEnd(text: string, start: number, least: number, mostRows: number): number {
  let end = start + least
  let rows = 0
  do end = text.indexOf('\n', end) + 1 || text.length
  while (end - start < TABLE_CHARS && ++rows < mostRows && isBetweenRows(text, end))
  return end
}

/** Whether a line that is still being written is a row shows later. */
function isBetweenRows(text: string, place: number): boolean {
  if (place === text.length) return false
  const before = text.slice(text.lastIndexOf('\n', place - 2) + 1, place)
  if (!before.includes('|')) return false
  const end = text.indexOf('\n', place)
  return end < 0 || text.slice(place, end).includes('|')
}
