/** What surrounds the page: the window's size and state, its zoom and its developer tools. */
import type { Browser } from './browser'
import type { MenuRole, WindowOptions } from './contract'

interface Place {
  left: number
  top: number
  width: number
  height: number
}

interface Bounds extends Place {
  windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen'
}

type FramedBrowser = Pick<Browser, 'connection' | 'page' | 'pageId'>
type Wanted = Pick<WindowOptions, 'width' | 'height' | 'arguments'>

const ZOOM_LEVELS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2]

/** A window that is larger than what the task bar leaves of the screen fills that: its lower end would lie behind the bar. */
export async function fitScreen(browser: FramedBrowser, { width, height, arguments: given }: Wanted): Promise<void> {
  const room = await roomOnScreen(browser, given)
  if (!room || (width <= room.width && height <= room.height)) return
  // This is also what a restored window gets, and all that there is where no window manager maximises anything.
  await setBounds(browser, room)
  await setBounds(browser, { windowState: 'maximized' })
}

/** What windows may cover of the screen. A window that nobody sees has none. */
async function roomOnScreen({ page }: FramedBrowser, given: readonly string[]): Promise<Place | undefined> {
  if (given.includes('--headless')) return undefined
  const { result } = await page.send<{ result: { value: Place } }>('Runtime.evaluate', {
    expression:
      '({ left: screen.availLeft, top: screen.availTop, width: screen.availWidth, height: screen.availHeight })',
    returnByValue: true,
  })
  return result.value
}

const windowOf = ({ connection, pageId }: FramedBrowser): Promise<{ windowId: number; bounds: Bounds }> =>
  connection.send('Browser.getWindowForTarget', { targetId: pageId })

async function setBounds(browser: FramedBrowser, bounds: Partial<Bounds>): Promise<void> {
  const { windowId } = await windowOf(browser)
  await browser.connection.send('Browser.setWindowBounds', { windowId, bounds })
}

export class WindowFrame {
  private _zoom = 1

  constructor(
    private readonly _browser: FramedBrowser,
    private readonly _options: Pick<WindowOptions, 'minWidth' | 'minHeight' | 'arguments'>,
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
    const { minWidth, minHeight, arguments: given } = this._options
    const { width, height, windowState } = await this._bounds()
    if (windowState !== 'normal' || (width >= minWidth && height >= minHeight)) return
    const room = await roomOnScreen(this._browser, given)
    const least = {
      width: Math.max(width, Math.min(minWidth, room?.width ?? minWidth)),
      height: Math.max(height, Math.min(minHeight, room?.height ?? minHeight)),
    }
    if (least.width > width || least.height > height) await this._setBounds(least)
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
    return (await windowOf(this._browser)).bounds
  }

  private _setBounds(bounds: Partial<Bounds>): Promise<void> {
    return setBounds(this._browser, bounds)
  }
}
