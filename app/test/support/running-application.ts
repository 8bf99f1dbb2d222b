/** The whole application in processes of its own, for tests and measurements; tests begin at `application.ts`. */

import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright-core'
import type { QuorAPI, Requests } from '../../src/main/requests'
import { createSecretProtector } from '../../src/shell'
import { keyFileProtection } from '../../src/shell/secret-protector'
import { SecureStore } from '../../src/system/storage'
import { freePort } from './free-port'
import { PATIENCE_MS } from './patience.mts'

const ROOT = join(import.meta.dirname, '../../..')
const START_MS = 2 * PATIENCE_MS
const END_MS = PATIENCE_MS

export interface ApplicationOptions {
  /** Records that lie in the data folder before the first start, by name. */
  records?: Record<string, object>
  /** Settings that differ from a fresh installation's. The agent backend starts only when `autoStartBackend` is set. */
  settings?: object
  env?: NodeJS.ProcessEnv
  /** The launcher of an installed copy, in place of the checkout. */
  launcher?: string
}

type Opened = { address: string } | { path: string }

export class RunningApplication {
  /** The user's home folder; it holds the agent backend's home and the documents. */
  readonly home: string
  readonly documents: string
  readonly userDataDir: string
  private readonly _openedFile: string
  private _process: ChildProcess | undefined
  private _browser: Browser | undefined
  private _page: Page | undefined

  private constructor(
    folder: string,
    private readonly _env: NodeJS.ProcessEnv,
    private readonly _launcher?: string,
  ) {
    this.home = join(folder, 'home')
    this.documents = join(this.home, 'Documents')
    this.userDataDir = join(folder, 'data')
    this._openedFile = join(folder, 'opened.jsonl')
    mkdirSync(this.documents, { recursive: true })
  }

  /** Starts on folders of its own below the given one. */
  static async start(
    folder: string,
    { records, settings, env, launcher }: ApplicationOptions = {},
  ): Promise<RunningApplication> {
    const application = new RunningApplication(folder, env ?? {}, launcher)
    const backendPort = await freePort()
    application.writeRecords({ settings: { backendPort, autoStartBackend: false, ...settings }, ...records })
    try {
      await application.start()
    } catch (error) {
      await application.kill()
      throw error
    }
    return application
  }

  /** The page in the window; another one after each start. */
  get page(): Page {
    if (!this._page) throw new Error('The application does not run.')
    return this._page
  }

  get pid(): number {
    return this._process?.pid ?? 0
  }

  /** Sends a request as the page's own scripts do. */
  request<Name extends keyof Requests>(name: Name, ...args: Parameters<Requests[Name]>): ReturnType<QuorAPI[Name]> {
    return this.page.evaluate(
      ([wanted, given]) => {
        const { quorAPI } = window as unknown as { quorAPI: Record<string, (...args: unknown[]) => Promise<unknown>> }
        return quorAPI[wanted]!(...given)
      },
      [name, args] as const,
    ) as ReturnType<QuorAPI[Name]>
  }

  /** Starts it again on the same folders. */
  async start(): Promise<void> {
    const portFile = join(this.userDataDir, 'browser', 'DevToolsActivePort')
    rmSync(portFile, { force: true })
    const child = this.spawn()
    this._process = child
    await this._takeWindow(child, portFile)
  }

  /** What is done here ends a window that asked something before the application's own, and `page` is that one's. */
  async nextWindow(answer: () => Promise<unknown>): Promise<void> {
    const portFile = join(this.userDataDir, 'browser', 'DevToolsActivePort')
    rmSync(portFile, { force: true })
    const taken = this._takeWindow(this._process!, portFile)
    // The window may be gone before the press in it returns.
    await answer().catch(error => {
      if (!/has been closed/.test(String(error))) throw error
    })
    await taken
  }

  private async _takeWindow(child: ChildProcess, portFile: string): Promise<void> {
    await Promise.race([
      lineWith(child, '[main] window created'),
      once(child, 'exit').then(([code]) => {
        throw new Error(`The application ended (${code}) before its window was there:\n${this.log()}`)
      }),
      wait(START_MS, undefined, { ref: false }).then(() => {
        throw new Error(`No window after ${START_MS / 1000} s:\n${this.log()}`)
      }),
    ])
    this._browser = await connect(portFile)
    this._page = this._browser.contexts()[0]!.pages()[0]!
    this._page.setDefaultTimeout(PATIENCE_MS)
    await this._page.waitForLoadState()
  }

