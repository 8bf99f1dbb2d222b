/** Changes of a document as its user reads them. */
import { expect, test } from 'vitest'
import { ShownText } from './handed-in'

test('where the lines of a cell end shows as a blank, also while the text comes sign by sign', () => {
  const shown = new ShownText()
  const answer =
    '改好了。\n【交付1234：课表.docx】\n【原文】周一\t体育<br>孙老师\n【改为】周一\t美术<br/>陈老师 a<b\n【完1234】\n'
  const text = Array.from(answer, sign => shown.add(sign)).join('') + shown.end()
  expect(text.trim()).toBe('改好了。\n周一\t体育 孙老师 → 周一\t美术 陈老师 a<b')
})
