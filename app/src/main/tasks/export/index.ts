/** A task's result as a Word file in its folder: the content alone, and a new file each time. */

import { join } from 'node:path'
import { requireAnswer } from '../../../system/silent-disks'
import { bilingual } from '../../../system/user-language'
import { cutWhole } from '../../../system/util'
import { replaceFileLater } from '../../../system/whole-files'
import { askWorker } from '../../../system/workers'
import type { RunService } from '..'
import type { RunDependencies } from '../dependencies'
import { taskWorkDir } from '../files/output-folders'
import { answerOf, doubtsOf, noteText } from '../step-notes'

interface ExportDependencies extends Pick<RunDependencies, 'projects'> {
  runService: Pick<RunService, 'lookAt' | 'getTask'>
}

export class ExportService {
  constructor(private readonly _deps: ExportDependencies) {}

  async exportTask(taskId: string): Promise<{ ok: true; file: string }> {
    const { runService } = this._deps
    await runService.lookAt(taskId)
    const task = runService.getTask(taskId)
    const step = task.steps.findLast(({ status, output }) => status === 'done' && output?.trim())
    // An old task has lost its steps.
    const result = step ?? (task.steps.length === 0 && task.status === 'done' ? task.lastResult : undefined)
    if (!result?.output) throw new Error('该任务没有可导出的最终成果正文（任务可能执行失败或没有文字成果）')
    // The model's closing lines are such even when a warning of ours follows them.
    const texts = [answerOf(result), ...doubtsOf(result).map(noteText)]
    const bytes = await askWorker<Uint8Array | null>('result-export', texts)
    if (!bytes) throw new Error('最终成果正文为空，无法导出')
    await requireAnswer(task.projectDir)
    const file = join(taskWorkDir(this._deps, task), exportName(task.message))
    await replaceFileLater(file, bytes)
    return { ok: true, file }
  }
}

function exportName(request: string): string {
  const title = cutWhole(request, 20).replace(/[\\/:*?"<>|\u0000-\u001f]/g, '_')
  const stamp = new Date().toISOString().replace(/[:T]/g, '-').slice(0, 19)
  return `${bilingual('导出', 'Export')}_${title || bilingual('任务成果', 'Task result')}_${stamp}.docx`
}
