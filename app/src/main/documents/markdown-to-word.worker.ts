/*
 * Renders one document in a worker thread: the job comes in as workerData, and the finished bytes
 * go back in a single message. Markdown is cut into blocks, each block becomes a piece of document
 * XML, and wordFile packs the pieces. One PlacedPictures serves the whole run, so its `all` may be
 * read only after the last block is through.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { hasWidePages } from '../../shared/new-page'
import { bodyStyle, isIndented } from './body-text'
import { type Block, markdownBlocks, type TextBlock } from './markdown-blocks'
import { PlacedPictures } from './picture-files'
import { onNewPage, paragraph, type WordFileOptions, wordFile } from './word-writer'

function paragraphOf({ runs, style, isTitle, alignment, blanks = 0 }: TextBlock, size: number): string {
  if (style?.startsWith('Heading')) {
    // An alignment from a tag beats the centring of a title.
    const place = alignment ?? (isTitle && 'center')
    return paragraph(runs, { style, spacing: { before: 240, after: 120 }, ...(place && { alignment: place }) })
  }
  // A Latin letter is half as wide as its type is high.
  if (blanks) return paragraph(runs, { style, indent: blanks * size * 5 })
  // Passes over bodyStyle, whose first-line indent would shift an aligned line.
  if (alignment) return paragraph(runs, { style: style ?? 'BodyText', alignment })
  return paragraph(runs, { style: style ?? bodyStyle(runs) })
}

/** Where no first line is indented, only the room between paragraphs tells them apart. */
function unindented({ runs, alignment, isClose }: TextBlock, before: Block | undefined): string {
  // Lists and tables need 120 twips (6 pt) below them; the first block needs none.
  const isBelowText = !before || ('runs' in before && !before.style?.startsWith('List'))
  const spacing = { before: isBelowText ? 0 : 120, after: isClose ? 40 : 160 }
  return paragraph(runs, { style: 'BodyText', spacing, ...(alignment && { alignment }) })
}

interface Rendered extends WordFileOptions {
  markdown: string
  folder?: string
}

function render({ markdown, folder, ...options }: Rendered): Uint8Array {
  const { size } = options
  const pictures = new PlacedPictures(folder)
  const blocks = markdownBlocks(markdown.replace(/^\ufeff/, ''))
  // Asked once for the whole text, so that neighbours are set alike.
  const areIndented = isIndented(markdown)
  const content = blocks.map((block, index) => {
    // Returns before isOnNewPage is looked at; an empty paragraph ahead of the table carries the
    // break.
    if ('rows' in block) return pictures.table({ ...block, size })
    const written =
      pictures.place(block.picture) ||
      (block.style || areIndented ? paragraphOf(block, size) : unindented(block, blocks[index - 1]))
    return block.isOnNewPage ? onNewPage(written) : written
  })
  return wordFile(content, { ...options, pictures: pictures.all, hasWidePages: hasWidePages(markdown) })
}

parentPort!.postMessage(render(workerData))
