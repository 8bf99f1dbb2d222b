/** A document that is to be generated: models write Markdown drafts beside it, and we make the Word file of them. */
import { readFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { namesIn } from '../../../system/lenient-files'
import { decodeText, errorText } from '../../../system/util'
import { writeWholeFile } from '../../../system/whole-files'
import { renderDocxFromMd } from '../../documents/markdown-to-word'
import { isDocx, isRealDocx } from '../word-files'

const MIN_CHARACTERS = 80
const FAILED = '【第一步主载体自动生成失败】'

const draftStem = (path: string): string => `${path.replace(/\.docx$/i, '')}.内容`

/** The first draft has no number. */
export const draftPath = (path: string, number: number | '' = ''): string => `${draftStem(path)}${number}.md`

/** Those that exist, in the order of their numbers. */
async function docxDraftPaths(path: string): Promise<string[]> {
  const [folder, stem] = [dirname(path), basename(draftStem(path))]
  const numberOf = (name: string) => Number(/^(\d+)\.md$/i.exec(name.slice(stem.length))?.[1] ?? 0)
  const names = await namesIn(folder)
  return names
    .filter(name => name.startsWith(stem) && /\.md$/i.test(name) && !name.startsWith('~$'))
    .sort((a, b) => numberOf(a) - numberOf(b) || a.localeCompare(b, 'zh'))
    .map(name => join(folder, name))
}

/** Answers a note for the user; none when there is a real Word file already. */
export async function finalizeGeneratedDocxMain(
  path: string,
  isLocked: (path: string) => Promise<boolean>,
): Promise<string> {
  if (!isDocx(path) || isRealDocx(path)) return ''
  if (await isLocked(path)) {
    throw new Error(
      `${FAILED}文件正被 Word/WPS 等程序占用（${path}）。请在该程序中保存并关闭此文件，再点「🔄 续接修改」让软件重新执行第 1 步自动生成。`,
    )
  }
  const drafts = await docxDraftPaths(path)
  if (drafts.length === 0) throw new Error(noDrafts(path))
  const markdown = (await Promise.all(drafts.map(readDraft))).join('')
  if (markdown.replace(/\s/g, '').length < MIN_CHARACTERS) {
    throw new Error(
      '【第一步主载体生成失败】草稿文件内容为空或过短，无法生成 Word 文档。请点「🔄 续接修改」让第 1 步把完整正文写入草稿文件后重试。',
    )
  }
  const bytes = await renderDocxFromMd(markdown).catch(error => {
    throw new Error(`${FAILED}软件转换 Markdown→Word 出错：${errorText(error)}。可点「🔄 续接修改」重试。`)
  })
  await writeWholeFile(path, bytes).catch(error => {
    throw new Error(
      `${FAILED}写入 Word 文件失败：${errorText(error)}（请检查文件是否被 Word/WPS 占用或目录无权限，然后「🔄 续接修改」重试）。`,
    )
  })
  if (!isRealDocx(path))
    throw new Error(`${FAILED}软件生成的 Word 文件校验未通过（${path}）。请点「🔄 续接修改」重试。`)
  return (
    `【系统已自动生成主载体 Word 文档】软件已把草稿文件（${drafts.join('、')}）自动转换为真正的 Word 主载体：${path}` +
    '（无需任何 python 脚本；以下各步骤将直接在此 Word 文件基础上继续）。'
  )
}

/** A script on Windows may have written it, with a byte order mark or in the system's own encoding. */
const readDraft = (draft: string): Promise<string> =>
  readFile(draft).then(
    bytes => `${decodeText(bytes)}\n`,
    () => '',
  )

const noDrafts = (path: string): string =>
  [
    `【第一步主载体生成失败（重要）】本步没有检测到内容草稿文件（${draftPath(path)} 等），也没有生成真正的 Word 主载体。`,
    '原因：第 1 步模型又被旧说法带偏去“编写 python-docx 脚本生成 docx”，结果脚本报错/缩进错误反复重试而失败（这正是你之前遇到的问题）。',
    '处理办法：点「🔄 续接修改」，在任务描述中注明：请用 save_file 把完整正文以 Markdown 格式写入草稿文件（插图位置单独一行写：在此插入图片：<说明>），docx 由软件自动生成——不要运行任何 python 脚本。',
  ].join('\n')
