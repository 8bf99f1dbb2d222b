/*
 * Checks how untilReached treats a request that keeps failing, depending on the code in the
 * error's cause. The pause callback only records each length, so the minutes of waiting pass at
 * once.
 */
import { expect, test } from 'vitest'
import { untilReached } from './waiting'

/** The pauses that are made, and how it ends. */
async function pausesFor(code: string) {
  const pauses: number[] = []
  const failure = new TypeError('fetch failed', { cause: Object.assign(new Error(code), { code }) })
  const ending = await untilReached(
    () => Promise.reject(failure),
    async pause => pauses.push(pause),
  ).catch(({ message }) => message)
  return { pauses, ending }
}

test('a lost network is waited for longer each time, over some minutes; a wrong certificate isn’t', async () => {
  const { pauses, ending } = await pausesFor('ENOTFOUND')
  expect(pauses).toEqual(pauses.toSorted((one, other) => one - other))
  // One decimal place means less than 0.05 off, so the pauses must add up to between 315 and 321
  // seconds.
  expect(pauses.reduce((sum, pause) => sum + pause) / 60_000).toBeCloseTo(5.3, 1)
  expect(ending).toMatch(/^多次重试仍连不上模型接口：ENOTFOUND\n（提示：/)
  expect(await pausesFor('CERT_HAS_EXPIRED')).toEqual({ pauses: [], ending: 'fetch failed' })
})
