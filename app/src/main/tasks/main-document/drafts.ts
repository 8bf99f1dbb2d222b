/** A document that is to be generated: models write Markdown drafts beside it, and we make the Word file of them. */
import { readFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { StepNote } from '../../../shared/tasks'
import { decodeText } from '../../../system/encodings'
import { isSameVersion, versionAt } from '../../../system/file-version'
import { namesIn, statOf } from '../../../system/lenient-files'
import { isBesideOpenDocument, pathKey } from '../../../system/paths'
import { errorText, truncate } from '../../../system/util'
import { writeWholeFile } from '../../../system/whole-files'
import { draftPath, draftStem } from '../../documents/draft-path'
import { isDocx, isPlainText, isRealDocx } from '../../documents/file-kinds'
import { renderDocxFromMd } from '../../documents/markdown-to-word'
import type { FolderSnapshot } from '../files/round-artifacts'
import { type Draft, joinDrafts } from './joined-drafts'

const MIN_CHARACTERS = 80
const FAILED = '【第一步主载体自动生成失败】'

/** Those that exist, in the order of their numbers. */
async function docxDraftPaths(path: string): Promise<string[]> {
  const [folder, stem] = [dirname(path), basename(draftStem(path))]
  const numberOf = (name: string) => Number(/^(\d+)\.md$/i.exec(name.slice(stem.length))?.[1] ?? 0)
  const names = await namesIn(folder)
  return names
    .filter(name => name.startsWith(stem) && /\.md$/i.test(name) && !isBesideOpenDocument(name))
    .sort((a, b) => numberOf(a) - numberOf(b) || a.localeCompare(b, 'zh'))
    .map(name => join(folder, name))
}

/** What a first step has left of its text, wherever it stands. */
interface Work {
  path: string
  /** The model's answer. */
  answer: string
  /** The text in it, as the model itself says. */
  textMeant(answer: string): Promise<string>
  /** The task's folder as it was before the round. */
  before: FolderSnapshot
  /** What the step's last failed call has said; empty when none failed. */
  failure: string
  isLocked: (path: string) => Promise<boolean>
}

/** Nothing is made where there is a real Word file already. */
export async function finalizeGeneratedDocxMain(work: Work): Promise<StepNote | undefined> {
  const { path, isLocked } = work
  if (!isDocx(path) || (await isRealDocx(path))) return undefined
  if (await isLocked(path)) {
    throw new Error(
      `${FAILED}文件正被 Word/WPS 等程序占用（${path}）。请在该程序中保存并关闭此文件，再点「🔄 续接修改」让软件重新执行第 1 步自动生成。`,
    )
  }
  const { markdown, drafts } = await writtenText(work)
  const bytes = await renderDocxFromMd(markdown).catch(error => {
    throw new Error(`${FAILED}软件转换 Markdown→Word 出错：${errorText(error)}。可点「🔄 续接修改」重试。`)
  })
  await writeWholeFile(path, bytes).catch(error => {
    throw new Error(
      `${FAILED}写入 Word 文件失败：${errorText(error)}（请检查文件是否被 Word/WPS 占用或目录无权限，然后「🔄 续接修改」重试）。`,
    )
  })
  if (!(await isRealDocx(path)))
    throw new Error(`${FAILED}软件生成的 Word 文件校验未通过（${path}）。请点「🔄 续接修改」重试。`)
  return { kind: 'document-made', path, drafts, state: await versionAt(path) }
}

const isLong = (text: string): boolean => text.replace(/\s/g, '').length >= MIN_CHARACTERS

interface WrittenText {
  markdown: string
  /** The files that it stands in. */
  drafts: string[]
}

/** Models like to name drafts their own way, or answer with the text itself. */
async function writtenText({ path, answer, textMeant, before, failure }: Work): Promise<WrittenText> {
  const named = await docxDraftPaths(path)
  const places: (() => Promise<WrittenText>)[] = [
    () => textOfDrafts(named),
    async () => textOfDrafts(await otherDrafts(dirname(path), before)),
    async () => ({ markdown: isLong(answer) ? await textMeant(answer) : '', drafts: [] }),
  ]
  for (const look of places) {
    const found = await look()
    if (isLong(found.markdown)) return found
  }
  throw new Error((named.length > 0 ? TOO_SHORT : noDrafts(path)) + whyNot(failure))
}

const textOfDrafts = async (drafts: string[]): Promise<WrittenText> => ({
  markdown: joinDrafts(await readDrafts(drafts)),
  drafts,
})

/** A script on Windows may have written them, with a byte order mark or in the system's own encoding. */
async function readDrafts(paths: readonly string[]): Promise<Draft[]> {
  const drafts = await Promise.all(
    paths.map(async path => {
      const bytes = await readFile(path).catch(() => undefined)
      return bytes && { text: decodeText(bytes), mtimeMs: (await statOf(path))?.mtimeMs ?? 0 }
    }),
  )
  return drafts.filter(draft => draft !== undefined)
}

/** The texts that this round has written into the document's folder. */
async function otherDrafts(folder: string, before: FolderSnapshot): Promise<string[]> {
  const texts: { path: string; mtimeMs: number }[] = []
  for (const name of await namesIn(folder)) {
    const path = join(folder, name)
    const state = isPlainText(name) ? await statOf(path) : undefined
    if (state?.isFile() && !isSameVersion(before.get(pathKey(path)), state)) {
      texts.push({ path, mtimeMs: state.mtimeMs })
    }
  }
  // In the order in which they were written.
  return texts.sort((a, b) => a.mtimeMs - b.mtimeMs).map(({ path }) => path)
}

const TOO_SHORT =
  '【第一步主载体生成失败】草稿文件内容为空或过短，无法生成 Word 文档。请点「🔄 续接修改」让第 1 步把完整正文写入草稿文件后重试。'

const whyNot = (failure: string): string => (failure ? `\n本步最后一次失败的工具调用：${truncate(failure, 400)}` : '')

const noDrafts = (path: string): string =>
  [
    `【第一步主载体生成失败（重要）】本步没有检测到内容草稿文件（${draftPath(path)} 等），也没有生成真正的 Word 主载体。`,
    '本步写出的其它文本文件和回答里，也没有足够长的正文。',
    '处理办法：点「🔄 续接修改」，在任务描述中注明：请用 save_file 把完整正文以 Markdown 格式写入草稿文件（插图位置单独一行写：在此插入图片：<说明>），docx 由软件自动生成——不要运行任何 python 脚本。',
  ].join('\n')
