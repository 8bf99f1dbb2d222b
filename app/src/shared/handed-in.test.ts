/** Changes of a document as its user reads them. */
import { expect, test } from 'vitest'
import { ShownText } from './handed-in'

// In the row with two files, the changes close the first hand-in and open one for 21床.docx, so
// only that second name is expected as a heading.
test.each([
  [
    'where the lines of a cell end is a blank',
    '【原文】周一\t体育<br>孙老师\n【改为】周一\t美术<br/>陈老师 a<b',
    '周一\t体育 孙老师 → 周一\t美术 陈老师 a<b',
  ],
  [
    'a new clause keeps both ends of what is bold',
    '【原文】第四条 付款。\n【此后新增】\n**第五条** 保密。',
    '第四条 付款。 ↓\n\n**第五条** 保密。',
  ],
  ['what was bold is so on both sides', '【原文】**更新**：一\n【改为】**更新**：二', '**更新**：一 → **更新**：二'],
  [
    'what is emptied doesn’t become the next passage, nor one file the next',
    '【原文】阿司匹林\t一片\n【改为】\t\n\n【原文】停药\n【改为】\n【完1234】\n\n【交付1234：21床.docx】\n【原文】标题\n【此后新增】【日期】\n\n【原文】一\n【改为】【原价】二',
    '阿司匹林\t一片 → （空）\n\n停药 → （空）\n\n\n**21床.docx**\n\n标题 ↓\n\n【日期】\n\n一 → 【原价】二',
  ],
  ['a cell that joins the one above says nothing', '【原文】甲\t一\n【改为】乙\t〔并入上格〕\t二', '甲\t一 → 乙\t\t二'],
  ['a label in bold goes whole', '**【原文】**30天\n**【改为】**45天', '30天 → 45天'],
])('%s, also while the text comes sign by sign', (_what, changes, said) => {
  const shown = new ShownText()
  // The sign needs four digits to count as a mark. 课表.docx is the first file named, so it gets no
  // heading.
  const answer = `改好了。\n【交付1234：课表.docx】\n${changes}\n【完1234】\n`
  // Each call returns only what has become certain, so the pieces are joined in order, and end()
  // comes last to release what is still held back.
  const text = Array.from(answer, sign => shown.add(sign)).join('') + shown.end()
  expect(text.trim()).toBe(`改好了。\n${said}`)
})
