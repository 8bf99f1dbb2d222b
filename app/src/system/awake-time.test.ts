import { expect, onTestFinished, test, vi } from 'vitest'
import { awakeBegin, awakeMs, watchSleep } from './awake-time'

const MINUTE = 60_000

test('a night that the machine has slept through counts for nothing', () => {
  vi.useFakeTimers()
  const end = watchSleep()
  onTestFinished(() => {
    end()
    vi.useRealTimers()
  })
  const begin = Date.now()
  vi.advanceTimersByTime(8 * MINUTE)
  // Timers stand still while a machine sleeps, and its clock goes on.
  vi.setSystemTime(Date.now() + 540 * MINUTE)
  vi.advanceTimersByTime(2 * MINUTE)
  expect(Math.round(awakeMs(begin) / MINUTE)).toBe(10)
  expect(Math.round((Date.now() - awakeBegin(begin)) / MINUTE)).toBe(10)
  // What began after the sleep isn't shortened by it.
  expect(awakeMs(Date.now() - MINUTE)).toBe(MINUTE)
})
