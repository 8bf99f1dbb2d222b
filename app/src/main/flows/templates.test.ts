/*
 * Checks how placeholders are filled and how conditions on the filled values are decided. All
 * tables read the one context below and none changes it, so the rows are independent. The first
 * table is for fillTpl; the later ones hand evalCond a left side, an operator and a right side.
 * The last table holds pairs that must be refused instead of compared.
 */
import { expect, test } from 'vitest'
import { evalCond } from './conditions'
import { fillTpl } from './templates'

/**
 * Some names occur twice on purpose. Lookup goes through locals, vars and inputs in turn, so name
 * comes from vars unless inputs is spelt out.
 */
const context = {
  inputs: { name: '输入', only: '甲' },
  vars: {
    name: '变量',
    item: { title: '外' },
    list: [10, { a: 1 }],
    nil: null,
    none: [],
    sum: 0.1 + 0.2,
    pair: [1, 250],
    late: true,
    map: { a: 1 },
  },
  locals: { item: 'text', index: 2 },
  last: { n: 3 },
}

// In the row with item.title, the round's item is the text "text", which has no title, so the
// search goes on to vars and finds 外; the length, 4, is the text's own. Inherited names such as
// constructor give nothing, and empty braces stay as they are.
test.each([
  ['{{ list }}', [10, { a: 1 }]],
  [' {{list[1]}}{{nil}}', ' {"a":1}null'],
  ['{{nil}}', null],
  ['{{name}}/{{inputs.name}}/{{only}}', '变量/输入/甲'],
  ['{{item.title}} {{item.length}}', '外 4'],
  ['{{last.n}}', 3],
  ['{{constructor}}{{map.toString}}{{}}', '{{}}'],
])('%s is filled', (template, value) => expect(fillTpl(template, context)).toEqual(value))

test('a long run of blanks after two braces is no hard work', () => {
  // The braces are never closed, so nothing matches and the text must come back unchanged.
  const text = `{{${' '.repeat(100_000)}`
  const start = performance.now()
  expect(fillTpl(text, context)).toBe(text)
  expect(performance.now() - start).toBeLessThan(1000)
})

// Texts are compared by what they mean: "1,250.00-" is minus 1250 and so less than "-900元", and
// 1.5万 is 15000. The 18-digit numbers differ in the last digit only, which ordinary floating-point
// numbers could not tell apart. 12/01/2026 against 12/02/2026 can be decided because day first and
// month first give the same order.
test.each([
  ['9', '<', '10', true],
  ['85％', '==', '85.0', true],
  ['0B11', '==', '3', false],
  ['abc', '<', 'abd', true],
  ['110101199003071234', '==', '110101199003071235', false],
  ['110101199003071234', '<', '110101199003071235', true],
  ['7,919.01', '>', '￥900.00', true],
  ['1,250.00-', '<', '-900元', true],
  ['12E3', '==', '12000', false],
  ['1,250', '==', '12,50', false],
  ['{{sum}}', '==', '0.30', true],
  ['9007199254740993.01', '>', '9007199254740993', true],
  ['{{pair}}', '==', '1250', false],
  ['100分', '>=', '60分', true],
  ['100分', '>=', '60', true],
  ['45天', '>', '5天', true],
  ['45天', '>', '5', true],
  ['1.5万', '>', '8000元', true],
  ['—', '<', '20', true],
  ['38.5℃', '>', '37.3', true],
  ['18%', '<', '15%', false],
  ['9:35', '>', '9点半', true],
  ['2026-10', '>', '2026-9', true],
  ['3月15日', '>', '3月2日', true],
  ['2025年', '<', '2026-03-01', true],
  ['2026年', '>', '2025', true],
  ['长期', '<', '2026-01-01', false],
  ['B', '<', 'C', true],
  ['{{late}}', '==', '是', true],
  ['{{late}}', '==', 'True', true],
  ['{{late}}', '!=', '0', true],
  ['{{late}}', '==', '已完成', false],
  ['8:55', '<', '09:30', true],
  ['2025/3/9', '<', '2025年12月1日', true],
  ['2025年3月9日', '==', '2025-03-09', true],
  ['2025-03-09 15:20', '<=', '2025/3/9', true],
  ['2025-03-09 15:20', '<', '2025-03-09T16:00:00', true],
  ['20250309', '<', '2025-3-10', true],
  ['2025-02-30', '==', '2025-2-30', false],
  ['10 January 2027', '<', '3 January 2027', false],
  ['Jan. 12, 2027', '<', 'Feb 3, 2027', true],
  ['2026-12-12', '<', 'Monday, 4th January 2027', true],
  ['December 12', '<', 'December 3', false],
  ['3 January 2027 at 5:30 pm', '>', '3 January 2027, 9 a.m.', true],
  ['9:30 am', '<', '12:15 pm', true],
  ['12 pm', '<', '3 pm', true],
  ['March 2027', '<', 'April 2027', true],
  ['Sat, 12 Dec 2026', '<', 'Fri, 1 Jan 2027', true],
  ['12/31/2026', '<', '3 January 2027', true],
  ['12/01/2026', '<', '12/02/2026', true],
  ['$1,250.00', '>', 'USD 1,000', true],
  ['$1.2 million', '>', '1,000,000 dollars', true],
  ['£5k', '>', '1000', true],
  ['45 days', '>', '30', true],
  ['Mark 3', '<', 'Mark 4', true],
  ['**Approved.**', '==', 'Approved', true],
  ['Rejected', 'truthy', '', false],
  ['**合格**。', '==', '合格', true],
  ['「不合格」', '!=', '合格', true],
  ['1.50', 'contains', '50', true],
  ['{{list}}', 'contains', '1', false],
  ['{{list}}', '>', '1', true],
  ['{{list}}', '<', '2', false],
  ['{{none}}', '>', '0', false],
  ['{"total":1,"rows":[{"id":7}]}', '==', '1', true],
  ['{{map}}', 'notContains', 'a', false],
  [' No ', 'isEmpty', '', true],
  ['继续', 'unknown', '', false],
  ['{{map}}', 'truthy', '', true],
  ['❌ 不合格。', 'truthy', '', false],
  ['不合格', 'notEmpty', '', true],
  ['不合格品清单', 'truthy', '', true],
])('%s %s %s', (left, op, right, holds) => expect(evalCond({ left, op, right }, context)).toBe(holds))

// Either the units differ or a date can be read in two ways: 03/01/2026 is 3 January or 1 March,
// and 2026-02-01 lies between them, so each reading gives another answer.
test.each([
  ['四十五分', '60'],
  ['2小时', '90'],
  ['60', '抱歉'],
  ['2小时', '90分钟'],
  ['5GB', '500MB'],
  ['03/01/2026', '2026-02-01'],
  ['12/01/2026', '03/02/2026'],
  ['2027/4/1', '05/03/2027'],
  ['2 hours', '90 minutes'],
  ['45 days', '1 year'],
  ['45天', '1年'],
  ['0.18', '15%'],
])('nobody can tell whether %s is more than %s', (left, right) => {
  // The message is checked as well, so an error of some other kind does not count as a refusal.
  expect(() => evalCond({ left, op: '>=', right }, context)).toThrow(/没法和.*比大小/)
})
