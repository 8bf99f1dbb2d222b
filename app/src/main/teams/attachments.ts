/** The files that a project manager's rules and memory are read from. */
import { readFileSync, type Stats, statSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import { decodeText } from '../../system/encodings'
import { asText, errorText } from '../../system/util'
import { isDocx, isPlainText } from '../documents/file-kinds'
import { readDocText, readDocxText } from '../documents/word-text'

/**
 * Counts characters after decoding, and caps memory files as well as rules.
 */
export const MAX_ROLE_RULES_CHARS = 50_000

export interface AttachmentText {
  name: string
  text: string
}

/**
 * The ending is checked before the disk is touched, so a wrong type is refused even where the file
 * is missing.
 */
export function readRulesFile(filePath: string): AttachmentText {
  const path = resolve(asText(filePath))
  if (!isPlainText(path)) throw new Error('角色规则附件仅支持 MD / Markdown / TXT 格式')
  return attachment(path, decodeText(bytesOf(path, '角色规则附件', 200 * 1024, '200KB')))
}

export async function readMemoryFile(filePath: string): Promise<AttachmentText> {
  const path = resolve(asText(filePath))
  if (!(isPlainText(path) || /\.docx?$/i.test(path))) throw new Error('永久记忆附件仅支持 MD / TXT / DOCX / DOC 格式')
  // For Word files this call matters for its checks: the Word readers take the path and read the
  // file themselves.
  const bytes = bytesOf(path, '记忆附件', 2 * 1024 * 1024, '2MB')
  if (isDocx(path)) {
    const text = await readDocxText(path).catch(cause => {
      throw new Error(`记忆附件不是有效的 Word 文档：${errorText(cause)}`, { cause })
    })
    return attachment(path, text)
  }
  return attachment(path, /\.doc$/i.test(path) ? await readDocText(path) : decodeText(bytes))
}

/**
 * What goes beyond the cap is dropped without an error: of 60,000 characters the first 50,000
 * stay.
 */
const attachment = (path: string, text: string): AttachmentText => ({
  name: basename(path),
  text: text.slice(0, MAX_ROLE_RULES_CHARS),
})

/**
 * The size is looked at before the content is read, so a huge file never fills memory. `limit` is
 * `maxBytes` in words for the message, and both must change together. A file of exactly 204,800
 * bytes still passes as rules.
 */
function bytesOf(path: string, what: string, maxBytes: number, limit: string): Buffer {
  const reading = <T extends Stats | Buffer>(read: () => T): T => {
    try {
      return read()
    } catch (cause) {
      throw new Error(`${what}不存在或无法读取`, { cause })
    }
  }
  const stats = reading(() => statSync(path))
  if (!stats.isFile()) throw new Error(`${what}不是文件`)
  if (stats.size > maxBytes) throw new Error(`${what}过大（超过 ${limit}），请精简后重试`)
  return reading(() => readFileSync(path))
}
