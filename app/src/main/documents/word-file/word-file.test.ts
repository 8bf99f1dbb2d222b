/*
 * Builds small Word files out of XML strings, reads them back and compares the text, so each rule
 * of reading stands beside the markup that calls for it. Small helpers nest into each other: runs
 * go into paragraphs, paragraphs into lists, cells or boxes, and the body is written to a scratch
 * folder before it is read. Most tests see only the tidied text of the body. Those on comments,
 * headings, size and time call the readers directly, since they need marks, offsets, untrimmed
 * text or an error.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { writeWordXml } from '../../../../test/support/word'
import { MOST_TIME_IN_SERIES, readDocumentText, readMarkedText, WordFileReader } from '../document-text'
import { renderDocxFromMd } from '../markdown-to-word'

/**
 * The text goes into the XML as it is, so an ampersand or angle bracket must come already escaped.
 * Without `xml:space` the blanks at its ends might not count, and the cases of struck blanks and
 * of a line to write on live by them.
 */
const run = (text: string, look = '') => `<w:r><w:rPr>${look}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`
const paragraph = (content: string, properties = '') => `<w:p><w:pPr>${properties}</w:pPr>${content}</w:p>`
/**
 * Depth counts from 0, as `w:ilvl` does, while the patterns name the same level from 1: depth 1 is
 * `%2`. List 0 takes a paragraph out of any list.
 */
const inList = (text: string, depth: number, list = 1) =>
  paragraph(run(text), `<w:numPr><w:ilvl w:val="${depth}"/><w:numId w:val="${list}"/></w:numPr>`)

/**
 * Paragraphs stand apart by an empty line, which becomes a single break here, so an expected text
 * has one line for each. Trimming also means that no test using this can tell blanks or empty
 * paragraphs at either end.
 */
const read = async (body: string, parts?: Parameters<typeof writeWordXml>[2]) =>
  (await readDocumentText('docx-body', writeWordXml(join(scratchDir(), 'a.docx'), body, parts)))
    .trim()
    .replaceAll('\n\n', '\n')

/**
 * What stands from "begin" to "separate" is the field's code, and from there to "end" its result.
 * Only the result is text to read.
 */
const FIELD = (kind: string) => `<w:r><w:fldChar w:fldCharType="${kind}"/></w:r>`
/**
 * Both versions stand in the file at once, so a reader that takes all it finds would say the
 * content twice.
 */
const VERSIONS = (best: string, old: string) =>
  `<mc:AlternateContent><mc:Choice>${best}</mc:Choice><mc:Fallback>${old}</mc:Fallback></mc:AlternateContent>`
const BOX = (text: string) => `<w:txbxContent>${paragraph(run(text))}</w:txbxContent>`

