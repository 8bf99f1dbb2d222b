/*
 * Checks how amounts are read from text, and that long numbers and escapes survive a round trip
 * through JSON.
 */
import { expect, test } from 'vitest'
import { jsonLike, numberIn, parseExactly, readableJson } from './exact-json'

test.each<[string, number | string | undefined]>([
  ['1250.10', 1250.1],
  [' ￥1,250.10 ', 1250.1],
  ['-￥900元', -900],
  ['人民币 ￥1,250.10 元整', 1250.1],
  ['1,250.00-', -1250],
  ['－１，２００．５０', -1200.5],
  ['\u2212900', -900],
  ['.5', 0.5],
  ['1.2e+21', 1.2e21],
  ['1745678901234567891', '1745678901234567891'],
  ['￥1,234,567,890,123,456.78', '1234567890123456.78'],
  ['1,25', undefined],
  ['12E3', undefined],
  ['--5', undefined],
  ['5-', undefined],
  ['-', undefined],
  ['元', undefined],
  ['', undefined],
  ['三', undefined],
  [`-${' '.repeat(100_000)}x`, undefined],
])('the number in "%.30s"', (text, number) => expect(numberIn(text)).toBe(number))

test('a long number is written again as it stood', () => {
  const text = '{"id": 1745678901234567891, "card":"6222021234567890123", "list":[1745678901234567892 ]}'
  // Only the blanks after the brace go. The card number, which stood in quotes, keeps them, while
  // the id and the list's number come out bare.
  expect(jsonLike(text, parseExactly(text))).toBe(text.replaceAll(/ (?!.*{)/g, ''))
})

test('only JSON is unescaped, and stays JSON', () => {
  // A quote or a line break, once unescaped, would break the JSON, and the doubled backslash
  // begins no escape.
  const json = String.raw`["\u7f16\u0022\\u7F16\ud83d\ude00\u000a"]`
  expect(readableJson(json)).toBe(String.raw`["编\u0022\\u7F16😀\u000a"]`)
  expect(readableJson(String.raw`[\u4e00-\u9fa5]`)).toBe(String.raw`[\u4e00-\u9fa5]`)
})
