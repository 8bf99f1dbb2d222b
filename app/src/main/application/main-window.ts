/** The one window: what it shows, and what happens when its page wants to leave or hangs. */

import { isWebAddress } from '../../shared/addresses'
import { openEmptyWindow, openExternal, openWindow } from '../../shell'
import type { AppWindow, EmptyWindow, WindowOptions } from '../../shell/contract'
import type { Log } from '../../system/common'
import { getLang } from '../../system/edition'
import { PLATFORM_NAME } from '../model-loop/platform'

const frameOf = (userDataDir: string) => ({
  userDataDir,
  // Until the page is there, which knows the user's own title.
  title: PLATFORM_NAME,
  language: getLang(),
  arguments: process.argv.slice(2),
  width: 1440,
  height: 900,
})

/** The browser takes longer to start than everything of ours, so it begins first. */
export function beginWindow(userDataDir: string): Promise<EmptyWindow> {
  const empty = openEmptyWindow(frameOf(userDataDir))
  // Whoever waits for it hears of a failure; until then it is nobody's.
  empty.catch(() => {})
  return empty
}

interface MainWindowOptions
  extends Pick<WindowOptions, 'empty' | 'page' | 'userDataDir' | 'requestNames' | 'answer' | 'onClosed'> {
  log: Log
}

export async function createWindow({ log, ...options }: MainWindowOptions): Promise<AppWindow> {
  let loadedOnce = false
  let asking = false

  async function offerReload(): Promise<void> {
    if (asking) return
    asking = true
    log('[main] 界面无响应（unresponsive），弹出重载对话框')
    try {
      const answer = await window.messageBoxBeside({
        kind: 'warning',
        title: '界面无响应',
        message: '界面好像卡住了',
        detail: '可以先「继续等待」几秒；如果还是不动，点「重新加载界面」即可恢复（已保存的数据不会丢失）',
        buttons: ['重新加载界面', '继续等待'],
        defaultButton: 0,
        cancelButton: 1,
      })
      if (answer !== 0) return
      log('[main] 用户选择重新加载界面')
      await window.reload()
    } catch (error) {
      log(`[main] 卡死对话框失败: ${(error as Error).message}`)
    } finally {
      asking = false
    }
  }

  const window = await openWindow({
    ...frameOf(options.userDataDir),
    ...options,
    minWidth: 1100,
    minHeight: 700,
    onLeave: address => {
      if (!isWebAddress(address)) return
      openExternal(address).catch(error => log(`[main] 无法打开网址: ${error.message}`))
    },
    onLoaded: () => {
      loadedOnce = true
    },
    onUnresponsive: () => void offerReload(),
    onResponsive: () => {
      if (loadedOnce) log('[main] 界面已恢复响应')
    },
  })
  return window
}