// Each row has a name, the content of one paragraph and the text expected of it. Some pin down
// where a rule stops: a raised "−5" becomes "⁻⁵" but a raised "th" stays as it is; four underlined
// blanks become four underscores while the two plain ones behind them stay blank; and the struck
// "5" and "% " join to one "~~5%~~" with the blank left outside.
test.each([
  [
    'inserted and removed text',
    `${run('共')}<w:del>${run('三十')}</w:del><w:ins>${run('45')}</w:ins>${run('天')}`,
    '共45天',
  ],
  ['text that was moved away', `<w:moveFrom>${run('旧')}</w:moveFrom><w:moveTo>${run('新')}</w:moveTo>`, '新'],
  [
    'controls within controls',
    `<w:sdt><w:sdtContent><w:sdt><w:sdtContent>${run('250 万元')}</w:sdtContent></w:sdt></w:sdtContent></w:sdt>`,
    '250 万元',
  ],
  [
    'a tick that has only its state',
    '<w:sdt><w:sdtPr><w14:checkbox><w14:checked w14:val="1"/></w14:checkbox></w:sdtPr><w:sdtContent/></w:sdt>',
    '☒',
  ],
  ['letters that their font shows as ticks', run('R', '<w:rFonts w:ascii="Wingdings 2"/>') + run('合格'), '☑合格'],
  ['simple fields', `<w:fldSimple w:instr="IF 5 &gt; 3">${run('甲')}</w:fldSimple>`, '甲'],
  [
    'a field within the code of another',
    `${FIELD('begin')}${FIELD('begin')}${FIELD('separate')}${run('x')}${FIELD('end')}${FIELD('separate')}${run('结果')}${FIELD('end')}`,
    '结果',
  ],
  ['a circled number', `${FIELD('begin')}<w:r><w:instrText>eq \\o\\ac(○,3)</w:instrText></w:r>${FIELD('end')}`, '③'],
  ['hidden text', run('底价', '<w:vanish/>') + run('报价'), '报价'],
  ['struck text', run('5', '<w:strike/>') + run('% ', '<w:dstrike w:val="1"/>') + run('10%'), '~~5%~~ 10%'],
  [
    'powers and references',
    run('1×10') +
      run('−5', '<w:vertAlign w:val="superscript"/>') +
      run('4') +
      run('th', '<w:vertAlign w:val="superscript"/>'),
    '1×10⁻⁵4th',
  ],
  ['figures that are lowered', run('log') + run('2', '<w:vertAlign w:val="subscript"/>') + run('8'), 'log₂8'],
  ['a line to write on', run('姓名') + run('    ', '<w:u w:val="single"/>') + run('  ') + run('班'), '姓名____  班'],
  [
    'a phonetic guide',
    `<w:r><w:ruby><w:rt>${run('shèn')}</w:rt><w:rubyBase>${run('甚')}</w:rubyBase></w:ruby></w:r>`,
    '甚',
  ],
  ['a text box without an old-style copy', `<w:r>${VERSIONS(`<w:drawing>${BOX('框')}</w:drawing>`, '')}</w:r>`, '框'],
  [
    'one text box in two versions',
    `<w:r>${VERSIONS(`<w:drawing>${BOX('框')}</w:drawing>`, `<w:pict>${BOX('框')}</w:pict>`)}</w:r>`,
    '框',
  ],
  [
    'an equation',
    '<m:oMath><m:f><m:num><m:r><m:t>a+b</m:t></m:r></m:num><m:den><m:r><m:t>2</m:t></m:r></m:den></m:f></m:oMath>',
    '(a+b)/2',
  ],
])('reads %s as Word shows it', async (_what, content, text) => {
  expect(await read(paragraph(content))).toBe(text)
})

const level = (place: number, format: string, text: string, more = '') =>
  `<w:lvl w:ilvl="${place}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/>${more}</w:lvl>`
/**
 * Lists 1 and 2 share pattern 7, and so one count, though list 2 starts its first level at 10.
 * `w:isLgl` turns the Chinese figure of the upper level into a decimal one, hence "1.1" and not
 * "一.1", and the suffix "nothing" leaves no blank behind it. List 3 has a sign of Wingdings as its
 * bullet, read as "✓".
 */
const NUMBERING = `<w:numbering>
  <w:abstractNum w:abstractNumId="7">
    ${level(0, 'chineseCountingThousand', '第%1条')}
    ${level(1, 'decimal', '%1.%2', '<w:isLgl/><w:suff w:val="nothing"/>')}
  </w:abstractNum>
  <w:abstractNum w:abstractNumId="8">${level(0, 'bullet', '\uf0fc', '<w:rPr><w:rFonts w:ascii="Wingdings"/></w:rPr>')}</w:abstractNum>
  <w:num w:numId="1"><w:abstractNumId w:val="7"/></w:num>
  <w:num w:numId="2"><w:abstractNumId w:val="7"/><w:lvlOverride w:ilvl="0"><w:startOverride w:val="10"/></w:lvlOverride></w:num>
  <w:num w:numId="3"><w:abstractNumId w:val="8"/></w:num></w:numbering>`

test('counts the numbers of lists as Word does', async () => {
  // Both the paragraph's mark and its run are deleted, so it must neither show nor count: the next
  // one is "第二条", not "第三条".
  const removed = inList('删去的条款', 0)
    .replace('</w:numPr>', '</w:numPr><w:rPr><w:del/></w:rPr>')
    .replace(/<w:r>.*<\/w:r>/, '<w:del>$&</w:del>')
  // The order matters, as each number rests on those before it. After "第二条" list 2 begins at its
  // own 10, and list 1, being of the same pattern, goes on from there with "第十一条".
  const body = [
    inList('付款', 0),
    inList('预付', 1),
    inList('尾款', 1),
    removed,
    // It begins a new page.
    inList('违约', 0).replace('<w:r>', '<w:r><w:br w:type="page"/></w:r>$&'),
    inList('逾期', 1),
    inList('附则', 0, 2),
    inList('生效', 0, 1),
    inList('已检', 0, 3),
    inList('不编号', 0, 0),
  ]
  expect(await read(body.join(''), { numbering: NUMBERING })).toBe(
    '第一条 付款\n1.1预付\n1.2尾款\n第二条 违约\n2.1逾期\n第十条 附则\n第十一条 生效\n✓ 已检\n不编号',
  )
})

