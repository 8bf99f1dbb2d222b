/** Changes that ask for another look of the same words. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { withDocx, writeWordXml } from '../../../../test/support/word'
import { WIDE_PAGES_MARK } from '../../../shared/new-page'
import { changedWordFile } from './word-file'

const BODY = [
  '<w:p><w:pPr><w:ind w:firstLine="640"/></w:pPr><w:r><w:t>附件1</w:t></w:r></w:p>',
  '<w:p><w:r><w:t xml:space="preserve">自筹 &amp; 补助</w:t></w:r><w:r><w:t>共86万元。</w:t></w:r></w:p>',
  '<w:tbl><w:tblPr/><w:tr><w:tc><w:p><w:r><w:t>合计</w:t></w:r></w:p></w:tc><w:tc><w:p><w:r><w:t>86</w:t></w:r></w:p></w:tc></w:tr></w:tbl>',
  '<w:p><w:r><w:t>办事处</w:t></w:r></w:p>',
].join('')
const PAGE = '<div style="page-break-before: always"></div>'

/** What is bold, in the middle or at the right, and on a new page. */
test.each([
  ['【原文】附件1【改为】<p align="center">附件1</p>', [[], ['附件1 center'], []]],
  [`【原文】附件1【改为】${PAGE}\n附件1`, [[], [], ['附件1']]],
  [`【原文】附件1【此后新增】${PAGE}\n附件2`, [[], [], ['附件2']]],
  ['【原文】自筹 & 补助共86万元。【改为】自筹 & **补助共86万元**。', [['补助', '共86万元'], [], []]],
  ['【原文】合计\t86【改为】**合计**\t**86**', [['合计', '86'], [], []]],
  ['【原文】合计\t86【改为】合计\t<p align="right">86</p>', [[], ['86 right'], []]],
  // Both are habits where the words are new.
  ['【原文】共86万元【改为】共**87**万元', [[], [], []]],
  ['【原文】办事处【改为】<p align="right">街道办事处</p>', [[], [], []]],
])('%s', async (text, looks) => {
  const file = writeWordXml(join(scratchDir(), 'a.docx'), BODY)
  const pieces: Uint8Array[] = []
  let changes = 0
  const run = changedWordFile({ file, version: { text: `${text}【完】` }, wish: '改一下' })
  for (let next = await run.next(); ; next = await run.next()) {
    if (next.done) {
      changes = next.value.changes
      break
    }
    pieces.push(next.value)
  }
  expect(changes).toBeGreaterThan(0)
  writeFileSync(file, Buffer.concat(pieces))
  const found = withDocx(
    file,
    `ps = d.element.body.xpath('.//w:p')
said = lambda p: ''.join(p.xpath('.//w:t/text()'))
show([[''.join(r.xpath('./w:t/text()')) for r in d.element.body.xpath('.//w:r[w:rPr/w:b]')],
      [said(p) + ' ' + str(p.xpath('./w:pPr/w:jc/@w:val')[0]) for p in ps if p.xpath('./w:pPr/w:jc')],
      [said(p) for p in ps if p.xpath('./w:pPr/w:pageBreakBefore')]])`,
  )
  expect(found).toEqual(looks)
})

test('pages are turned, and tables are as wide as the text again', async () => {
  const table =
    '<w:tbl><w:tblPr/><w:tblGrid><w:gridCol w:w="9026"/></w:tblGrid><w:tr><w:tc><w:p/></w:tc></w:tr></w:tbl>'
  const section =
    '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1440" w:right="1440" w:bottom="1440" w:left="1440"/></w:sectPr>'
  const file = writeWordXml(
    join(scratchDir(), 'a.docx'),
    `<w:p><w:r><w:t>排班表</w:t></w:r></w:p>${table}<w:p/>${section}`,
  )
  const text = `【原文】排班表【改为】${WIDE_PAGES_MARK}\n排班表【完】`
  const pieces: Uint8Array[] = []
  for await (const piece of changedWordFile({ file, version: { text }, wish: '横着打' })) pieces.push(piece)
  writeFileSync(file, Buffer.concat(pieces))
  const read = `s = d.sections[0]
show([s.page_width.twips, s.page_height.twips, s.orientation == 1, d.tables[0].columns[0].width.twips, d.paragraphs[0].text])`
  expect(withDocx(file, read)).toEqual([16838, 11906, true, 13958, '排班表'])
})
