/*
 * Pins down which stars emphasisRuns takes for emphasis. Texts whose stars are content must come
 * back unchanged, texts with real emphasis are compared in a short notation, and long hopeless
 * input must end within a time limit.
 */
import { expect, test } from 'vitest'
import { emphasisRuns } from './emphasis'

/**
 * A run without a look comes back bare, so a text without emphasis equals itself, while `***注意***`
 * gives `<BI 注意>`. Strikes and colours don't show here.
 */
const shown = (text: string): string =>
  emphasisRuns(text)
    .map(({ text, bold, italics }) => (bold || italics ? `<${bold ? 'B' : ''}${italics ? 'I' : ''} ${text}>` : text))
    .join('')

test.each([
  '电缆 YJV-3*25+2*16 与 YJV-4*35',
  '600*400*200mm',
  '长 * 宽 * 高 = 12 * 3 * 2，即长*宽*高（m）、“长”*“宽”*“高”',
  '=B5*(1+$B$6)*C5，=(A1+B1)*C1*(D1)',
  'x**2 + y**2 = z**2，x ** 2 + y ** 2',
  '张**、李**与王**，原告张**与被告李**',
  '138****1234，139***5678，1101**********12',
  '单价*、总价*均含税，运费**，不含保险**',
  '*.doc、*.docx、D:\\资料\\*.docx、D:\\b\\*.md',
  'COUNT(*) / SUM(*)，`a *b* c`',
  '*号代表必填项，带*的为重点；*为必填，无*为选填',
  '**未完',
])('every star of "%s" is content', text => {
  expect(shown(text)).toBe(text)
})

test.each([
  ['请**务必**佩戴*安全帽*。', '请<B 务必>佩戴<I 安全帽>。'],
  ['**重点：**内容，***注意***，**首先，**我们', '<B 重点：>内容，<BI 注意>，<B 首先，>我们'],
  ['关于**《招标文件》**的说明', '关于<B 《招标文件》>的说明'],
  ['**电缆 YJV-3*25+2*16**敷设，C30**混凝土**(注)', '<B 电缆 YJV-3*25+2*16>敷设，C30<B 混凝土>(注)'],
  [
    'We *strongly* recommend a **phased** approach (1 **or** 2)',
    'We <I strongly> recommend a <B phased> approach (1 <B or> 2)',
  ],
  ['**甲 *乙* 丙** 3\\*25', '<B 甲 ><BI 乙><B  丙> 3*25'],
])('%s', (text, runs) => {
  expect(shown(text)).toBe(runs)
})

test('a model that lost its way costs no time', () => {
  const start = performance.now()
  // These texts have 30,000 to 150,000 characters, enough for work that grows with the square of
  // the length to show.
  for (const piece of ['**a ', '*a ', '`', '*a**b', '甲*乙`']) emphasisRuns(piece.repeat(30_000))
  expect(performance.now() - start).toBeLessThan(10_000)
})
