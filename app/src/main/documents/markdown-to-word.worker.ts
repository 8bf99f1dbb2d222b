import { parentPort, workerData } from 'node:worker_threads'
import { markdownBlocks, type TextBlock } from './markdown-blocks'
import { paragraph, table, type WordFileOptions, wordFile } from './word-writer'

const CHINESE = /\p{Script=Han}/u

function paragraphOf({ runs, style, isTitle, blanks = 0 }: TextBlock, size: number): string {
  if (style?.startsWith('Heading')) {
    return paragraph(runs, { style, spacing: { before: 240, after: 120 }, ...(isTitle && { alignment: 'center' }) })
  }
  // A Latin letter is half as wide as its type is high.
  if (blanks) return paragraph(runs, { style, indent: blanks * size * 5 })
  const isChinese = runs.some(({ text }) => CHINESE.test(text))
  return paragraph(runs, { style: style ?? (isChinese ? 'BodyTextFirstIndent' : 'BodyText') })
}

function render({ markdown, ...options }: WordFileOptions & { markdown: string }): Uint8Array {
  const { size } = options
  const blocks = markdownBlocks(markdown.replace(/^\ufeff/, ''))
  return wordFile(
    blocks.map(block => ('rows' in block ? table({ ...block, size }) : paragraphOf(block, size))),
    options,
  )
}

parentPort!.postMessage(render(workerData))