  /** A process on the same folders, such as a second start. */
  spawn(args: string[] = ['--headless', '--remote-debugging-port=0']): ChildProcess {
    const entry = this._launcher ? [] : [join(ROOT, 'build/main/index.js')]
    return spawn(this._launcher ?? process.execPath, [...entry, ...args], {
      env: {
        ...process.env,
        // A backend or launcher that this machine happens to have is no part of the test.
        ...(process.platform === 'win32' ? {} : { PATH: '/usr/bin:/bin' }),
        HOME: this.home,
        USERPROFILE: this.home,
        APPDATA: join(this.home, 'AppData', 'Roaming'),
        XDG_CONFIG_HOME: undefined,
        XDG_DATA_HOME: undefined,
        DSH_HOME: join(this.home, '.dsh'),
        QUOR_VANE_USER_DATA: this.userDataDir,
        OLTRANE_NOTE_OPENED: this._openedFile,
        ...this._env,
      },
      stdio: ['ignore', 'pipe', 'inherit'],
    })
  }

  /** Ends it as users do, with everything that it saves and stops at its end. Answers the exit code. */
  async stop(): Promise<number | null> {
    const timer = setTimeout(() => void this.kill(), END_MS)
    await this._end('SIGTERM')
    clearTimeout(timer)
    return this._process?.exitCode ?? null
  }

  /** Ends it as a power cut does. */
  async kill(): Promise<void> {
    await this._end('SIGKILL')
  }

  private async _end(signal: 'SIGTERM' | 'SIGKILL'): Promise<void> {
    const child = this._process
    if (!child || child.exitCode !== null || child.signalCode !== null) return
    const exit = once(child, 'exit')
    child.kill(signal)
    await exit
    // The browser goes with it, and only then lets go of its files.
    while (this._browser?.isConnected()) await wait(10)
  }

  /** What would have been opened outside the window by now: web addresses, files and folders. */
  opened(): Opened[] {
    if (!existsSync(this._openedFile)) return []
    const lines = readFileSync(this._openedFile, 'utf8').trim().split('\n')
    return lines.map(line => JSON.parse(line))
  }

  log(): string {
    const file = join(this.userDataDir, 'app.log')
    return existsSync(file) ? readFileSync(file, 'utf8') : ''
  }

  /** Only while it doesn't run. */
  writeRecords(records: Record<string, object>): void {
    const store = new SecureStore(this.userDataDir)
    for (const [name, record] of Object.entries(records)) store.write(this._protector(), name, record)
  }

  readRecord<T>(name: string): T | undefined {
    return new SecureStore(this.userDataDir).read<T | undefined>(this._protector(), name, undefined)
  }

  /** Answers the open file dialog as a user does who pastes the paths, or the place to save to. */
  async choose(...paths: string[]): Promise<void> {
    const dialog = this.page.locator('dialog.browse')
    const name = dialog.locator('.name-field')
    await dialog.waitFor()
    if (await name.isVisible()) {
      await name.fill(paths[0]!)
      await dialog.locator('.accept').click()
      return
    }
    const path = dialog.locator('.path-field')
    await path.fill(paths.map(each => `"${each}"`).join(' '))
    await path.press('Enter')
    if (paths.length > 1 || !statSync(paths[0]!).isDirectory()) return
    await this.page.waitForFunction(([folder]) => {
      const field = document.querySelector('oltrane-shell')?.shadowRoot?.querySelector<HTMLInputElement>('.path-field')
      return field?.value === folder
    }, paths)
    await dialog.locator('.accept').click()
  }

  private _protector() {
    if (process.platform === 'win32') return createSecretProtector()
    return keyFileProtection(join(this.home, '.local', 'share', 'Oltrane', 'protector.key'))
  }
}

/** Connects to the window's browser, which notes its port in this file. */
export async function connect(portFile: string): Promise<Browser> {
  const port = () => readFileSync(portFile, 'utf8').split('\n')[0]
  // The file is there a moment before its text.
  while (!port()) await wait(10)
  return chromium.connectOverCDP(`http://127.0.0.1:${port()}`)
}

async function lineWith(child: ChildProcess, text: string): Promise<void> {
  await new Promise<void>(resolve => {
    createInterface({ input: child.stdout! }).on('line', line => {
      if (line.includes(text)) resolve()
    })
  })
}
