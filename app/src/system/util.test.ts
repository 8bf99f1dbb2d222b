/*
 * Pins the edge cases of the shared helpers: cuts inside a character, rounding, and values that
 * must stay untouched.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../test/support/scratch'
import { clamp, escapeRegExp, estimateTokens, iconOf, pastedValues, readTextFileSafe, truncate } from './util'

test('a large file gives its beginning, a missing one its error', () => {
  const path = join(scratchDir(), 'a.txt')
  writeFileSync(path, `${'中'.repeat(3)}abc`)
  expect(readTextFileSafe(path)).toBe('中中中abc')
  // Each 中 takes three bytes in UTF-8, so the fourth byte is a lone beginning and decodes to the
  // replacement sign.
  expect(readTextFileSafe(path, 4)).toBe('中\uFFFD')
  writeFileSync(path, Buffer.alloc(5 * 1024 * 1024, 'a'))
  expect(readTextFileSafe(path)).toHaveLength(4 * 1024 * 1024)
  expect(() => readTextFileSafe(`${path}.none`)).toThrow('ENOENT')
})

// The sum is rounded up once, at the end: "中文, hello" gives 2 / 1.5 + 7 / 4, about 3.08, so 4.
test.each([
  ['', 0],
  [null, 0],
  ['中文', 2],
  ['hello', 2],
  ['中文, hello', 4],
  ['，。', 2],
])('estimateTokens(%j) is %d', (text, tokens) => {
  expect(estimateTokens(text)).toBe(tokens)
})

test('texts are cut and escaped', () => {
  expect(truncate('a'.repeat(201))).toBe(`${'a'.repeat(200)}…`)
  expect(truncate('a'.repeat(200))).toBe('a'.repeat(200))
  // Four units end in the middle of the laptop's surrogate pair; that half is dropped and the
  // joiner stays.
  expect(iconOf(' 👩‍💻 ')).toBe('👩\u200D')
  const text = '.*+?^$ {}()|[]\\'
  expect(new RegExp(`^${escapeRegExp(text)}$`).test(text)).toBe(true)
  expect(clamp(2.5, 0, 10, 1)).toBe(3)
  expect(clamp(Number.POSITIVE_INFINITY, 0, 10, 1)).toBe(1)
})

test('a path that Windows has copied loses its quotes, and nothing else does', () => {
  const others = { quoted: '"好"', two: '"C:\\a" 和 "C:\\b"', count: 3 }
  expect(pastedValues({ path: ' "C:\\报名 表.csv"', ...others })).toEqual({ path: 'C:\\报名 表.csv', ...others })
})
