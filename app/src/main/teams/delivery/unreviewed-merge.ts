/** When no model has reviewed a round's results, what there is becomes one document all the same. */
import { basename, join } from 'node:path'
import { namesIn, statOf } from '../../../system/lenient-files'
import { pathKey } from '../../../system/paths'
import { errorText, truncate } from '../../../system/util'
import { isDocx } from '../../documents/file-kinds'
import type { TeamContext } from '../context'
import { lines, listSection } from '../prompts/lines'
import type { TeamRound } from '../round'
import { systemSays } from '../round-chat'
import { changeDelivery } from './changed-delivery'
import { documentNow } from './chapters'
import { writeDocument } from './document'
import { previousFile } from './earlier-version'
import { fileOf, isNobodysWork } from './file-names'
import { type FinalDelivery, filesSection } from './final-text'
import { unfinishedOf } from './manager-review'
import { ownFiles } from './own-files'
import { type Chapter, chapterIn, gatherWork } from './works'

/** Never fails. */
export async function detMergeFinal(context: TeamContext, round: TeamRound, reason: string): Promise<FinalDelivery> {
  const say = (text: string) => systemSays(context, round, text)
  const assignments = await Promise.all(
    round.assignments.map(async assignment => {
      // A finished assignment is taken as it stands, and one that hasn't started has nothing to
      // look for. One that was broken off in between may have left files that nothing has recorded
      // yet.
      if (assignment.status === 'done' || assignment.startedAt === undefined) return assignment
      // A copy, so that the round's own record stays as it is. Without names from its task, only
      // its folder is searched, and the places beside it if that holds no result; its text is
      // emptied, so that only files count for it.
      return { ...assignment, artifacts: (await ownFiles(round, assignment, [])).files, resultText: '' }
    }),
  )
  const works = await gatherWork(context, round, assignments)
  const { chapters, undone } = await documentNow(round, works)
  const unnamed = await unnamedChapters(round)
  const sources = [...chapters, ...unnamed]
  // Chapters that exist only as text have no path and are missing from this list, though they
  // count as sources.
  const files = sources.flatMap(({ path }) => (path ? fileOf(path) : []))
  if (sources.length === 0) {
    say(`🛟 最终汇总未由模型完成（${reason}），且本轮目录里没有可合并的 docx 成果，无法生成整体文档。`)
    return { text: `【兜底合并】没有可合并的 docx 成果（${reason}）`, files, results: [], ok: false, finalFile: null }
  }
  say(
    `🛟 最终汇总未由模型完成（${truncate(reason, 120)}）。已自动启用「有多少合并多少」兜底：` +
      `把 ${sources.length} 份已有成果机械合并为一份整体 docx，正在合并…`,
  )
  try {
    // A document from before is changed with the works; without one, a new document is written
    // from the sources, which also include the unnamed Word files. `undone` is reported only for a
    // new one.
    const previous = await previousFile(round)
    const isFallback = true
    const { path, isTextOnly } = previous
      ? await changeDelivery(context, round, works, previous, { isFallback })
      : await writeDocument(context, round, sources, { isFallback })
    const unfinished = [...unfinishedOf(context, round), ...(previous ? [] : undone)]
    const merged = await mergedText(reason, path, sources, isTextOnly === true)
    const text = merged + listSection('待跟进事项：', unfinished)
    say(text)
    // The merged file comes first, and alone makes up `results`; the files it was made of follow.
    const all = [fileOf(path), ...files]
    return {
      text: text + filesSection(all, 0, round.outDir),
      files: all,
      results: [fileOf(path)],
      ok: true,
      isPartial: unfinished.length > 0,
      finalFile: path,
    }
  } catch (error) {
    // Whatever fails while merging ends here as a delivery with `ok: false`, which still lists the
    // source files.
    say(`❌ 兜底合并失败：${errorText(error) || '未知原因'}。成果文件仍保留在上述目录，可手工合并。`)
    return { text: `【兜底合并失败】${errorText(error)}`, files, results: [], ok: false, finalFile: null }
  }
}

/** What was put together of other files already. In doubt a file counts as one of its own. */
const PUT_TOGETHER = /-合并|兜底|纯文字合并/

/** Word files that scripts have left in the round's folder, and that no member is known to have made. */
async function unnamedChapters(round: TeamRound): Promise<Chapter[]> {
  const { outDir, attachments, assignments, _contractFile, _pmFirstFile } = round
  const known = [...attachments, ...assignments.flatMap(({ artifacts }) => artifacts)].map(({ path }) => path)
  const given = new Set([...known, _contractFile, _pmFirstFile].map(path => pathKey(path ?? '')))
  // A file such as 全书-合并.docx already holds other chapters; taken in as one more, it would bring
  // them in twice.
  const names = (await namesIn(outDir)).filter(name => isDocx(name) && !isNobodysWork(name) && !PUT_TOGETHER.test(name))
  const paths = names.map(name => join(outDir, name)).filter(path => !given.has(pathKey(path)))
  // The author is left empty, and a file that gives no chapter is dropped.
  return (await Promise.all(paths.map(path => chapterIn('', path)))).flatMap(chapter => chapter ?? [])
}

async function mergedText(
  reason: string,
  path: string,
  sources: readonly Chapter[],
  isTextOnly: boolean,
): Promise<string> {
  // The size on disk, or the bytes of the text where there is no file or it is empty. 1000 Chinese
  // characters are 3000 bytes in UTF-8, which is shown as 3KB.
  const sizes = await Promise.all(
    sources.map(async ({ path: source, text }) => (source && (await statOf(source))?.size) || Buffer.byteLength(text)),
  )
  return lines(
    `【兜底合并 · ${isTextOnly ? '文字版合并（图片未含）' : '完整合并（保留图片/表格）'}】`,
    `最终汇总模型未能完成（${reason}），软件已自动把本轮已有成果合并成一份整体文档，保证你有可交付的整体文件。`,
    `📄 合并文件：${basename(path)}`,
    `📂 完整路径：${path}`,
    `📎 合并来源（${sources.length} 份）：`,
    ...sources.map(
      ({ path: source, author }, index) =>
        `  ${index + 1}. ${source ? basename(source) : author}（${Math.round(sizes[index]! / 1024)}KB）`,
    ),
    isTextOnly && '⚠️ 本版为纯文字合并（图片未包含），图片请见上述分册文件。',
    '如需润色/补章/排版，直接发「继续润色并重新排版」即可按此稿继续。',
  )
}
