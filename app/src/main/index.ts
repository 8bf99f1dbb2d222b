/** The entry of the main process: from the start, through the services, to the window and the end. */
import { enableCompileCache } from 'node:module'
import { join } from 'node:path'
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises'
import { claimInstance, createSecretProtector, openExternal, openPath } from '../shell'
import type { AppWindow, EmptyWindow, MessageBox, WindowOptions } from '../shell/contract'
import type { Emit } from '../system/common'
import { closedToOthers, resolveAppPath, resolveUserDataDir } from '../system/folders'
import { registerIpc } from '../system/ipc'
import { createLog } from '../system/log'
import { tellFailedImports } from './application/agent-imports'
import { setupAppMenu } from './application/application-menu'
import { LastingWindow } from './application/lasting-window'
import { listLeftovers } from './application/leftovers'
import { beginWindow, createWindow } from './application/main-window'
import { runQuitSteps } from './application/quit'
import { questionsAtStart, settleRecords, tellClosedRecords } from './application/records-at-start'
import { mayEnd } from './application/running-work'
import { enterScope } from './application/scope'
import { showStartFailure } from './application/start-failure'
import { askAlone, focusStartWindow } from './application/start-window'
import {
  runStartupWork,
  scheduleBackendStart,
  scheduleHousekeeping,
  scheduleKnowledgeBases,
  wantsBackend,
} from './application/startup-work'
import { askToMakeRoom } from './application/unsaved-tasks'
import { migrateUserDataDir } from './application/userdata-migrate'
import type { Services } from './services'

/** A step that never comes to its end doesn't keep the process alive either. */
const LONGEST_QUIT_MS = 20_000

const userDataDir = closedToOthers(resolveUserDataDir())
const log = createLog(userDataDir)
// Code that is loaded from here on is kept in its compiled form, which shortens the next start.
enableCompileCache(join(userDataDir, 'compile-cache'))

let mainWindow: LastingWindow | undefined
let emptyWindow: Promise<EmptyWindow> | undefined
let core: typeof import('./core') | undefined
let services: Services | undefined
let backendStart: NodeJS.Timeout | undefined
let quitting = false
let leaving = false
/** What the start is doing, for the line about its failure. */
let step = 'start'

/** What is pushed while there is no window is dropped. */
const emit: Emit = (event, payload) => mainWindow?.current?.push(event, payload)

const traceOf = (error: unknown): string => (error instanceof Error ? error.stack || error.message : String(error))

process.on('uncaughtException', error => log(`[main] uncaughtException: ${traceOf(error)}`))
process.on('unhandledRejection', reason => log(`[main] unhandledRejection: ${traceOf(reason ?? '')}`))
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quit)

log(`[main] module loaded, app path=${resolveAppPath()}, userData=${userDataDir}`)
start().catch(async error => {
  log(`[main] ${step} FAILED: ${traceOf(error)}`)
  const code = await showStartFailure(error, userDataDir, emptyWindow)
  // This also frees the data folder for the next start.
  process.exit(code)
})

async function start(): Promise<void> {
  if (!(await claimInstance(userDataDir, comeToFront))) {
    log('[main] already running on this data folder; its window comes to the front')
    process.exit(0)
  }
  emptyWindow = beginWindow(userDataDir)
  await nextTurn()
  migrateUserDataDir(log)

  step = 'open records'
  const { ask, close } = questionsAtStart(userDataDir, emptyWindow, log)
  if (!(await settleRecords({ userDataDir, protector: createSecretProtector(), log, ask }))) process.exit(0)
  if (await close()) emptyWindow = beginWindow(userDataDir)

  step = 'init services'
  log('[main] init services start')
  const built = await initServices()
  services = built.services
  log('[main] init services done')
  scheduleHousekeeping(services, log)

  step = 'createWindow'
  mainWindow = new LastingWindow({
    open: options => openApplicationWindow({ ...options, ...built.requests }),
    ask: box => askAlone(userDataDir, box),
    onClosed: leave,
    quit,
    log,
  })
  const window = await mainWindow.open(emptyWindow)
  void tellClosedRecords(window, services.closedRecords)
  void tellFailedImports(window, built.failedImports)
  if (built.autoStart) backendStart = scheduleBackendStart(services, log)
}

/** For a user who starts the application once more. Answers false when it is about to end. */
async function comeToFront(): Promise<boolean> {
  for (let attempt = 1; !quitting && attempt <= 100; attempt++) {
    try {
      // What is asked after the window was closed, or before there is one, has a window of its own.
      await (focusStartWindow() ?? mainWindow?.show())
      break
    } catch {
      // It is just being closed, and in a moment it is known what follows from that.
      await wait(50)
    }
  }
  return !quitting
}

async function openApplicationWindow(
  options: Pick<WindowOptions, 'empty' | 'onClosed' | 'requestNames' | 'answer'>,
): Promise<AppWindow> {
  const page = join(__dirname, '../renderer/index.html')
  const window = await createWindow({ page, userDataDir, log, ...options })
  setupAppMenu({ window, emit, log, leftovers: async () => (services ? listLeftovers(services) : []) })
  log('[main] window created')
  return window
}

/** Also answers whether the agent backend is to start by itself. */
async function initServices() {
  const loaded: typeof import('./core') = require(join(__dirname, 'core.js'))
  core = loaded
  const { createRequests, createServices, watchSleep } = loaded
  const services = createServices({ userDataDir, log, emit, secretProtector: createSecretProtector })
  await services.skills.findSilence()
  watchSleep(() => services.teams.showWorking())
  runStartupWork(services, log, emit)
  const requests = registerIpc(
    createRequests(services, { getWin: () => mainWindow?.current, openExternal, openPath, leave }),
    () => services.skills.findSilence(),
  )
  scheduleKnowledgeBases(services, log)
  const failedImports = enterScope(services, log)
  return { services, requests, failedImports, autoStart: wantsBackend(services, log) }
}

/** The user wants to end the application, or has closed its window already. */
async function leave(): Promise<void> {
  if (quitting || leaving) return
  leaving = true
  const window = mainWindow?.current
  // Nobody would see the small window of one that was never shown.
  const canAsk = window || !process.argv.includes('--headless')
  const ask = (box: MessageBox) => (window ? window.messageBox(box) : askAlone(userDataDir, box))
  const ends = !services || !canAsk || (await mayEnd(services, ask, log))
  leaving = false
  if (ends) return quit()
  if (!window) await mainWindow?.show()
}

async function quit(): Promise<void> {
  if (quitting) return
  quitting = true
  // Nothing new is started from here on, neither by the timer nor by a user who still sees the window.
  clearTimeout(backendStart)
  const windowClosed = mainWindow?.current
    ?.close()
    .catch(error => log(`[main] closing the window failed: ${error.message}`))
  if (services && !services.run.flushSave()) {
    await windowClosed
    await askToMakeRoom(services.run, box => askAlone(userDataDir, box), log)
  }
  const end = core?.leaveProcess ?? (() => process.exit(0))
  setTimeout(end, LONGEST_QUIT_MS)
  if (core && services) await runQuitSteps(core.quitSteps(services), log)
  await windowClosed
  await end()
}
