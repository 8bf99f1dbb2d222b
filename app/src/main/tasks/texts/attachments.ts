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

interface ReadText {
  /** What stands in the file; empty where it can't be read. */
  text: string
  /** On how it was read, or why it wasn't. */
  remark?: string
  /** What a model with tools can do with the file itself. */
  advice?: string
}

export interface AttachmentText extends ReadText {
  name: string
  path: string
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
      texts.push({ name, path, ...(await readAttachment(path)), failure: '' })
    } catch (error) {
      const unread = notRead(`附件读取失败：${errorText(error, path)}`, path)
      texts.push({ name, path, ...unread, failure: contentOf(unread, true) })
    }
  }
  return texts
}

/** As a model gets it. One without tools hears of none. */
export function contentOf({ text, remark = '', advice = '' }: ReadText, isActing: boolean): string {
  const told = isActing ? remark + advice : remark
  return [told && `（${told}）`, text].filter(Boolean).join('\n')
}

const notRead = (remark: string, path: string): ReadText => ({
  text: '',
  remark,
  advice: `，已附带文件路径，请让模型/Agent 直接处理该文件：${path}`,
})

async function readAttachment(path: string): Promise<ReadText> {
  const extension = extname(path).toLowerCase()
  if (DOCUMENTS[extension]) return { text: await readDocumentText(DOCUMENTS[extension], path) }
  return extension === '.pdf' ? readPdf(path) : readText(path)
}

async function readText(path: string): Promise<ReadText> {
  const { size } = await stat(path)
  if (size > MAX_TEXT_BYTES) {
    const advice = `，已附带文件路径，请让模型直接处理该文件路径：${path}`
    return { text: '', remark: `附件过大（${Math.round(size / MB)}MB）`, advice }
  }
  const bytes = await readFile(path)
  if (!bytes.includes(0)) return { text: await readDocumentText('text', path) }
  return notRead(`${extname(path).slice(1).toUpperCase() || '二进制'}文件，无法直接读取内容`, path)
}

async function readPdf(path: string): Promise<ReadText> {
  const { size } = await stat(path)
  const place = `真实文件路径：${path}。`
  if (size > MAX_PDF_BYTES) {
    const advice = `${place}如需按页拆分/提取内容，请以该真实路径为输入，通过 run_script 执行技能脚本直接处理该文件，不要臆造或改写路径。`
    return { text: '', remark: `PDF 过大（${Math.round(size / MB)}MB），未提取全文。`, advice }
  }
  const use = `${place}如需对文件本身操作（按页拆分/提取图片/转格式），请用上述真实路径通过 run_script 执行技能脚本处理，不要臆造或改写路径。`
  const { text, pages } = await readPdfText(path)
  if (text.length >= MIN_PDF_CHARS) return { text, remark: `已用本机 PDF 引擎提取全文（${pages} 页）。`, advice: use }
  const visible = await readDocumentText('pdf-streams', path)
  if (isReadable(visible)) return { text: visible, remark: '已提取 PDF 可见文本。', advice: use }
  return {
    text: '',
    remark: 'PDF 未能可靠提取文本（内容流为压缩格式或扫描件/图片型），未附加全文。',
    advice: `${place}请以该真实路径为输入，通过 run_script 执行技能脚本（如 PDF 拆分/提取脚本）直接处理该文件，不要臆造或改写路径。`,
  }
}

/** Compressed content shows as long runs of letters and signs without blanks. */
function isReadable(text: string): boolean {
  const share = (characters: RegExp) => (text.match(characters)?.length ?? 0) / text.length
  return text.length >= MIN_PDF_CHARS && share(/[ \n]/g) >= 0.03 && share(/[A-Za-z]/g) < 0.95
}
