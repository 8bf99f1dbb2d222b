/** Makes the bytes of a Word file out of a result's text; none when nothing of the text is left. */
import { parentPort, workerData } from 'node:worker_threads'
import { Document, Packer, Paragraph, TextRun } from 'docx'
import { type ExportBlock, parseBody } from './blocks'

const FONT = { ascii: 'Calibri', hAnsi: 'Calibri', eastAsia: '宋体' }

/** Sizes in half-points, spacing in twentieths of a point. */
const FORMATS = {
  h1: { bold: true, size: 32, before: 280, after: 180 },
  h2: { bold: true, size: 28, before: 0, after: 120 },
  p: { bold: false, size: 24, before: 0, after: 60 },
}

function paragraphOf({ level, text }: ExportBlock): Paragraph {
  const { bold, size, before, after } = FORMATS[level]
  return new Paragraph({
    spacing: { before, after, line: 300, lineRule: 'auto' },
    children: [new TextRun({ text, bold, size, font: FONT })],
  })
}

async function render(texts: string[]): Promise<Uint8Array | null> {
  const children = texts.flatMap(text => parseBody(text.toWellFormed())).map(paragraphOf)
  return children.length > 0 ? Packer.toBuffer(new Document({ sections: [{ children }] })) : null
}

void render(workerData).then(bytes => parentPort!.postMessage(bytes))
