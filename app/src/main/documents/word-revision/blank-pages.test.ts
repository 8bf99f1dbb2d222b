import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { withDocx } from '../../../../test/support/word'
import { changeWordFile } from '../changed-document'
import { joinWordFiles } from '../joined-word-file'
import { renderDocxFromMd } from '../markdown-to-word'

const PARTS = ['# 调研依据\n\n候诊约 25 分钟。', '# 方案\n\n分时预约。', '# 介绍信\n\n尊敬的院长：']

test.each([0, 1, 2])('the pages of a part that goes go too, and headers stay: %d', async gone => {
  const file = join(scratchDir(), '方案.docx')
  await joinWordFiles(await Promise.all(PARTS.map(part => renderDocxFromMd(part))), file)
  withDocx(file, `d.sections[0].header.paragraphs[0].text = '页眉'\nd.save(args[0])`, file)
  const pairs = PARTS[gone]!.replace('# ', '')
    .split('\n\n')
    .map(text => `【原文】${text}【改为】（删除）`)
  await changeWordFile({ file, version: { text: pairs.join('\n') }, wish: '这一部分不要' }, file)
  const told = withDocx<unknown[]>(
    file,
    `show([len(d.sections), d.sections[0].header.paragraphs[0].text, [p.text for p in d.paragraphs if p.text], d.paragraphs[0].text])`,
  )
  const left = PARTS.toSpliced(gone, 1).flatMap(part => part.replace('# ', '').split('\n\n'))
  expect(told).toEqual([2, '页眉', left, left[0]])
})
