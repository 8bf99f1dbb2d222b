/** Agents that the user has put into the import folder come in at the start, before there is a window to say so. */
import type { AgentImportReport } from '../../shared/agents'
import type { AppWindow } from '../../shell/contract'
import type { Log } from '../../system/common'
import { errorText } from '../../system/util'
import type { Services } from '../services'

export type FailedImports = Pick<AgentImportReport, 'failed' | 'dir'>

/**
 * A scan that throws is logged and answered with an empty list, so the start goes on.
 * tellFailedImports returns at once on an empty list, so the empty dir of that case is not shown
 * to the user.
 */
export function importAgents(agents: Pick<Services['agents'], 'scanImports' | 'importDir'>, log: Log): FailedImports {
  try {
    const { imported, importedNames, failed, dir } = agents.scanImports()
    if (imported > 0) log(`[main] agent imports: ${imported} → ${importedNames.join(', ')}`)
    if (failed.length > 0) {
      log(`[main] agent import failed: ${failed.map(({ file, error }) => `${file} (${error})`).join('; ')}`)
    }
    return { failed, dir }
  } catch (error) {
    log(`[main] agent scanImports failed: ${errorText(error)}`)
    return { failed: [], dir: '' }
  }
}

/**
 * One box covers all failures: a line for each file with its error, then the folder where the
 * files lie. A rejection of the box isn't caught here but reaches the caller.
 */
export async function tellFailedImports(window: AppWindow, { failed, dir }: FailedImports): Promise<void> {
  if (failed.length === 0) return
  await window.messageBox({
    kind: 'warning',
    title: '部分 Agent 未导入',
    message: '有些 Agent 迁移文件没有导入，下次启动时会再试',
    detail: [...failed.map(({ file, error }) => `${file}：${error}`), `文件在这里：${dir}`].join('\n'),
    buttons: ['知道了'],
  })
}
