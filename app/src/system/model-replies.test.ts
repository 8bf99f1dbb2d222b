/*
 * Gives replies as models write them to the readers of `./model-replies` and compares what they
 * find: whole objects, objects that break off, arguments of a call, other values, places in a list
 * and readable words. Tables of replies and results cover the known habits of models. Beyond them,
 * one test makes thousands of values from a fixed seed and looks for each in prose, and another
 * feeds long runs of one piece and limits the processor's time.
 */
import { expect, test } from 'vitest'
import { inWords, itemAtPlace, readArguments, readObject, readPieces, readValue, textsIn } from './model-replies'

/**
 * Written out in the template literals below, the backticks would end them.
 */
const FENCE = '```'

// Null stands for a reply in which no object counts. In the row with a forgotten bracket, `]` ends
// the open object together with its list, so `d` belongs to the outermost one.
test.each([
  ['plain', '{"a":1}', { a: 1 }],
  ['in prose', '好的，计划如下：{"a":1}。请确认 {大括号}', { a: 1 }],
  ['fenced, between other objects', `先说 {"a":0}\n${FENCE}JSON\n{"a":1}\n${FENCE}\n再说 {"a":2}`, { a: 1 }],
  ['with fences in its texts', `{"doc":"${FENCE}js\\nf() {}\\n${FENCE}"} 完`, { doc: `${FENCE}js\nf() {}\n${FENCE}` }],
  [
    'fenced, with fences and raw line breaks in its texts',
    `${FENCE}json\n{"doc":"# 一\n${FENCE}js\nf({a: 1})\n${FENCE}\n完","b":2}\n${FENCE}`,
    { doc: `# 一\n${FENCE}js\nf({a: 1})\n${FENCE}\n完`, b: 2 },
  ],
  ['in an open fence', `${FENCE}json\n{"a":1}`, { a: 1 }],
  ['behind code', `${FENCE}python\nprint({"x": 1})\n${FENCE}\n${FENCE}json\n{"a":1}\n${FENCE}`, { a: 1 }],
  ['in a fence of another name', `${FENCE}javascript\n{"a":1}\n${FENCE}`, { a: 1 }],
  ['after thoughts', '<think>也许 {"a":0}？</think>\n{"a":1}', { a: 1 }],
  ['after thoughts that the template has opened', '也许 {"a":0}？\n</think>\n\n{"a":1}', { a: 1 }],
  ['with a tag of thoughts in a text', '{"a":"用 </think> 结束"}', { a: '用 </think> 结束' }],
  ['with a forgotten comma in a line', '{"a":"x" "b":"y"}', { a: 'x', b: 'y' }],
  ['with a trailing comma', '{"a":[1,2,],}', { a: [1, 2] }],
  [
    'with forgotten commas',
    '{"a":"x"\n"b":[{"c":"y"}\n{"c":"z"}]\n"d":1}',
    { a: 'x', b: [{ c: 'y' }, { c: 'z' }], d: 1 },
  ],
  [
    'with an unescaped quote',
    '{"a":"他说"好"，然后走了","b":"见"附录A""}',
    { a: '他说"好"，然后走了', b: '见"附录A"' },
  ],
  ['with unescaped quotes in a list', '{"a":["点"确定"","再点"取消"即可"]}', { a: ['点"确定"', '再点"取消"即可'] }],
  ['with unescaped code', '{"code":"f(){ return {"x": "y"} }","b":1}', { code: 'f(){ return {"x": "y"} }', b: 1 }],
  ['with raw line breaks and tabs', '{"a":"一\n\t二\r\n三"}', { a: '一\n\t二\r\n三' }],
  ['with comments', '{ // 说明\n"a": 1, /* 二 */ "b": "http://x" // 完\n}', { a: 1, b: 'http://x' }],
  ['with full-width punctuation', '{“a”：“甲，乙”，"b"："丙"，"c"：[1，2]}', { a: '甲，乙', b: '丙', c: [1, 2] }],
  ['as Python writes it', "{'a': 'it\\'s', 'b': True, 'c': None}", { a: "it's", b: true, c: null }],
  ['as JavaScript writes it', '{a: 1, b: `x\n"y"`, c: 约30分钟}', { a: 1, b: 'x\n"y"', c: '约30分钟' }],
  ['with a path that isn’t escaped', '{"a":"D:\\项目\\方案.docx"}', { a: 'D:\\项目\\方案.docx' }],
  ['with a forgotten bracket', '{"a":[{"b":1,"c":2],"d":3}', { a: [{ b: 1, c: 2 }], d: 3 }],
  ['with the last bracket forgotten in a fence', `${FENCE}json\n{"a":[{"b":1}]\n${FENCE}\n完`, { a: [{ b: 1 }] }],
  ['in the braces of a template', '{{"a":1}}', { a: 1 }],
  ['with a bracket too many', '{"a":[{"b":1}}],"d":3}', { a: [{ b: 1 }], d: 3 }],
  ['with a stray bracket before it', '好的} {"a":{"b":"}\\"{"}}', { a: { b: '}"{' } }],
  [
    'with long numbers',
    '好：{"id":110101199003074518,"b":[12345678901234567890],"c":1.5}',
    { id: '110101199003074518', b: ['12345678901234567890'], c: 1.5 },
  ],
  ['with a name that every object has', '{"__proto__":{"a":1},}', JSON.parse('{"__proto__":{"a":1}}')],
  ['the last that can be read', '{"a":1} {"a":}', { a: 1 }],
  ['an example of the form doesn’t count', '形如 {"a": ...}：{"a":1}', { a: 1 }],
  ['braces only inside a string', '"{}"', null],
  ['code', 'run({ ok: true })', null],
  ['prose', '没有 [1] 结果', null],
  ['thoughts without an answer', '<think>也许 {"a":0}', null],
  ['nothing', '', null],
])('an object is found: %s', (_what, reply, object) => {
  // `cut` must be null as well: neither a complete object nor a reply without one may pass for an
  // answer that broke off.
  expect(readObject(reply, 'last')).toEqual({ object, cut: null })
})

