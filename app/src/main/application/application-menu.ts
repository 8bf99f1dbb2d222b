/*
 * Builds the application's menu and gives it to the window. Entries with a role carry no code of
 * their own; those with a run function mostly emit an event and leave the work to whoever listens.
 * The product introduction is the exception and opens its box directly on the window. A failure to
 * build or set the menu is logged and goes no further.
 */
import type { Leftover } from '../../shared/leftovers'
import type { AppWindow, Menu } from '../../shell/contract'
import type { Emit, Log } from '../../system/common'
import { showProductIntro } from './product-intro'

interface MenuActions {
  window: AppWindow
  emit: Emit
  log: Log
  /** What earlier deletions have left on the disk. */
  leftovers(): Promise<Leftover[]>
}

/** The window stays usable without its menu. */
export function setupAppMenu(actions: MenuActions): void {
  try {
    actions.window.setMenu(applicationMenu(actions))
  } catch (error) {
    actions.log(`[main] 设置应用菜单失败: ${(error as Error).message}`)
  }
}

/**
 * The run functions are called on a click, long after the catch in setupAppMenu has ended. The
 * reset entry therefore reads the leftovers at that moment, and if that read rejects, menuReset is
 * not emitted. Closing by the Window menu emits the same menuQuit as the File menu's last entry.
 */
const applicationMenu = ({ window, emit, log, leftovers }: MenuActions): Menu[] => [
  {
    label: 'File',
    items: [
      { label: '整体封装', run: () => emit('menuBuildPackage', {}) },
      { separator: true },
      { label: '封装并另存', run: () => emit('menuExportPackage', {}) },
      { label: '导入封装包', run: () => emit('menuImportPackage', {}) },
      { separator: true },
      { label: '重新设置', run: async () => emit('menuReset', { leftovers: await leftovers() }) },
      { separator: true },
      { label: '退出', run: () => emit('menuQuit', {}) },
    ],
  },
  {
    label: 'Edit',
    items: [
      { label: '撤销', role: 'undo' },
      { label: '重做', role: 'redo' },
      { separator: true },
      { label: '剪切', role: 'cut' },
      { label: '复制', role: 'copy' },
      { label: '粘贴', role: 'paste' },
      { label: '全选', role: 'selectAll' },
    ],
  },
  {
    label: 'View',
    items: [
      { label: '重新加载', role: 'reload' },
      { label: '开发者工具', role: 'devTools' },
      { separator: true },
      { label: '重置缩放', role: 'resetZoom' },
      { label: '放大', role: 'zoomIn' },
      { label: '缩小', role: 'zoomOut' },
      { separator: true },
      { label: '全屏', role: 'fullScreen' },
    ],
  },
  {
    label: 'Window',
    items: [
      { label: '最小化', role: 'minimize' },
      { label: '关闭', run: () => emit('menuQuit', {}) },
    ],
  },
  { label: 'Help', items: [{ label: '产品介绍', run: () => void showProductIntro(window, log) }] },
  { label: 'oltrane V1.0' },
]
