/** Pictures for the marks of a document, fetched from a search service without any model: one request for each mark. */

import { createReadStream } from 'node:fs'
import { join, win32 } from 'node:path'
import { withoutEndSlash } from '../../../shared/addresses'
import { answerText } from '../../../system/answer-text'
import { setAwakeTimeout } from '../../../system/awake-time'
import { fetchWithKeys } from '../../../system/fetch-with-keys'
import { statOf } from '../../../system/lenient-files'
import { samePath } from '../../../system/paths'
import { asText, errorText, tryEnsureDir } from '../../../system/util'
import { writeWholeFile } from '../../../system/whole-files'
import { maskAddress, maskCommandLine } from '../../connections/external/masking'
import { CancelledError } from '../../model-loop/cancelled'
import type { HttpServiceRef } from '../dependencies'
import { numberedPictures } from './given'
import type { PictureMark } from './marks'
import { numberedPicture } from './scan'

/**
 * Bounds one attempt, from the request to the end of its body. Since fetchPicture asks twice, one
 * mark can take up to 16 seconds of this timer.
 */
const ANSWER_MS = 8000

interface Search {
  service: Pick<HttpServiceRef, 'baseUrl' | 'headers' | 'startCommand'>
  /** Where the pictures go. */
  folder: string
  signal: AbortSignal
}

/**
 * Only `path` is checked before use; the other fields come from the service as they are and pass
 * through asText.
 */
interface Hit {
  path: string
  filename?: unknown
  similarity?: unknown
}

/** Answers the report, which tells the inserting step which picture belongs where. Fails without any picture. */
export async function deterministicImageCollect(
  marks: readonly PictureMark[],
  search: Search,
  earlier = '',
): Promise<string> {
  const present = await numberedPictures(tryEnsureDir(search.folder))
  // Since then somebody may have changed the marks, and with them what their numbers mean.
  const isKnown = (mark: PictureMark) => !earlier.includes('【') || earlier.includes(labelOf(mark))
  // A gap before the last picture on disk counts as searched already. With pictures for marks 1
  // and 3 of 4, `last` is 2, so mark 2 isn't asked for again and the search resumes at mark 4.
  // Without pictures it is -1, and only marks with `isDone` are skipped.
  const last = marks.findLastIndex(({ number }) => present.has(number))
  const done = marks.filter((mark, at) => mark.isDone || (at <= last && isKnown(mark)))
  // Gaps are in `done` but not counted here, so this can be less than `done.length`.
  let found = done.filter(({ isDone, number }) => isDone || present.has(number)).length
  const lines = found > 0 ? [resumeNote(done, marks, found)] : []
  for (const mark of marks) {
    const { number, wish } = mark
    const picture = mark.file || present.get(number)
    // A done mark without a picture gets no line, and an open one without a wish is neither
    // searched nor reported.
    if (done.includes(mark)) {
      if (picture) lines.push(`${labelOf(mark)}→ ${picture}`)
    } else if (wish) {
      const { text, isThere } = await fetchPicture(wish, number, search)
      lines.push(labelOf(mark) + text)
      if (isThere) found++
    }
  }
  // Pictures from earlier rounds count too, so a resumed round that finds nothing new still
  // succeeds.
  if (found === 0) throw new Error(nothingFound(lines, search.service))
  return [
    '【图片检索落盘已完成（软件确定性执行，未走模型慢速工具循环）】',
    `本步从主载体标注清单提取 ${marks.length} 处图片需求（逐条 GET /api/search top_k=1），图片目录「${search.folder}」当前共就绪 ${found} 张：`,
    ...lines,
    '',
    '（下一步图片插入将按文件名中的编号，把每张图片插到它自己的标注处）',
  ].join('\n')
}

/**
 * Written into the report and looked for in `earlier` by the next round, so both must keep the
 * same form. If it changed, marks from older reports would be fetched again.
 */
const labelOf = ({ number, wish }: PictureMark): string => `${number}. 【${wish}】`

async function fetchPicture(keyword: string, number: string, search: Search) {
  let hit: Hit
  try {
    // Any failure gets a second try, an empty result included.
    hit = await ask(keyword, search).catch(() => ask(keyword, search))
  } catch (error) {
    // A stop has to end the whole loop. A timeout aborts only the request's own controller, so it
    // counts as a miss for this mark and the next one follows.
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
      // Nobody reads this body, so it is cancelled to let go of the connection.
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
async function copy({ path, filename }: Hit, number: string, folder: string): Promise<string> {
  // The service answers with a path, not with the picture's bytes, so the file must be reachable
  // from this machine.
  if (!(await statOf(path))) {
    throw new Error('图片服务返回的路径不存在（图片文件可能已被移动/删除，需在图片管理系统中重新导入该图）')
  }
  // Windows' own rule takes both kinds of slashes.
  const name = numberedPicture(number, win32.basename(asText(filename) || path))
  // The service may point at the very file that would be written; then there is nothing to copy.
  const target = join(folder, name)
  // Whole, since the next round takes it as done.
  if (!samePath(path, target)) await writeWholeFile(target, createReadStream(path))
  return name
}

/**
 * `done` must not be empty, which `found > 0` ensures. With the first 3 of 5 marks done it names
 * place 4; with all 5 done, findIndex gives -1, the sum is 0, and it names 6.
 */
const resumeNote = (done: readonly PictureMark[], marks: readonly PictureMark[], count: number): string =>
  `（检测到图片目录已有 ${numberedPicture(done[0]!.number, '…')}${numberedPicture(done.at(-1)!.number, '')} 共 ${count} 张，` +
  `视为已完成并跳过，本次从第 ${marks.findIndex(mark => !done.includes(mark)) + 1 || marks.length + 1} 处标注继续）`

const nothingFound = (lines: string[], { startCommand, baseUrl }: Search['service']): string =>
  [
    '【图片检索落盘失败（软件直连图片服务未拿到可用图片）】',
    '逐条检索后均未命中或落盘失败：',
    ...lines,
    '',
    `处理办法：① 若出现“HTTP 500/服务不可达”，请先启动/重启图片检索服务（${startCommand ? `${maskCommandLine(startCommand.split(' '))}，` : ''}监听 ${maskAddress(baseUrl)}）；` +
      '② 若出现“路径不存在/图片源文件不存在”，说明图片库中该标注对应的图片文件已被移动或删除，请在图片管理系统中重新导入后再点「🔄 续接修改」重试。',
  ].join('\n')
