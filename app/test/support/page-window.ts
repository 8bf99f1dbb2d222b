/**
 * The page in a real browser, with the real services behind it on a temporary data folder. Single requests can be
 * answered by the test instead, for answers that are late, odd or never come:
 *
 *   const { page, services, toast } = await openPage({ answers: { taskList: () => [] } })
 *
 * What the page shows is read with `expect.poll` and nothing else: it is drawn and painted some time after a press. Only
 * what goes by itself is read at once (`toasts.ts`).
 *
 * This is the cheap way to a page: the tests of a file share one browser, and each gets a fresh page and data folder.
 * So keep a dialog's tests in one file, and take `startApplication` only for what needs the shell or a restart.
 * A test file that imports either of them is run among the browser tests, a few at a time.
 */

import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, onTestFinished, vi } from 'vitest'
import { createRequests } from '../../src/main/requests'
import type { Services } from '../../src/main/services'
import type { EventName, PushedEvents } from '../../src/shared/events'
import { UNUSED_FEATURES } from '../../src/shell/browser-switches'
import { findBrowser } from '../../src/shell/find-browser'
import { registerIpc } from '../../src/system/ipc'
import { bareServices } from './bare-services'
import { PATIENCE_MS } from './patience.mts'
import { scratchDir } from './scratch'

const ROOT = join(import.meta.dirname, '../../..')

// biome-ignore lint/suspicious/noExplicitAny: stands for any request
type Answers = Record<string, (...args: any[]) => unknown>

interface Options {
  answers?: Answers
  lang?: 'zh' | 'en'
  edition?: 'full' | 'client'
  /** Brings the data folder into a state before the page starts. */
  prepare?: (services: Services) => void
  /** What the services push reaches the page. */
  live?: boolean
  size?: { width: number; height: number }
}

export interface PageWindow {
  page: Page
  services: Services
  /** A folder for the test's own files. */
  folder: string
  /** Every request that the page has sent. */
  asked: { name: string; args: unknown[] }[]
  push<Name extends EventName>(event: Name, payload: PushedEvents[Name]): Promise<void>
  /** The text of the toast that shows now, once there is one. */
  toast(): Promise<string>
}

let browser: Promise<Browser> | undefined
afterAll(async () => (await browser)?.close())

function startBrowser(): Promise<Browser> {
  return chromium.launch({
    executablePath: findBrowser(),
    args: ['--disable-gpu', `--disable-features=${UNUSED_FEATURES}`],
  })
}

export async function openPage(options: Options = {}): Promise<PageWindow> {
  browser ??= startBrowser()
  const folder = scratchDir()
  vi.stubEnv('HOME', folder)
  vi.stubEnv('DSH_HOME', join(folder, 'dsh'))
  vi.stubEnv('QUOR_VANE_LANG', options.lang ?? 'zh')
  vi.stubEnv('QUOR_VANE_EDITION', options.edition ?? 'full')
  onTestFinished(() => void vi.unstubAllEnvs())

  let isListening = false
  const services = bareServices(join(folder, 'data'), (event, payload) => {
    // The page may be closing.
    if (isListening) push(event, payload).catch(() => {})
  })
  options.prepare?.(services)
  const desktop = {
    getWin: () => undefined,
    leave: async () => {},
    openExternal: async () => {},
    openPath: async () => '',
  }
  const noBackend = () => {
    throw new Error('没有后台')
  }
  const { answer, requestNames } = registerIpc({
    ...createRequests(services, desktop),
    backendStart: noBackend,
    ...options.answers,
  })

  const context = await (await browser).newContext({ viewport: options.size ?? { width: 1100, height: 700 } })
  onTestFinished(() => context.close())
  context.setDefaultTimeout(PATIENCE_MS)
  const page = await context.newPage()
  const asked: PageWindow['asked'] = []
  await page.exposeFunction('ask', (name: string, args: unknown[]) => {
    asked.push({ name, args })
    return answer(name, args)
  })
  await page.addInitScript(installBridge, requestNames)
  await page.goto(pathToFileURL(join(ROOT, 'build/renderer/index.html')).href)

  isListening = options.live ?? false
  const push: PageWindow['push'] = (event, payload) =>
    page.evaluate(detail => void window.dispatchEvent(new CustomEvent('pushed', { detail })), { event, payload })

  return {
    page,
    services,
    folder,
    asked,
    push,
    toast: () => page.locator('.toast').last().innerText(),
  }
}

/** Runs in the page, before its scripts. */
function installBridge(names: string[]): void {
  const ask = (window as unknown as { ask: (name: string, args: unknown[]) => Promise<unknown> }).ask
  const on = (wanted: string, handler: (payload: unknown) => void) => {
    const listener = (event: Event) => {
      const { detail } = event as CustomEvent<{ event: string; payload: unknown }>
      if (detail.event === wanted) handler(detail.payload)
    }
    window.addEventListener('pushed', listener)
    return () => window.removeEventListener('pushed', listener)
  }
  const requests = names.map(name => [name, (...args: unknown[]) => ask(name, args)])
  Object.assign(globalThis, { quorAPI: { ...Object.fromEntries(requests), on } })
}
