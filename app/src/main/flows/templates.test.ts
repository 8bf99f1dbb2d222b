import { expect, test } from 'vitest'
import { evalCond } from './conditions'
import { fillTpl } from './templates'

const context = {
  inputs: { name: '输入', only: '甲' },
  vars: { name: '变量', item: { title: '外' }, list: [10, { a: 1 }], nil: null, map: { a: 1 } },
  locals: { item: 'text', index: 2 },
  last: { n: 3 },
}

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
  const text = `{{${' '.repeat(100_000)}`
  const start = performance.now()
  expect(fillTpl(text, context)).toBe(text)
  expect(performance.now() - start).toBeLessThan(1000)
})

test.each([
  ['9', '<', '10', true],
  ['85％', '==', '85.0', true],
  ['0B11', '==', '3', false],
  ['abc', '<', 'abd', true],
  ['110101199003071234', '==', '110101199003071235', false],
  ['110101199003071234', '<', '110101199003071235', true],
  ['1.50', 'contains', '50', true],
  ['{{list}}', 'contains', '1', false],
  ['{{map}}', 'notContains', 'a', false],
  [' No ', 'isEmpty', '', true],
  ['继续', 'unknown', '', false],
  ['{{map}}', 'truthy', '', true],
])('%s %s %s', (left, op, right, holds) => expect(evalCond({ left, op, right }, context)).toBe(holds))
