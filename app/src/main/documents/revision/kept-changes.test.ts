import { expect, test } from 'vitest'
import { keepsChanges } from './kept-changes'

const BASE = '第一条 货物为钢筋。\n第二条 收到发票后三十日内付款。\n第三条 双方保守秘密。\n第四条 争议提交仲裁。'
const THEIRS = `${BASE.replace('三十日', '四十五日').replace('\n第四条 争议提交仲裁。', '')}\n第五条 本合同一式两份。`

test.each<[string, string, string, boolean]>([
  ['a change elsewhere', THEIRS.replace('钢筋', '水泥'), '货物改成水泥', true],
  ['another clause that goes', THEIRS.replace('第三条 双方保守秘密。\n', ''), '删除第三条', true],
  ['a change at the same place', THEIRS.replace('四十五', '六十'), '付款期限改成六十日', true],
  ['a change of the same clause', THEIRS.replace('付款', '汇款'), '付款改成汇款', true],
  ['their clause that goes, as was asked', THEIRS.split('\n第五条')[0]!, '删除第五条', true],
  ['their clause that goes unasked', THEIRS.split('\n第五条')[0]!, '货物改成水泥', false],
  ['an older text', BASE.replace('钢筋', '水泥'), '货物改成水泥', false],
  ['their place as it was', THEIRS.replace('四十五', '三十'), '货物改成水泥', false],
  ['a clause that they have removed', `${THEIRS}\n第四条 争议提交仲裁。`, '货物改成水泥', false],
])('what a colleague has changed, after %s', (_what, now, wish, kept) => {
  expect(keepsChanges(BASE, THEIRS, now, wish)).toBe(kept)
})

test('where nobody knows what they have changed, all that they have left counts', () => {
  expect(keepsChanges('', THEIRS, THEIRS.replace('钢筋', '水泥'), '')).toBe(true)
  expect(keepsChanges('', THEIRS, BASE, '')).toBe(false)
})