test('counts a level as begun where a list skips it, as Word does', async () => {
  const numbering = `<w:numbering><w:abstractNum w:abstractNumId="0">${['%1.', '%1.%2', '%1.%2.%3']
    .map((text, place) => level(place, 'decimal', text, '<w:suff w:val="nothing"/>'))
    .join('')}</w:abstractNum>
    <w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>
    <w:num w:numId="2"><w:abstractNumId w:val="0"/><w:lvlOverride w:ilvl="0"><w:startOverride w:val="9"/></w:lvlOverride></w:num></w:numbering>`
  // The texts are empty, so only numbers are left to compare. Depth 1 comes first and takes level
  // 0 as begun: "1.1". Depth 2 right after "2." takes the skipped level as 1, giving "2.1.1", and
  // the next at depth 1 is therefore "2.2". List 2 goes on with "2.3", since its start of 9 counts
  // only once a paragraph stands at level 0 itself: "9.".
  const body = [1, 0, 2, 1].map(depth => inList('', depth)).join('') + inList('', 1, 2) + inList('', 0, 2)
  expect(await read(body, { numbering })).toBe('1.1\n2.\n2.1.1\n2.2\n2.3\n9.')
})

test('keeps figures in their column, and notes with their passage', async () => {
  const cell = (content: string, properties = '') => `<w:tc><w:tcPr>${properties}</w:tcPr>${content}</w:tc>`
  const text = (words: string) => cell(paragraph(run(words)))
  // The id is 2 but the label says 1: notes are numbered by their order in the text, not by their
  // ids.
  const note = '<w:r><w:footnoteReference w:id="2"/></w:r>'
  // In turn: a cell over two columns leaves an extra tab; a cell merged downwards leaves its place
  // empty; two paragraphs in a cell share a line; a cell over the whole row keeps its paragraphs
  // on lines of their own; the same with a free cell beside it stays one line, so that the free
  // cell shows; and a deleted row is gone.
  const rows = [
    cell(paragraph(run('名称')), '<w:vMerge w:val="restart"/>') +
      cell(paragraph(run('金额')), '<w:gridSpan w:val="2"/>'),
    cell(paragraph(''), '<w:vMerge/>') + text('收入') + text('支出'),
    cell(paragraph(run('材料') + note) + paragraph(run('含税'))) + text('') + text('1,250.00'),
    cell(paragraph(run('说明：')) + paragraph(run('一次付清')), '<w:gridSpan w:val="3"/>'),
    cell(paragraph(run('验收')) + paragraph(run('意见'))) + cell(paragraph(''), '<w:gridSpan w:val="2"/>'),
    `<w:trPr><w:del/></w:trPr>${text('删去的行')}`,
  ]
  // Its end was deleted, but no table goes on with a paragraph.
  const title = paragraph(run('预算'), '<w:rPr><w:del/></w:rPr>')
  const body = `${title}<w:tbl>${rows.map(row => `<w:tr>${row}</w:tr>`).join('')}</w:tbl>${paragraph(run('合计'))}`
  const footnotes = `<w:footnotes><w:footnote w:id="2">${paragraph(run('按合同价'))}</w:footnote></w:footnotes>`
  expect(await read(body, { footnotes })).toBe(
    '预算\n名称\t金额\t\n\t收入\t支出\n材料[注1] 含税\t\t1,250.00\n说明：\n一次付清\n验收 意见\t\t\n[注1] 按合同价\n合计',
  )
})

test('puts the data of the file into the controls that show it', async () => {
  const control = (path: string, kind: string, content: string) =>
    `<w:sdt><w:sdtPr><w:dataBinding w:xpath="${path}" w:storeItemID="{A}"/>${kind}</w:sdtPr><w:sdtEndPr/><w:sdtContent>${content}</w:sdtContent></w:sdt>`
  const old = run('单击此处') + run('输入')
  // The first path picks the second party, and its value replaces both old runs just once. The
  // second reads an attribute and writes it in the control's date format, with no content there to
  // fall back on. The third leads nowhere, so what the control showed stays.
  const body = [
    control('/n:contract[1]/n:party[2]', '<w:text/>', paragraph(old)),
    paragraph(control('/n:contract/@date', '<w:date><w:dateFormat w:val="yyyy年M月d日"/></w:date>', '')),
    paragraph(control('/n:contract/n:gone', '<w:text/>', old)),
  ]
  const data = '<contract date="2026-03-05T00:00:00"><party>甲</party><party>东北电气</party></contract>'
  const type = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/customXmlProps'
  // The ids differ in case, "{A}" in the control and "{a}" here, and must still match.
  const parts = {
    customXml1: data,
    'word/props.xml': '<ds:datastoreItem ds:itemID="{a}"/>',
    'word/_rels/customXml1.xml.rels': `<Relationships><Relationship Id="p" Type="${type}" Target="props.xml"/></Relationships>`,
  }
  expect(await read(body.join(''), parts)).toBe('东北电气\n2026年3月5日\n单击此处输入')
})

