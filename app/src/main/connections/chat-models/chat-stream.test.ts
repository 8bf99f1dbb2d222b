/*
 * Feeds hand-made endpoint output to `readChatAnswer` and checks the answer it puts together, or
 * the failure it ends in. Small builders turn payloads into event lines or one JSON value; `read`
 * makes bytes of that text, cuts them into chunks and returns the final answer together with the
 * pieces the listener heard. A chunk may end inside a character, a line or a mark, so several
 * cases run the same text at more than one size and expect the same result. Each `read` starts
 * afresh, so no state passes between tests.
 */
import { expect, test } from 'vitest'
import { type ChatAnswer, readChatAnswer } from './chat-stream'
import { NotAnAnswerError } from './error-messages'

const event = (payload: object) => `data: ${JSON.stringify(payload)}\n\n`
const delta = (delta: object, finish_reason: string | null = null) => event({ choices: [{ delta, finish_reason }] })
const whole = (message: object, rest: object = {}) => ({ choices: [{ message, finish_reason: 'stop' }], ...rest })

/**
 * `size` counts bytes, but its default counts UTF-16 units. A text with Chinese in it therefore
 * comes in more than one chunk even by default: '甲' is one unit and three bytes.
 */
async function read(text: string, size = text.length): Promise<ChatAnswer & { shown: string[] }> {
  const bytes = Buffer.from(text)
  async function* cut() {
    for (let at = 0; at < bytes.length; at += size) yield bytes.subarray(at, at + size)
  }
  const shown: string[] = []
  // Thoughts get 思 in front, so one list shows both the kind and the order of the pieces.
  const answer = await readChatAnswer(cut(), (type, piece) =>
    shown.push(`${type === 'text-delta' ? '' : '思'}${piece}`),
  )
  return { ...answer, shown }
}

/**
 * Some of these lines must leave no trace: the keep-alive, the data that is not JSON, and the last
 * usage, whose zeros must not replace 3 and 4.
 */
const STREAM = [
  ': keep-alive\r\n\r\n',
  delta({ reasoning_content: '先想' }),
  delta({ content: '钢筋' }),
  'data: not json\n',
  delta({ content: '😀', tool_calls: null }, 'length'),
  event({ choices: [], usage: { prompt_tokens: 3, completion_tokens: 4 } }),
  event({ choices: [], usage: { prompt_tokens: 0, completion_tokens: 0 } }),
  'data: [DONE]\n\n',
].join('')

// Chunks of 1 byte split every Chinese character, so the decoder has to keep the beginning until
// the rest comes. `shown` is the same at each size because an event is taken only once its line is
// complete.
test.each([1, 2, 7, 64, 100_000])('reads a stream whole when it comes in chunks of %i bytes', async size => {
  expect(await read(STREAM, size)).toEqual({
    text: '钢筋😀',
    reasoning: '先想',
    calls: [],
    finishReason: 'length',
    usage: { prompt_tokens: 3, completion_tokens: 4 },
    shown: ['思先想', '钢筋', '😀'],
  })
})

test.each([
  [
    'thoughts at the beginning',
    '\n<think>\n先想 a<b</th\n</think>\n\n 钢筋 <think>不是</think>',
    '钢筋 <think>不是</think>',
    '\n先想 a<b</th\n',
  ],
  ['thoughts that never end', '<think>先想</thi', '', '先想</thi'],
  ['no thoughts, and blanks that are its own', '  <thin>\n', '  <thin>\n', ''],
  ['blanks alone', ' \n', ' \n', ''],
])('tells an answer from the thoughts in its text: %s', async (_what, content, text, reasoning) => {
  // One character per event spreads `<think>` over seven events, so what may be a mark has to be
  // held back until it is decided. The unfinished `</thi` is given out as thought only when the
  // answer ends.
  const pieces = [...content].map(character => delta({ content: character })).join('')
  for (const answer of [pieces, delta({ content })]) expect(await read(answer)).toMatchObject({ text, reasoning })
})

const ANSWER = whole({ content: '整体', reasoning_content: '想' }, { usage: { prompt_tokens: 1 } })

