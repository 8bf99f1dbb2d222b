import { join } from 'node:path'
import { openWindow } from '../../shell'
import type { EmptyWindow } from '../../shell/contract'
import { getLang } from '../../system/edition'
import { builtFile } from '../../system/folders'
import { errorText } from '../../system/util'
import { PLATFORM_NAME } from '../model-loop/platform'

/** The launcher of an installed copy shows a box of its own for every other code. */
const EXIT_TOLD = 3

/** Tells the user why there is no application, and answers the exit code. Unseen, the log's line has to do. */
export async function showStartFailure(
  error: unknown,
  userDataDir: string,
  empty?: Promise<EmptyWindow>,
): Promise<number> {
  if (process.argv.includes('--headless')) return 1
  const nothing = () => {}
  try {
    const window = await openWindow({
      empty,
      title: PLATFORM_NAME,
      language: getLang(),
      userDataDir,
      arguments: process.argv.slice(2),
      width: 640,
      height: 420,
      minWidth: 640,
      minHeight: 420,
      page: builtFile('main/application/start-failure.html'),
      requestNames: [],
      answer: async () => ({ ok: false, error: { message: '应用没有启动', code: 'error' } }),
      onLeave: nothing,
      onLoaded: nothing,
      onUnresponsive: nothing,
      onResponsive: nothing,
      onClosed: () => process.exit(EXIT_TOLD),
    })
    await window.messageBox({
      kind: 'error',
      title: '启动失败',
      message: `${PLATFORM_NAME} 无法启动`,
      detail: `${errorText(error)}\n\n详细信息见日志：${join(userDataDir, 'app.log')}`,
      buttons: ['关闭'],
    })
    return EXIT_TOLD
  } catch {
    // No window either, which the log's line has to make up for.
    return 1
  }
}
