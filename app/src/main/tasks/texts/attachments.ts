/**
 * The files that came with a request, as texts for the model. What can't be read becomes a remark that names the file,
 * so that the model works on the real one.
 */
import { readFile, stat } from 'node:fs/promises'
import { extname } from 'node:path'
import type { Attachment } from '../../../shared/tasks'
import { errorText } from '../../../system/util'
import { type DocumentKind, readDocumentText, readPdfText } from '../../documents/document-text'

const MB = 1024 * 1024
const MAX_PDF_BYTES = 20 * MB
const MAX_TEXT_BYTES = 8 * MB
/** With less than this, a PDF most probably holds pictures of pages. */
const MIN_PDF_CHARS = 50

const DOCUMENTS: Record<string, DocumentKind> = {
  '.docx': 'docx',
  '.xlsx': 'workbook',
  '.xls': 'workbook',
  '.xlsm': 'workbook',
  '.csv': 'csv',
}

export interface AttachmentText {
  name: string
  path: string
  content: string
  /** Why the model doesn't know what stands in the file; empty when it does. */
  failure: string
}

/** Large files take a while; nobody waits for them once the round `isOver`. */
export async function readAttachments(
  attachments: readonly Attachment[],
  isOver: () => boolean,
): Promise<AttachmentText[]> {
  const texts: AttachmentText[] = []
  for (const { name, path } of attachments) {
    if (isOver()) break
    try {
      texts.push({ name, path, content: await readAttachment(path), failure: '' })
    } catch (error) {
      const failure = `（附件读取失败：${errorText(error, path)}，已附带文件路径，请让模型/Agent 直接处理该文件：${path}）`
      texts.push({ name, path, content: failure, failure })
    }
  }
  return texts
}

async function readAttachment(path: string): Promise<string> {
  const extension = extname(path).toLowerCase()
  if (DOCUMENTS[extension]) return readDocumentText(DOCUMENTS[extension], path)
  return extension === '.pdf' ? readPdf(path) : readText(path)
}

async function readText(path: string): Promise<string> {
  const { size } = await stat(path)
  if (size > MAX_TEXT_BYTES) {
    return `（附件过大（${Math.round(size / MB)}MB），已附带文件路径，请让模型直接处理该文件路径：${path}）`
  }
  const bytes = await readFile(path)
  if (!bytes.includes(0)) return readDocumentText('text', path)
  const kind = extname(path).slice(1).toUpperCase() || '二进制'
  return `（${kind}文件，无法直接读取内容，已附带文件路径，请让模型/Agent 直接处理该文件：${path}）`
}

async function readPdf(path: string): Promise<string> {
  const { size } = await stat(path)
  if (size > MAX_PDF_BYTES) {
    return `（PDF 过大（${Math.round(size / MB)}MB），未提取全文。真实文件路径：${path}。如需按页拆分/提取内容，请以该真实路径为输入，通过 run_script 执行技能脚本直接处理该文件，不要臆造或改写路径。）`
  }
  const use = `真实文件路径：${path}。如需对文件本身操作（按页拆分/提取图片/转格式），请用上述真实路径通过 run_script 执行技能脚本处理，不要臆造或改写路径。）`
  const { text, pages } = await readPdfText(path)
  if (text.length >= MIN_PDF_CHARS) return `（已用本机 PDF 引擎提取全文（${pages} 页）。${use}\n${text}`
  const visible = await readDocumentText('pdf-streams', path)
  if (isReadable(visible)) return `（已提取 PDF 可见文本。${use}\n${visible}`
  return `（PDF 未能可靠提取文本（内容流为压缩格式或扫描件/图片型），未附加全文。真实文件路径：${path}。请以该真实路径为输入，通过 run_script 执行技能脚本（如 PDF 拆分/提取脚本）直接处理该文件，不要臆造或改写路径。）`
}

/** Compressed content shows as long runs of letters and signs without blanks. */
function isReadable(text: string): boolean {
  const share = (characters: RegExp) => (text.match(characters)?.length ?? 0) / text.length
  return text.length >= MIN_PDF_CHARS && share(/[ \n]/g) >= 0.03 && share(/[A-Za-z]/g) < 0.95
}
