/** A text is cut at its Markdown headings, and each section into pieces that overlap. */

export const CHUNK_SIZE = 500
export const CHUNK_OVERLAP = 80
/** A piece ends at its last break only when that lies beyond this place. */
const CUT_THRESHOLD = 0.6 * CHUNK_SIZE
const BREAKS = ['\n', '。', '！', '？']

export interface KbChunk {
  /** In the cleaned text of its file. */
  start: number
  text: string
  /** 0 outside headings. */
  level: number
  heading: string
  /** The titles from the outermost heading down to its own. */
  path: string[]
}

interface Heading {
  offset: number
  level: number
  title: string
  path: string[]
}

export function chunkText(raw: string): KbChunk[] {
  const text = raw.replaceAll('\r\n', '\n').replaceAll('\0', '')
  const sections: Heading[] = [{ offset: 0, level: 0, title: '', path: [] }, ...parseHeadings(text)]
  const chunks: KbChunk[] = []
  sections.forEach((section, place) => {
    pushChunks(chunks, text, section, sections[place + 1]?.offset ?? text.length)
  })
  return chunks
}

function parseHeadings(text: string): Heading[] {
  const headings: Heading[] = []
  const open: Pick<Heading, 'level' | 'title'>[] = []
  for (const { 1: signs = '', 2: written = '', index } of text.matchAll(/^(#{1,6})[ \t](.*)/gm)) {
    const level = signs.length
    const title = written
      .trimEnd()
      .replace(/(?<!#)#+$/, '')
      .trim()
    if (!title) continue
    while ((open.at(-1)?.level ?? 0) >= level) open.pop()
    open.push({ level, title })
    headings.push({ offset: index, level, title, path: open.map(heading => heading.title) })
  }
  return headings
}

function pushChunks(chunks: KbChunk[], text: string, { offset, level, title, path }: Heading, end: number): void {
  for (let start = offset; start < end; ) {
    let piece = text.slice(start, Math.min(start + CHUNK_SIZE, end))
    const isLast = start + piece.length === end
    const lastBreak = isLast ? -1 : Math.max(...BREAKS.map(sign => piece.lastIndexOf(sign)))
    if (lastBreak > CUT_THRESHOLD) piece = piece.slice(0, lastBreak + 1)
    chunks.push({ start, text: piece, level, heading: title, path })
    start = isLast ? end : start + piece.length - CHUNK_OVERLAP
  }
}
