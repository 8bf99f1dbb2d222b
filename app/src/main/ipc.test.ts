/*
 * Checks that a handler's outcome arrives as an answer with ok, whether it returns, resolves,
 * throws or rejects, and that a request reaches its handler by name.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { registerIpc, wrap } from './ipc'

test.each([
  ['a value', () => 1, { ok: true, value: 1 }],
  ['nothing', () => {}, { ok: true }],
  ['a value that comes later', async () => 'x', { ok: true, value: 'x' }],
  [
    'an error',
    () => {
      throw new Error('为什么')
    },
    { ok: false, error: { message: '为什么', code: 'error' } },
  ],
  [
    'a file that is missing',
    () => readFileSync('/none'),
    { ok: false, error: { message: expect.stringContaining('/none'), code: 'ENOENT' } },
  ],
  [
    'a late failure that is no error',
    () => Promise.reject('so'),
    { ok: false, error: { message: 'so', code: 'error' } },
  ],
  ['an error without a message', () => Promise.reject(new TypeError()), { ok: false, error: { message: 'TypeError' } }],
])('a handler with %s ends in an answer', async (_what, handler, answer) => {
  // Going through JSON drops keys whose value is undefined. The loose match ignores extra keys, so
  // the TypeError row leaves its code open.
  expect(JSON.parse(JSON.stringify(await wrap(handler)()))).toMatchObject(answer)
})

test('requests keep their arguments; one that nobody knows fails', async () => {
  const { requestNames, answer } = registerIpc({ echo: (...args: unknown[]) => args })
  expect(requestNames).toEqual(['echo'])
  expect(await answer('echo', [1, undefined, 'b'])).toEqual({ ok: true, value: [1, undefined, 'b'] })
  // Plain objects inherit toString, so a lookup that accepted inherited members would wrongly find
  // a handler here.
  expect(await answer('toString', [])).toMatchObject({ ok: false })
})
