/** What the window costs: its start beside the same browser's on an empty page, the way to the main process, memory. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { openWindow } from '../../src/shell'
import { Connection } from '../../src/shell/connection'
import { findBrowser } from '../../src/shell/find-browser'
import { connect, type RunningApplication } from '../support/running-application'
import { benchApplication } from './application'
import { type Figure, median } from './figures'

/**
 * Odd, so that the median is a start that really took place.
 */
const STARTS = 9
const REQUESTS = 2000
const EVENTS = 200_000
/** The start has ended by then, its timers included. */
const UNTIL_REST_MS = 12_000

export async function measureDesktop(): Promise<Figure[]> {
  await using application = await benchApplication()
  const bare: number[] = []
  const ours: number[] = []
  // The first start, on an empty folder, is not counted. It also has to end before `startOf`
  // spawns a process of its own on the same folder.
  await application.stop()
  for (let start = 0; start < STARTS; start++) {
    // In turns, so that whatever else the machine does weighs on both.
    bare.push(await startOfBareBrowser(join(application.folder, 'bare')))
    ours.push(await startOf(application))
  }
  await application.start()
  const [bareStart, ourStart] = [median(bare), median(ours)]
  const roundTrip = await roundTripOf(application)
  await wait(UNTIL_REST_MS)
  // Read before the events are pushed, though those run in a window of this process and not in the
  // application's.
  const memory = residentMemory(application.pid)
  return [
    { what: 'the browser alone, until an empty page is loaded', value: bareStart, unit: 'ms' },
    { what: 'start, until the page has its data', value: ourStart, unit: 'ms' },
    { what: 'as a multiple of the browser alone', value: ourStart / bareStart, unit: '×', atMost: 1.3 },
    { what: 'round trip of a request', value: roundTrip, unit: 'ms', atMost: 1.2 },
    {
      what: 'events pushed to the page',
      value: await eventsPerSecond(application.folder),
      unit: 'a second',
      atLeast: 50_000,
    },
    { what: 'main process at rest', value: memory, unit: 'MB', atMost: 100 },
  ]
}

/** Both starts end at a moment that the page itself has noted, and nobody watches them until they are long over. */
const UNWATCHED_MS = 2500

/**
 * Gives the milliseconds from spawning the process to the page's own `usable` mark. Connecting to
 * the browser comes later and does not count.
 */
async function startOf(application: RunningApplication): Promise<number> {
  const portFile = join(application.userDataDir, 'browser', 'DevToolsActivePort')
  // That of the last start would lead nowhere.
  rmSync(portFile, { force: true })
  const begin = Date.now()
  const child = application.spawn()
  // Waits at least once, and again for the same time as long as the browser has not written its
  // port.
  do await wait(UNWATCHED_MS)
  while (!existsSync(portFile))
  const browser = await connect(portFile)
  const page = browser.contexts()[0]!.pages()[0]!
  await page.waitForFunction(() => performance.getEntriesByName('usable').length > 0)
  // Runs in the page. `timeOrigin` is in milliseconds since the epoch, as `Date.now()` is, so the
  // two clocks can be subtracted: a page begun 300 ms after `begin` with the mark at 450 ms gives
  // 750.
  const usable = () => performance.timeOrigin + performance.getEntriesByName('usable')[0]!.startTime
  const end = await page.evaluate(usable)
  child.kill('SIGTERM')
  // The next start needs the folder free, so this process has to be gone first.
  await once(child, 'exit')
  return end - begin
}

/**
 * The counterpart of `startOf`, with the same unwatched wait and the same kind of clock, but
 * ending at the load event of an empty page.
 */
async function startOfBareBrowser(profile: string): Promise<number> {
  const begin = Date.now()
  const browser = spawn(
    findBrowser(),
    [
      '--headless',
      '--remote-debugging-pipe',
      '--no-first-run',
      `--user-data-dir=${profile}`,
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      'data:text/html,<title>Empty</title>',
    ],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] },
  )
  // Registered at once, so that the exit cannot pass unnoticed before it is awaited at the end.
  const ended = new Promise(resolve => browser.once('exit', resolve))
  // With `--remote-debugging-pipe` the browser reads commands from descriptor 3 and writes its
  // answers to descriptor 4.
  const connection = new Connection(browser.stdio[3] as Writable, browser.stdio[4] as Readable)
  const session = await new Promise<string>(resolve => {
    // The handler stands before the command that causes the event. The filter lets only pages
    // through, so the first session reported is that of the page.
    connection.on<{ sessionId: string }>('Target.attachedToTarget', ({ sessionId }) => resolve(sessionId))
    const filter = [{ type: 'page' }]
    connection.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter })
  })
  const page = connection.session(session)
  await wait(UNWATCHED_MS)
  // `loadEventEnd` stays 0 until the load event is over, so asking without the wait above could
  // give a time before the load.
  const { result } = await page.send<{ result: { value: number } }>('Runtime.evaluate', {
    expression: 'performance.timeOrigin + performance.getEntriesByType("navigation")[0].loadEventEnd',
  })
  connection.tell('Browser.close')
  await ended
  return result.value - begin
}

async function roundTripOf({ page }: RunningApplication): Promise<number> {
  // The loop and its clock both run in the page, one request after the other, so the way between
  // the test and the page is not part of any time.
  const times = await page.evaluate(async count => {
    const { quorAPI } = window as unknown as { quorAPI: { editionGet(): Promise<unknown> } }
    const taken: number[] = []
    for (let request = 0; request < count; request++) {
      const start = performance.now()
      await quorAPI.editionGet()
      taken.push(performance.now() - start)
    }
    return taken
  }, REQUESTS)
  return median(times)
}

/** Pushed by this process, to a page that only counts. */
async function eventsPerSecond(folder: string): Promise<number> {
  const page = join(folder, 'count.html')
  writeFileSync(
    page,
    `<!doctype html><script>
      let count = 0
      quorAPI.on('event', ({ index }) => { if (index !== count++) throw new Error('out of order') })
      quorAPI.on('end', () => quorAPI.counted(count))
    </script>`,
  )
  const loaded = Promise.withResolvers<void>()
  const counted = Promise.withResolvers<number>()
  const nothing = () => {}
  const window = await openWindow({
    title: 'Bench',
    language: 'zh',
    userDataDir: join(folder, 'events'),
    arguments: ['--headless'],
    width: 1100,
    height: 700,
    minWidth: 1100,
    minHeight: 700,
    page,
    requestNames: ['counted'],
    // The page's only request: its count ends the wait below.
    answer: async (_name, [count]) => {
      counted.resolve(Number(count))
      return { ok: true, value: null }
    },
    onLeave: nothing,
    onLoaded: loaded.resolve,
    onUnresponsive: nothing,
    onResponsive: nothing,
    onClosed: nothing,
  })
  await loaded.promise
  const begin = performance.now()
  // Pushed in one synchronous run without waiting for the page, so the figure shows how fast a
  // backlog is worked off.
  for (let index = 0; index < EVENTS; index++) window.push('event', { index, text: '一段正在生成的文字' })
  // Sent last, so that the page reports its count after the events before it.
  window.push('end', {})
  const count = await counted.promise
  const seconds = (performance.now() - begin) / 1000
  await window.close()
  // Based on what the page counted, not on what was sent: 200,000 events in 2 seconds are 100,000
  // a second.
  return count / seconds
}

function residentMemory(pid: number): number {
  // Linux gives this value in kB, so 102,400 becomes 100. Without a match the result is NaN, which
  // `isMet` counts as missed.
  const [, kilobytes] = /VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8')) ?? []
  return Number(kilobytes) / 1024
}
