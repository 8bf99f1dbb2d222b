/** From a team's files to their texts, and back. */
import { extname } from 'node:path'
import { statOf } from '../../../system/lenient-files'
import { readDocumentText, readWordHeadings } from '../../documents/document-text'
import { isRealDocx, isZipPackage } from '../../documents/file-kinds'
import { renderDocxFromMd } from '../../documents/markdown-to-word'
import { readDocText } from '../../documents/word-text'

const PLAIN = ['.md', '.markdown', '.txt', '.json', '.csv']

/** Empty when the file is missing or broken, and for other kinds of file unless they are to be taken for text. */
export async function readArtifactText(path: string, { anyEnding = false, withEdges = false } = {}): Promise<string> {
  const ending = extname(path).toLowerCase()
  try {
    if ((await isRealDocx(path)) === false) return await readPretendedDocx(path)
    if (await isWordPackage(path)) return await readDocumentText(withEdges ? 'docx' : 'docx-body', path)
    if (ending === '.doc') return await readDocText(path)
    return anyEnding || PLAIN.includes(ending) ? await readDocumentText('text', path) : ''
  } catch {
    return ''
  }
}

/** With its headings marked as in Markdown. */
export async function headedText({ path, text }: { path?: string; text: string }): Promise<string> {
  const isWord = path !== undefined && (await isWordPackage(path))
  const titles = new Set(isWord ? await readWordHeadings(path).catch(() => []) : [])
  return text
    .split('\n')
    .map(line => (titles.has(line) ? `# ${line}` : line))
    .join('\n')
}

/** Whatever version its ending speaks of. */
export const isWordPackage = async (path: string): Promise<boolean> =>
  /\.docx?$/i.test(path) && (await statOf(path)) !== undefined && isZipPackage(path)

/** Told to deliver a Word file, a model without a script for it saves its text under that name. */
async function readPretendedDocx(path: string): Promise<string> {
  const text = await readDocumentText('text', path)
  // An encrypted document is no zip package either.
  return text.includes('\0') ? '' : text
}

/** In 12 pt, as the project manager is told. */
export const renderDocxBuffer = (markdown: string): Promise<Uint8Array> => renderDocxFromMd(markdown, { fontSize: 24 })
