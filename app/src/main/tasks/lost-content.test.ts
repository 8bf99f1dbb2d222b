import { expect, test } from 'vitest'
import { lossIn } from './lost-content'

const TEXT = '第一条 总则\n第二条 三十日内付款\n第三条 保密\n附则'

test.each([
  ['a clause that says something else', TEXT.replace('三十', '六十'), '', 'little'],
  ['another clause', `${TEXT}\n第四条 违约`, '', 'nothing'],
  ['one clause alone', '第二条 六十日内付款', '', 'more'],
  ['one clause less', TEXT.replace('第三条 保密\n', ''), '', 'more'],
  ['one clause less, as the user wants it', TEXT.replace('第三条 保密\n', ''), '删除第三条', 'little'],
  ['one clause alone, though the user wants another gone', '第二条 六十日内付款', '删除第三条', 'more'],
  ['another text', '甲\n乙\n丙\n丁', '', 'more'],
  ['one of two lines that are the same', TEXT.replace('附则', '附则\n附则'), '', 'nothing'],
])('a version with %s', (_what, now, wish, loss) => {
  expect(lossIn(TEXT, now, wish)).toBe(loss)
})

test('a line that stood there twice and stands there once is gone', () => {
  expect(lossIn(`${TEXT}\n附则`, TEXT, '')).toBe('more')
})
