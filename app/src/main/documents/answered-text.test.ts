import { expect, test } from 'vitest'
import { documentIn, documentMeant, linesMeant } from './answered-text'

const TEXT = '关于放假的通知\n\n各部门：\n\n十月一日起放假。'

test.each([
  ['an opening', `好的，以下是修改后的全文：\n\n${TEXT}`],
  ['an opening that names the order', `根据您的要求，已修改如下：\n---\n${TEXT}`],
  ['an English one', `Here is the revised version:\n\n${TEXT}`],
  ['what hands over a translation', `Here’s the English translation:\n\n${TEXT}`],
  ['what is said to the user on both sides', `Here is the translation:\n${TEXT}\n\nLet me know if you need changes.`],
  ['a fence', `\`\`\`markdown\n${TEXT}\n\`\`\``],
  ['a courtesy of two sentences', `${TEXT}\n\n希望以上内容对您有帮助！如需修改，请随时告诉我。`],
  ['all of it', `以下是修改后的通知全文：\n\n\`\`\`\n${TEXT}\n\`\`\`\n\n如需进一步修改，请告诉我。`],
])('%s doesn’t belong to the document', (_what, answer) => {
  expect(documentIn(answer)).toBe(TEXT)
})

test.each([
  '根据《中华人民共和国民法典》，双方经协商一致，订立本合同：\n第一条 标的',
  '以下为新增设备清单：\n水泵两台。',
  '以下是各部门的职责：\n办公室负责考勤。',
  'Here is the agenda:\n\n1. Budget\n2. Staff',
  'Here’s the thing:\n\nNobody reads manuals.\n\nWe do.',
  'The hall is booked.\n\nLet me know if you need a seat.',
  '好的产品自己会说话。\n这是我们的信条。',
  '```bash\nnpm start\n```',
  '```js\n1\n```\n\n说明\n\n```js\n2\n```',
  '---\ntitle: a\n---\n正文',
])('%j stays as it is', text => {
  expect(documentIn(text)).toBe(text)
})

const DRAFTED = `我先起草。\n${TEXT}\n不对，重写。\n\n${TEXT}\n可以吗？`
const WHOLE = `好的，以下是通知：\n${TEXT}`
const LETTER = '王女士：\n水泵运输受损。\n3-4 个工作日内重发。\n运费由我方承担。\n附件：无'

test.each([
  [WHOLE, '2-6', TEXT],
  [WHOLE, '第1行是开场白，正文是第 2 行到第 6 行。', TEXT],
  [WHOLE, '可能是 1-6，但第一行是客套话。\n{"lines": "2 to 6"}', TEXT],
  ['```\n正文\n```', '1-3', '正文'],
  [DRAFTED, '9-13', TEXT],
  [WHOLE, '2', TEXT],
  ['已改好。\n\n第二条 三十日内交货。', '第3行', '第二条 三十日内交货。'],
  [WHOLE, '2-3', TEXT],
  [WHOLE, '抱歉，我无法协助。', TEXT],
  ['都写好了，请查收。', 'none（没有正文）', ''],
  ['请提供合同全文，我再修改。', '没有正文。', ''],
  // These haven't understood the question.
  [LETTER, LETTER, LETTER],
  [LETTER, '3-4个工作日', LETTER],
])('%j, of which the model says "%s", holds %j', async (answer, reply, text) => {
  expect(await documentMeant(answer, async () => reply)).toBe(text)
})

test('who only repeats the question names no lines', async () => {
  const refusal = '抱歉，我无法协助完成这项请求。'
  const repeat = async (question: string) => question.split('\n\n', 1)[0]!
  const repeatNumbers = async (question: string) => (await repeat(question)).replace(/[^\d-]+/g, ' ')
  expect([await linesMeant(refusal, repeat), await linesMeant(refusal, repeatNumbers)]).toEqual([undefined, undefined])
})
