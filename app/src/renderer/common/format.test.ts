/*
 * Checks how time stamps and model names read. The expected brackets are the Chinese ones, so the
 * interface language must not be English here.
 */
import { expect, test } from 'vitest'
import { fmtDate, fmtTime } from '../../drawing/times'
import '../i18n'
import { displayModelLabel, displayModelName } from './format'

test('times are local, padded, and empty without a time stamp', () => {
  // Built from local parts, with month 0 for January, so the test holds in any time zone.
  const time = new Date(2026, 0, 3, 4, 5, 6).getTime()
  expect(fmtTime(time)).toBe('04:05:06')
  expect(fmtDate(time)).toBe('2026-01-03 04:05:06')
  expect([fmtTime(0), fmtDate(undefined)]).toEqual(['', ''])
})

test.each([
  ['no connection', null, ''],
  ['a name that says the model', { name: '主力 glm-4.7', model: 'glm-4.7' }, '主力 glm-4.7'],
  ['a name that spells it differently', { name: 'GLM 4.7', model: 'glm-4.7' }, 'GLM 4.7（glm-4.7）'],
  ['a name of its own', { name: '主力', model: 'glm-4.7' }, '主力（glm-4.7）'],
  ['no name', { name: '', model: 'glm-4.7' }, 'glm-4.7'],
])('displayModelName: %s', (_what, connection, shown) => {
  expect(displayModelName(connection)).toBe(shown)
})

// A label whose name already ends with the model loses the second mention; one without brackets
// passes through.
test.each([
  ['GLM 编码套餐（glm-4.7）（glm-4.7）', 'GLM 编码套餐（glm-4.7）'],
  ['主力（glm-4.7）', '主力（glm-4.7）'],
  ['默认模型', '默认模型'],
])('displayModelLabel: %s', (label, shown) => {
  expect(displayModelLabel(label)).toBe(shown)
})
