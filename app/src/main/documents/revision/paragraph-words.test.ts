/** What Word makes itself, such as a page number, in a sentence that says something else now. */
import { expect, test } from 'vitest'
import { withWords, wordsIn } from './paragraph-words'

const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`
const sign = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
const field = (code: string, text: string) =>
  `${sign('begin')}<w:r><w:instrText> ${code} </w:instrText></w:r>${sign('separate')}${run(text)}${sign('end')}`
const simple = (code: string, text: string) => `<w:fldSimple w:instr="${code}">${run(text)}</w:fldSimple>`
const formula = '<m:oMath><m:r><m:t>x=2</m:t></m:r></m:oMath>'
const REFERENCE = [run('详见第'), field('PAGEREF _Toc1 \\h', '17'), run('页，价格见附件。')].join('')
const DATED = [run('签订日期'), simple('DATE', '2026年3月15日'), run('。')].join('')
const PAGES = [run('第'), field('PAGE', '1'), run('页')].join('')
const COUNTED = [run('按'), formula, run('计算，每月一次。')].join('')

test.each([
  ['a sentence with a reference', REFERENCE, '另行书面确认，价格见附件。', 0],
  ['another page', REFERENCE, '详见第18页，价格见附件。', 0],
  ['words beside a reference', REFERENCE, '详见第17页，价格见合同。', 1],
  ['another date', DATED, '签订日期2026年4月1日。', 0],
  ['words beside a date', DATED, '订立日期2026年3月15日。', 1],
  ['the line of a page number', PAGES, '内部资料', 0],
  ['a sentence with a formula', COUNTED, '另行商定，每月一次。', 0],
])('what Word makes itself goes with what is replaced, and stays else: %s', (_what, source, now, left) => {
  const changed = withWords(`<w:p>${source}</w:p>`, wordsIn(`<w:p>${source}</w:p>`).trim(), now)!
  expect(wordsIn(changed).trim()).toBe(now)
  expect(changed.match(/<w:fldSimple\b|"begin"|<m:oMath>/g) ?? []).toHaveLength(left)
  expect(changed.split('"begin"')).toHaveLength(changed.split('"end"').length)
  expect(changed.includes('instrText')).toBe(changed.includes('"begin"'))
})

test('the number of a page is no text that could stand on all of them', () => {
  expect(withWords(`<w:p>${PAGES}</w:p>`, '第1页', '第3页')).toBeUndefined()
})

test('an index keeps its place above or below the line', () => {
  const raised = '<w:r><w:rPr><w:vertAlign w:val="superscript"/></w:rPr><w:t>3+</w:t></w:r>'
  const changed = withWords(`<w:p>${run('Fe')}${raised}${run(' 0.3')}</w:p>`, 'Fe³⁺ 0.3', 'Mn²⁺ 0.1')
  expect(changed).toBe(`<w:p>${run('Mn')}${raised.replace('>3+', ' xml:space="preserve">2+')}${run(' 0.1')}</w:p>`)
})

test('a formula that is quoted becomes text, and one that a model writes in its own way stays', () => {
  const line = `<w:p><m:oMathPara>${formula}</m:oMathPara></w:p>`
  expect(withWords(line, 'x=2', 'x=2y', true)).toBe(`<w:p>${run('x=2y')}</w:p>`)
  expect(withWords(line, 'x=2', 'x = 2', true)).toBe(line)
  expect(withWords(line, 'x=2', 'x=2y')).toBeUndefined()
})
