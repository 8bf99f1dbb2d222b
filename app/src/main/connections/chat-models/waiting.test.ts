import { expect, test } from 'vitest'
import { startModelServer } from '../../../../test/support/model-server'
import { requestChat } from './chat-request'
import { untilReached } from './waiting'

/** The pauses that are made, and how it ends. */
async function pausesFor(code: string, baseURL: string) {
  const pauses: number[] = []
  const failure = new TypeError('fetch failed', { cause: Object.assign(new Error(code), { code }) })
  const ending = await untilReached(
    { baseURL },
    () => Promise.reject(failure),
    async pause => pauses.push(pause),
  ).catch(({ message }) => message)
  return { pauses, ending, minutes: pauses.reduce((sum, pause) => sum + pause, 0) / 60_000 }
}

test('a lost network is waited for longer each time, over some minutes; a wrong certificate or address isn’t', async () => {
  await using server = await startModelServer(['答'])
  const { baseURL } = server
  await requestChat(
    { baseURL, apiKey: 'k', model: 'm' },
    { messages: [] },
    { attempt: () => AbortSignal.timeout(20_000) },
  )
  const { pauses, ending, minutes } = await pausesFor('ENOTFOUND', baseURL)
  expect(pauses).toEqual(pauses.toSorted((one, other) => one - other))
  expect(minutes).toBeCloseTo(5.3, 1)
  expect(ending).toMatch(/^多次重试仍连不上模型接口：ENOTFOUND\n（提示：/)
  expect(await pausesFor('CERT_HAS_EXPIRED', baseURL)).toMatchObject({ pauses: [], ending: 'fetch failed' })
  expect((await pausesFor('ENOTFOUND', 'https://api.mistyped.example/v1')).minutes).toBeCloseTo(0.6, 1)
})
