/*
 * Checks how `parseFileBlocks` splits a reply into files and whether it takes the work as
 * finished. Each row of the table gives a reply, the expected blocks as tuples and the expected
 * `isDone`, and one body serves them all.
 */
import { expect, test } from 'vitest'
import { parseFileBlocks } from './file-blocks'

// `isCut` is expected only where the reply stops inside a block: of a and b, the next mark ends a,
// while b runs to the end.
test.each<[string, string, [rel: string, content: string, isCut: boolean][], boolean]>([
  [
    'a whole block and the mark',
    '好的\n###FILE: a.md\n甲\r\n乙\n###END\n已全部完成。',
    [['a.md', '甲\n乙\n', false]],
    true,
  ],
  [
    'quotes, a slash and a fence',
    '###FILE: `/s/a.py`\n\n```python\nx = 1\n```\n###END',
    [['s/a.py', 'x = 1', false]],
    false,
  ],
  ['marks of its own', '**### File： a.md**\n甲\n**### END**\n', [['a.md', '甲\n', false]], false],
  ['a heading like a mark', '###FILE: a.md\n### End\n甲\n###END', [['a.md', '### End\n甲\n', false]], false],
  ['a way out', '###FILE: ../a\nx\n###END\n###FILE: s\\..\\..\\a\nx\n###END', [], false],
  [
    'a block that the next one ends',
    '###FILE: a\n1\n###FILE: b\n2',
    [
      ['a', '1\n', false],
      ['b', '2', true],
    ],
    false,
  ],
  ['the words of the mark in a cut text', '###FILE: a\n- 全部完成', [['a', '- 全部完成', true]], false],
  ['the mark in a whole text', '###FILE: a\n【全部完成】\n###END', [['a', '【全部完成】\n', false]], false],
  ['the mark in the place of the end', '###FILE: a\nx\n【全部完成】', [['a', 'x\n', false]], true],
])('%s', (_what, reply, blocks, isDone) => {
  expect(parseFileBlocks(reply)).toEqual({
    blocks: blocks.map(([rel, content, isCut]) => ({ rel, content, isCut })),
    isDone,
  })
})
