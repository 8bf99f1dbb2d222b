/** What a step has done to the main document, with advice for the user. */
import { basename } from 'node:path'
import type { FileFingerprint, StepFileCheck } from '../../../shared/tasks'
import { fileFingerprint, isSameFingerprint } from '../../../system/file-version'
import { samePath } from '../../../system/paths'
import { draftPath } from '../../documents/draft-path'
import { isRealDocx } from '../../documents/file-kinds'
import type { LiveStep } from '../records'
import { answerOf, notesOf, noteText } from '../step-notes'

/**
 * Blanks, quotes and closing brackets end a path.
 */
const IN_PATH = '[^\\s"\'`）】]'
/** Slashes also stand in web addresses and in "和/或". */
const ROOT = `(?<![A-Za-z])[A-Za-z]:[\\\\/]${process.platform === 'win32' ? '' : '|(?<![\\w/:.])/(?=[^\\s/]{1,255}/)'}`
/**
 * Takes the shortest match, so that two paths joined by 、 come out as two. The extension may not
 * run on into letters or digits: "D:\a.md5" is no match. The limit of 1000 keeps the search from
 * running through a long output for every root.
 */
const DOCUMENT_PATH = new RegExp(`(?:${ROOT})${IN_PATH}{0,1000}?\\.(?:docx|doc|md|xlsx)(?![A-Za-z0-9])`, 'g')
const MAX_EXTRA_SAVES = 5

type CheckedStep = Pick<LiveStep, 'index' | 'agentName' | 'output' | 'answer' | 'notes' | '_insertsPictures'>

/** Fails when the document is a text that poses as a Word file: nobody could mark it, and no step could go on with it. */
export async function checkStep(path: string, step: CheckedStep, before: FileFingerprint): Promise<StepFileCheck> {
  const after = await fileFingerprint(path)
  // Only a plain false fails the step; any other result lets it pass.
  if ((await isRealDocx(path)) === false) throw new Error(fakeMainFile(path))
  // `before.exists` decides between the two, so a step has either created the document or modified
  // it, never both.
  const wasCreated = !before.exists && after.exists
  const wasModified = before.exists && after.exists && !isSameFingerprint(before, after)
  const changed = wasCreated || wasModified
  // Without a path `match` gives null, which makes an empty set. A path named several times is
  // kept once, where it was first named.
  const named = new Set(answerOf(step).match(DOCUMENT_PATH))
  // The document itself is dropped before the list is cut to five, so it takes no place in it.
  const extraSaves = [...named].filter(other => !samePath(other, path)).slice(0, MAX_EXTRA_SAVES)
  const areReal = await Promise.all(extraSaves.map(isRealDocx))
  // Promise.all keeps the order of the files, so the index pairs each with its result.
  const fakeDocx = extraSaves.filter((_, index) => areReal[index] === false)
  const stepNo = step.index + 1
  return {
    path,
    name: basename(path),
    before,
    after,
    wasCreated,
    wasModified,
    changed,
    status: wasCreated ? '已创建' : wasModified ? '已修改' : '未修改',
    stepNo,
    agentName: step.agentName || `步骤 ${stepNo}`,
    tip: tipOn(step, changed, extraSaves, fakeDocx),
    extraSaves,
    fakeDocx,
  }
}

/** Whoever reads "changed" here looks no further for what isn't in the document. */
const TOLD = ['changed-by-others', 'not-written', 'undecided', 'not-changed', 'not-worked-in', 'stayed'] as const

/** What was found out about the step. After a single agent there is no next step to speak of. */
export const toldOn = (step: CheckedStep): string =>
  notesOf(step, ...TOLD)
    .map(noteText)
    .join('\n')

/**
 * Puts the advice together from the most specific to the most general warning: what is known of
 * this step, then what became of the document, then files saved elsewhere. Parts that don't apply
 * are false or empty and are filtered out.
 */
function tipOn(step: CheckedStep, changed: boolean, extraSaves: string[], fakeDocx: string[]): string {
  const onDocument = changed ? CHANGED : UNCHANGED
  // A step that inserts pictures gets its own words, because an unchanged document is normal for
  // other steps but means here that no picture went in.
  const onPictures = changed ? `${CHANGED}\n${INSERTED}` : NOT_INSERTED
  // Files saved elsewhere are mentioned only while the document is unchanged; fake Word files are
  // named either way.
  return [
    toldOn(step),
    step._insertsPictures ? onPictures : onDocument,
    !changed && extraSaves.length > 0 && savedElsewhere(extraSaves),
    fakeDocx.length > 0 && fakeFiles(fakeDocx),
  ]
    .filter(Boolean)
    .join('\n')
}

