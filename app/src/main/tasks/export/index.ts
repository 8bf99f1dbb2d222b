/** A task's result as a Word file in its folder: the content alone, and a new file each time. */

import { readFile } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import type { TaskDetail } from '../../../shared/tasks'
import { freeFilePath } from '../../../system/free-names'
import { readObject } from '../../../system/model-replies'
import { requireAnswer } from '../../../system/silent-disks'
import { replaceFileLater } from '../../../system/whole-files'
import { askWorker } from '../../../system/workers'
import { isDocx } from '../../documents/file-kinds'
import type { RunService } from '..'
import type { RunDependencies } from '../dependencies'
import { exportName } from '../files/exported-files'
import { taskWorkDir } from '../files/output-folders'
import { type ResultText, resultTexts, textsOf } from './result-texts'

interface ExportDependencies extends Pick<RunDependencies, 'projects'> {
  /** What a team's round has delivered, for the calls of its manager: these are answered in a form for the platform. */
  deliveredFile?(task: Pick<TaskDetail, 'teamId' | 'teamRoundId'>): string | undefined
  runService: Pick<RunService, 'lookAt' | 'getTask' | 'writtenText'>
}

export interface Exported {
  ok: true
  file: string
  /** Of a task that has made several Word files, each has its own. */
  others: string[]
}

export class ExportService {
  constructor(private readonly _deps: ExportDependencies) {}

  async exportTask(taskId: string): Promise<Exported> {
    const { runService } = this._deps
    await runService.lookAt(taskId)
    const task = runService.getTask(taskId)
    const texts = task.teamRole === 'pm' ? await this._managersTexts(task) : await this._textsOf(task)
    if (texts.length === 0) throw new Error('该任务没有可导出的最终成果正文（任务可能执行失败或没有文字成果）')
    await requireAnswer(task.projectDir)
    const folder = taskWorkDir(this._deps, task)
    // A Word file has its tables, pictures and looks already.
    const paths = texts.flatMap(({ path }) => (path && isDocx(path) ? path : []))
    if (paths.length < texts.length) return { ok: true, file: await writeTexts(folder, task, texts), others: [] }
    const files: string[] = []
    for (const path of paths) {
      const own = paths.length > 1 ? basename(path, extname(path)) : ''
      const file = join(folder, exportName(task.message, own))
      files.push(own ? await freeFilePath(file) : file)
      await replaceFileLater(files.at(-1)!, await readFile(path))
    }
    const [file, ...others] = files
    return { ok: true, file: file!, others }
  }

  private _textsOf(task: TaskDetail): Promise<ResultText[]> {
    return resultTexts(task, ({ index }) => this._deps.runService.writtenText(task.id, index))
  }

  private async _managersTexts(task: TaskDetail): Promise<ResultText[]> {
    const file = this._deps.deliveredFile?.(task)
    const delivered = file ? await textsOf([file]) : []
    if (delivered.length > 0) return delivered
    const texts = await resultTexts(task)
    return texts.some(({ text }) => readObject(text, 'last').object) ? [] : texts
  }
}

async function writeTexts(folder: string, { message }: TaskDetail, texts: readonly ResultText[]): Promise<string> {
  const bytes = await askWorker<Uint8Array | null>(
    'result-export',
    texts.map(({ text }) => text),
  )
  if (!bytes) throw new Error('最终成果正文为空，无法导出')
  const file = join(folder, exportName(message))
  await replaceFileLater(file, bytes)
  return file
}
