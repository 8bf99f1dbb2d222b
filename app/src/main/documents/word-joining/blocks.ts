/** A body's paragraphs and tables as they stand in the file. */
import { decodeEntities } from '../office-file/xml'
import type { Block } from '../revision'
import type { Styles } from '../word-file/styles'
import { LOWEST } from './sections'

/**
 * Quoted values are passed over whole, as a ">" may stand in them.
 */
const ANY_TAG = /<(\/?)[A-Za-z](?:"[^"]*"|'[^']*'|[^"'>])*>/g
const SECTION = /<w:sectPr\b[^>]*(?:\/>|>.*?<\/w:sectPr>)/s
/** In files whose headings only look so. */
const CHAPTER = /^第[\d一二三四五六七八九十百]+章/

/**
 * Cuts wherever the depth is back at 0, so a table is one block with all its paragraphs. Needs
 * well-formed XML, as one unclosed tag would swallow all that follows.
 */
export function blocksIn(content: string, styles: Styles): Block[] {
  const blocks: Block[] = []
  let depth = 0
  let start = 0
  for (const { 0: tag, 1: slash, index } of content.matchAll(ANY_TAG)) {
    if (slash) depth--
    else if (!tag.endsWith('/>')) depth++
    if (depth > 0) continue
    blocks.push(...partsOf(content.slice(start, index + tag.length)).map(part => blockOf(part, styles)))
    start = index + tag.length
  }
  return blocks
}

/** A section may end in a paragraph that says something, which a version may change. */
function partsOf(source: string): string[] {
  // A paragraph without runs stays whole. One with runs becomes two: its words, and an empty
  // paragraph that carries the section.
  const section = SECTION.exec(source)?.[0]
  if (!section || !/<w:r\b/.test(source)) return [source]
  return [source.replace(section, ''), `<w:p><w:pPr>${LOWEST}${section}</w:pPr></w:p>`]
}

function blockOf(source: string, styles: Styles): Block {
  // The end of a paragraph matches without a group, so the default makes it a line break. An empty
  // `w:t` gives an empty string instead.
  const texts = source.matchAll(/<w:t(?:\s[^>]*)?>([^<]*)|<\/w:p>/g)
  const text = decodeEntities(Array.from(texts, ([, words = '\n']) => words).join(''))
  const [properties = ''] = /^<w:p\b[^>]*><w:pPr\b.*?<\/w:pPr>/s.exec(source) ?? []
  const [, style] = /<w:pStyle\b[^>]*\sw:val="([^"]*)"/.exec(properties) ?? []
  // Outline levels count from 0, so "0" becomes level 1. A 9 doesn't match, and the style decides.
  const outline = /<w:outlineLvl\b[^>]*\sw:val="([0-8])"/.exec(properties)?.[1]
  const level = outline ? Number(outline) + 1 : (style && styles.style(style).paragraph.level) || 0
  const isParagraph = /^<w:p\b/.test(source)
  const isChapter = isParagraph && !level && text.trim().length < 40 && CHAPTER.test(text.trim())
  return {
    source,
    text,
    level: text.trim() ? (isChapter ? 1 : level) : 0,
    figures: source.match(/<w:(?:drawing|pict|object|altChunk)\b/g)?.length ?? 0,
    isSectionEnd: source.includes('<w:sectPr'),
    isTable: source.startsWith('<w:tbl'),
  }
}
