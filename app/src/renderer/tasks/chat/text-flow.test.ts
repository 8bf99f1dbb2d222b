import { expect, test, vi } from 'vitest'
import { textFlow } from './text-flow'

const FRAME = 16

/** What each frame shows of a text that grows by so many characters every so many milliseconds, and then ends. */
function shownLengths(characters: number, every: number, bursts: number): number[] {
  vi.useFakeTimers()
  vi.stubGlobal('document', { hidden: false })
  const flow = textFlow(0)
  const seen: number[] = []
  let text = ''
  for (let time = 0; time < bursts * every + 400; time += FRAME) {
    vi.advanceTimersByTime(FRAME)
    const isGrowing = time < bursts * every
    if (isGrowing) text = '字'.repeat(characters * (1 + Math.floor(time / every)))
    seen.push(flow(text, isGrowing))
  }
  vi.useRealTimers()
  vi.unstubAllGlobals()
  return seen
}

test.each([
  ['letter by letter', 1, 20],
  ['fast', 50, 20],
  ['in bursts, as the end of a long answer comes', 200, 1000],
])('text that comes %s flows, and is there soon after it has ended', (_what, characters, every) => {
  const seen = shownLengths(characters, every, 6000 / every)
  expect(seen.at(-1)).toBe((characters * 6000) / every)
  // After the first moment each tenth of a second brings its share.
  const share = (characters * 100) / every
  for (let time = 2000; time < 5900; time += 100) {
    const [before = 0, after = 0] = [seen[Math.floor(time / FRAME)], seen[Math.floor((time + 100) / FRAME)]]
    expect(after - before).toBeGreaterThan(share / 3)
    expect(after - before).toBeLessThan(share * 2)
  }
})
