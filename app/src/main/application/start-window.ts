/** A small window for what has to be said or asked before there is an application. */
import { openWindow } from '../../shell'
import type { AppWindow, EmptyWindow, MessageBox } from '../../shell/contract'
import { getLang } from '../../system/edition'
import { builtFile } from '../../system/folders'
import { PLATFORM_NAME } from '../model-loop/platform'

interface StartWindowOptions {
  userDataDir: string
  empty?: Promise<EmptyWindow>
  onClosed(how: string, hasCrashed: boolean): void
}

let current: Promise<AppWindow> | undefined

/** Answers nothing when there is none. */
export const focusStartWindow = (): Promise<void> | undefined => current?.then(window => window.focus())

export function openStartWindow(options: StartWindowOptions): Promise<AppWindow> {
  const nothing = () => {}
  const forget = () => {
    current = undefined
  }
  current = openWindow({
    ...options,
    onClosed: (how, hasCrashed) => {
      forget()
      options.onClosed(how, hasCrashed)
    },
    title: PLATFORM_NAME,
    language: getLang(),
    arguments: process.argv.slice(2),
    width: 640,
    height: 420,
    minWidth: 640,
    minHeight: 420,
    page: builtFile('main/application/start-window.html'),
    requestNames: [],
    answer: async () => ({ ok: false, error: { message: '应用没有启动', code: 'error' } }),
    onLeave: nothing,
    onLoaded: nothing,
    onUnresponsive: nothing,
    onResponsive: nothing,
  })
  current.catch(forget)
  return current
}

/** Asks in a window of its own. Answers nothing when that has crashed. */
export async function askAlone(userDataDir: string, box: MessageBox): Promise<number | undefined> {
  let isLost = false
  const window = await openStartWindow({
    userDataDir,
    onClosed: (_how, hasCrashed) => {
      isLost = hasCrashed
    },
  })
  const answer = await window.messageBox(box)
  await window.close()
  return isLost ? undefined : answer
}
