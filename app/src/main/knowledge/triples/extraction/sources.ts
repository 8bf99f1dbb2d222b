/** The text of a document, and the pieces in which a model gets it. */
import { existsSync } from 'node:fs'
import { basename, extname } from 'node:path'
import { trimmed } from '../../../../system/util'
import { readPdfText, readWholeText } from '../../../documents/document-text'
import { type TableBody, tableBodies } from '../../../documents/table-heads'

const CHUNK_SIZE = 4500
const CHUNK_OVERLAP = 250
/** Of one source. It bounds what a document costs. */
export const MAX_CHUNKS = 40

const NO_TEXT =
  '这份 PDF 没抽到文字，通常是扫描件（整页是图片）或使用了特殊字库。请先用「PDF 转 Markdown（OCR）」技能把它转成文字，或把文字直接粘贴到下方文本框。'
const LITTLE_CHINESE = '抽到的中文很少，可能是扫描件或字库缺少字符映射。建议把关键文字粘贴到下方文本框再抽取。'

export async function readFile(path: string) {
  const file = trimmed(path)
  if (!file) throw new Error('未指定文件')
  if (!existsSync(file)) throw new Error(`文件不存在：${file}`)
  const ext = extname(file).toLowerCase()
  const raw = await readByKind(file, ext)
  const text = raw
    .replace(/\r\n?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
  return { file, name: basename(file), ext, chars: text.length, text, warn: ext === '.pdf' ? pdfWarning(raw) : '' }
}

async function readByKind(file: string, ext: string): Promise<string> {
  if (ext === '.pdf') return (await readPdfText(file)).text
  if (ext === '.docx') return readWholeText('docx', file)
  if (ext === '.xlsx' || ext === '.xls') return readWholeText('sheets', file)
  if (/^\.(txt|md|csv|tsv|json|ttl)$/.test(ext)) return readWholeText('text', file)
  if (ext === '.doc') throw new Error('旧版 .doc 无法直接读取，请另存为 .docx 或 PDF 后再抽取')
  throw new Error(
    `暂不支持的文件类型：${ext || '未知'}（支持 pdf / docx / xlsx / txt / md / csv / tsv / json / ttl，或直接粘贴文本）`,
  )
}

function pdfWarning(text: string): string {
  if (text.length < 20) return NO_TEXT
  let chinese = 0
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index)
    if (unit >= 0x4e00 && unit <= 0x9fa5) chinese++
  }
  return chinese / text.length < 0.05 ? LITTLE_CHINESE : ''
}

/**
 * Cuts between lines, and within one only when it is very long. Each piece begins with the end of the one before, or, in
 * the middle of a table, with the heads of its columns and the last whole rows. `name` is the file's.
 */
export function chunk(whole: string, name = ''): string[] {
  const text = whole.trim()
  if (text.length <= CHUNK_SIZE) return text ? [text] : []
  const tables = tablesIn(text, name)
  const chunks: string[] = []
  let current = ''
  let place = 0
  for (const line of text.split('\n')) {
    const start = place
    place += line.length + 1
    if (!line.trim()) continue
    if (current && current.length + line.length + 1 > CHUNK_SIZE) {
      chunks.push(current.trim())
      const end = current.slice(-CHUNK_OVERLAP)
      const table = tables.find(body => body.start < start && body.end >= start)
      current = table ? table.head + end.slice(end.indexOf('\n')) : end
    }
    current = current ? `${current}\n${line}` : line
    if (current.length <= 3 * CHUNK_SIZE) continue
    while (current.length > CHUNK_SIZE) {
      chunks.push(current.slice(0, CHUNK_SIZE))
      current = current.slice(CHUNK_SIZE - CHUNK_OVERLAP)
    }
  }
  return current.trim() ? [...chunks, current.trim()] : chunks
}

/** Each sheet of a workbook is a table of its own, written like a CSV file. */
function tablesIn(text: string, name: string): TableBody[] {
  const starts = /\.xlsx?$/i.test(name) ? [...text.matchAll(/^【工作表：/gm)].map(({ index }) => index) : []
  if (!starts.length) return tableBodies(text, /\.csv$/i.test(name))
  return starts.flatMap((from, index) =>
    tableBodies(text.slice(from, starts[index + 1]), true).map(({ start, end, head }) => ({
      start: start + from,
      end: end + from,
      head,
    })),
  )
}
