/** Each file keeps its paper, its margins and its columns. Headers, footers and page numbers go on from the first one's. */

/** A document's body, and how its last pages are set. */
export interface Body {
  content: string
  lastSection: string
}

const SECTION = /<w:sectPr\b[^<>]*(?:\/>|>.*?(?:<\/w:sectPr>|$))/gs
const OF_ITS_FILE = /<w:(headerReference|footerReference|titlePg|pgNumType|printerSettings)\b[^<>]*\/>/g
/** So low that it never needs a page of its own. */
const LOWEST = '<w:spacing w:before="0" w:after="0" w:line="20" w:lineRule="exact"/>'

export function bodyIn(content: string): Body {
  // How the pages were set before a tracked change refers to headers too.
  const settled = content.replace(/<w:sectPrChange\b.*?(?:<\/w:sectPrChange>|$)/gs, '')
  const start = settled.lastIndexOf('<w:sectPr')
  const last = settled.slice(start).trimEnd()
  // Sections end in a paragraph, except the last.
  const isLast = start >= 0 && last.replace(SECTION, '') === ''
  return isLast ? { content: settled.slice(0, start), lastSection: last } : { content: settled, lastSection: '' }
}

/** As Word names the styles of headings in English and in Chinese. */
const CHAPTER = /<w:pStyle w:val="(?:Heading ?)?\d/i

/** Many write the whole document's title above that of their own chapter. */
function withoutTitleOf(first: string, content: string): string {
  const [title = '', next = ''] = content.split('</w:p>', 2)
  const said = (paragraph: string) => paragraph.replace(/<[^<>]*>/g, '').trim()
  const isTitle = said(title) !== '' && said(title) === said(first.split('</w:p>', 1)[0]!)
  const isPlain = isTitle && !/<(?:w:(?:drawing|pict|object|sectPr|tbl|comment)|mc:)/.test(title)
  // Below that of a document of its own, such as the next contract, stands its text.
  return isPlain && title.includes('<w:pStyle') && CHAPTER.test(next)
    ? content.slice(title.length + '</w:p>'.length)
    : content
}

/** The other's pages follow on a new one. */
export function appendBody(own: Body, other: Body): Body {
  const lastSection = own.lastSection || '<w:sectPr/>'
  const joined = `${withoutTitleOf(own.content, other.content)}${other.lastSection || lastSection}`
  let isFirst = true
  const added = joined.replace(SECTION, section => {
    const goesOn = section.replace(OF_ITS_FILE, '')
    const begins = isFirst ? goesOn.replace(/<w:type\b[^<>]*\/>/, '') : goesOn
    isFirst = false
    return begins
  })
  const { content, lastSection: last } = bodyIn(added)
  return { content: `${own.content}<w:p><w:pPr>${LOWEST}${lastSection}</w:pPr></w:p>${content}`, lastSection: last }
}
