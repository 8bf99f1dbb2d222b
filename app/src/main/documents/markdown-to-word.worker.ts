/** Lengths are in twentieths of a point, sizes of type in half-points. */
import { parentPort, workerData } from 'node:worker_threads'
import { Document, HeadingLevel, Packer, Paragraph, Table, TableCell, TableRow, TextRun } from 'docx'
import { type Block, markdownBlocks, type Run } from './markdown-blocks'

const A4 = { width: 11906, height: 16838 }
const MARGIN = 1440
const FONT = { ascii: '宋体', hAnsi: '宋体', eastAsia: '宋体', cs: '宋体' }
const LINE = { style: 'single', size: 4, color: '000000' } as const
const BORDERS = { top: LINE, bottom: LINE, left: LINE, right: LINE, insideHorizontal: LINE, insideVertical: LINE }
const CELL_MARGINS = { top: 40, bottom: 40, left: 80, right: 80 }

/** For each level, how much larger than the text it is. */
const HEADING_GROWTH = [11, 7, 3, 1, 0, 0]

const textRuns = (runs: Run[]) => runs.map(run => new TextRun(run))

function elementOf(block: Block): Paragraph | Table {
  if ('rows' in block) return tableOf(block.rows)
  const children = textRuns(block.runs)
  if (!block.heading) return new Paragraph({ children })
  const heading = HeadingLevel[`HEADING_${block.heading}` as keyof typeof HeadingLevel]
  return new Paragraph({ children, heading, spacing: { before: 240, after: 120 } })
}

function tableOf(rows: Run[][][]): Table {
  const columns = rows[0]?.length ?? 0
  const cellOf = (runs: Run[]) =>
    new TableCell({ children: [new Paragraph({ children: textRuns(runs) })], margins: CELL_MARGINS })
  return new Table({
    rows: rows.map(cells => new TableRow({ children: cells.map(cellOf) })),
    width: { size: 100, type: 'pct' },
    columnWidths: Array(columns).fill(Math.floor((A4.width - 2 * MARGIN) / columns)),
    borders: BORDERS,
    margins: { top: 40, bottom: 40 },
  })
}

/** Bold by their style: a run that is bold by itself counts as a mark of the user's. */
const headingStyles = (size: number) =>
  Object.fromEntries(
    HEADING_GROWTH.map((growth, outlineLevel) => [
      `heading${outlineLevel + 1}`,
      { run: { size: size + growth, bold: true }, paragraph: { outlineLevel, keepNext: true } },
    ]),
  )

function render({ markdown, size }: { markdown: string; size: number }): Promise<Uint8Array> {
  // Word refuses a file that holds one of these.
  const text = markdown.toWellFormed().replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g, '')
  const document = { run: { size, font: FONT }, paragraph: { spacing: { line: 240, lineRule: 'auto' } } } as const
  const page = { size: A4, margin: { top: MARGIN, right: MARGIN, bottom: MARGIN, left: MARGIN } }
  return Packer.toBuffer(
    new Document({
      styles: { default: { document, ...headingStyles(size) } },
      sections: [{ properties: { page }, children: markdownBlocks(text).map(elementOf) }],
    }),
  )
}

void render(workerData).then(bytes => parentPort!.postMessage(bytes))
