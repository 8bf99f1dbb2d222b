/** What requests use of the desktop: dialogs in the window, and things opened outside it. */

import { isWebAddress } from '../../shared/addresses'
import type { AppWindow, DialogFilter, OpenDialog, OpenExternal, OpenPath } from '../../shell/contract'
import { trimmed } from '../../system/util'

export interface Desktop {
  /** Nothing while there is no window; a dialog then counts as cancelled. */
  getWin(): AppWindow | undefined
  openExternal: OpenExternal
  openPath: OpenPath
  /** Ends the application, unless it works and the user changes their mind. */
  leave(): Promise<void>
}

export interface PickOptions {
  title?: string
  filters?: DialogFilter[]
}

export const pickPaths = async (desktop: Desktop, dialog: OpenDialog): Promise<string[]> =>
  (await desktop.getWin()?.openDialog(dialog)) ?? []

export const pickPath = async (desktop: Desktop, dialog: OpenDialog): Promise<string | null> =>
  (await pickPaths(desktop, dialog))[0] ?? null

const FILTERS: DialogFilter[] = [
  {
    name: '全部支持的文件',
    extensions: 'md txt docx doc xlsx xls xlsm csv pdf pptx ppt json xml html log zip'.split(' '),
  },
  { name: '文档', extensions: ['md', 'txt', 'docx', 'doc', 'pdf'] },
  { name: '表格', extensions: ['xlsx', 'xls', 'xlsm', 'csv'] },
  { name: '演示文稿', extensions: ['pptx', 'ppt'] },
  { name: '数据/代码', extensions: ['json', 'xml', 'html', 'log', 'csv', 'js', 'ts', 'py', 'sql'] },
  { name: '压缩包', extensions: ['zip', 'rar', '7z'] },
  { name: '所有文件', extensions: ['*'] },
]

export const desktopRequests = (desktop: Desktop) => ({
  appLeave: () => desktop.leave(),
  pickFolder: ({ title, filters }: PickOptions = {}) =>
    pickPath(desktop, { title: title || '选择文件夹', choose: 'folder', filters }),
  pickFile: ({ title, filters }: PickOptions = {}) =>
    pickPath(desktop, { title: title || '选择文件', choose: 'file', filters }),
  pickFiles: ({ title, filters }: PickOptions = {}) =>
    pickPaths(desktop, { title: title || '选择文件', choose: 'file', several: true, filters: filters ?? FILTERS }),

  openPath: async (path: string) => {
    if (!path) throw new Error('路径为空')
    const problem = await desktop.openPath(path)
    if (problem) throw new Error(`无法打开：${problem}`)
    return true
  },
  openExternal: async (address: string) => {
    const url = trimmed(address)
    if (!isWebAddress(url)) throw new Error('仅支持打开 http/https 链接')
    await desktop.openExternal(url)
    return true
  },
})
