/** Texts in Markdown as one, in the same way as Word files are. */
import { type Block, revised } from './revision'

interface Joining {
  texts: readonly string[]
  versions: readonly string[]
  wish: string
}

export function joinMarkdown({ texts, versions, wish }: Joining): string {
  let joined = texts.map(text => text.trim()).join('\n\n')
  for (const version of versions) {
    const blocks = revised(blocksIn(joined), blocksIn(version), wish)
    joined = blocks ? blocks.map(({ source }) => source).join('\n\n') : `${joined}\n\n${version.trim()}`
  }
  return `${joined}\n`
}

/** Headings stand alone, and code in fences stays together. */
const BLOCK = /^(```|~~~).*?^\1[^\n]*$|^#{1,6}\s[^\n]*$|(?:^(?!```|~~~|#{1,6}\s)[^\n]*\S[^\n]*$\n?)+/gms

const blocksIn = (text: string): Block[] =>
  Array.from(text.matchAll(BLOCK), ([source]) => ({
    source: source.trimEnd(),
    text: source.replace(/^#+\s+/, '').trim(),
    level: /^#+(?=\s)/.exec(source)?.[0].length ?? 0,
    figures: source.match(/!\[[^\]]*\]\(/g)?.length ?? 0,
    isTable: source.startsWith('|'),
  }))
