/*
 * Checks how texts that a model hands in between marks are taken out of its answer, and how the
 * marks are kept from the reader. The marks carry a sign made from a step's key, and only those
 * with the expected sign count for handedIn. For display, withoutMarks takes a whole answer, while
 * ShownText is fed piece by piece and gives up the rest at its end. Both have to arrive at the
 * same text.
 */
import { expect, test } from 'vitest'
import { beginMark, endMark, handedIn, ShownText, signFor, withoutMarks } from '../src/shared/handed-in'

const SIGN = signFor('task-1/2')
const [BEGIN, END] = [beginMark(SIGN), endMark(SIGN)]

test.each([
  ['talk', '好的，我看完了，没有问题。', []],
  ['a text between talk', `好的：\n${BEGIN}\n第一章\n\n正文\n${END}\n希望有帮助！`, [['', '第一章\n\n正文', true]]],
  ['a text that has broken off', `${BEGIN}\n第一章`, [['', '第一章', false]]],
  [
    'a text behind thoughts about the marks',
    `正文要写在${BEGIN}和${END}之间：\n- 前面是${BEGIN}\n\n${BEGIN}\n第一章\n${END}`,
    [['', '第一章', true]],
  ],
  ['a text that begins behind a word', `好的：${BEGIN}第一章${END}`, [['', '第一章', true]]],
  ['marks in bold', `**${BEGIN}**\n第一章\n**${END}**`, [['', '第一章', true]]],
  ['other brackets and blanks', `[交付 ${SIGN}: 合同.docx]\n第一章\n[完 ${SIGN}]`, [['合同.docx', '第一章', true]]],
  [
    'translated marks',
    `[Deliver${SIGN}: 合同.docx]\n第一章 [ISO ${SIGN}]\n[Deliver${SIGN}: 附件.docx]\n第二章\n[End ${SIGN}]\nDone!`,
    [
      ['合同.docx', `第一章 [ISO ${SIGN}]`, false],
      ['附件.docx', '第二章', true],
    ],
  ],
  ['another step’s marks', `${beginMark('0000')}\n第一章\n${endMark('0000')}`, []],
  [
    'texts for two files',
    `${beginMark(SIGN, '甲.md')}\n一\n${END}\n\n${beginMark(SIGN, '乙.md')}\n二\n${END}`,
    [
      ['甲.md', '一', true],
      ['乙.md', '二', true],
    ],
  ],
])('handed in: %s', (_what, answer, found) => {
  // The file is empty if the mark names none. A text is whole only if its closing mark was found:
  // in the translated case the next opening mark cuts the first text off, and the bracket with ISO
  // stays in it as ordinary words.
  expect(handedIn(answer, SIGN).map(({ file, text, isWhole }) => [file, text, isWhole])).toEqual(found)
})

test('nobody sees a mark, not even while it is being written', () => {
  const answer = `好的：\n${beginMark(SIGN, '合同.docx')}\n第一章\n${END}\n完成。`
  expect(withoutMarks(answer)).toBe('好的：\n第一章\n完成。')
  // Every beginning of the answer is tried, as if the stream had just got that far. A half-written
  // mark must already be held back, and neither its bracket nor a digit of its sign may show.
  for (let length = 1; length < answer.length; length++) {
    expect(withoutMarks(answer.slice(0, length))).not.toMatch(/【|\d/)
  }
})

test.each([
  [`${BEGIN}\n【原文】六十日【改为】三十日\n【原文】1%【改为】3%\n${END}\n已改。`, '六十日 → 三十日\n1% → 3%\n已改。'],
  [`**修改如下：**${BEGIN}\n**【原文】** 六十日\n\n**【改为】** 三十日\n**${END}**`, '**修改如下：**\n六十日 → 三十日'],
  [
    `${BEGIN}\n【原文】7.3 甲方负责维修。\n【此后新增】\n7.4 乙方负责保洁。\n【原文】见【附件一】【改为】见【附件二】\n${END}`,
    '7.3 甲方负责维修。 ↓\n\n7.4 乙方负责保洁。\n见【附件一】 → 见【附件二】',
  ],
  [
    `${BEGIN}\n【原文】签字：____【改为】（删除）\n【原文】____【改为】（删除）\n${END}`,
    '签字：____ → （删除）\n____ → （删除）',
  ],
  [
    `${BEGIN}\n【原文】3. 图纸。【改为】3. 图纸；\n【此后新增】4. 报价。\n【原文】六十日【改为】三十日\n${END}`,
    '3. 图纸。 → 3. 图纸； ↓\n\n4. 报价。\n六十日 → 三十日',
  ],
  ['【原文】六十日【改为】三十日【完】', '【原文】六十日【改为】三十日【完】'],
  ['见[1]和[完成](x)，【原文】Contract【译文】合同 [', '见[1]和[完成](x)，【原文】Contract【译文】合同 ['],
])('"%s" reads the same whole and letter by letter', (answer, shown) => {
  const text = new ShownText()
  // A call may return nothing while a bracket could still become a mark. What is held back comes
  // with a later letter or at the end, as with the lone bracket that closes the last case.
  expect(Array.from(answer, letter => text.add(letter)).join('') + text.end()).toBe(shown)
  expect(withoutMarks(answer)).toBe(shown)
})

test('a passage that holds the closing word itself is shown with it, however its text comes', () => {
  const answer = '【原文】末尾写明【完】或【待续】。\n【改为】末尾写明【完】和日期。\n【完】\n'
  const shown = new ShownText(true)
  // The closing word inside a sentence belongs to the passage and stays. Only the one on a line of
  // its own ends the text and disappears, in both ways of reading.
  const grown = Array.from(answer, sign => shown.add(sign)).join('') + shown.end()
  for (const text of [grown, withoutMarks(answer, true)])
    expect(text.trim()).toBe('末尾写明【完】或【待续】。 → 末尾写明【完】和日期。')
})
