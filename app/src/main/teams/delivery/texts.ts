/** From a team's files to their texts, and back. */
import { extname } from 'node:path'
import { readDocumentText } from '../../documents/document-text'
import { renderDocxFromMd } from '../../documents/markdown-to-word'
import { readDocText, readDocxText } from '../../documents/word-text'

const PLAIN = ['.md', '.markdown', '.txt', '.json', '.csv']

/** Empty when the file is missing or broken, and for other kinds of file unless they are to be taken for text. */
export async function readArtifactText(path: string, { anyEnding = false } = {}): Promise<string> {
  const ending = extname(path).toLowerCase()
  try {
    if (ending === '.docx') return await readDocxText(path)
    if (ending === '.doc') return await readDocText(path)
    return anyEnding || PLAIN.includes(ending) ? await readDocumentText('text', path) : ''
  } catch {
    return ''
  }
}

/** In 12 pt, as the project manager is told. */
export const renderDocxBuffer = (markdown: string): Promise<Uint8Array> => renderDocxFromMd(markdown, { fontSize: 24 })
