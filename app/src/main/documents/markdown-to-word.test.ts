import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../test/support/scratch'
import { withDocx } from '../../../test/support/word'
import { markdownBlocks } from './markdown-blocks'
import { renderDocxFromMd } from './markdown-to-word'

const plain = (text: string) => ({ runs: [{ text }] })

test.each([
  ['####### 七', [plain('####### 七')]],
  ['  # 缩进\r\n\r\n', [plain('# 缩进')]],
  ['| 独行 |\n|---|', [plain('| 独行 |')]],
  ['见在此插入图片：甲', [plain('见在此插入图片：甲')]],
  [' 在此插入图片 : *甲*', [{ runs: [{ text: '在此插入图片 : *甲*', bold: true, color: '0000FF' }] }]],
  ['- **重** 和*斜*', [{ runs: [{ text: '重', bold: true }, { text: ' 和' }, { text: '斜', italics: true }] }]],
  ['1. `a` _b_ 2*3', [plain('1. `a` _b_ 2*3')]],
  ['\n \n', [plain('\n \n')]],
  ['', [plain('（空文档）')]],
])('the blocks of %j', (markdown, blocks) => {
  expect(markdownBlocks(markdown)).toEqual(blocks)
})

test.each([
  [undefined, '21'],
  [24, '24'],
])('python-docx finds headings, tables, A4 and the type of size %s', async (fontSize, size) => {
  const file = join(scratchDir(), 'a.docx')
  const markdown = '# 总则\n###### 细则\n正\u0007文<&>\n| 甲 | 乙 |\n|:--|--:|\n| 1 |\n| 1 | 2 | 3 |'
  writeFileSync(file, await renderDocxFromMd(markdown, { fontSize }))
  const found = withDocx(
    file,
    `
s, t = d.sections[0], d.tables[0]
show({
  'headings': [p.style.name for p in d.paragraphs[:2]], 'text': d.paragraphs[2].text,
  'cells': [[c.text for c in r.cells] for r in t.rows], 'borders': t._tbl.xpath('.//w:tblBorders/*/@w:val'),
  'page': [s.page_width.twips, s.page_height.twips, s.left_margin.twips],
  'type': d.styles.element.xpath('w:docDefaults//w:rFonts/@w:eastAsia | w:docDefaults//w:sz/@w:val'),
})`,
  )
  expect(found).toEqual({
    headings: ['Heading 1', 'Heading 6'],
    text: '正文<&>',
    cells: [
      ['甲', '乙', ''],
      ['1', '', ''],
      ['1', '2', '3'],
    ],
    borders: Array(6).fill('single'),
    page: [11906, 16838, 1440],
    type: ['宋体', size],
  })
})
