/*
 * Puts answers of many kinds through `answeredTexts`, with a canned reply in place of the author
 * who is asked which lines are the text. The cases fix both what is taken and whether a question
 * was needed at all. The later tests give only unclear replies, which leaves the decision to the
 * wording and to `isLast` and `isRemark`.
 */
import { expect, test } from 'vitest'
import { answeredTexts } from './answered-texts'

/**
 * 480 characters with 420 Chinese ones: under the limit of 1000 letters but over that of 100
 * words, so it isn't short and is kept even when the reply is unclear.
 */
const LONG = '基坑监测每日一次，数据当天上报。'.repeat(30)
const handsIn = (text: string, isWhole = true) => ({ text: '', handedIn: [{ file: '', text, isWhole }] })
const answers = (text: string) => ({ text })
const OFFER = '希望以上内容对您有帮助！如需修改，请随时告诉我。'

// A reply of null means that no question may be asked; with any other there must be exactly one.
// Replies such as 2-2 name the first and last line of the text.
test.each([
  [
    'a text between its marks',
    handsIn('滨江路项目工期 540 天，水泵单价 4200 元。'),
    null,
    '滨江路项目工期 540 天，水泵单价 4200 元。',
  ],
  ['a pair of passages', answers('【原文】六十日【改为】三十日【完】'), null, '【原文】六十日【改为】三十日【完】'],
  [
    'a pair with an offer behind it',
    answers('【原文】六十日\n【改为】三十日\n\nLet me know if you need anything else!'),
    'none',
    '【原文】六十日\n【改为】三十日',
  ],
  ['nothing', answers('（模型未输出文本）'), null, ''],
  [
    'an apology that is a letter',
    handsIn('尊敬的客户：\n非常抱歉，交货将推迟三日。'),
    '1-2',
    '尊敬的客户：\n非常抱歉，交货将推迟三日。',
  ],
  ['a refusal between its marks', handsIn('抱歉，我无法协助完成这项请求。'), 'none', ''],
  ['one that refuses the question too', handsIn('抱歉，我无法协助完成这项请求。'), '抱歉，我无法协助。', ''],
  ['a text that has lost its last mark', handsIn('工期 540 天。\n以上请过目，谢谢', false), '1-1', '工期 540 天。'],
  ['a text without marks', answers('好的，正文如下\n工期 540 天。'), '2-2', '工期 540 天。'],
  [
    'a short text and long courtesies',
    handsIn(`好的，以下是您要求的内容：\n工期 540 天。\n${OFFER}`),
    '2-2',
    '工期 540 天。',
  ],
  [
    'courtesies between its marks, and then nothing clear',
    handsIn(`好的，以下是您要求的内容：\n工期 540 天。\n${OFFER}`),
    '不清楚',
    '工期 540 天。',
  ],
  ['a refusal in words of its own', answers('这项任务涉及敏感内容，暂时不便处理。'), '没有', ''],
  ['a long text, and then nothing clear', answers(LONG), '很难说', LONG],
  ['a short one, and then nothing clear', answers('正在处理'), '很难说', ''],
])('who answers %s is asked only where that isn’t plain', async (_what, answer, reply, text) => {
  const asked: string[] = []
  const texts = await answeredTexts(answer, async question => {
    asked.push(question)
    return reply ?? ''
  })
  expect([texts.map(each => each.text).join(), asked.length]).toEqual([text, reply === null ? 0 : 1])
})

const LETTER = '尊敬的客户：\n非常抱歉，交货将推迟三日。'

test.each([
  [answers('工期 540 天。'), '工期 540 天。'],
  [answers('床前明月光，\n疑是地上霜。'), '床前明月光，\n疑是地上霜。'],
  [handsIn(LETTER), LETTER],
  [handsIn('抱歉，我无法协助完成这项请求。'), ''],
  [handsIn('请提供合同全文，我再修改。'), ''],
  [answers('已按要求写好并保存。'), ''],
  [answers('请提供合同全文，我再修改。'), ''],
])('of %j, asked for twice and never made clear, nothing is lost but talk', async (answer, text) => {
  const texts = async (isLast: boolean) =>
    (await answeredTexts(answer, async () => '不清楚', { isLast })).map(each => each.text)
  // While it can be asked for again, an unclear short text is dropped. The last time it stays,
  // unless its words refuse, report or speak to somebody.
  expect([await texts(false), (await texts(true)).join()]).toEqual([[], text])
})

// 我 and 您 in a single line would count as talk, and the remark would be lost without `isRemark`.
test('a reviewer may speak to somebody', async () => {
  const remark = answers('我没有意见，您可以发布。')
  const texts = await answeredTexts(remark, async () => '不清楚', { isLast: true, isRemark: true })
  expect(texts).toEqual([{ file: '', text: remark.text }])
})
