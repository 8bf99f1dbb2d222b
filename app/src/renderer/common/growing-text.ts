/**
 * Texts that grow while they are read. A browser lays a whole paragraph out anew when its end changes, which takes 60 ms
 * at 100,000 characters. So a text stands in blocks of some lines each, and only the last of them changes.
 */

const BLOCK_CHARS = 2000
/** Enough to find the place again from which a text goes on. */
const SAMPLE_CHARS = 200

interface Shown {
  text: string
  note: string
}

const shown = new WeakMap<Element, Shown>()

/**
 * The element shows the text, behind a note of its own if there is one. It needs `white-space: pre-wrap`. Selections and
 * scroll positions stay as long as the text only grows, also when it loses its beginning to a limit.
 */
export function showText(element: HTMLElement, text: string, note = ''): void {
  const before = shown.get(element)
  if (before?.text === text && before.note === note) return
  shown.set(element, { text, note })
  const cut = before?.note === note ? charsCut(before.text, text) : undefined
  if (cut === undefined) {
    element.replaceChildren(...(note ? [blockOf(`${note}\n`)] : []), blockOf(''))
    append(element, text)
  } else {
    removeStart(element.children[note ? 1 : 0]!, cut)
    append(element, text.slice(before!.text.length - cut))
  }
}

/** How many characters the text has lost at its beginning; nothing when it is another text. */
function charsCut(before: string, text: string): number | undefined {
  if (text.startsWith(before)) return 0
  const start = before.indexOf(text.slice(0, SAMPLE_CHARS))
  return start > 0 && text.startsWith(before.slice(start)) ? start : undefined
}

function removeStart(block: Element, count: number): void {
  const text = block.firstChild as Text
  if (text.length <= count && block.nextElementSibling) {
    removeStart(block.nextElementSibling, count - text.length)
    block.remove()
  } else text.deleteData(0, count)
}

function append(element: HTMLElement, text: string): void {
  const last = element.lastElementChild!.firstChild as Text
  // A block ends with a line. Ending earlier would break one in two.
  const isOpen = last.length < BLOCK_CHARS || !last.data.endsWith('\n')
  let start = isOpen ? lineEnd(text, BLOCK_CHARS - last.length) : 0
  last.appendData(text.slice(0, start))
  while (start < text.length) {
    const end = lineEnd(text, start + BLOCK_CHARS)
    element.append(blockOf(text.slice(start, end)))
    start = end
  }
}

const lineEnd = (text: string, from: number): number => text.indexOf('\n', from) + 1 || text.length

function blockOf(text: string): HTMLElement {
  const block = document.createElement('div')
  block.append(document.createTextNode(text))
  return block
}