test('reads joined chapters in their place, and tells of one that it can not read', async () => {
  const folder = scratchDir()
  const inner = readFileSync(writeWordXml(join(folder, 'b.docx'), inList('安全', 0), { numbering: NUMBERING }))
  const page = Buffer.from(
    '<html><body><p>质量&nbsp;目标</p><table><tr><td>合格率</td><td><del>95%</del>98%</td><td>10<sup>5</sup></td></tr></table></body></html>',
  )
  // All four get names that end in ".xml", as the expected messages show, so only the content
  // tells what they are. The third is RTF, and the fourth a Word file cut off after 900 bytes.
  // Each costs one line of notice while the rest is still read. The joined file counts its own
  // "第一条", and the outer list goes on with "第二条".
  const parts = {
    aFChunk1: inner,
    aFChunk2: page,
    aFChunk3: Buffer.from('{\\rtf1 x}'),
    aFChunk4: inner.subarray(0, 900),
    numbering: NUMBERING,
  }
  const chunks = [1, 2, 3, 4].map(number => `<w:altChunk r:id="aFChunk${number}"/>`).join('')
  expect(await read(inList('总则', 0) + chunks + inList('附则', 0), parts)).toMatch(
    /^第一条 总则\n第一条 安全\n质量 目标\n合格率\t~~95%~~98%\t10⁵\n（此处嵌入的文件 aFChunk3.xml 未能读取.*）\n（此处嵌入的文件 aFChunk4.xml .*）\n第二条 附则$/,
  )
})

/**
 * The same words in two encodings. In UTF-8 the soft line break falls within the three bytes of
 * "同", so lines must be joined before bytes become letters. The HTML comment puts a line that
 * begins with "--" in the middle, which must not pass for the end of a part, or "价款" would be
 * lost.
 */
const QUOTED = {
  utf8: '<p class=3D"a">=E5=90=88=E5=90=\r\n=8C</p>\r\n\r\n<!-- a\r\n--><p>=E4=BB=B7=E6=AC=BE</p>',
  gb: '<p class=3D"a">=BA=CF=\r\n=CD=AC</p>\r\n\r\n<!-- a\r\n--><p>=BC=DB=BF=EE</p>',
}
const mail = (...heads: string[]) => `MIME-Version: 1.0\r\n${heads.join('\r\n')}`
/**
 * The boundary itself begins with two hyphens, and each line that parts adds two more: "----=_b".
 * Neither the words before the first part nor the XML in the second may get into the text.
 */
const parted = (head: string, page: string) =>
  mail(
    'Content-Type: multipart/related;\r\n\ttype="text/html"; boundary="--=_b"\r\n\r\nOne file\r\n',
    `----=_b\r\n${head}\r\n\r\n${page}\r\n`,
    '----=_b\r\nContent-Type: text/xml\r\n\r\n<xml>x</xml>\r\n----=_b--',
  )

// The heads differ in order, in quotes, in lines folded with blanks and in the charset's name;
// "utf8x" is not one that `TextDecoder` knows.
test.each([
  [
    'Word',
    parted(
      'Content-Location: file:///C:/a.htm\r\nContent-Transfer-Encoding: quoted-printable\r\nContent-Type: text/html; charset="gb2312"',
      QUOTED.gb,
    ),
  ],
  [
    'a web application',
    parted(
      'Content-Type: text/html;\r\n    charset="utf-8"\r\nContent-Transfer-Encoding: quoted-printable',
      QUOTED.utf8,
    ),
  ],
  [
    'a program without parts',
    mail('Content-Type: text/html; charset=utf8x', 'Content-Transfer-Encoding: quoted-printable\r\n\r\n') + QUOTED.utf8,
  ],
])('a web page is read whole as %s saves it', async (_who, page) => {
  const parts = { aFChunk1: Buffer.from(page) }
  expect(await read(`${paragraph(run('前'))}<w:altChunk r:id="aFChunk1"/>`, parts)).toBe('前\n合同\n价款')
})

