import { expect, test } from 'vitest'
import { answeredChoice, type Choice, choiceIn, clearChoice, YES_OR_NO } from './choices'

const VERDICT: Choice<'delivered' | 'partial' | 'failed'> = {
  field: 'verdict|结论',
  words: { delivered: '达标|已完成|完成', partial: '部分完成|incomplete', failed: '未达标|fail' },
}

test.each([
  ['partial', 'partial'],
  ['Partial.', 'partial'],
  ['partial（部分完成）', 'partial'],
  ['部分完成', 'partial'],
  ['incomplete', 'partial'],
  ['**未达标**', 'failed'],
  ['❌ 未达标：第三章没有写', 'failed'],
  ['完成度不足', undefined],
  ['delivered（部分完成）', undefined],
  ['达标，但第三章没有写', undefined],
  ['delivered, except chapter three', undefined],
  ['delivered|partial|failed', undefined],
  ['not delivered', undefined],
  ['达标。我无法打开附件', undefined],
  ['', undefined],
])('a verdict given as "%s" is %s', (given, word) => {
  expect(choiceIn(given, VERDICT.words)).toBe(word)
})

test.each([
  ['这份交付是 partial。', 'partial'],
  ['我选择“partial”', 'partial'],
  ['The answer is **partial**.', 'partial'],
  ['partial\n\n理由：第三章没有写。', 'partial'],
  ['不是 delivered，是 partial', 'partial'],
  ['不是 delivered', undefined],
  ['不能算是 delivered', undefined],
  ['It is not delivered.', undefined],
  ['是 delivered 还是 partial？', undefined],
  ['很难说\n要看第三章', undefined],
])('asked for one word, "%s" says %s', (answer, word) => {
  expect(answeredChoice(answer, VERDICT)).toBe(word)
})

test.each(['!=', '!= （不等于）', 'not equals!'])('the "!" of a comparison parts nothing: %s', given => {
  expect(choiceIn(given, { '==': '=|等于', '!=': '不等于|not equals' })).toBe('!=')
})

test('a word needs no others, and no answer is none', () => {
  const words = { stop: '' }
  expect([choiceIn('Stop.', words), choiceIn('', words)]).toEqual(['stop', undefined])
})

test.each([
  [true, 'yes'],
  [false, 'no'],
  ['No.', 'no'],
  ['否，因为缺少付款条款。', 'no'],
  ['是/否', undefined],
  ['缺付款条款，不能写【判断】是', undefined],
  ['不确定', undefined],
])('%j is %s', (given, word) => {
  expect(choiceIn(given, YES_OR_NO)).toBe(word)
})

test.each([
  ['a clear one', { verdict: 'failed' }, '', 'failed', false],
  ['a missing one', { summary: '很好' }, '', undefined, false],
  ['one that says nothing', { verdict: '无' }, '', undefined, false],
  ['a translated name', { 结论: '未达标' }, '', 'failed', false],
  ['a name of its own', { 总结: '第三章没有写', 复核意见: '未达标' }, '', 'failed', false],
  ['an unclear one', { verdict: '还差一点' }, 'partial', 'partial', false],
  [
    'an unclear one, answered aloud',
    { verdict: '?' },
    '可能是 delivered。不对。\n最终答案：**partial**',
    'partial',
    false,
  ],
  ['an unclear one, answered with an object', { verdict: '?' }, '{"verdict":"部分完成"}', 'partial', false],
  ['an unclear one, answered no better', { verdict: '还差一点' }, '很难说', undefined, true],
])('%s', async (_what, reply, answer, word, isUnclear) => {
  const asked: string[] = []
  const ask = async (question: string) => {
    asked.push(question)
    return answer
  }
  expect(await clearChoice(reply, VERDICT, ask)).toEqual({ word, isUnclear })
  expect(asked).toHaveLength(answer ? 1 : 0)
})
