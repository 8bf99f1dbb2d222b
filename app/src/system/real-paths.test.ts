/*
 * Builds one folder with files and links that lead in, out, to nothing and in a circle, then asks
 * `isInside` about each kind. Links are followed first, and only then are the resulting paths
 * compared as texts.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../test/support/scratch'
import { isInside } from './real-paths'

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
  // A relative link counts from the folder that it lies in, so this one leads to `output/new`,
  // outside, although nothing is there.
  symlinkSync('../output/new', at('out', 'to-nothing'))
  symlinkSync('sub/new', at('out', 'to-nothing-inside'))
  // It is followed until the allowed number of links is used up, and then counts as lying where it
  // stands.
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

  // `output` begins with the text `out`; only the separator added to the root tells them apart.
  expect(inside(at('output', 'a.txt'))).toBe(false)
  expect(inside(at('out', 'secret'))).toBe(false)
  expect(inside(at('out', 'way-out', 'new.txt'))).toBe(false)
  expect(inside(at('out', 'to-nothing'))).toBe(false)
  // An empty path would otherwise resolve to the working folder.
  expect(inside('')).toBe(false)
  expect(isInside('', folder)).toBe(false)
})
