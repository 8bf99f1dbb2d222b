/** What surrounds the page: the window's size and state, its zoom and its developer tools. */
import type { Browser } from './browser'
import type { MenuRole, WindowOptions } from './contract'

interface Bounds {
  left: number
  top: number
  width: number
  height: number
  windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen'
}

const ZOOM_LEVELS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2]

export class WindowFrame {
  private _zoom = 1

  constructor(
    private readonly _browser: Browser,
    private readonly _options: Pick<WindowOptions, 'minWidth' | 'minHeight'>,
  ) {}

  async run(role: MenuRole): Promise<void> {
    if (role === 'minimize') await this._setBounds({ windowState: 'minimized' })
    if (role === 'fullScreen') {
      const { windowState } = await this._bounds()
      await this._setBounds({ windowState: windowState === 'fullscreen' ? 'normal' : 'fullscreen' })
    }
    if (role === 'devTools') await this._toggleDeveloperTools()
    if (role === 'resetZoom') await this._setZoom(1)
    if (role === 'zoomIn') await this._setZoom(ZOOM_LEVELS.find(level => level > this._zoom))
    if (role === 'zoomOut') await this._setZoom(ZOOM_LEVELS.findLast(level => level < this._zoom))
  }

  async focus(): Promise<void> {
    const { windowState } = await this._bounds()
    if (windowState === 'minimized') await this._setBounds({ windowState: 'normal' })
    await this._browser.page.send('Page.bringToFront')
  }

  /** Where a smaller window has to be to stand in the middle of this one. */
  async positionFor(size: { width: number; height: number }): Promise<{ left: number; top: number }> {
    const { left, top, width, height } = await this._bounds()
    return {
      left: Math.round(left + (width - size.width) / 2),
      top: Math.round(top + (height - size.height) / 2),
    }
  }

  /** No browser holds a window to a size, so it is given back what it lost. */
  async keepMinimumSize(): Promise<void> {
    const { minWidth, minHeight } = this._options
    const { width, height, windowState } = await this._bounds()
    if (windowState !== 'normal' || (width >= minWidth && height >= minHeight)) return
    await this._setBounds({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) })
  }

  /** The target of the open developer tools. */
  async developerTools(): Promise<string | undefined> {
    const { targetInfos } = await this._browser.connection.send<{ targetInfos: { targetId: string; url: string }[] }>(
      'Target.getTargets',
      { filter: [{}] },
    )
    return targetInfos.find(({ url }) => url.startsWith('devtools://'))?.targetId
  }

  private async _toggleDeveloperTools(): Promise<void> {
    const targetId = await this.developerTools()
    if (targetId) await this._browser.connection.send('Target.closeTarget', { targetId })
    else await this._browser.connection.send('Target.openDevTools', { targetId: this._browser.pageId })
  }

  private async _setZoom(level: number | undefined): Promise<void> {
    if (!level) return
    this._zoom = level
    // Zeros leave width, height and density as the window has them.
    await this._browser.page.send('Emulation.setDeviceMetricsOverride', {
      width: 0,
      height: 0,
      deviceScaleFactor: 0,
      mobile: false,
      scale: level,
    })
  }

  private async _bounds(): Promise<Bounds> {
    return (await this._window()).bounds
  }

  private async _setBounds(bounds: Partial<Bounds>): Promise<void> {
    const { windowId } = await this._window()
    await this._browser.connection.send('Browser.setWindowBounds', { windowId, bounds })
  }

  private _window(): Promise<{ windowId: number; bounds: Bounds }> {
    return this._browser.connection.send('Browser.getWindowForTarget', { targetId: this._browser.pageId })
  }
}
