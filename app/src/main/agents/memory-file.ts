/**
 * Memory rules from a file. The text goes into the agent's record, so the agent doesn't need the file afterwards.
 */
import { readFile, stat } from 'node:fs/promises'
import { basename, extname, resolve } from 'node:path'
import type { AgentMemoryFile } from '../../shared/agents'
import { decodeText } from '../../system/encodings'
import { readDocText, readDocxText } from '../documents/word-text'
import { MAX_MEMORY_CHARS } from './record'

/**
 * Counts bytes on disk, while MAX_MEMORY_CHARS counts characters of the decoded text.
 */
const MAX_BYTES = 2 * 1024 * 1024

const readMarkdown = async (path: string): Promise<string> => decodeText(await readFile(path))

const READERS = new Map<string, (path: string) => Promise<string>>([
  ['.md', readMarkdown],
  ['.markdown', readMarkdown],
  ['.txt', readMarkdown],
  ['.docx', readDocxText],
  ['.doc', readDocText],
])

export async function readMemoryFile(filePath: string): Promise<AgentMemoryFile> {
  const path = resolve(filePath)
  // The name alone decides, before the disk is touched: RULES.MD is looked up as ".md", and
  // "rules.pdf" is refused even if it doesn't exist.
  const read = READERS.get(extname(path).toLowerCase())
  if (!read) throw new Error('记忆规则文件仅支持 MD / Markdown / TXT / DOCX / DOC 格式')
  const status = await stat(path).catch(() => {
    throw new Error('记忆规则文件不存在或无法读取')
  })
  // A folder may be called "folder.md" and so get past the check of the extension.
  if (!status.isFile()) throw new Error('记忆规则文件不是文件')
  // Checked before reading, so that a huge file is never loaded. Exactly 2 MiB still passes.
  if (status.size > MAX_BYTES) throw new Error('记忆规则文件过大（超过 2MB），请精简后重试')
  return { name: basename(path), text: (await read(path)).slice(0, MAX_MEMORY_CHARS) }
}
