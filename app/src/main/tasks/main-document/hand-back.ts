/** The user hands over a file with marks, which becomes the main document. Whatever it replaces is kept. */
import { lstat, open, readFile, rename, stat } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import type { AttachAnswer, AttachedMainFile } from '../../../shared/tasks'
import { freeFilePath } from '../../../system/free-names'
import { statOf } from '../../../system/lenient-files'
import { isLocalAbsolute, samePath } from '../../../system/paths'
import { bilingual } from '../../../system/user-language'
import { errorText, readBeginning, trimmed } from '../../../system/util'
import { writeWholeFile } from '../../../system/whole-files'
import { isDocx, isRealDocx } from '../../documents/file-kinds'
import { handMarks, MAX_DOCUMENT_BYTES, type WordMarks } from '../../documents/word-marks'
import type { RunContext } from '../context'
import { taskWorkDir } from '../files/output-folders'
import type { LiveTask } from '../records'

const LISTED_MARKS = 12
const NOT_WAITING =
  '当前不在步骤校验等待界面，无法替换主载体（请等出现“主载体文件校验”弹窗后再点“📎 选择标注后的文件”）'

export async function attachMainFile(
  { deps, confirmations, wordMarks }: RunContext,
  task: LiveTask,
  chosen: string,
  save: () => Promise<void>,
): Promise<AttachAnswer> {
  const replacing = confirmations.beforeNextStep(task.id, async () => {
    const source = trimmed(chosen)
    await refuseUnfit(source)
    // A copy that can't be read would be accepted, and its marks never seen.
    const found = await readMarks(wordMarks, source, task.mainFile?.path)
    return { found, file: await replace(task, taskWorkDir(deps, task), resolve(source)) }
  })
  if (!replacing) return { ok: false, message: NOT_WAITING }
  try {
    const { file, found } = await replacing
    const { path, name, backupPath } = file
    await save()
    const { marksText, docTextNote = '' } = found
    deps.emit('task', { taskId: task.id, taskMainFileUpdated: { ...file, marksText } })
    const message = `主载体已切换为你标注后的文件：${name}${backupPath && `（原主载体已备份：${basename(backupPath)}）`}`
    return { ok: true, ...file, isDocx: isDocx(path), marksText, docTextNote, message }
  } catch (error) {
    return { ok: false, message: errorText(error) }
  }
}

async function refuseUnfit(chosen: string): Promise<void> {
  if (!isLocalAbsolute(chosen)) throw new Error('请选择有效的本地文件（如 Word 文档 .docx）')
  const state = await statOf(chosen)
  if (!state) throw new Error(`所选文件不存在：${chosen}`)
  if (!state.isFile()) throw new Error('所选不是文件')
  if (state.size > MAX_DOCUMENT_BYTES) throw new Error('文件过大（超过 30MB），不适合作为主载体')
  if (/\.doc$/i.test(chosen)) throw new Error('旧版 .doc 文件中的标注无法识别，请在 Word 中另存为 .docx 后再选择')
  await (await open(chosen).catch(refuseCopy)).close()
}

async function replace(task: LiveTask, folder: string, source: string): Promise<Omit<AttachedMainFile, 'marksText'>> {
  const { size } = await stat(source)
  const name = basename(source)
  const path = samePath(dirname(source), folder) ? source : join(folder, name)
  const ofReplaced = path === source ? '' : await copyIn(source, path)
  const former = task.mainFile?.path
  const ofFormer = former && !samePath(former, path) ? await backUp(former).catch(() => '') : ''
  task.mainFile = { mode: 'existing', name, path }
  task.mainFileUpdatedAt = Date.now()
  return { path, name, bytes: size, backupPath: ofReplaced || ofFormer }
}

/** Answers the backup of the file that was in the way, if one was. */
async function copyIn(source: string, target: string): Promise<string> {
  const bytes = await readFile(source).catch(refuseCopy)
  const backupPath = !(await statOf(target))
    ? ''
    : await backUp(target).catch(error => {
        throw new Error(`复制文件失败：${errorText(error)}`)
      })
  await writeWholeFile(target, bytes).catch(refuseCopy)
  return backupPath
}

function refuseCopy(error: NodeJS.ErrnoException): never {
  const reason = errorText(error)
  throw new Error(
    ['EBUSY', 'EPERM', 'EACCES'].includes(error.code ?? '')
      ? `无法复制所选文件：文件可能仍被 Word 等程序占用。请先在 Word 中按 Ctrl+S 保存并【关闭】该文件后重试。（${reason}）`
      : `复制文件失败：${reason}`,
  )
}

async function backUp(path: string): Promise<string> {
  const bytes = await readFile(path)
  const backup = path + bilingual('.标注前备份', '.before marking')
  // After a wrong file has been handed back, the earlier backup is all that is left of the document.
  if ((await lstat(backup).catch(() => undefined))?.isFile()) await rename(backup, await freeFilePath(backup))
  await writeWholeFile(backup, bytes)
  return backup
}

/** What the user sees of them. */
async function readMarks(
  wordMarks: WordMarks,
  path: string,
  former = '',
): Promise<{ marksText: string; docTextNote?: string }> {
  if (!isDocx(path)) return { marksText: '已切换主载体文件（非 docx，将按文本读取）。' }
  if ((await isRealDocx(path)) === false && !readBeginning(path, 4096).includes(0)) return { marksText: FAKE }
  const read = await wordMarks.of(path)
  if (!read?.ok) throw new Error(`未能读取所选文件，主载体没有更换：${read?.err || '文件是空的'}`)
  // Marked in its own place, it has nothing to be held against.
  const before = former && !samePath(former, path) ? await wordMarks.of(former) : undefined
  const { paras } = read
  const marks = handMarks(read, before?.ok ? before : undefined)
  const omitted = marks.length - LISTED_MARKS
  const lines = [
    `✅ 已识别到用户手工标注 ${marks.length} 处（已注入后续步骤，会逐条按标注文字处理）：`,
    ...marks
      .slice(0, LISTED_MARKS)
      .map(
        ({ p, t, comment }, index) => `${index + 1}. 第${p}段｜${t.slice(0, 80)}${comment ? `｜💬 ${comment}` : ''}`,
      ),
    ...(omitted > 0 ? [`…其余 ${omitted} 处请查看主载体原文`] : []),
  ]
  return {
    marksText: marks.length > 0 ? lines.join('\n') : NO_MARKS,
    docTextNote: `已提取该文档 ${paras.length} 段文字，将注入后续步骤指令。`,
  }
}

const FAKE =
  '⚠️ 注意：该 .docx 并不是真正的 Word 文档（内容实为文本——很可能是上一步用文本直接存成了 .docx 扩展名）。' +
  '这样的文件在 Word 里加粗/标蓝后也无法按格式保存，后续步骤读不到标注。' +
  '请点「🔄 续接修改」从第 1 步重跑（第 1 步把正文写成 Markdown 草稿后，软件会自动生成真正的 Word 主载体），或用 Word 打开真实文档标注后再替换。'

const NO_MARKS =
  '已切换主载体。注意：该文档中未检测到手工标注（“在此插入图片：…”、批注或标色的文字）——若你确实标注过，请确认已在 Word 中按 Ctrl+S 保存并关闭文件后，重新选择该文件（文件修改时间需已更新）。'
