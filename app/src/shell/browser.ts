/** Starts the machine's browser as one plain window without tabs or address bar, and holds its private pipe. */
import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync, realpathSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { killTree, treesEnded } from '../system/process-trees'
import { waitAtMost } from '../system/util'
import { hinderingPolicy } from './browser-policy'
import { type BrowserOptions, switchesFor } from './browser-switches'
import { Connection, type Session } from './connection'
import { findBrowsers } from './find-browser'
import { browserOn, profileLock } from './profile-use'

export interface Browser {
  connection: Connection
  page: Session
  pageId: string
  /** Settles when the browser's process has ended, and tells how. */
  ended: Promise<string>
  close(): Promise<void>
}

/** A machine that is busy or waking up may need minutes, and would need them again for another try. */
const START_MS = 300_000
const END_MS = 3000
const ATTEMPTS = 10

interface AttachedTarget {
  sessionId: string
  waitingForDebugger: boolean
  targetInfo: { targetId: string; canAccessOpener: boolean }
}

/** What company policy keeps from being driven, with the policy's name. The next window doesn't try it again. */
const hindered = new Map<string, string>()

export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  const installed = findBrowsers()
  // One and the same may lie at several places.
  const real = installed.map(program => realpathSync(program))
  const programs = installed.filter((_program, index) => real.indexOf(real[index]!) === index)
  for (const program of programs) {
    const browser = hindered.has(program) ? undefined : await startOne(program, options)
    if (browser) return browser
  }
  const policies = programs.map(program => `${program} (${hindered.get(program)})`).join('\n')
  throw new Error(
    options.language === 'en'
      ? `Company policy keeps the browser from showing the window. Please ask your administrator to allow it, or install another browser (Microsoft Edge, Google Chrome or Chromium).\n\n${policies}`
      : `公司策略不允许用浏览器显示本软件的界面。请联系管理员放行下列策略，或者安装另一款浏览器（Microsoft Edge、Google Chrome 或 Chromium）。\n\n${policies}`,
  )
}

/** Answers nothing when company policy keeps this browser from being driven. */
async function startOne(program: string, options: BrowserOptions): Promise<Browser | undefined> {
  mkdirSync(options.profileDir, { recursive: true })
  await endPredecessor(options.profileDir)
  for (let attempt = 1; ; attempt++) {
    const opened = await open(program, options)
    if ('browser' in opened) return opened.browser
    if (opened.policy) {
      hindered.set(program, opened.policy)
      // Another browser may refuse a profile that isn't its own.
      await rm(options.profileDir, { recursive: true, force: true, maxRetries: 5 }).catch(() => {})
      return undefined
    }
    // A browser that is just ending takes the new window in and goes with it.
    if (attempt === ATTEMPTS || !opened.hasEnded) {
      const failure =
        options.language === 'en' ? `The browser opened no window (${program}): ` : `浏览器没有打开窗口（${program}）：`
      throw new Error(failure + opened.said.trim().slice(-500))
    }
    await wait(300)
  }
}

/** Answers the browser, or what it said, when it has ended without a window, or gives none for minutes or by policy. */
async function open(
  program: string,
  options: BrowserOptions,
): Promise<{ browser: Browser } | { said: string; hasEnded: boolean; policy?: string }> {
  const child = spawn(program, switchesFor(options), {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    env: { ...process.env, LANGUAGE: options.language === 'en' ? 'en_US' : 'zh_CN' },
    // A group of its own, so that Ctrl+C in a terminal reaches only us, and we close it in order.
    detached: process.platform !== 'win32',
  })
  let said = ''
  child.stderr?.on('data', (chunk: Buffer) => {
    said = (said + chunk).slice(-4000)
  })
  const ended = new Promise<string>(resolve => {
    child.once('exit', (code, signal) => resolve(signal ?? `code ${code}`))
    child.once('error', error => {
      said = error.message
      resolve(said)
    })
  })
  const connection = new Connection(child.stdio[3] as Writable, child.stdio[4] as Readable)
  const watching = new AbortController()
  const target = await Promise.race([
    firstPage(connection),
    ended.then(() => undefined),
    wait(START_MS, undefined, { ref: false }),
    hinderingPolicy({ program, connection, output: child.stderr as Readable, signal: watching.signal }),
  ])
  watching.abort()
  if (typeof target === 'string') {
    killTree(child.pid)
    await Promise.all([ended, treesEnded()])
    return { said, hasEnded: true, policy: target }
  }
  if (!target) {
    const hasEnded = child.exitCode !== null || child.signalCode !== null || child.pid === undefined
    killTree(child.pid)
    return { said, hasEnded }
  }
  const page = connection.session(target.sessionId)
  if (target.waitingForDebugger) page.tell('Runtime.runIfWaitingForDebugger')
  const { targetId: pageId } = target.targetInfo
  return { browser: { connection, page, pageId, ended, close: () => close(child, connection, ended) } }
}

/**
 * The first page is our window. Any other is a window or tab that the page, a link or a key opened: it is closed before
 * it loads anything.
 */
function firstPage(connection: Connection): Promise<AttachedTarget> {
  return new Promise(resolve => {
    let found = false
    // Closing takes a moment, in which a request would get out. The browser is asked to refuse it: it outlives the window.
    const unwanted = new Set<string>()
    connection.on<{ requestId: string; frameId: string }>('Fetch.requestPaused', ({ requestId, frameId }) => {
      if (unwanted.has(frameId)) connection.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      else connection.tell('Fetch.continueRequest', { requestId })
    })
    connection.tell('Fetch.enable', { patterns: [{ urlPattern: 'http*', resourceType: 'Document' }] })

    connection.on<AttachedTarget>('Target.attachedToTarget', target => {
      if (!found) {
        found = true
        resolve(target)
        return
      }
      unwanted.add(target.targetInfo.targetId)
      connection.tell('Target.closeTarget', { targetId: target.targetInfo.targetId })
      // Our page waits for a window that it can reach; left on hold, that one would hold our page too.
      if (target.targetInfo.canAccessOpener) connection.tell('Runtime.runIfWaitingForDebugger', {}, target.sessionId)
    })
    connection.tell('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    })
  })
}

async function close(child: ChildProcess, connection: Connection, ended: Promise<unknown>): Promise<void> {
  connection.tell('Browser.close')
  await waitAtMost(END_MS, ended)
  killTree(child.pid)
  await Promise.all([ended, treesEnded()])
}

/**
 * A browser ends by itself when its application is killed, but that takes a moment, and its lock stays when it is killed
 * too. Nobody else uses this profile, so what is left of the last one may go.
 */
async function endPredecessor(profileDir: string): Promise<void> {
  for (const end = performance.now() + END_MS; browserOn(profileDir) && performance.now() < end; ) await wait(20)
  const pid = browserOn(profileDir)
  if (pid) killTree(pid)
  rmSync(profileLock(profileDir), { force: true })
}