const CHANGED =
  '如需人工微调该文件（例如用黑体加粗 / 标蓝 / 批注标出下一步要处理的位置），请务必先在 Word（或对应编辑器）中按 Ctrl+S 保存并【关闭】该文件，再点「继续下一步」——' +
  '后续步骤读取的是磁盘上已保存的最新内容，未保存的修改不会被看到。'

/**
 * Worded for both cases, since the check can't tell a step that had nothing to change from one
 * that failed to.
 */
const UNCHANGED =
  '主载体文件内容未发生变化。常见原因：① 本步任务本就不修改主载体（例如只收集图片 / 查资料放入文件夹）——属正常，直接点「继续下一步」即可；' +
  '② 本步本应修改主载体但实际未成功（例如把结果另存成了新文件、或工具调用失败）——请查看上方本步过程记录判断。' +
  '若你刚才手工标注过该文件（黑体加粗 / 标蓝 / 批注），请确认已在 Word（或对应编辑器）中按 Ctrl+S 保存并关闭文件后，再点「继续下一步」。'

const INSERTED =
  '（本步为图片插入步骤，主载体文件已被修改——请打开 Word/WPS 确认图片插入的位置与数量符合预期；' +
  '若位置/大小不对，可点「停止」，再用「🔄 续接修改」说明需要修正的内容。）'

const NOT_INSERTED =
  '⚠️⚠️ 本步是【图片插入】步骤，但主载体文件内容【没有变化】——图片并未真正写入文档。' +
  '可能原因：① 主载体文件正被 WPS/Word 打开占用（请先保存并【关闭】主载体文件，再点「🔄 续接修改」重试本步）；' +
  '② 插入脚本执行时报错（请查看上方本步过程记录中的报错原文）；' +
  '③ 文档中没有找到“插入图”标注段（请确认第 1 步后已在 Word/WPS 中加粗标蓝标注位置）。' +
  '若你确认图片确实已全部插入或本步无需插入，也可点「继续下一步」。'

const savedElsewhere = (files: string[]): string =>
  `⚠️ 检测到本步把成果保存到了新文件：${files.join('、')}（而非更新主载体文件）。` +
  '若你希望这些内容进入主载体，请在下一步的任务描述中说明，或先把新文件内容并入主载体后再点「继续下一步」。'

/**
 * Concerns files beside the document and only warns; a fake main document ends in fakeMainFile
 * instead.
 */
const fakeFiles = (files: string[]): string =>
  [
    '⚠️⚠️ 伪 Word 文件警告：以下文件虽是 .docx 后缀，但内容不是真正的 Word 文档（实为纯文本/Markdown——用 Word 打开会提示“文件格式与扩展名不匹配”，在其中加粗/标蓝后也无法按格式保存）：',
    ...files.map(file => `  - ${file}`),
    '真正的 Word 主载体由软件在第 1 步自动生成（第 1 步只需把正文写成 Markdown 草稿，无需运行任何 python 脚本）。若你已用 Word 打开并标注过文件，请点击本弹窗「📎 我已完成标注，选择标注后的文件作为主载体…」按钮，把 Word 中真实标注并保存的 .docx 交给软件，再点「继续下一步」。',
  ].join('\n')

/**
 * The message of the error that checkStep throws, which becomes the task's error. The test for a
 * fake document looks for its opening bracketed words. The draft's path is derived from the
 * document's, so the advice fits the task at hand.
 */
const fakeMainFile = (path: string): string =>
  `【伪 Word 文档校验失败】主载体文件不是真正的 Word 文档：${path}\n` +
  '（该文件虽是 .docx 后缀，但内容不是 ZIP 包、实为纯文本/Markdown——多半是模型用 save_file 把文本直接存成了 .docx。' +
  'Word/WPS 打开会提示“文件格式与扩展名不匹配”，无法正常加粗/标蓝标注并保存，后续步骤也无法读取你的标注。' +
  '因此本步判定失败并终止任务，不再继续后续步骤，也不会再让你对着假文档标注。）\n' +
  '处理办法：① 点「🔄 续接修改」，从第 1 步重跑——第 1 步会自动生成真正的 .docx 主载体（只需在任务描述注明“请把完整正文以 Markdown 写入草稿文件 ' +
  `${draftPath(path)}，插图位置单独一行写：在此插入图片：<说明>，docx 由软件自动生成，不要运行任何 python 脚本”）；` +
  '② 若你已用 Word/WPS 打开该文件并另存/修复为真正的 .docx，请把修复后的文件放入项目目录，并在续接时把它的完整路径写进任务描述。'
