/** The elements of a Word file's text as they stand there. */

export interface Element {
  name: string
  source: string
  /** Where its content begins and ends within the source. */
  inner: [start: number, end: number]
}

export const TAG = /<(\/?)([\w:.-]+)(?![\w:.-])((?:"[^"<]*"|'[^'<]*'|[^"'<>])*)>/g

/** What only says something about the elements in it. */
export const WRAPPERS = new Set(['w:sdt', 'w:sdtContent', 'w:customXml', 'w:ins', 'w:moveTo'])

/** Those of one level. What stands between them goes with the one before. */
export function elementsIn(content: string): Element[] {
  const elements: Element[] = []
  let [depth, start, inner, name] = [0, 0, 0, '']
  for (const { 0: tag, 1: slash, 2: tagName = '', 3: attributes = '', index } of content.matchAll(TAG)) {
    const end = index + tag.length
    const isEmpty = attributes.endsWith('/')
    if (depth === 0 && !slash) [name, inner] = [tagName, isEmpty ? index : end]
    if (!isEmpty) depth += slash ? -1 : 1
    if (depth > 0) continue
    elements.push({ name, source: content.slice(start, end), inner: [inner - start, (slash ? index : inner) - start] })
    start = end
  }
  const last = elements.at(-1)
  if (last) last.source += content.slice(start)
  return elements
}

/** Of the element that the source begins with. */
export function childIn(source: string, name: string): string {
  const [element] = elementsIn(source)
  const child = element && elementsIn(element.source.slice(...element.inner)).find(each => each.name === name)
  return child?.source ?? ''
}

/** How the pages before it are set. */
export const SECTION = /<w:sectPr\b[^<>]*\/>|<w:sectPr\b.*?(?:<\/w:sectPr>|$)/s
