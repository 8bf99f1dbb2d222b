/*
 * Runs handlers through `wrap` and requests through `registerIpc`, and compares the answers,
 * failed ones included, with what the page is meant to receive.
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
  // An undefined `value` doesn't survive the way through JSON, so a handler without a result
  // answers `ok` alone.
  expect(JSON.parse(JSON.stringify(await wrap(handler)()))).toMatchObject(answer)
})

test('requests keep their arguments, with a default for what is missing; one that nobody knows fails', async () => {
  const { requestNames, answer } = registerIpc({ echo: (a: unknown, b = {}, c: unknown) => [a, b, c] })
  expect(requestNames).toEqual(['echo'])
  // Null takes the default `{}`, while 0 and the empty text are values and stay.
  expect(await answer('echo', [0, null, ''])).toEqual({ ok: true, value: [0, {}, ''] })
  // Plain objects inherit a `toString`; the Map of handlers doesn't find it.
  expect(await answer('toString', [])).toMatchObject({ ok: false })
})
