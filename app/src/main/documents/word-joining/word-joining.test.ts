import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { withDocx, writeWordXml } from '../../../../test/support/word'
import { changeWordFile } from '../changed-document'
import { readDocumentText } from '../document-text'
import { joinWordFiles } from '../joined-word-file'

/** A chapter as agents' scripts write it, with whatever else is added. */
const CHAPTER = `
import io, struct, zlib
from docx.oxml import parse_xml
from docx.oxml.ns import nsdecls
name, file = args
def png(width):
    part = lambda kind, data: struct.pack('>I', len(data)) + kind + data + struct.pack('>I', zlib.crc32(kind + data))
    return io.BytesIO(b'\\x89PNG\\r\\n\\x1a\\n' + part(b'IHDR', struct.pack('>IIBBBBB', width, 1, 8, 0, 0, 0, 0)) + part(b'IDAT', zlib.compress(bytes(width + 1))) + part(b'IEND', b''))
d.sections[0].header.paragraphs[0].text = name + '页眉'
d.add_heading(name + '章', 1)
for item in '一二': d.add_paragraph(name + item, 'List Number')
d.add_paragraph(name + '自己的样式', d.styles.add_style(name + '样式', 1))
d.add_picture(png(len(name) * 11 + ord(name) % 7))
d.add_table(1, 1, 'Table Grid').cell(0, 0).text = name + '表'
link = d.part.relate_to('https://example.org/' + str(ord(name)), docx.opc.constants.RELATIONSHIP_TYPE.HYPERLINK, is_external=True)
d.paragraphs[0]._p.append(parse_xml('<w:hyperlink %s r:id="%s"><w:bookmarkStart w:id="0" w:name="here"/><w:bookmarkEnd w:id="0"/></w:hyperlink>' % (nsdecls('w', 'r'), link)))
if name == '乙': d.sections[0].page_width, d.sections[0].page_height = d.sections[0].page_height, d.sections[0].page_width
d.save(file)`

test('each file keeps its text, lists, pictures, tables, links and paper; headers and styles are the first one’s', async () => {
  const folder = scratchDir()
  const files = [...'甲乙丙'].map(name => {
    const file = join(folder, `${name}.docx`)
    withDocx(null, CHAPTER, name, file)
    return file
  })
  const out = join(folder, '全.docx')
  await joinWordFiles(files, out)
  const texts = await Promise.all(files.map(file => readDocumentText('docx-body', file)))
  const spoken = (text: string) => text.split('\n').filter(line => line.trim())
  expect(spoken(await readDocumentText('docx-body', out))).toEqual(texts.flatMap(spoken))
  const found = withDocx<Record<string, unknown>>(
    out,
    `
references = d.element.body.xpath('.//@r:id | .//@r:embed')
styles = {style.style_id for style in d.styles}
names = d.element.body.xpath('.//w:bookmarkStart/@w:name')
show({
  'loose': [id for id in references if id not in d.part.rels],
  'unknown': [id for id in d.element.body.xpath('.//w:pStyle/@w:val | .//w:tblStyle/@w:val') if id not in styles],
  'pictures': len({d.part.rels[id].target_part.blob for id in d.element.body.xpath('.//a:blip/@r:embed')}),
  'links': len({d.part.rels[id].target_ref for id in d.element.body.xpath('.//w:hyperlink/@r:id')}),
  'bookmarks': len(set(names)),
  'headers': [section.header.paragraphs[0].text for section in d.sections],
  'wide': [section.page_width > section.page_height for section in d.sections],
})`,
  )
  expect(found).toEqual({
    loose: [],
    unknown: [],
    pictures: 3,
    links: 3,
    bookmarks: 3,
    headers: ['甲页眉', '甲页眉', '甲页眉'],
    wide: [false, true, false],
  })
})

test('files of other programs come along with their notes and comments, whatever they call their elements', async () => {
  const folder = scratchDir()
  const noted = (name: string) =>
    writeWordXml(
      join(folder, `${name}.docx`),
      `<w:p><w:r><w:t>${name}</w:t><w:footnoteReference w:id="1"/></w:r><w:r><w:commentReference w:id="0"/></w:r></w:p>`,
      {
        footnotes: `<w:footnotes><w:footnote w:id="1"><w:p><w:r><w:t>${name}注</w:t></w:r></w:p></w:footnote></w:footnotes>`,
        comments: `<w:comments><w:comment w:id="0"><w:p><w:r><w:t>${name}批</w:t></w:r></w:p></w:comment></w:comments>`,
      },
    )
  const strange = writeWordXml(join(folder, '丙.docx'), '', {
    'word/document.xml':
      '<document xmlns="http://purl.oclc.org/ooxml/wordprocessingml/main"><body><p><r><t>丙</t></r></p></body></document>',
  })
  const out = join(folder, '全.docx')
  await joinWordFiles([strange, noted('甲'), noted('乙')], out)
  expect(new Set((await readDocumentText('docx', out)).match(/[甲乙丙][注批]?/g))).toEqual(
    new Set(['丙', '甲', '甲注', '甲批', '乙', '乙注', '乙批']),
  )
})

test('a chapter that comes again has its picture once, and its pages end where they did', async () => {
  const folder = scratchDir()
  const files = [...'甲乙'].map(name => join(folder, `${name}.docx`))
  for (const file of files) {
    const withEnd = CHAPTER.replace('d.save(file)', `d.add_paragraph('末段')\nd.save(file)`)
    withDocx(null, withEnd, file.at(-6)!, file)
  }
  const [both, again] = ['全', '再'].map(name => join(folder, `${name}.docx`)) as [string, string]
  await joinWordFiles(files, both)
  await changeWordFile({ file: both, version: { file: files[0]! }, wish: '润色' }, again)
  const count = `show([len(d.element.body.xpath('.//a:blip')), len(d.sections), sum(p.text == '末段' for p in d.paragraphs)])`
  expect(withDocx(again, count)).toEqual([2, 2, 2])
})

test('contracts of one name keep their titles, also where their text has a style', async () => {
  const folder = scratchDir()
  const files = [...'甲乙'].map(name => join(folder, `${name}.docx`))
  const lines = "d.add_heading('劳动合同', 1); d.add_paragraph('员工：' + args[0], 'Body Text'); d.save(args[1])"
  for (const [place, file] of files.entries()) withDocx(null, lines, '甲乙'[place]!, file)
  const out = join(folder, '全.docx')
  await joinWordFiles(files, out)
  const text = await readDocumentText('docx-body', out)
  expect(text.split('\n').filter(Boolean)).toEqual(['劳动合同', '员工：甲', '劳动合同', '员工：乙'])
})
