/*
 * Checks when fitScreen changes a window meant to be 1440 by 900, by recording the bounds it sends
 * to a faked browser session.
 */
import { expect, test } from 'vitest'
import type { Session } from './connection'
import { fitScreen } from './window-frame'

/** Answers which bounds the window is given on a screen with this much room. */
async function boundsOn(width: number, height: number, given: string[] = []): Promise<object[]> {
  const set: object[] = []
  const session = {
    send: async (method: string, params: { bounds: object }) => {
      if (method === 'Browser.setWindowBounds') set.push(params.bounds)
      // One reply serves every method, so it carries a window id and the screen's free area
      // together.
      return { windowId: 1, result: { value: { left: 0, top: 24, width, height } } }
    },
  } as unknown as Session
  const browser = { page: session, connection: session, pageId: 'page' } as Parameters<typeof fitScreen>[0]
  await fitScreen(browser, { width: 1440, height: 900, arguments: given })
  return set
}

/**
 * The order counts: first the free area's bounds, then maximized.
 */
const filled = (width: number, height: number) => [{ left: 0, top: 24, width, height }, { windowState: 'maximized' }]

// One short side is enough: 1536 has room for 1440, but 816 is less than 900. Headless, even 800
// by 600 changes nothing.
test.each([
  ['a large screen', 1920, 1040, [], []],
  ['a window that just fits', 1440, 900, [], []],
  ['a full-HD laptop at 125 %', 1536, 816, [], filled(1536, 816)],
  ['a narrow screen that stands upright', 1080, 1880, [], filled(1080, 1880)],
  ['no screen at all', 800, 600, ['--headless'], []],
])('fitScreen: %s', async (_what, width, height, given, expected) => {
  expect(await boundsOn(width, height, given)).toEqual(expected)
})
