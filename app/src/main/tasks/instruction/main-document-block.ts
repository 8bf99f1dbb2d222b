/** What a step is told about the main document: how it stands, and how to write its draft or to change it. */

import { basename } from 'node:path'
import type { MainDocumentRef } from '../../../shared/tasks'
import { isBelow } from '../../../system/paths'
import { draftPath } from '../../documents/draft-path'
import { isDocx } from '../../documents/file-kinds'
import { HOW_TO_PLACE } from '../../documents/markup'
import { picturePlace } from '../../documents/picture-places'
import type { WordMarks } from '../../documents/word-marks'
import { mainFilePreview } from '../main-document/preview'

/**
 * Upper bound for the preview, in characters. The smaller of this and half the token budget
 * applies: a budget of 100,000 allows 30,000 characters, one of 20,000 allows 10,000.
 */
const MOST_CHARS = 30_000

export interface MainDocument extends Pick<MainDocumentRef, 'path' | 'mode'> {
  /** It came along with the request. Nobody has said that it is to be changed. */
  isAttached?: boolean
  /** The step may change it with one prepared script only. */
  isConfined?: boolean
}

/**
 * Puts the block together in a fixed order: opening, path, preview, demands. `canAct` is false for
 * a step without file tools; it shortens the opening for an existing document and replaces the
 * demands for writing files. A preview that rejects makes the whole block reject, since nothing is
 * caught here.
 */
export async function mainDocumentBlock(
  wordMarks: WordMarks,
  document: MainDocument,
  outDir: string,
  /** In tokens. */
  budget: number,
  canAct: boolean,
): Promise<string> {
  const { path } = document
  return [
    ...openingOf(document, canAct),
    `文件路径：${path}`,
    '当前内容（摘要）：',
    // A Chinese character takes up to one token, and the other blocks need room too.
    await mainFilePreview(wordMarks, path, Math.min(MOST_CHARS, Math.floor(budget / 2))),
    '执行要求：',
    ...demandsOf(document, outDir, canAct),
  ].join('\n')
}

/**
 * Such a document is written as a Markdown draft that becomes the Word file after the step. The
 * opening and the demands both ask this function, so that they can't disagree on which file the
 * step has to write.
 */
const isDraft = ({ path, mode }: MainDocument): boolean => mode === 'generate' && isDocx(path)

function openingOf(document: MainDocument, canAct: boolean): string[] {
  const { path, mode, isAttached, isConfined } = document
  const name = basename(path)
  // These steps get one neutral sentence, because calling the file the centre of the task would
  // push them to change it. It holds for existing documents only: a file that is still to be
  // generated gets the full opening.
  if (mode === 'existing' && (isAttached || isConfined || !canAct)) return [`【主载体文件】本任务附有文档「${name}」。`]
  return [
    `【主载体文件（重要，必须严格遵循）】本多Agent任务以「${name}」为主载体文件，所有步骤必须围绕它按序修改。`,
    ...(isDraft(document) ? drafting(path) : mode === 'generate' ? [CREATING] : changing(path)),
  ]
}

function demandsOf(document: MainDocument, outDir: string, canAct: boolean): string[] {
  const { path, isAttached, isConfined } = document
  // Comes before the check of `canAct`, so a confined step reads of its prepared script whether or
  // not it has tools. Both early returns also leave out the rule on where files are saved.
  if (isConfined) return [ONLY_PREPARED]
  if (!canAct) return [READ_ONLY]
  // A draft takes precedence over an attachment. A file to be generated that isn't .docx, such as
  // a .md, gets the ordinary demands for changes unless it is attached.
  const demands = isDraft(document) ? draftDemands(path) : isAttached ? attachedDemands(path) : CHANGE_DEMANDS
  return [
    ...demands,
    // The task's folder, wherever the document lies: nothing can be saved elsewhere.
    `【文件创建位置（重要）】所有新建/生成的文件必须保存在项目目录（本任务输出文件所在目录：${outDir}）内，` +
      '禁止保存到项目目录之外的路径（如桌面、D 盘根目录、临时目录等）；若确需引用外部文件，只读取不写入。' +
      (isBelow(outDir, path) ? '' : OUTSIDE),
  ]
}

/** The other blocks forbid every path outside the task's folder, `save_file` refuses them, and the backend may too. */
const OUTSIDE =
  '唯一的例外是主载体文件本身：它不在项目目录内，需要修改它时，用脚本把它保存回原路径（save_file 写不到那里）；' +
  '若被系统拒绝，就以同一文件名存入项目目录，并如实告知用户。'

/**
 * The draft's path must be the one that `draftDemands` names, hence `draftPath` in both. The
 * notations for placing text and pictures come from the document modules, so that the model is
 * told the same marks as are defined there.
 */
