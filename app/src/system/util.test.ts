import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../test/support/scratch'
import { clamp, escapeRegExp, estimateTokens, iconOf, isInside, printedText, readTextFileSafe, truncate } from './util'

test('isInside judges by where links really lead, whether or not the file exists yet', () => {
  const folder = scratchDir()
  const at = (...names: string[]) => join(folder, ...names)
  mkdirSync(at('out', 'sub'), { recursive: true })
  mkdirSync(at('output'))
  writeFileSync(at('out', 'a.txt'), '')
  writeFileSync(at('secret'), '')
  symlinkSync(at('out'), at('way-in'))
  symlinkSync(at('output'), at('out', 'way-out'))
  symlinkSync(at('secret'), at('out', 'secret'))
  symlinkSync('../output/new', at('out', 'to-nothing'))
  symlinkSync('sub/new', at('out', 'to-nothing-inside'))
  symlinkSync('loop', at('out', 'loop'))

  const inside = (target: string, root = at('out')) => isInside(root, target)
  expect(inside(at('out'))).toBe(true)
  expect(inside(at('out', 'a.txt'))).toBe(true)
  expect(inside(at('out', 'new', 'deep', 'b.txt'))).toBe(true)
  expect(inside(at('way-in', 'new.txt'))).toBe(true)
  expect(inside(at('out', 'new.txt'), at('way-in'))).toBe(true)
  expect(inside(at('out', 'to-nothing-inside'))).toBe(true)
  expect(inside(at('later', 'a'), at('later'))).toBe(true)
  expect(inside(at('secret'), '/')).toBe(true)
  expect(inside(at('out', 'loop'))).toBe(true)

  expect(inside(at('output', 'a.txt'))).toBe(false)
  expect(inside(at('out', 'secret'))).toBe(false)
  expect(inside(at('out', 'way-out', 'new.txt'))).toBe(false)
  expect(inside(at('out', 'to-nothing'))).toBe(false)
  expect(inside('')).toBe(false)
  expect(isInside('', folder)).toBe(false)
})

test('a large file gives its beginning, a missing one its error', () => {
  const path = join(scratchDir(), 'a.txt')
  writeFileSync(path, `${'中'.repeat(3)}abc`)
  expect(readTextFileSafe(path)).toBe('中中中abc')
  expect(readTextFileSafe(path, 4)).toBe('中\uFFFD')
  writeFileSync(path, Buffer.alloc(5 * 1024 * 1024, 'a'))
  expect(readTextFileSafe(path)).toHaveLength(4 * 1024 * 1024)
  expect(() => readTextFileSafe(`${path}.none`)).toThrow('ENOENT')
})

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
  expect(iconOf(' 👩‍💻 ')).toBe('👩\u200D')
  const text = '.*+?^$ {}()|[]\\'
  expect(new RegExp(`^${escapeRegExp(text)}$`).test(text)).toBe(true)
  expect(clamp(2.5, 0, 10, 1)).toBe(3)
  expect(clamp(Number.POSITIVE_INFINITY, 0, 10, 1)).toBe(1)
})

test('what a batch file and the programs in it print may be in two encodings', () => {
  const chinese = Buffer.from([0xce, 0xc4, 0xb5, 0xb5, 0x20, 0xd2, 0xbb]) // 文档 一
  const single = Buffer.from([0xd2, 0xbb, 0x0d, 0x0a]) // 一
  const mixed = Buffer.concat([chinese, Buffer.from('\r\n已完成\r\n'), single, Buffer.from('end')])
  expect(printedText(mixed)).toBe('文档 一\r\n已完成\r\n一\r\nend')
  expect(printedText(Buffer.from('已完成').subarray(0, 8), true)).toBe('已完')
})
