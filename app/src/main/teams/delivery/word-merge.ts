/**
 * When no model has merged a round's results, its Word files are joined as they are: by Python, with their pictures and
 * tables, and where that fails by their texts alone.
 */
import { readFile, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { isRecord, parseJson } from '../../../shared/json'
import { assetsDir } from '../../../system/folders'
import { freeFilePath } from '../../../system/free-names'
import { statOf } from '../../../system/lenient-files'
import { runProcess } from '../../../system/processes'
import { findPython } from '../../../system/python'
import { asText, errorText, truncate } from '../../../system/util'
import { writeJsonFile, writeWholeFile } from '../../../system/whole-files'
import type { FoundFile } from '../../tasks/folder-walk'
import { isRealDocx } from '../../tasks/word-files'
import type { TeamContext } from '../context'
import { lines } from '../prompts/lines'
import type { TeamRound } from '../round'
import { systemSays } from '../round-chat'
import { teamOf } from '../round-home'
import { fileOf, stemOf, targetDocName } from './file-names'
import type { FinalDelivery } from './final-text'
import { MERGE_FILES, MERGE_INPUT, MERGE_SCRIPT } from './leftovers'
import { readArtifactText, renderDocxBuffer } from './texts'
import { collectDocxCandidates } from './word-candidates'

/**
 * This bounds the whole Python run, which may have to install a library before it merges anything.
 */
const TIMEOUT_MS = 15 * 60_000
const MAX_OUTPUT_BYTES = 4 * 1024 * 1024
/** Nothing shorter is a Word file. */
const EMPTY_BYTES = 2000

/** Never fails. */
export async function detMergeFinal(context: TeamContext, round: TeamRound, reason: string): Promise<FinalDelivery> {
  const name = targetDocName(round.userText, teamOf(context, round).name)
  // The name of the target also steers the choice: where two or more files carry its kind in their
  // names, the others are left out.
  const sources = await collectDocxCandidates(round.outDir, name)
  const paths = sources.map(({ path }) => path)
  const files = paths.map(fileOf)
  const say = (text: string) => systemSays(context, round, text)
  // This answers before anything is written. The list of files is empty here, and finalFile is
  // null, as after a failed merge.
  if (sources.length === 0) {
    say(`🛟 最终汇总未由模型完成（${reason}），且本轮目录里没有可合并的 docx 成果，无法生成整体文档。`)
    return { text: `【兜底合并】没有可合并的 docx 成果（${reason}）`, files, ok: false, finalFile: null }
  }
  say(
    `🛟 最终汇总未由模型完成（${truncate(reason, 120)}）。已自动启用「有多少合并多少」兜底：` +
      `把 ${sources.length} 份已有成果机械合并为一份整体 docx，正在合并…`,
  )
  // Settled once and before the merge, because mergeDocxFiles deletes whatever is at its output
  // path when it fails.
  const target = freeFilePath(join(round.outDir, name))
  const { signal } = context.closing
  try {
    // The rejection is handled in the second argument of then, so a failure of the text merge
    // isn't caught here again but goes to the outer catch.
    const finalFile = await mergeDocxFiles(paths, target, signal).then(
      () => target,
      error => {
        // When the application is closing, the Python run fails for that reason alone. Throwing
        // here keeps the text merge from starting, and the outer catch answers with ok false.
        signal.throwIfAborted()
        context.log(`兜底合并改用纯文字: ${errorText(error)}`)
        // 技术标.docx becomes 技术标-纯文字合并版.docx. That ending is among the names that word-candidates.ts
        // refuses, so a later merge doesn't take this file as a source.
        return mergeDocxByText(paths, freeFilePath(target.replace(/\.docx$/, '-纯文字合并版.docx')))
      },
    )
    // A path other than the target can only have come from the text merge, so the comparison tells
    // which wording the message needs.
    const text = mergedText(reason, finalFile, sources, finalFile !== target)
    say(text)
    // The merged file stands first, before its sources.
    return { text, files: [fileOf(finalFile), ...files], ok: true, finalFile }
  } catch (error) {
    say(`❌ 兜底合并失败：${errorText(error) || '未知原因'}。成果文件仍保留在上述目录，可手工合并。`)
    return { text: `【兜底合并失败】${errorText(error)}`, files, ok: false, finalFile: null }
  }
}

const mergedText = (reason: string, path: string, sources: readonly FoundFile[], isTextOnly: boolean): string =>
  lines(
    `【兜底合并 · ${isTextOnly ? '文字版合并（图片未含）' : '完整合并（保留图片/表格）'}】`,
    `最终汇总模型未能完成（${reason}），软件已自动把本轮已有成果合并成一份整体文档，保证你有可交付的整体文件。`,
    `📄 合并文件：${basename(path)}`,
    `📂 完整路径：${path}`,
    `📎 合并来源（${sources.length} 份）：`,
    ...sources.map(
      (source, index) => `  ${index + 1}. ${basename(source.path)}（${Math.round(source.size / 1024)}KB）`,
    ),
    isTextOnly && '⚠️ 本版为纯文字合并（图片未包含），图片请见上述分册文件。',
    '如需润色/补章/排版，直接发「继续润色并重新排版」即可按此稿继续。',
  )

/** Answers the way that the script has taken. Nothing may be at `out` yet, and after a failure nothing is. */
export async function mergeDocxFiles(files: readonly string[], out: string, signal?: AbortSignal): Promise<string> {
  // Script and input have fixed names beside the output, so one folder can hold one merge at a
  // time.
  const script = join(dirname(out), MERGE_SCRIPT)
  const input = join(dirname(out), MERGE_INPUT)
  // Clean-up must not hide the error that led to it, so a file that can't be removed is passed
  // over.
  const remove = (path: string) => rm(path, { force: true }).catch(() => {})
  try {
    await writeScript(script, input, { out, files })
    const options = { timeoutMs: TIMEOUT_MS, maxOutputBytes: MAX_OUTPUT_BYTES, signal }
    const output = (await runProcess(findPython(), [script, input, '1'], options)).stdout.toString().trim()
    // Whatever is printed earlier is ignored: of "note\n{"ok":true}\n" the trim and the split
    // leave the JSON. split gives at least one item, so the assertion holds even for empty output.
    const answer = parseJson(output.split('\n').at(-1)!)
    if (!isRecord(answer)) throw new Error(`python 合并输出无法解析：${truncate(output, 200)}`)
    const size = (await statOf(out))?.size ?? 0
    // The script's own word isn't enough. A missing file counts as size 0, exactly 2000 bytes is
    // still refused, and the content must be that of a Word file.
    if (!answer.ok || size <= EMPTY_BYTES || !isRealDocx(out))
      throw new Error(asText(answer.err) || 'python 合并未产出文件')
    return asText(answer.mode)
  } catch (error) {
    await remove(out)
    throw error
  } finally {
    // Runs after success and failure alike, so that the helper files don't stay among the round's
    // results.
    await Promise.all(MERGE_FILES.map(name => remove(join(dirname(out), name))))
  }
}

async function writeScript(script: string, input: string, wanted: object): Promise<void> {
  try {
    await writeWholeFile(script, await readFile(join(assetsDir(), 'merge_docx.py')))
    await writeJsonFile(input, wanted)
  } catch (error) {
    // Says which step failed. For detMergeFinal this is a failure like any other, and it goes on
    // to the text merge.
    throw new Error(`写合并脚本失败：${errorText(error)}`)
  }
}

async function mergeDocxByText(files: readonly string[], out: string): Promise<string> {
  const parts = [`# 合并说明\n本文件由软件自动机械合并（未做模型润色）：共 ${files.length} 份来源文件，图片未包含。`]
  for (const [index, file] of files.entries()) {
    // A file without text keeps its numbered heading and a placeholder, so the parts still match
    // the count of sources given at the top.
    const text = (await readArtifactText(file)).trim() || '（该文件无法提取文字）'
    parts.push(`# 分册 ${index + 1}：${stemOf(file)}\n${text}`)
  }
  try {
    // The parts are joined as Markdown and rendered in one go, so nothing is written at the output
    // path until every source has been read.
    await writeWholeFile(out, await renderDocxBuffer(parts.join('\n\n')))
    return out
  } catch (error) {
    throw new Error(`纯文字合并失败：${errorText(error)}`)
  }
}
