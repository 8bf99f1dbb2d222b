/*
 * Puts three comments and one change of text into a small contract and reads it back, so that
 * comments are seen to find their places and to leave the words beside them alone.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { writeWordXml } from '../../../../test/support/word'
import { readWordText } from '../word-file'
import { changedWordFile } from './word-file'

const paragraph = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`

test('a comment stands beside the line or cell that is quoted, and the text changes only where that is asked', async () => {
  const table = `<w:tbl><w:tr>${['住所地', '创新路88号'].map(cell => `<w:tc>${paragraph(cell)}</w:tc>`).join('')}</w:tr></w:tbl>`
  const file = writeWordXml(
    join(scratchDir(), '合同.docx'),
    paragraph('预付款30%。') + paragraph('质保12个月。') + table,
  )
  const comment = (quoted: string, said: string) => `【原文】${quoted}\n【此后新增】【批注】${said}\n`
  // The file has no "2.1": a quoted line is looked for without its number too. 违约金 stands nowhere.
  const text = [
    comment('2.1 预付款30%。', '偏高，<20%'),
    comment('住所地\t创新路88号', '请核对'),
    comment('违约金', '没有写'),
    '【原文】质保12个月。【改为】质保24个月。\n【完】',
  ].join('')
  const change = changedWordFile({ file, version: { text }, wish: '加批注，质保改24个月' })
  const pieces: Uint8Array[] = []
  // Stepped by hand, since `for await` would drop the value that the generator returns at its end.
  let step = await change.next()
  for (; !step.done; step = await change.next()) pieces.push(step.value)
  // Two comments placed and one line changed make 3.
  expect(step.value).toMatchObject({ changes: 3, unplaced: ['没有写'] })
  writeFileSync(file, Buffer.concat(pieces))
  const { text: now } = await readWordText(file, { comments: true })
  // Of a quoted row, the longest cell is tried first, so 创新路88号 gets the comment and not 住所地.
  expect(now.split('\n').filter(Boolean)).toEqual([
    '预付款30%。',
    '质保24个月。',
    '住所地\t创新路88号',
    '【批注】「预付款30%。」：偏高，<20%',
    '【批注】「创新路88号」：请核对',
  ])
})