test('of several objects the reader says which counts', () => {
  // The same objects stand once in prose and once in a list, and the choice must not depend on
  // that.
  for (const reply of ['{"a":1} 更正：{"a":2}，例如 {"b":3}', '[{"a":1},{"a":2},{"b":3}]']) {
    // Two objects have an `a`, and the later one wins, as a correction should.
    expect(readObject(reply, ({ a }) => a !== undefined).object).toEqual({ a: 2 })
    // When the reader accepts none, the first object is the answer, not null.
    expect(readObject(reply, () => false).object).toEqual({ a: 1 })
    expect(readObject(reply, 'last').object).toEqual({ b: 3 })
  }
})

// A number that touches the end is dropped, since 12 might have become 123. An unfinished item of
// a list goes as a whole: `b: 3` was complete, but its object wasn't.
test.each([
  ['in a text', '{"a":1,"b":"未完', { a: 1 }],
  ['in a text with quotes', '{"a":1,"b":"他说"好"，还', { a: 1 }],
  ['in a number', '{"a":1,"b":12', { a: 1 }],
  ['in a name', '{"a":1,"b', { a: 1 }],
  ['behind a name', '{"a":1,"b":', { a: 1 }],
  ['in an item of a list', '```json\n{"a":[{"b":1,"c":2},{"b":3,', { a: [{ b: 1, c: 2 }] }],
  ['before its end', '{"a":{"b":1}', { a: { b: 1 } }],
  ['a list in its first item', '[{"a":1', {}],
  ['by leaving out items', '{"a":[1,2,...]}', { a: [1, 2] }],
  ['a correction', '{"a":1} 更正：{"a":2,"b":', { a: 2 }],
])('an object that breaks off is known as one: %s', (_what, reply, cut) => {
  // The part comes back under `cut` only, so that a caller who looks at `object` can't take it for
  // the whole.
  expect(readObject(reply, 'last')).toEqual({ object: null, cut })
})

// 12345678901234567890 lies above 2^53, where a number can't hold every integer, so its digits
// come back as a text. 42 is valid JSON but no object.
test.each([
  ['valid', '{"path":"a","n":12345678901234567890}', { path: 'a', n: '12345678901234567890' }],
  [
    'with raw line breaks and quotes',
    '{"path":"a","content":"一\n"二"\n","append":true}',
    { path: 'a', content: '一\n"二"\n', append: true },
  ],
  ['as a text', '"{\\"path\\":\\"a\\"}"', { path: 'a' }],
  ['a number', '42', null],
])('the arguments of a call are read: %s', (_what, text, object) => {
  expect(readArguments(text)).toEqual({ object, cut: null })
})

test('of arguments that break off, a text counts as far as it has come', () => {
  expect(readArguments('{"path":"a","content":"第一章\\n第二\\u4e')).toEqual({
    object: null,
    cut: { path: 'a', content: '第一章\n第二' },
  })
})

