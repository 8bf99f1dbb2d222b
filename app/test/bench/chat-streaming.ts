/**
 * How the window feels while tasks write: frames and typing in the whole application, with a chat of 100,000 characters
 * on screen. Every task streams 200 pieces a second.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { startModelServer } from '../support/model-server'
import { RunningApplication } from '../support/running-application'
import { type Figure, median } from './figures'

const SHOWN_CHARACTERS = 100_000
/** The middle one counts, because whatever else the machine does disturbs some of them. */
const SPELLS = 5
const KEYS = 25
const EVERY_MS = 5
const LINE = '项目经理须具有一级注册建造师证书，并且近五年内至少主持过一项同类工程。\n'

export async function measureChatStreaming(): Promise<Figure[]> {
  const figures = []
  for (const tasks of [1, 8]) figures.push(...(await measure(tasks)))
  return figures
}

async function measure(tasks: number): Promise<Figure[]> {
  const server = await startModelServer(({ body }) => ({
    pieces: pieces(JSON.stringify(body.messages).includes('长文')),
    everyMs: EVERY_MS,
  }))
  const folder = mkdtempSync(join(tmpdir(), 'oltrane-bench-'))
  // Otherwise the runner would merge the pieces of such long answers.
  const application = await RunningApplication.start(folder, { env: { DSH_MAX_STEP_EVENTS: '1000000' } })
  try {
    const { baseURL } = server
    const connection = { name: 't', provider: 't', model: 'm', baseURL, apiKey: 'k', standalone: true }
    await application.request('modelSave', connection)
    const { page } = application
    await page.reload()
    await page.click('[data-mode=manual]')
    for (let task = 1; task < tasks; task++) await send(page, `任务 ${task}`)
    await send(page, '长文')
    await page.waitForFunction(
      most => (document.querySelector('.message.assistant .said')?.textContent ?? '').length > most,
      SHOWN_CHARACTERS,
    )
    await watchFrames(page)
    const spells: Spell[] = []
    while (spells.length < SPELLS) spells.push(await typeAWhile(page))
    const figure = (name: keyof Spell) => median(spells.map(spell => spell[name]))
    const writing = `${tasks} ${tasks === 1 ? 'task writes' : 'tasks write'}`
    return [
      { what: `frames while ${writing}`, value: figure('framesPerSecond'), unit: 'a second' },
      { what: `longest frame while ${writing}`, value: figure('longestFrame'), unit: 'ms', atMost: 50 },
      {
        what: `longest wait for a typed letter while ${writing}`,
        value: figure('longestKeyWait'),
        unit: 'ms',
        atMost: 50,
      },
    ]
  } finally {
    await application.stop()
    await server.close()
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
  }
}

/** The long text begins with a few large pieces, and then grows as slowly as the others. */
function* pieces(isLong: boolean) {
  const line = LINE.repeat(Math.ceil(1000 / LINE.length))
  if (isLong) for (let length = 0; length < SHOWN_CHARACTERS; length += line.length) yield line
  for (let place = 0; ; place = (place + 3) % LINE.length) yield LINE.slice(place, place + 3)
}

async function send(page: Page, request: string): Promise<void> {
  await page.fill('#chat-input', request)
  await page.press('#chat-input', 'Enter')
}

interface Spell {
  framesPerSecond: number
  longestFrame: number
  /** From pressing a key until its letter is painted. */
  longestKeyWait: number
}

interface Timings {
  frames: number[]
  keys: number[]
}

async function watchFrames(page: Page): Promise<void> {
  await page.evaluate(() => {
    const timings: Timings = { frames: [], keys: [] }
    Object.assign(window, { timings })
    const noteFrame = (time: number) => {
      timings.frames.push(time)
      requestAnimationFrame(noteFrame)
    }
    requestAnimationFrame(noteFrame)
    new PerformanceObserver(list => {
      for (const { name, duration } of list.getEntries()) if (name === 'keydown') timings.keys.push(duration)
    }).observe({ type: 'event', durationThreshold: 16 } as PerformanceObserverInit)
  })
}

async function typeAWhile(page: Page): Promise<Spell> {
  const take = () =>
    page.evaluate(() => {
      const { frames, keys } = (window as unknown as { timings: Timings }).timings
      return { frames: frames.splice(0), keys: keys.splice(0) }
    })
  await take()
  await page.locator('#chat-input').pressSequentially('a'.repeat(KEYS), { delay: 80 })
  const { frames, keys } = await take()
  const lengths = frames.slice(1).map((time, index) => time - frames[index]!)
  return {
    framesPerSecond: (1000 * lengths.length) / (frames.at(-1)! - frames[0]!),
    longestFrame: Math.max(...lengths),
    longestKeyWait: Math.max(0, ...keys),
  }
}
