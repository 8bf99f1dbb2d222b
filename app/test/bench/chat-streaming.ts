/**
 * How the window feels while tasks write: frames and typing in the whole application, with a chat of 100,000 characters
 * on screen. Every task streams 200 pieces a second.
 */
import type { Page } from 'playwright-core'
import { startModelServer } from '../support/model-server'
import { benchApplication, connectModel } from './application'
import type { Figure } from './figures'
import { typeAndWatch } from './frames'

export const SHOWN_CHARACTERS = 100_000
export const EVERY_MS = 5
const LINE = '项目经理须具有一级注册建造师证书，并且近五年内至少主持过一项同类工程。\n'

export async function measureChatStreaming(): Promise<Figure[]> {
  const figures = []
  for (const tasks of [1, 8]) figures.push(...(await measure(tasks)))
  return figures
}

async function measure(tasks: number): Promise<Figure[]> {
  await using server = await startModelServer(({ body }) => ({
    pieces: pieces(JSON.stringify(body.messages).includes('长文')),
    everyMs: EVERY_MS,
  }))
  // Otherwise the runner would merge the pieces of such long answers.
  await using application = await benchApplication({ env: { DSH_MAX_STEP_EVENTS: '1000000' } })
  const page = await connectModel(application, server.baseURL)
  await page.click('[data-mode=manual]')
  for (let task = 1; task < tasks; task++) await send(page, `任务 ${task}`)
  await send(page, '长文')
  return await figuresWhileTyping(page, `${tasks} ${tasks === 1 ? 'task writes' : 'tasks write'}`)
}

/** Once the long text is on screen. */
export async function figuresWhileTyping(page: Page, writing: string): Promise<Figure[]> {
  await page.waitForFunction(
    most => (document.querySelector('.message.assistant .said')?.textContent ?? '').length > most,
    SHOWN_CHARACTERS,
  )
  const figure = await typeAndWatch(page, '#chat-input')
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
}

/** The long text begins with a few large pieces, and then grows as slowly as the others. */
export function* pieces(isLong: boolean) {
  const line = LINE.repeat(Math.ceil(1000 / LINE.length))
  if (isLong) for (let length = 0; length < SHOWN_CHARACTERS; length += line.length) yield line
  for (let place = 0; ; place = (place + 3) % LINE.length) yield LINE.slice(place, place + 3)
}

export async function send(page: Page, request: string): Promise<void> {
  await page.fill('#chat-input', request)
  await page.press('#chat-input', 'Enter')
}
