/** A task's result as a Word file in its folder: the content alone, and a new file each time. */

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { TaskDetail } from '../../../shared/tasks'
import { readObject } from '../../../system/model-replies'
import { requireAnswer } from '../../../system/silent-disks'
import { bilingual } from '../../../system/user-language'
import { cutWhole } from '../../../system/util'
import { replaceFileLater } from '../../../system/whole-files'
import { askWorker } from '../../../system/workers'
import { isDocx } from '../../documents/file-kinds'
import type { RunService } from '..'
import type { RunDependencies } from '../dependencies'
import { taskWorkDir } from '../files/output-folders'
import { type ResultText, resultTexts, textsOf } from './result-texts'

interface ExportDependencies extends Pick<RunDependencies, 'projects'> {
  /** What a team's round has delivered, for the calls of its manager: these are answered in a form for the platform. */
  deliveredFile?(task: Pick<TaskDetail, 'teamId' | 'teamRoundId'>): string | undefined
  runService: Pick<RunService, 'lookAt' | 'getTask'>
}

export class ExportService {
  constructor(private readonly _deps: ExportDependencies) {}

  async exportTask(taskId: string): Promise<{ ok: true; file: string }> {
    const { runService } = this._deps
    await runService.lookAt(taskId)
    const task = runService.getTask(taskId)
    const texts = task.teamRole === 'pm' ? await this._managersTexts(task) : await resultTexts(task)
    const [result, ...others] = texts
    if (!result) throw new Error('该任务没有可导出的最终成果正文（任务可能执行失败或没有文字成果）')
    // A Word file has its tables, pictures and looks already.
    const isReady = others.length === 0 && result.path !== undefined && isDocx(result.path)
    const bytes = isReady
      ? await readFile(result.path!)
      : await askWorker<Uint8Array | null>(
          'result-export',
          texts.map(({ text }) => text),
        )
    if (!bytes) throw new Error('最终成果正文为空，无法导出')
    await requireAnswer(task.projectDir)
    const file = join(taskWorkDir(this._deps, task), exportName(task.message))
    await replaceFileLater(file, bytes)
    return { ok: true, file }
  }

  private async _managersTexts(task: TaskDetail): Promise<ResultText[]> {
    const file = this._deps.deliveredFile?.(task)
    const delivered = file ? await textsOf([file]) : []
    if (delivered.length > 0) return delivered
    const texts = await resultTexts(task)
    return texts.some(({ text }) => readObject(text, 'last').object) ? [] : texts
  }
}

function exportName(request: string): string {
  const title = cutWhole(request, 20).replace(/[\\/:*?"<>|\u0000-\u001f]/g, '_')
  const stamp = new Date().toISOString().replace(/[:T]/g, '-').slice(0, 19)
  return `${bilingual('导出', 'Export')}_${title || bilingual('任务成果', 'Task result')}_${stamp}.docx`
}
