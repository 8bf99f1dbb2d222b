/** Makes the bytes of a Word file out of a result's text; none when nothing of the text is left. */
import { parentPort, workerData } from 'node:worker_threads'
import { hasWidePages } from '../../../shared/new-page'
import { bodyStyle, isIndented } from '../../documents/body-text'
import type { Run } from '../../documents/emphasis'
import { PlacedPictures } from '../../documents/picture-files'
import { type Look, onNewPage, paragraph, wordFile } from '../../documents/word-writer'
import { type ExportBlock, type ExportLine, parseBody } from './blocks'

const FONT = { latin: 'Calibri', eastAsian: '宋体' }
/**
 * Half-points as well: 10.5 pt, a little smaller than the 12 pt of a paragraph.
 */
const TABLE_SIZE = 21

/** Sizes in half-points, spacing in twentieths of a point. */
const FORMATS = {
  title: { bold: true, size: 36, spacing: { before: 280, after: 240, line: 300 } },
  h1: { bold: true, size: 32, spacing: { before: 280, after: 180, line: 300 } },
  h2: { bold: true, size: 28, spacing: { before: 0, after: 120, line: 300 } },
  p: { bold: false, size: 24, spacing: { before: 0, after: 60, line: 300 } },
}

/**
 * Headings keep their fixed spacing. A paragraph gets 6 pt in front of it after a table, and 8 pt
 * instead of 3 behind it if it stands apart and isn't marked as close to the next.
 */
function spacingOf({ level, isClose }: ExportLine, before: ExportBlock | undefined, isApart: boolean): Look['spacing'] {
  const { spacing } = FORMATS[level]
  if (level !== 'p') return spacing
  return { ...spacing, ...(before && 'rows' in before && { before: 120 }), ...(isApart && !isClose && { after: 160 }) }
}

/**
 * The indent is in twentieths of a point: at size 24 a letter is 6 pt wide, or 24 * 5 = 120, so
 * two blanks give 240. An alignment of the line's own goes before the centring of titles.
 */
function lineXml(line: ExportLine, look: Look): string {
  const { bold, size } = FORMATS[line.level]
  const { blanks = 0, alignment = line.level === 'title' ? 'center' : undefined } = line
  const runs = line.runs.map((run): Run => ({ ...run, bold: bold || run.bold || false }))
  // A Latin letter is half as wide as its type is high.
  return paragraph(runs, { ...look, ...(blanks > 0 && { indent: blanks * size * 5 }), size, alignment, font: FONT })
}

/**
 * Each text is parsed by itself, so closing remarks are cut from the end of each one and not just
 * from the last.
 */
function render(texts: string[]): Uint8Array | null {
  const blocks = texts.flatMap(parseBody)
  const pictures = new PlacedPictures()
  const areIndented = isIndented(texts.join('\n'))
  const content = blocks.map((block, index) => {
    if ('rows' in block) return pictures.table({ ...block, size: TABLE_SIZE, look: { size: TABLE_SIZE, font: FONT } })
    const isBody = areIndented && !block.alignment
    const look: Look = {
      spacing: spacingOf(block, blocks[index - 1], !areIndented && index < blocks.length - 1),
      // Headings have their whole look from here.
      ...(block.level === 'p' && { style: block.style ?? (isBody ? bodyStyle(block.runs) : undefined) }),
    }
    // A line whose picture can't be placed is written as text instead.
    const written = pictures.place(block.picture) ?? lineXml(block, look)
    return block.isOnNewPage ? onNewPage(written) : written
  })
  // Read after the map, when each block has been through place or table.
  const looks = { size: FORMATS.p.size, pictures: pictures.all, hasWidePages: texts.some(hasWidePages) }
  return blocks.length > 0 ? wordFile(content, looks) : null
}

parentPort!.postMessage(render(workerData))
