import { parentPort, workerData } from 'node:worker_threads'
import { markdownBlocks, type TextBlock } from './markdown-blocks'
import { PlacedPictures } from './picture-files'
import { paragraph, table, type WordFileOptions, wordFile } from './word-writer'

const CHINESE = /\p{Script=Han}/u

function paragraphOf({ runs, style, isTitle, alignment, blanks = 0 }: TextBlock, size: number): string {
  if (style?.startsWith('Heading')) {
    const place = alignment ?? (isTitle && 'center')
    return paragraph(runs, { style, spacing: { before: 240, after: 120 }, ...(place && { alignment: place }) })
  }
  // A Latin letter is half as wide as its type is high.
  if (blanks) return paragraph(runs, { style, indent: blanks * size * 5 })
  if (alignment) return paragraph(runs, { style: style ?? 'BodyText', alignment })
  const isChinese = runs.some(({ text }) => CHINESE.test(text))
  return paragraph(runs, { style: style ?? (isChinese ? 'BodyTextFirstIndent' : 'BodyText') })
}

interface Rendered extends WordFileOptions {
  markdown: string
  folder?: string
}

function render({ markdown, folder, ...options }: Rendered): Uint8Array {
  const { size } = options
  const pictures = new PlacedPictures(folder)
  const blocks = markdownBlocks(markdown.replace(/^\ufeff/, ''))
  const content = blocks.map(block =>
    'rows' in block ? table({ ...block, size }) : (pictures.place(block.picture) ?? paragraphOf(block, size)),
  )
  return wordFile(content, { ...options, pictures: pictures.all })
}

parentPort!.postMessage(render(workerData))
