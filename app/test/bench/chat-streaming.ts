/**
 * How the window feels while tasks write: frames and typing with a long chat on screen, in the whole application. Every
 * task streams 200 pieces a second.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { startModelServer } from '../support/model-server'
import { RunningApplication } from '../support/running-application'

export interface ChatFigures {
  tasks: number
  /** In the chat on screen, when the measurement ended. */
  characters: number
  framesPerSecond: number
  /** In milliseconds, like what follows. */
  longestFrame: number
  /** From pressing a key until its letter is painted. */
  longestKeyWait: number
}

const SHOWN_CHARACTERS = 100_000
const KEYS = 60
const EVERY_MS = 5
const LINE = '项目经理须具有一级注册建造师证书，并且近五年内至少主持过一项同类工程。\n'

export async function measureChatStreaming(): Promise<ChatFigures[]> {
  const figures = []
  for (const tasks of [1, 8]) figures.push(await measure(tasks))
  return figures
}

async function measure(tasks: number): Promise<ChatFigures> {
  const server = await startModelServer(({ body }) => ({
    pieces: pieces(JSON.stringify(body.messages).includes('长文')),
    everyMs: EVERY_MS,
  }))
  const folder = mkdtempSync(join(tmpdir(), 'oltrane-bench-'))
  const application = await RunningApplication.start(folder)
  try {
    const { baseURL } = server
    await application.request('modelSave', {
      name: 't',
      provider: 't',
      model: 'm',
      baseURL,
      apiKey: 'k',
      standalone: true,
    })
    const { page } = application
    await page.reload()
    await page.click('[data-mode=manual]')
    for (let task = 1; task < tasks; task++) await send(page, `任务 ${task}`)
    await send(page, '长文')
    const text = page.locator('.message.assistant .said')
    await page.waitForFunction(
      most => (document.querySelector('.message.assistant .said')?.textContent ?? '').length > most,
      SHOWN_CHARACTERS,
    )
    const timings = await watchWhileTyping(page)
    return { tasks, characters: (await text.innerText()).length, ...timings }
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

async function watchWhileTyping(page: Page) {
  await page.evaluate(() => {
    const seen = { frames: [] as number[], keys: [] as number[] }
    Object.assign(window, { seen })
    const frame = (time: number) => {
      seen.frames.push(time)
      requestAnimationFrame(frame)
    }
    requestAnimationFrame(frame)
    new PerformanceObserver(list => {
      for (const { name, duration } of list.getEntries()) if (name === 'keydown') seen.keys.push(duration)
    }).observe({ type: 'event', durationThreshold: 16 } as PerformanceObserverInit)
  })
  await page.locator('#chat-input').pressSequentially('a'.repeat(KEYS), { delay: 80 })
  const { frames, keys } = await page.evaluate(
    () => (window as unknown as { seen: { frames: number[]; keys: number[] } }).seen,
  )
  const lengths = frames.slice(1).map((time, index) => time - frames[index]!)
  return {
    framesPerSecond: (1000 * lengths.length) / (frames.at(-1)! - frames[0]!),
    longestFrame: Math.max(...lengths),
    longestKeyWait: Math.max(0, ...keys),
  }
}
