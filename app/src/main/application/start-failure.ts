import { join } from 'node:path'
import { openWindow } from '../../shell'
import type { EmptyWindow } from '../../shell/contract'
import { getLang } from '../../system/edition'
import { builtFile } from '../../system/folders'
import { errorText } from '../../system/util'
import { PLATFORM_NAME } from '../model-loop/platform'

/** Tells the user why there is no application. Where nobody would see the box, the log's line has to do. */
export async function showStartFailure(
  error: unknown,
  userDataDir: string,
  empty?: Promise<EmptyWindow>,
): Promise<void> {
  if (process.argv.includes('--headless')) return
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
      onClosed: () => process.exit(1),
    })
    await window.messageBox({
      kind: 'error',
      title: '启动失败',
      message: `${PLATFORM_NAME} 无法启动`,
      detail: `${errorText(error)}\n\n详细信息见日志：${join(userDataDir, 'app.log')}`,
      buttons: ['关闭'],
    })
  } catch {
    // No window either, which the log's line has to make up for.
  }
}
