/*
 * Checks that printedText settles the encoding line by line.
 */
import { expect, test } from 'vitest'
import { printedText } from './encodings'

test('what a batch file and the programs in it print may be in two encodings', () => {
  const chinese = Buffer.from([0xce, 0xc4, 0xb5, 0xb5, 0x20, 0xd2, 0xbb]) // 文档 一
  // These two bytes are also valid UTF-8, for U+04BB.
  const single = Buffer.from([0xd2, 0xbb, 0x0d, 0x0a]) // 一
  const mixed = Buffer.concat([chinese, Buffer.from('\r\n已完成\r\n'), single, Buffer.from('end')])
  expect(printedText(mixed)).toBe('文档 一\r\n已完成\r\n一\r\nend')
  // Eight of nine bytes: the unfinished character is dropped.
  expect(printedText(Buffer.from('已完成').subarray(0, 8), true)).toBe('已完')
})
