import { join } from 'node:path'
import { showMessageAlone } from '../../shell'
import type { EmptyWindow } from '../../shell/contract'
import { errorText } from '../../system/util'
import { PLATFORM_NAME } from '../model-loop/platform'
import { openStartWindow } from './start-window'

/** The launcher of an installed copy shows a box of its own for every other code. */
const EXIT_TOLD = 3

/** Tells the user why there is no application, and answers the exit code. Unseen, the log's line has to do. */
export async function showStartFailure(
  error: unknown,
  userDataDir: string,
  empty?: Promise<EmptyWindow>,
): Promise<number> {
  if (process.argv.includes('--headless')) return 1
  try {
    const window = await openStartWindow({ userDataDir, empty, onClosed: () => process.exit(EXIT_TOLD) })
    await window.messageBox({
      kind: 'error',
      title: '启动失败',
      message: `${PLATFORM_NAME} 无法启动`,
      detail: `${errorText(error)}\n\n详细信息见日志：${join(userDataDir, 'app.log')}`,
      buttons: ['关闭'],
    })
    return EXIT_TOLD
  } catch (noWindow) {
    // It is the browser, then, that keeps the application from starting.
    return (await showMessageAlone(PLATFORM_NAME, errorText(noWindow))) ? EXIT_TOLD : 1
  }
}
