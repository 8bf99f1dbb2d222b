/*
 * Checks that wording and folder names follow the stubbed language, and that the date follows the
 * stubbed time zone.
 */
import { mkdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { scratchDir } from '../../test/support/scratch'
import { folderIn, today } from './user-language'

afterEach(() => void vi.unstubAllEnvs())

// The other language's folder is taken only where it exists and the own one doesn't.
test.each([
  ['en', [], 'Output'],
  ['en', ['输出'], '输出'],
  ['en', ['输出', 'Output'], 'Output'],
  ['zh', [], '输出'],
  ['zh', ['Output'], 'Output'],
])('a folder that exists stays in use: %s, %j', (lang, present, used) => {
  const parent = scratchDir()
  for (const name of present) mkdirSync(join(parent, name))
  vi.stubEnv('QUOR_VANE_LANG', lang)
  expect(basename(folderIn(parent, '输出', 'Output'))).toBe(used)
})

test.each([
  ['en', 'Today is Wednesday, 30 December 2026.'],
  ['zh', '今天是2026年12月30日星期三。'],
])('models hear the day by the user’s clock: %s', (lang, told) => {
  // 17:00 UTC on the 29th is 01:00 on the 30th in Shanghai.
  vi.stubEnv('QUOR_VANE_LANG', lang)
  vi.stubEnv('TZ', 'Asia/Shanghai')
  expect(today(new Date('2026-12-29T17:00:00Z'))).toBe(told)
})