test('comments are marks with their words, unless they are settled', async () => {
  const on = (id: number, content: string) =>
    `<w:commentRangeStart w:id="${id}"/>${content}<w:commentRangeEnd w:id="${id}"/><w:r><w:commentReference w:id="${id}"/></w:r>`
  // The paragraph's id is what `commentsExtended` refers to: "02" marks the second comment as
  // done, so it gives no mark.
  const comment = (id: number, words: string) =>
    `<w:comment w:id="${id}"><w:p w14:paraId="0${id}"><w:r><w:t>${words}</w:t></w:r></w:p></w:comment>`
  const body = paragraph(run('封面')) + paragraph(run('总价') + on(1, run('250') + run('万元')) + on(2, run('整')))
  const file = writeWordXml(join(scratchDir(), 'a.docx'), body, {
    comments: `<w:comments>${comment(1, '请核对')}${comment(2, '已改')}</w:comments>`,
    commentsExtended: '<w15:commentsEx><w15:commentEx w15:paraId="02" w15:done="1"/></w15:commentsEx>',
  })
  expect((await readMarkedText(file)).marks).toEqual([{ p: 2, t: '250万元', s: [], comment: '请核对' }])
  expect(await readDocumentText('docx', file)).toContain('【批注】「250万元」：请核对')
})

test('headings come with their numbers and their places in the text', async () => {
  const styles = '<w:styles><w:style w:styleId="a"><w:name w:val="heading 2"/></w:style></w:styles>'
  const heading = inList('材料', 1).replace('<w:numPr>', '<w:pStyle w:val="a"/><w:numPr>')
  // The empty paragraph ahead of the heading is trimmed off with the frame's text, so the
  // heading's offset has to shift by as much.
  const frame = `<w:tbl><w:tr><w:tc>${paragraph('')}${heading}</w:tc></w:tr></w:tbl>`
  const file = writeWordXml(join(scratchDir(), 'a.docx'), paragraph(run('前言')) + heading + frame, {
    styles,
    numbering: NUMBERING,
  })
  await using reader = new WordFileReader()
  const { text, headings } = await reader.read(file)
  expect(headings).toMatchObject([
    { level: 2, title: '1.1材料' },
    { level: 2, title: '1.2材料' },
  ])
  for (const { offset, title } of headings) expect(text.slice(offset)).toMatch(new RegExp(`^${title}\n`))
})

test('struck text is still struck in a Word file that was made of a text', async () => {
  const text = '违约金为~~5%~~10%，工期1~~3天，5~~7天'
  const file = join(scratchDir(), 'a.docx')
  writeFileSync(file, await renderDocxFromMd(text))
  const { marks } = await readMarkedText(file)
  expect([await readDocumentText('docx-body', file), marks]).toEqual([`${text}\n\n`, []])
})

/**
 * The name stands in the zip before the packed data and again in the directory at its end. From
 * the last one, 22 bytes back is the field with the unpacked size. Writing 10 there means that
 * only counting while unpacking can find the true size.
 */
const DOCUMENT = 'word/document.xml'

test.each([
  // It can't be unpacked, so nobody has tried.
  ['says so', (zip: Buffer) => zip.fill(0xff, zip.indexOf(DOCUMENT) + 100, zip.indexOf(DOCUMENT) + 200)],
  ['hides it', (zip: Buffer) => zip.writeUInt32LE(10, zip.lastIndexOf(DOCUMENT) - 22)],
])('a small file that unpacks to more than any document, and %s, is refused', async (_what, change) => {
  // 260 MiB of blanks pack to less than 1 MiB, so the size of the file itself can't be what gets
  // it refused.
  const file = writeWordXml(join(scratchDir(), 'a.docx'), ' '.repeat(260 * 2 ** 20))
  const zip = readFileSync(file)
  expect(zip.length).toBeLessThan(2 ** 20)
  change(zip)
  writeFileSync(file, zip)
  await expect(readDocumentText('docx', file)).rejects.toThrow('解压后过大')
})

test('in a series, a file that takes too long costs only its own text', async () => {
  // Only these two are faked, so that the reading itself goes on in real time. The clock moves on
  // before anything is awaited, so `read` must have set its limit by then. The same reader then
  // has to read the same file.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const file = writeWordXml(join(scratchDir(), 'a.docx'), paragraph(run('正文')))
  await using reader = new WordFileReader()
  const reading = reader.read(file)
  vi.advanceTimersByTime(MOST_TIME_IN_SERIES)
  await expect(reading).rejects.toThrow()
  expect((await reader.read(file)).text).toContain('正文')
})
