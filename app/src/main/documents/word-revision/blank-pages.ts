/** Where all that stood on some pages of a Word file has gone, the pages go too. Those that were blank before stay. */
import { elementsIn, SECTION } from './word-elements'

const SAYS = /<w:(?:t|drawing|pict|object|sym|fldChar|tbl|altChunk)[\s>]|<m:oMath/
const BREAK = /<w:br\b[^<>]*w:type="page"/
const HEADERS = /<w:(?:headerReference|footerReference|titlePg)\b[^<>]*\/>/g

interface Pages {
  text: string[]
  /** The paragraph that says how they are set, or for the last ones that alone. */
  end: string
}

/** `before` is the body as it was. */
export function withoutBlankPages(body: string, before: string): string {
  const isBlank = ({ text, end }: Pages) => !SAYS.test(text.join('') + end)
  const [all, old] = [pagesIn(body), pagesIn(before)]
  const left = all.filter(pages => !isBlank(pages))
  if (left.length === 0 || old.some(isBlank)) return body
  const [first, last] = [left[0]!, left.at(-1)!]
  if (breakAt(first) >= 0 && breakAt(old[0]!) < 0) first.text.splice(0, breakAt(first) + 1)
  else if (left.length === all.length) return body
  // Headers go on from the pages before, where they aren't named again.
  const headers = first === all[0] || first.end.search(HEADERS) >= 0 ? '' : (all[0]!.end.match(HEADERS) ?? []).join('')
  const section = SECTION.exec(first.end)?.[0] ?? ''
  const named = section.replace(/\/>$/, '></w:sectPr>').replace(/>/, () => `>${headers}`)
  if (headers) first.end = first.end.replace(section, () => named)
  const written = left.map(({ text, end }) => text.join('') + end).join('')
  if (!last.end.startsWith('<w:p')) return written
  const own = last.end.replace(SECTION, '')
  return written.slice(0, -last.end.length) + (SAYS.test(own) ? own : '') + SECTION.exec(last.end)![0]
}

function pagesIn(body: string): Pages[] {
  const pages: Pages[] = [{ text: [], end: '' }]
  for (const { source } of elementsIn(body)) {
    if (pages.at(-1)!.end) pages.push({ text: [], end: '' })
    if (source.includes('<w:sectPr')) pages.at(-1)!.end = source
    else pages.at(-1)!.text.push(source)
  }
  return pages
}

/** Where a break stands before any text; below 0 where none does. */
function breakAt({ text }: Pages): number {
  const at = text.findIndex(source => BREAK.test(source))
  return text.slice(0, at + 1).some(source => SAYS.test(source)) ? -1 : at
}
