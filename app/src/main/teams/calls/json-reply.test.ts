/*
 * Gives extractJsonObject whole model replies and compares the object that it picks, or null. The
 * rows fix what wins: a real fenced block over the prose, then the last object that can be read,
 * while braces inside strings count for nothing.
 */
import { expect, test } from 'vitest'
import { extractJsonObject } from './json-reply'

test.each([
  ['a fenced block comes before the prose around it', '先说 {"a":0}\n```JSON\n{"a":1}\n```\n再说 {"a":2}', { a: 1 }],
  ['a fence inside a string is no block', '{"doc":"```js\\nf() {}\\n```"} 完', { doc: '```js\nf() {}\n```' }],
  ['of two objects the last', '{"a":1} 更正：{"a":2}', { a: 2 }],
  ['the first when the last is broken', '{"a":1} {"a":}', { a: 1 }],
  ['the last of a list', '[{"a":1},{"a":2}]', { a: 2 }],
  ['a stray closing brace', '好的} {"a":{"b":"}\\"{"}}', { a: { b: '}"{' } }],
  ['braces only inside a string', '"{}"', null],
  ['an inner object of one that breaks off', '{"a":{"b":1},"c":"未完', null],
  ['nothing', '', null],
])('%s', (_what, reply, object) => {
  expect(extractJsonObject(reply)).toEqual(object)
})
