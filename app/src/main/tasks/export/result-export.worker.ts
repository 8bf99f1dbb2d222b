/** Makes the bytes of a Word file out of a result's text; none when nothing of the text is left. */
import { parentPort, workerData } from 'node:worker_threads'
import { plainRuns } from '../../documents/emphasis'
import { pictureIn } from '../../documents/markdown-blocks'
import { PlacedPictures } from '../../documents/picture-files'
import { type Look, paragraph, table, wordFile } from '../../documents/word-writer'
import { type ExportBlock, type ExportLine, parseBody } from './blocks'

const FONT = { latin: 'Calibri', eastAsian: '宋体' }
const TABLE_SIZE = 21

/** Sizes in half-points, spacing in twentieths of a point. */
const FORMATS = {
  h1: { bold: true, size: 32, spacing: { before: 280, after: 180, line: 300 } },
  h2: { bold: true, size: 28, spacing: { before: 0, after: 120, line: 300 } },
  p: { bold: false, size: 24, spacing: { before: 0, after: 60, line: 300 } },
}

function spacingOf({ level, isParted }: ExportLine, before: ExportBlock | undefined): Look['spacing'] {
  const { spacing } = FORMATS[level]
  if (level !== 'p') return spacing
  // No first line is indented here, so only the room between paragraphs tells them apart.
  return { ...spacing, ...(before && 'rows' in before && { before: 120 }), ...(isParted && { after: 160 }) }
}

function xmlOf(block: ExportBlock, before: ExportBlock | undefined, pictures: PlacedPictures): string {
  if ('text' in block) {
    const { bold, ...look } = FORMATS[block.level]
    const { alignment, text, isCode } = block
    const picture = pictures.place(pictureIn(text))
    return (
      picture ??
      paragraph(isCode ? [{ text, bold }] : plainRuns(text, { bold }), {
        ...look,
        spacing: spacingOf(block, before),
        alignment,
        font: FONT,
      })
    )
  }
  const look: Look = { size: TABLE_SIZE, font: FONT }
  const rows = block.rows.map(cells => cells.map(text => plainRuns(text)))
  return table({ rows, alignments: block.alignments, size: TABLE_SIZE, look })
}

function render(texts: string[]): Uint8Array | null {
  const blocks = texts.flatMap(parseBody)
  const pictures = new PlacedPictures()
  const content = blocks.map((block, index) => xmlOf(block, blocks[index - 1], pictures))
  return blocks.length > 0 ? wordFile(content, { size: FORMATS.p.size, pictures: pictures.all }) : null
}

parentPort!.postMessage(render(workerData))