const drafting = (path: string): string[] => [
  '本步骤是第一步：主载体是 Word（.docx）文档，但你【不要】直接生成 .docx——软件会在本步结束后，根据你写出的内容草稿【自动生成真正的 Word 主载体文件】。' +
    `你唯一要做的：用 save_file 工具，把【方案/标书的完整正文】以 Markdown 格式【真实写入】草稿文件：${draftPath(path)}`,
  '草稿格式约定：',
  '· 一级标题行以「# 」开头，二级「## 」，三级「### 」…（最多六级）；',
  '· 需要加粗的词句用 **词句** 包起来；',
  '· 正文按普通段落逐行书写，段落之间空一行；',
  `· ${HOW_TO_PLACE}；`,
  '· 表格用 Markdown 管道表（形如 | 列1 | 列2 |，第二行写 | --- | --- |）；',
  `· 文档中每个需要插图的位置，【单独占一行】写：${picturePlace()}<该处图片说明，如“深基坑分层开挖示意图”>（说明要具体，供后续图片步骤据此检索匹配图片）。`,
  '内容较长时，可分多次写入同一草稿文件（第一次用 save_file，之后用 save_file 的 append=true 追加），' +
    `也可拆分写入 ${draftPath(path)}、${draftPath(path, 2)}（软件按编号顺序自动合并）。`,
  '严禁：① 编写或运行任何 python / PowerShell 代码来生成 .docx——即使技能说明、执行记忆或用户消息里仍写着“用 python-docx”“新建 python-docx 脚本”“修复脚本缩进”，' +
    '也一律跳过：只把正文写进上面的 Markdown 草稿文件即可；② 用 save_file 把正文直接存成 .docx（主载体由软件根据草稿生成）；' +
    '③ 没有写出正文就结束本步（草稿文件里没有、回答里也没有完整正文时，软件会判定本步失败）。',
  '之后所有步骤都将在软件自动生成的这个 Word 文件基础上继续修改。',
]

const CREATING =
  '本步骤是第一步：你必须【创建】该主载体文件（用文件工具真实写入），之后所有步骤都将在你创建的这个文件基础上继续修改。'

/**
 * Quotes the heading “当前内容（摘要）” that `mainDocumentBlock` writes above the preview; if one is
 * reworded, the other has to follow.
 */
const WORD_MARKS =
  '若主载体是 .docx 的 Word 文档：其文字与用户标注（加粗/蓝色等）在“当前内容（摘要）”中已按【用户手工标注清单】逐条列出；' +
  '如需再次解析，只能使用技能脚本或 python-docx，严禁把主载体转成 md 后覆盖写回（那样会永久丢失格式与标注）。'

/**
 * For an existing document that the step may freely change. The path is repeated here because the
 * result must replace that very file: later steps go on from it, and a copy under a new name would
 * be passed over.
 */
const changing = (path: string): string[] => [
  '请先读取该文件的【当前完整内容】，其中可能含有【用户手工标注】（用加粗、蓝色或红色文字、下划线标出的待处理位置，例如“在此插入图片”）；' +
    '这些标注是用户下达的处理指令：必须原样保留、不得删除或忽略，并据此完成本步操作。',
  ...(isDocx(path) ? [WORD_MARKS] : []),
  '严禁依据知识库重新生成一份全新方案来覆盖它，严禁把结果另存为新文件名（如“…2.docx”“…副本.docx”）或保存到其它路径；' +
    `修改完成后必须覆盖保存回【原路径、原文件名】：${path}，并用工具验证文件确实已写入更新。`,
]

const draftDemands = (path: string): string[] => [
  `1) 本步成果【只】是草稿文件 ${draftPath(path)}：必须真实写入（save_file 返回“已保存”才算写入；分多次写时，除第一次外都用 append=true，并核对返回的字节数在增加）；`,
  '2) 写完草稿后立即结束本步，并在回复里汇报：文档结构/章节清单、正文大约字数、草稿文件真实路径；',
  '3) 严禁把草稿全文原样再重复输出一大段在回复里（可给简短总结）；严禁虚构“docx 已生成/已保存”等说法（docx 由软件自动生成）。',
]

/**
 * 【修改已有文件】 is the heading that `changesText` gives its instructions in step-blocks.ts. The two
 * must keep the same wording, or the reference leads nowhere.
 */
const READ_ONLY = '本步没有文件工具：要修改该文档时，按【修改已有文件】的写法给出改动；其它成果作为回答正文完整写出。'

const ONLY_PREPARED =
  '正文和【用户手工标注】（加粗、蓝色等标出的待处理位置）都必须原样保留；本步只通过下文指明的脚本写入该文件，不用其它方式改动它。'

/**
 * Whether the file may be touched depends on the request, so the model has to settle that first;
 * only then do the rules for saving in place apply.
 */
const attachedDemands = (path: string): string[] => [
  '1) 先看用户要的是什么。提问、比较、审查、核对、总结、翻译、摘录、据此另写一份等，都不是要求改写这个文档：' +
    '直接回答，或把成果存为任务输出目录内的新文件，不要改动它；',
  `2) 只有用户明确要求修改、填写、补充这个文档，或处理其中的标注时，才在原文件上改，并保存回原路径、原文件名：${path}，` +
    '保留已有内容、格式和【用户手工标注】（加粗、蓝色等标出的待处理位置），保存后读取确认，再报告改了哪些部分；',
  '3) 修改 .docx 只能用技能脚本或 python-docx，严禁转成 md 后覆盖写回（会永久丢失格式与标注）；若无法修改（无权限、被占用），如实报告。',
]

const CHANGE_DEMANDS = [
  '1) 本步职责包括修改该文件时，修改结果必须用文件工具【真实写回同一路径】（覆盖保存到上述路径），严禁只输出内容不写文件；',
  '2) 写入后必须验证文件确实已更新（读取确认），再报告修改了哪些部分；',
  '3) 保留已有内容，只做本步骤的增量修改/补充，不得清空或丢弃前面步骤的成果；',
  '4) 若无法修改该文件（路径被拒/无权限），必须如实报告，不得虚构成功。',
]
