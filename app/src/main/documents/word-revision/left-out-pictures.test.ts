/*
 * Makes a Word form from Markdown, changes it by an answer, and compares what its body shows with
 * what is packed in it. The pictures are told apart by their pixel widths, so "<22>" in a line and
 * 22 in the list of widths are the same picture. Both are needed, since one that no line shows can
 * still be in the package.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writePicture } from '../../../../test/support/pictures'
import { scratchDir } from '../../../../test/support/scratch'
import { withDocx } from '../../../../test/support/word'
import { changeWordFile } from '../changed-document'
import { renderDocxFromMd } from '../markdown-to-word'
import type { Change } from './word-file'

/** The text, and how wide the pictures are that whoever unpacks the file finds. */
const LOOK = `
import zipfile
from docx.table import Table
shown = lambda e: ''.join('<%d>' % d.part.related_parts[id].image.px_width for id in e.xpath('.//a:blip/@r:embed'))
said = lambda e: ''.join(t.text or '' for t in e.xpath('.//w:t')) + shown(e)
lines = [said(e) if e.tag.endswith('}p') else [[said(c._tc) for c in r.cells] for r in Table(e, d).rows] for e in d.element.body if not e.tag.endswith('sectPr')]
file = zipfile.ZipFile(args[0])
show([lines, sorted(int.from_bytes(file.read(n)[16:20], 'big') for n in file.namelist() if '/media/' in n)])`

async function changed(markdown: string, text: string, wish: Change['wish'], prepare = '') {
  const folder = scratchDir()
  const [file, out] = [join(folder, '通知单.docx'), join(folder, '新.docx')]
  for (const width of [11, 22, 33]) writePicture(join(folder, `${width}.png`), width)
  writeFileSync(file, await renderDocxFromMd(markdown, { folder }))
  // `prepare` is Python that finds the document as `d`. `args[0]` is the form, saved over itself,
  // and `args[1]` the picture 11 wide.
  if (prepare) withDocx(file, `${prepare}; d.save(args[0])`, file, join(folder, '11.png'))
  await changeWordFile({ file, version: { text }, wish }, out)
  return withDocx(out, LOOK, out)
}

const OUT = '【原文】〔图片：塔吊〕【改为】（删除）\n【完】'
const IN_HEADER = 'd.sections[0].header.paragraphs[0].add_run().add_picture(args[1])'

// With the header, 11 is gone from the lines but must stay in the package, which the header still
// needs. While the removal is only marked, the paragraph still holds its picture, so `LOOK` finds
// 11 in both.
test.each([
  ['leaves the file', OUT, '', ['布置', '<22>', '完'], [22]],
  ['stays in the header', OUT, IN_HEADER, ['布置', '<22>', '完'], [11, 22]],
  ['can be had back while that is marked', `【修订模式】\n${OUT}`, '', ['布置', '<11>', '<22>', '完'], [11, 22]],
])('a picture that is taken out %s', async (_what, text, prepare, lines, widths) => {
  const markdown = '布置\n\n![塔吊](11.png)\n\n![配电柜](22.png)\n\n完'
  expect(await changed(markdown, text, '塔吊的照片不要了', prepare)).toEqual([lines, widths])
})

const FORM = `![公司](11.png){width=3cm}

# 整改通知单

| ![裂缝](22.png) | ![露筋](33.png) |
| --- | --- |
| 裂缝 | 露筋 |

请按期整改。`

// The form shows 11, 22 and 33. Naming 公司 alone keeps 11, and the table goes with the other two.
// In the later cases 11.png comes back as 蜂窝, in a cell and no longer above the title.
test.each([
  ['none', '# 整改通知单\n\n请马上整改。', ['整改通知单', '请马上整改。'], []],
  [
    'one of the form',
    '〔图片：公司〕{width=3cm}\n\n# 整改通知单\n\n请马上整改。',
    ['<11>', '整改通知单', '请马上整改。'],
    [11],
  ],
  [
    'other ones',
    '# 整改通知单\n\n| ![露筋](33.png) | ![蜂窝](11.png) |\n| --- | --- |\n| 露筋 | 蜂窝 |\n\n请马上整改。',
    [
      '整改通知单',
      [
        ['<33>', '<11>'],
        ['露筋', '蜂窝'],
      ],
      '请马上整改。',
    ],
    [11, 33],
  ],
  [
    'more side by side',
    '# 整改通知单\n\n| ![裂缝](22.png) | ![露筋](33.png) | ![蜂窝](11.png) |\n| --- | --- | --- |\n| 裂缝 | 露筋 | 蜂窝 |',
    [
      '整改通知单',
      [
        ['<22>', '<33>', '<11>'],
        ['裂缝', '露筋', '蜂窝'],
      ],
    ],
    [11, 22, 33],
  ],
])('a document after the form of another has the pictures that its text names: %s', async (_what, text, ...wanted) => {
  const wish = { words: '另写一份', isAll: true, isWhole: true, isOther: true } as const
  // The rest parameter has gathered lines and widths into the pair that `changed` answers.
  expect(await changed(FORM, text, wish)).toEqual(wanted)
})
