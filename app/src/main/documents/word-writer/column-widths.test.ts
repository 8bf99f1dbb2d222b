/*
 * Checks columnWidths with tables of one row: the widths add up to the room, and each column
 * listed as short is wider than its text.
 */
import { expect, test } from 'vitest'
import { columnWidths } from './column-widths'

test.each([
  ['16|垃圾治理|全镇清理陈年垃圾堆放点27处，做到日产日清，并由各村保洁员负责|沈建国、陆海燕', 62, [0, 1, 3]],
  ['Pump|Delivered in the second week of January, after the holidays|1,250.00', 50, [0, 2]],
])('what is short in %j stands in one line beside what is long', (row, room, short) => {
  const cells = row.split('|').map(text => [{ text }])
  const widths = columnWidths([cells], room).map(share => share * room)
  expect(widths.reduce((sum, width) => sum + width)).toBeCloseTo(room)
  for (const column of short) {
    const { text } = cells[column]![0]!
    // Characters beyond Latin-1 count as two letters, so 垃圾治理 needs more than 8.
    expect(widths[column]).toBeGreaterThan(text.replace(/[^\0-\xff]/g, '  ').length)
  }
})
