/*
 * Runs the queue against a fake robot that enforces its limits and records what it takes, refuses
 * and loses. Fake timers let minutes of waiting pass at once, and since the robot reads
 * Date.now(), its count of posts follows the same clock as the queue. The last test needs neither,
 * as it only cuts texts.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { FinalRefusal, piecesOf, RobotQueue } from './robot-queue'

afterEach(() => void vi.useRealTimers())

/** Takes 20 posts in any minute and 2048 bytes each, as WeCom does. */
function strictRobot() {
  // Refused posts are counted too, since the time is noted before anything is checked.
  const times: number[] = []
  const taken: string[] = []
  const refused: string[] = []
  const lost: unknown[] = []
  const post = async (text: string) => {
    times.push(Date.now())
    const isTooOften = times.filter(time => time > Date.now() - 60_000).length > 20
    if (isTooOften || Buffer.byteLength(text) > 2048 || text === 'once' || text === 'never') refused.push(text)
    if (text === 'never') throw new FinalRefusal(text)
    // 'once' throws at its first refusal. At the second attempt it is listed twice, so nothing is
    // thrown and it is taken.
    if (refused.at(-1) === text && refused.filter(other => other === text).length === 1) throw new Error('45009')
    taken.push(text)
  }
  const limits = { maxBytes: 2048, maxPosts: 18, minGapMs: 0 }
  return { taken, refused, lost, queue: new RobotQueue(limits, post, error => lost.push(error)) }
}

test('a burst arrives whole and in order, without one refusal', async () => {
  vi.useFakeTimers()
  const { queue, taken, refused } = strictRobot()
  // From index 34 on a text exceeds one post: 34 × 20 characters of 3 bytes are 2040, and the 13
  // bytes before them make 2053. So the burst tests cutting as well as joining.
  const texts = Array.from({ length: 78 }, (_, index) => `第 ${index} 条：${'写'.repeat(index * 20)}`)
  for (const text of texts) queue.add(text)
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  expect(refused).toEqual([])
  // The queue puts '\n\n' between joined messages; no text here has a line break, so removing them
  // restores the input exactly.
  expect(taken.join('').replace(/\n\n/g, '') === texts.join('')).toBe(true)
})

test('an answer comes within seconds, however much was told before', async () => {
  vi.useFakeTimers()
  const { queue, taken, refused } = strictRobot()
  for (let index = 0; index < 60; index++) {
    queue.add(`消息${index}。`)
    await vi.advanceTimersByTimeAsync(2000)
    if (index % 10 === 0) {
      // While sparing, the queue leaves 61,000 / 9 ≈ 6778 ms between posts, which fits into these
      // 6 seconds and the 2 before.
      await vi.advanceTimersByTimeAsync(6000)
      expect(taken.join('')).toContain(`消息${index}。`)
    }
  }
  expect(refused).toEqual([])
})

test('a refused message is sent again before the next; one that stays refused is given up at once', async () => {
  vi.useFakeTimers()
  const { queue, taken, lost } = strictRobot()
  for (const text of ['once', 'never', 'last']) queue.add(text)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(taken).toEqual(['once', 'last'])
  expect(lost).toEqual([new FinalRefusal('never')])
})

// Limits are in bytes, of which these Chinese characters take 3 and an emoji 4. So 7 bytes hold
// two characters, and 5 bytes one emoji, whose two UTF-16 units stay together.
test.each([
  ['一行\n二行\n三行', 15, ['一行\n二行', '三行']],
  ['没有换行的长句', 7, ['没有', '换行', '的长', '句']],
  ['😀😀', 5, ['😀', '😀']],
])('"%s" in pieces of %i bytes', (text, bytes, pieces) => {
  expect(piecesOf(text, bytes)).toEqual(pieces)
})