test.each([
  ['one JSON value', JSON.stringify(ANSWER)],
  ['one with a line break behind it', `${JSON.stringify(ANSWER)}\n`],
  ['one spread over lines', `\n${JSON.stringify(ANSWER, null, 2)}\n`],
])('reads an answer that comes as %s', async (_what, text) => {
  // A body whose first character after blanks is `{` is gathered to its end, so line breaks inside
  // the value don't cut it.
  for (const size of [3, text.length]) {
    expect(await read(text, size)).toMatchObject({ text: '整体', finishReason: 'stop', usage: { prompt_tokens: 1 } })
  }
})

test('a stream that ends with the whole message once more is no repeat', async () => {
  // A `message` counts only while there is no text and no call: after 甲 and 乙 it is passed over,
  // alone it is the answer.
  const end = event({ choices: [{ message: { content: '甲乙' }, finish_reason: 'stop' }] })
  expect((await read(delta({ content: '甲' }) + delta({ content: '乙' }) + end)).text).toBe('甲乙')
  expect((await read(end)).text).toBe('甲乙')
})

test('the last event counts without a line break, and nothing after the end mark does', async () => {
  // `trim` takes the line break away, so 乙 is still pending when the bytes end. It passes without
  // a finish reason because its JSON is complete.
  expect((await read(delta({ content: '甲' }) + delta({ content: '乙' }).trim())).text).toBe('甲乙')
  expect((await read(`${delta({ content: '甲' })}data: [DONE]\n${delta({ content: '乙' })}`)).text).toBe('甲')
})

/**
 * JSON leaves out undefined members, so a piece made without a name really has none.
 */
const call = (rest: object, name?: string, args?: string) => ({ ...rest, function: { name, arguments: args } })

test.each([
  [
    'interleaved pieces',
    delta({ tool_calls: [call({ index: 1, id: 'b' }, 'run_', '{"a"'), call({ index: 0, id: 'a' }, 'save_file')] }) +
      delta({ tool_calls: [call({ index: 0 }, undefined, '{}'), call({ index: 1 }, 'script', ':1}')] }),
  ],
  [
    'pieces that each name the function',
    delta({ tool_calls: [call({ index: 0, id: 'a' }, 'save_file', '{'), call({ index: 1, id: 'b' }, 'run_script')] }) +
      delta({ tool_calls: [call({ index: 0, id: 'a' }, 'save_file', '}')] }) +
      delta({ tool_calls: [call({ index: 1, id: 'b' }, 'run_script', '{"a":1}')] }),
  ],
  [
    'whole calls that all say they are the first',
    delta({ tool_calls: [call({ index: 0, id: 'a' }, 'save_file', '{}')] }) +
      delta({ tool_calls: [call({ index: 0, id: 'b' }, 'run_script', '{"a":1}')] }),
  ],
  [
    'an answer that is no stream, with arguments as an object',
    JSON.stringify(
      whole({
        content: null,
        tool_calls: [
          call({ id: 'a' }, 'save_file', '{}'),
          { id: 'b', function: { name: 'run_script', arguments: { a: 1 } } },
        ],
      }),
    ),
  ],
])('puts tool calls together from %s', async (_what, text) => {
  // Calls are sorted by `index`, so b may come first; equal indexes keep their order of arrival,
  // and calls in a whole message are numbered by position. 'run_' and 'script' are joined, while a
  // name equal to the one known is not added again.
  expect((await read(text, 50)).calls).toEqual([
    { id: 'a', type: 'function', function: { name: 'save_file', arguments: '{}' } },
    { id: 'b', type: 'function', function: { name: 'run_script', arguments: '{"a":1}' } },
  ])
})

test.each([
  ['an error in the stream', delta({ content: '半' }) + event({ error: { message: '额度用完' } }), '额度用完'],
  ['an error in place of the answer', '{"error":{"message":"额度用完"}}', '额度用完'],
  ['an error that is only a text', '{"error":"额度用完"}\n', '额度用完'],
  ['a web page', '<!doctype html>\n<html>…</html>', NotAnAnswerError],
  ['JSON of something else', '{"code":401,"msg":"token expired"}', NotAnAnswerError],
  ['an event of something else', 'event:error\ndata:{"code":401,"msg":"token expired"}\n\n', NotAnAnswerError],
  ['no answer at all', ': keep-alive\n\n', '模型接口无响应'],
])('fails on %s', async (_what, text, failure) => {
  // A string is looked for within the message, a class is matched by type. A keep-alive is not
  // kept as strange text, which is why it ends in silence and not in `NotAnAnswerError`.
  await expect(read(text, 20)).rejects.toThrow(failure)
})
