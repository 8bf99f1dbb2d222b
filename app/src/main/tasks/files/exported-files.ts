/** Exports lie among a task's results, but no round goes on with them: they stay as somebody has wanted them. */
import { basename } from 'node:path'
import { bilingual } from '../../../system/user-language'
import { cutWhole } from '../../../system/util'

/** `document` where a task has several. */
export function exportName(request: string, document = ''): string {
  const title = cutWhole(request, 20).replace(/[\\/:*?"<>|\u0000-\u001f]/g, '_')
  const stamp = new Date().toISOString().replace(/[:T]/g, '-').slice(0, 19)
  const named = [title || bilingual('任务成果', 'Task result'), document].filter(Boolean).join('_')
  return `${bilingual('导出', 'Export')}_${named}_${stamp}.docx`
}

const NAME = /^(?:导出|Export)_.+_\d{4}(?:-\d\d){5}(?:_\d+)?\.docx$/

export const isExport = (path: string): boolean => NAME.test(basename(path))