// Objects on lines of their own form a list, but with a correction between them the last one
// counts. Numbered references in prose are no lists.
test.each([
  ['```json\n[1,2]\n```', [1, 2]],
  ['结论：{"ok":true}。', { ok: true }],
  ['{"a":1}\n{"a":2}', [{ a: 1 }, { a: 2 }]],
  ['{"a":1} 更正：{"a":2}', { a: 2 }],
  ['```\ntrue\n```', true],
  ['没有', undefined],
  ['[1] 甲\n[2] 乙', undefined],
])('the reply %j says %j', (reply, value) => {
  expect(readValue(reply)?.value).toEqual(value)
})

// Places count from 1, so of two items 0 and 3 mean none.
test.each([
  [2, '乙'],
  ['步骤1', '甲'],
  ['第二步', '乙'],
  ['a2', '乙'],
  ['0', undefined],
  ['3', undefined],
  ['丙1', undefined],
])('the place %j means %s', (said, item) => expect(itemAtPlace(['甲', '乙'], said)).toBe(item))

/** Anything that a text may hold, with what is special to JSON in it as often as not. */
function anyValue(random: () => number, depth = 0): unknown {
  // The index stays inside the list because `random` stays below 1.
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!
  const text = () =>
    Array.from({ length: random() * 8 }, () => pick([...'"\\{}[],:，：\n/ a甲“”\'1', '//', '```', '",'])).join('')
  const many = <Item>(make: () => Item) => Array.from({ length: random() * 4 }, make)
  // Below the fourth level only plain values are made, which ends the recursion.
  const kind = depth > 3 ? 0 : random()
  if (kind > 0.7) return many(() => anyValue(random, depth + 1))
  if (kind > 0.4) return Object.fromEntries(many(() => [text(), anyValue(random, depth + 1)]))
  return pick([text, text, () => random() * 1000, () => -3, () => true, () => null])()
}

test('valid JSON in prose is read exactly, whatever its texts hold, and a part of it is never taken for the whole', () => {
  // The fixed seed gives the same values in each run, so a failure can be repeated.
  let seed = 1
  const random = () => {
    // The product stays below 2^53 and is therefore exact. The modulus is prime, so the seed never
    // becomes 0, where it would stick.
    seed = (seed * 48_271) % 2_147_483_647
    return seed / 2_147_483_647
  }
  for (let count = 0; count < 3000; count++) {
    const value = { a: anyValue(random), b: 1 }
    // The indent goes through 0, 1 and 2, so that both one line and many are read.
    const text = JSON.stringify(value, null, count % 3)
    expect(readPieces(`结果：${text}\n完`), text).toMatchObject([{ value, isCut: false }])
    // Between 1 and `text.length - 1` characters are kept, so at least the last brace is missing.
    const part = text.trimEnd().slice(0, 1 + Math.floor(random() * (text.length - 1)))
    expect(readObject(part, 'last').object, part).toBeNull()
  }
})

test.each(['{"a":', '[', '{"', '"', '{"a" ', '{"a":"', '"//', '/*', '{"a":1 x', ' ', '{a', '```{', '\\', '"}', '",'])(
  'a long run of %j takes no long time',
  piece => {
    // The processor's time, which doesn't pass while others are working.
    const start = process.cpuUsage()
    // Each run has up to 300,000 characters and stands alone, inside a text and inside an object.
    // Work that grew with the square of the length would show here.
    for (const before of ['', '{"a":"', '好 {"a":1 ']) readPieces(before + piece.repeat(300_000 / piece.length))
    // `cpuUsage` counts microseconds; the limit is five seconds for the three runs together.
    expect(process.cpuUsage(start).user / 1_000_000).toBeLessThan(5)
  },
)

// Empty members are left out, but 0 is a value and stays. An object with a single member loses the
// name, also inside another: `b: { c: 5 }` reads `b：5`.
test.each([
  ['a text', ' 甲 ', '甲', ['甲']],
  ['a number', 0, '0', ['0']],
  ['nothing', null, '', []],
  ['a list', ['甲', '', 2], '甲\n2', ['甲', '2']],
  ['an object', { 名称: '甲', 数量: 2, 备注: '' }, '名称：甲；数量：2', ['名称：甲；数量：2']],
  ['an object with one member', { question: '哪一版？' }, '哪一版？', ['哪一版？']],
  [
    'a list of objects',
    [
      { a: 1, b: [2, 3] },
      { a: 4, b: { c: 5 } },
    ],
    'a：1；b：2、3\na：4；b：5',
    ['a：1；b：2、3', 'a：4；b：5'],
  ],
])('%s is readable', (_what, value, text, texts) => {
  expect(inWords(value)).toBe(text)
  expect(textsIn(value)).toEqual(texts)
})
