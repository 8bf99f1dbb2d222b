/** Which Word document the steps of a task work on. */
import { existsSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import type { Attachment, MainDocumentRef, StartTaskParams } from '../../../shared/tasks'
import { isDocx } from '../../documents/file-kinds'

type WantedFile = StartTaskParams['mainFile']

/** The document that a request names. Only tasks of several agents have one. */
export function wantedMainFile(params: StartTaskParams, folder: string, isNewTask: boolean): MainDocumentRef | null {
  const { mode, mainFile } = params
  if (!mainFile || (mode !== 'multi' && mode !== 'workflow')) return null
  if (mainFile.mode === 'generate') return generatedFile(mainFile, folder, isNewTask)
  return mainFile.path ? existingFile(mainFile.path) : null
}

function generatedFile(wanted: NonNullable<WantedFile>, folder: string, isNewTask: boolean): MainDocumentRef | null {
  if (!wanted.name) return null
  const name = wanted.name.trim().replace(/[\\/:*?"<>|]/g, '_')
  if (isNewTask && !name) throw new Error('主载体文件名不能为空')
  if (!isDocx(name)) {
    const advice = isNewTask
      ? '。（.md 等其它格式不能作为多Agent 主载体——后续图片插入、用户标注读取等文件职责都要求真正的 Word 文档；' +
        '若你想用 Markdown 只是作为内部草稿，请直接在名称处填 .docx，软件会在第 1 步自动把草稿转换为真正的 Word 主载体。）'
      : '（.md 等其它格式不能作为多Agent 主载体）。'
    throw new Error(`主载体文件（由第一步生成）必须是 Word 文档：请把文件名写为「xxx.docx」${advice}当前名称：${name}`)
  }
  return { mode: 'generate', name, path: join(folder, name) }
}

function existingFile(wanted: string): MainDocumentRef {
  const path = resolve(wanted)
  if (!existsSync(path)) throw new Error(`主载体文件不存在：${path}`)
  return { mode: 'existing', name: basename(path), path }
}

/** The first Word document among the attachments. */
export function attachedMainFile(attachments: Attachment[]): MainDocumentRef | null {
  const document = attachments.find(({ path }) => /\.docx?$/i.test(path ?? '') && existsSync(path))
  return document ? existingFile(document.path) : null
}

/** Older tasks may have been given a document that no later step could work with. */
export function refuseUnusableMainFile(mainFile: MainDocumentRef | null): void {
  if (mainFile?.mode !== 'generate' || isDocx(mainFile.path)) return
  throw new Error(
    `该任务的主载体设置为「${mainFile.name || mainFile.path}」（非 Word 文档）。` +
      '多Agent 的文件职责（插入图片、读取用户标注等）要求主载体必须是 .docx。' +
      '请新建任务，并在【主载体文件】名称处填写「<名称>.docx」（第 1 步会自动生成真正的 Word 主载体，无需手写脚本）。',
  )
}
