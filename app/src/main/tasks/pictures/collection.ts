/** Pictures for the marks of a document, fetched from a search service without any model: one request for each mark. */

import { createReadStream } from 'node:fs'
import { join, win32 } from 'node:path'
import { withoutEndSlash } from '../../../shared/addresses'
import { answerText } from '../../../system/answer-text'
import { setAwakeTimeout } from '../../../system/awake-time'
import { fetchWithKeys } from '../../../system/fetch-with-keys'
import { namesIn, statOf } from '../../../system/lenient-files'
import { samePath } from '../../../system/paths'
import { asText, cutWhole, errorText, tryEnsureDir } from '../../../system/util'
import { writeWholeFile } from '../../../system/whole-files'
import { maskAddress, maskCommandLine } from '../../connections/external/masking'
import { wishIn } from '../../documents/picture-places'
import { CancelledError } from '../../model-loop/cancelled'
import type { HttpServiceRef } from '../dependencies'
import { numberedPicture } from './scan'

const ANSWER_MS = 8000

interface Search {
  service: Pick<HttpServiceRef, 'baseUrl' | 'headers' | 'startCommand'>
  /** Where the pictures go. */
  folder: string
  signal: AbortSignal
}

interface Hit {
  path: string
  filename?: unknown
  similarity?: unknown
}

/** What a mark asks for; empty when it says nothing. */
export function keywordOf(mark: string): string {
  const subject = wishIn(mark.trim())
    .replace(/[（(【[][^）)】\]]{0,200}[）)】\]]/g, '')
    .replace(/(?<![:：。，,、;；.\s])[:：。，,、;；.\s]+$/, '')
    .trim()
  // A word of other languages takes several letters.
  return cutWhole(subject, /\p{Script=Han}/u.test(subject) ? 30 : 90)
}

/** Answers the report, whose lines tell the inserting step which picture belongs where. Fails without any picture. */
export async function deterministicImageCollect(keywords: string[], search: Search): Promise<string> {
  const present = await numberedPictures(tryEnsureDir(search.folder))
  const last = Math.max(0, ...present.keys())
  const lines = last > 0 ? [resumeNote(last)] : []
  let found = last
  for (const [index, keyword] of keywords.entries()) {
    const number = index + 1
    const label = `${number}. 【${keyword}】`
    if (number > last) {
      const { text, isThere } = await fetchPicture(keyword, number, search)
      lines.push(label + text)
      if (isThere) found++
    } else if (present.has(number)) lines.push(`${label}→ ${present.get(number)}`)
  }
  if (found === 0) throw new Error(nothingFound(lines, search.service))
  return [
    '【图片检索落盘已完成（软件确定性执行，未走模型慢速工具循环）】',
    `本步从主载体标注清单提取 ${keywords.length} 处图片需求（逐条 GET /api/search top_k=1），图片目录「${search.folder}」当前共就绪 ${found} 张：`,
    ...lines,
    '',
    `（下一步图片插入将按 ${numberedPicture(1, '原名')}、${numberedPicture(2, '原名')}… 的顺序插到主载体对应标注位置下方）`,
  ].join('\n')
}

/** What earlier rounds have collected. */
const numberedPictures = async (folder: string): Promise<Map<number, string>> =>
  new Map(
    (await namesIn(folder)).flatMap(name => {
      const number = /^(?:图|Picture)(\d+)_/.exec(name)?.[1]
      return number ? [[Number(number), name] as const] : []
    }),
  )

async function fetchPicture(keyword: string, number: number, search: Search) {
  let hit: Hit
  try {
    hit = await ask(keyword, search).catch(() => ask(keyword, search))
  } catch (error) {
    if (search.signal.aborted) throw new CancelledError()
    return { text: `未命中（${errorText(error) || '无匹配'}），已跳过`, isThere: false }
  }
  try {
    const name = await copy(hit, number, search.folder)
    const similarity = asText(hit.similarity)
    return { text: `→ ${name}${similarity && `，相似度 ${similarity}%`}`, isThere: true }
  } catch (error) {
    return { text: `命中但落盘失败：${errorText(error)}`, isThere: false }
  }
}

async function ask(keyword: string, { service, signal }: Search): Promise<Hit> {
  const address = `${withoutEndSlash(service.baseUrl)}/api/search?q=${encodeURIComponent(keyword)}&top_k=1`
  const late = new AbortController()
  const stopTimer = setAwakeTimeout(() => late.abort(new DOMException('', 'TimeoutError')), ANSWER_MS)
  try {
    const response = await fetchWithKeys(address, {
      headers: service.headers,
      signal: AbortSignal.any([signal, late.signal]),
    })
    if (!response.ok) {
      await response.body?.cancel()
      throw new Error(`HTTP ${response.status}`)
    }
    const text = answerText(await response.bytes(), response.headers)
    const images = (JSON.parse(text) as { images?: unknown } | null)?.images
    if (!Array.isArray(images) || !images[0]?.path) throw new Error('服务返回无匹配')
    return { ...images[0], path: String(images[0].path) }
  } finally {
    stopTimer()
  }
}

/** Answers the name of the copy. */
async function copy({ path, filename }: Hit, number: number, folder: string): Promise<string> {
  if (!(await statOf(path))) {
    throw new Error('图片服务返回的路径不存在（图片文件可能已被移动/删除，需在图片管理系统中重新导入该图）')
  }
  // Windows' own rule takes both kinds of slashes.
  const name = numberedPicture(number, win32.basename(asText(filename) || path))
  const target = join(folder, name)
  // Whole, since the next round takes it as done.
  if (!samePath(path, target)) await writeWholeFile(target, createReadStream(path))
  return name
}

const resumeNote = (last: number): string =>
  `（检测到图片目录已有 ${numberedPicture(1, '…')}${numberedPicture(last, '')} 共 ${last} 张，视为已完成并跳过，本次从第 ${last + 1} 处标注继续）`

const nothingFound = (lines: string[], { startCommand, baseUrl }: Search['service']): string =>
  [
    '【图片检索落盘失败（软件直连图片服务未拿到可用图片）】',
    '逐条检索后均未命中或落盘失败：',
    ...lines,
    '',
    `处理办法：① 若出现“HTTP 500/服务不可达”，请先启动/重启图片检索服务（${startCommand ? `${maskCommandLine(startCommand.split(' '))}，` : ''}监听 ${maskAddress(baseUrl)}）；` +
      '② 若出现“路径不存在/图片源文件不存在”，说明图片库中该标注对应的图片文件已被移动或删除，请在图片管理系统中重新导入后再点「🔄 续接修改」重试。',
  ].join('\n')
