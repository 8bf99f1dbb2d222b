/** New lines of a Word file have the looks of others that say as much. */
import { join } from 'node:path'
import { strFromU8, unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import { writePicture } from '../../../../test/support/pictures'
import { scratchDir } from '../../../../test/support/scratch'
import { writeWordXml } from '../../../../test/support/word'
import { changedWordFile } from './word-file'

/**
 * Builds one run whose text keeps its blanks. Each name goes between "<w:" and "/>", so it may
 * carry an attribute: look('x', 'b', RED) gives <w:b/> and then the colour. Without names there is
 * no w:rPr at all, not an empty one. As results are compared as strings, the order of the names
 * has to be the one in which the file is written.
 */
const look = (text: string, ...names: string[]) =>
  `<w:r>${names.length > 0 ? `<w:rPr>${names.map(name => `<w:${name}/>`).join('')}</w:rPr>` : ''}<w:t xml:space="preserve">${text}</w:t></w:r>`
/**
 * Puts whole elements into w:pPr, unlike the bare names that a run takes, and leaves w:pPr out
 * when they are an empty string. What follows is joined as it is, so raw XML such as a tab or a
 * field can stand among the runs. Without runs this gives an open and a closing tag, not <w:p/>.
 */
const paragraph = (properties: string, ...runs: string[]) =>
  `<w:p>${properties && `<w:pPr>${properties}</w:pPr>`}${runs.join('')}</w:p>`
/**
 * An element's name with its attribute, without brackets, since it is only valid inside a run made
 * above.
 */
const GREEN = 'color w:val="1F6B3A"'
const RED = 'color w:val="A02020"'
/**
 * A complete element for a paragraph's properties. It marks one paragraph among plain ones, so
 * that a result shows from which of them the properties came.
 */
const INDENTED = '<w:ind w:left="567"/>'
/**
 * Two lines with the same build, but labels in different colours. The label's run includes the
 * blank behind the colon, and the words behind it are in italics. The red one stands last, next to
 * where the first case adds its line, so green can only come from the paragraph with the same
 * name, not from the nearest one.
 */
const [RIGHT, WRONG] = ['10 pages', 'ten pages'].map((text, at) =>
  paragraph('', look(at ? 'Wrong: ' : 'Right: ', 'b', at ? RED : GREEN), look(text, 'i')),
) as [string, string]

test.each<[string, string[], string, string]>([
  [
    'an example, like others of its name',
    [RIGHT, WRONG, paragraph('', look('Ask the chief sub.'))],
    '【原文】Wrong: ten pages【此后新增】Right: 9.30 am',
    paragraph('', look('Right:', 'b', GREEN), look(' 9.30 am', 'i')),
  ],
  [
    'the next motion, like the one before the vote on it',
    [
      paragraph('', look('议案三：提供担保', 'b', RED)),
      paragraph(INDENTED, look('表决情况：', 'b'), look('全票通过。')),
    ],
    '【原文】表决情况：全票通过。【此后新增】议案四：选举监事',
    paragraph('', look('议案四：选举监事', 'b', RED)),
  ],
  [
    'another agent in a form, underlined where the first one is',
    [
      paragraph(
        '',
        look('受托人：'),
        look(' 周文斌 ', 'u w:val="single"'),
        look('  性别：'),
        look(' 男', 'u w:val="single"'),
      ),
    ],
    '【原文】受托人： 周文斌   性别： 男【此后新增】受托人： 沈婷   性别： 女',
    paragraph(
      '',
      look('受托人：'),
      look(' 沈婷 ', 'u w:val="single"'),
      look('  性别：'),
      look(' 女', 'u w:val="single"'),
    ),
  ],
  [
    'a person, with the name in bold',
    [paragraph('', look('Priya Nair', 'b'), look(', reporter, ext. 121'))],
    '【原文】Priya Nair, reporter, ext. 121【此后新增】Tom Hale, reporter, ext. 122',
    paragraph('', look('Tom Hale', 'b'), look(', reporter, ext. 122')),
  ],
  [
    'a sentence, whose first words are no name',
    [paragraph('', look('Priya Nair', 'b'), look(', our reporter, was there.'))],
    '【原文】Priya Nair, our reporter, was there.【此后新增】On Monday, the council meets.',
    paragraph('', look('On Monday, the council meets.')),
  ],
  [
    'running text below items with letters',
    [paragraph('', look('We print in colour.')), paragraph(INDENTED, look('a) fonts embedded'))],
    '【原文】a) fonts embedded【此后新增】Invoices are due within 30 days.',
    paragraph('', look('Invoices are due within 30 days.')),
  ],
  ...[
    ['Sunday【此后新增】2 pm\tCeilidh', 'behind a title'],
    ['3 pm\tQuiz【改为】2 pm\tCeilidh\n3 pm\tQuiz', 'above another one'],
  ].map(([text, where]): [string, string[], string, string] => [
    `a line with tabs among such, ${where}, which is no table`,
    [paragraph('', look('Sunday')), paragraph('', look('3 pm'), '<w:r><w:tab/></w:r>', look('Quiz'))],
    `【原文】${text}`,
    paragraph('', '<w:r><w:t xml:space="preserve">2 pm</w:t><w:tab/><w:t xml:space="preserve">Ceilidh</w:t></w:r>'),
  ]),
  [
    'lines with tabs that come with another one of theirs',
    [
      `<w:tbl><w:tr><w:tc>${paragraph('', look('Total'))}</w:tc><w:tc>${paragraph('', look('900'))}</w:tc></w:tr></w:tbl>`,
      paragraph('', look('Payment:', 'b'), '<w:r><w:tab/></w:r>', look('30 days')),
    ],
    '【原文】Payment:\t30 days【改为】Payment:\t14 days\n\n**Bank:**\tSuzhou\n\n**Account:**\t7066',
    paragraph('', look('Bank:', 'b'), '<w:r><w:tab/><w:t xml:space="preserve">Suzhou</w:t></w:r>'),
  ],
  [
    'a translation, in which its author says what is bold',
    [paragraph('', look('交货期：收到预付款后'), look('75天', 'b'), look('。'))],
    '【原文】交货期：收到预付款后75天。【改为】Delivery: **75 days** after the deposit.',
    look('75 days ', 'b') + look('after the deposit'),
  ],
  [
    'a title that its author puts in the middle',
    [paragraph(INDENTED, look('Signed.'))],
    '【原文】Signed.【此后新增】<p align="center">List of sites</p>',
    paragraph(
      '<w:ind w:left="567" w:firstLineChars="0" w:firstLine="0"/><w:jc w:val="center"/>',
      look('List of sites'),
    ),
  ],
  [
    'a time in bold, before its tab',
    [paragraph('', look('10 am', 'b'), look('\tMarket')).replace('>\t', '/><w:tab/><w:t>')],
    '【原文】10 am\tMarket【此后新增】7.30 pm\tGhost Train',
    look('7.30 pm', 'b'),
  ],
  [
    'a sentence above a title that only looks like one',
    [paragraph(INDENTED, look('We have 48 beds.')), paragraph('', look('Map')), paragraph('', look('Contact', 'b'))],
    '【原文】Map【此后新增】We call each patient.',
    paragraph(INDENTED, look('We call each patient.')),
  ],
  [
    'the title of a part, like those that somebody has set by hand',
    [paragraph(INDENTED, look('Contact', 'b')), paragraph('', look('Call us at any time.'))],
    '【原文】Call us at any time.【此后新增】## Parking\n\nBehind the house.',
    paragraph(INDENTED, look('Parking', 'b')) + paragraph('', look('Behind the house.')),
  ],
  [
    'a second slip below a line to cut along, like the first one',
    [paragraph('', look('Slip', 'b', RED)), paragraph('', look('Name:', 'i')), paragraph('', look('Thank you.'))],
    '【原文】Thank you.【此后新增】- - - cut here - - -\n\n## Slip\n\nName:',
    ['- - - cut here - - -', 'Slip', 'Name:']
      .map((text, at) => paragraph('', look(text, ...[[], ['b', RED], ['i']][at]!)))
      .join(''),
  ],
  [
    'a slip between two lines to cut along',
    [paragraph('', look('Slip', 'b', RED)), paragraph('', look('Name:', 'i')), paragraph('', look('－－－'))],
    '【原文】－－－【此后新增】## Slip\n\nName:\n\n－－－',
    paragraph('', look('Slip', 'b', RED)) + paragraph('', look('Name:', 'i')) + paragraph('', look('－－－')),
  ],
  [
    'a fourth place to sign, below those that tabs set side by side',
    [
      paragraph(INDENTED, look('It ends in June.')),
      paragraph('<w:tabs/>', look('Teacher:'), '<w:r><w:tab/></w:r>', look('Parent:')),
      paragraph('<w:tabs/>', look('Date'), '<w:r><w:tab/></w:r>', look('Date')),
    ],
    '【原文】Date\tDate【此后新增】Monitor:\nDate',
    paragraph('<w:tabs/>', look('Monitor:')) + paragraph('<w:tabs/>', look('Date')),
  ],
  [
    'a word of a new question, with the dots that the others have there',
    [paragraph('', look('A. 举酒'), look('属', 'em w:val="dot"'), look('客')), paragraph('', look('B. 而今安在哉'))],
    '【原文】B. 而今安在哉【此后新增】C. 纵一苇之所**如**',
    paragraph('', look('C. 纵一苇之所'), look('如', 'em w:val="dot"')),
  ],
  [
    'a salutation at the left, where paragraphs begin with blanks',
    [paragraph('', look('\u3000\u3000特此证明。'))],
    '【原文】特此证明。【此后新增】<p align="left">王先生：</p>',
    paragraph('<w:ind w:firstLineChars="0" w:firstLine="0"/><w:jc w:val="left"/>', look('王先生：')),
  ],
  [
    'a sentence below a title alone, which isn’t one',
    [paragraph('<w:jc w:val="center"/>', look('Our day', 'b'))],
    '【原文】Our day【此后新增】Whoever is late three times cleans up.',
    paragraph('', look('Whoever is late three times cleans up.')),
  ],
  [
    'a date below the title, in the middle',
    [paragraph('<w:jc w:val="center"/>', look('Leaving hospital', 'b')), paragraph('', look('Drink little.'))],
    '【原文】Leaving hospital【此后新增】<p align="center">29 December</p>',
    paragraph('<w:ind w:firstLineChars="0" w:firstLine="0"/><w:jc w:val="center"/>', look('29 December')),
  ],
  [
    'what is enclosed, at the left below a date at the right',
    [paragraph('<w:jc w:val="right"/>', look('29 December'))],
    '【原文】29 December【此后新增】<p align="left">Enclosed: a list</p>',
    paragraph('<w:ind w:firstLineChars="0" w:firstLine="0"/><w:jc w:val="left"/>', look('Enclosed: a list')),
  ],
  [
    'a chapter like those that are counted so, whatever the level of its heading',
    [
      paragraph('<w:outlineLvl w:val="0"/>', look('4 Stores')),
      paragraph('<w:outlineLvl w:val="1"/>', look('4.1 Tools')),
    ],
    '【原文】4.1 Tools【此后新增】## 5 Drills',
    paragraph('<w:outlineLvl w:val="0"/>', look('5 Drills')),
  ],
  [
    'a name of two characters, as wide as others',
    [paragraph('', look('施文涛', 'b') + look('  负责统计。'))],
    '【原文】施文涛  负责统计。【此后新增】方  瑜  负责民政。',
    `${look('方  瑜  ', 'b')}${look('负责民政。')}`,
  ],
  [
    'an opinion above the place to sign',
    [paragraph('', look(`${'\u3000'.repeat(17)}签字：`))],
    '【原文】签字：【改为】同意推荐。\n签字：',
    paragraph('', look('同意推荐。')),
  ],
  [
    'an annex, titled like the document',
    [paragraph('<w:jc w:val="center"/>', look('Contract', 'b', RED)), paragraph('', look('Signed.'))],
    '【原文】Signed.【此后新增】<div style="page-break-before: always"></div>\n\n## Annex\n\nA list.',
    paragraph('<w:pageBreakBefore/><w:jc w:val="center"/>', look('Annex', 'b', RED)) + paragraph('', look('A list.')),
  ],
  [
    'the name of a table, counted by Word',
    [
      paragraph(
        '',
        look('Table ', 'b'),
        '<w:fldSimple w:instr=" SEQ Table ">',
        look('1', 'b'),
        '</w:fldSimple>',
        look('  Shares', 'b'),
      ),
    ],
    '【原文】Table 1  Shares【此后新增】<p align="center">**Table 2  Brands**</p>',
    `<w:fldSimple w:instr=" SEQ Table "><w:r><w:rPr><w:b/></w:rPr><w:t>2</w:t></w:r></w:fldSimple>${look('  Brands', 'b')}`,
  ],
  [
    'a question in bold, and its answers with tabs',
    [
      paragraph('', look('1. Who are you?', 'b')),
      paragraph(INDENTED, look('A. patient\tB. visitor')).replace('\t', '</w:t><w:tab/><w:t>'),
      paragraph('<w:jc w:val="right"/>', look('Date:')),
    ],
    '【原文】A. patient\tB. visitor【此后新增】**2. Would you come again?**\nA. yes\tB. no',
    paragraph('', look('2. Would you come again?', 'b')) +
      paragraph(INDENTED, look('A. yes\tB. no')).replace('\t', '</w:t><w:tab/><w:t xml:space="preserve">'),
  ],
  [
    'a question above another one, below the empty line that parts them from the rest',
    [paragraph('', look('Tick one box.')), '<w:p/>', paragraph('', look('1. Who are you?'))],
    '【原文】1. Who are you?【改为】1. How old are you?\n2. Who are you?',
    `<w:p/>${paragraph('', look('1. How old are you?'))}`,
  ],
])('%s', async (_what, body, text, added) => {
  // What is expected may be a whole paragraph, several in a row or just neighbouring runs. Within
  // it, the split into runs and the order of the properties must match to the letter; what stands
  // around it is left open.
  expect(await changed(body, text)).toContain(added)
})

// Covers a cell that has an empty paragraph above its line to sign on. The opinion goes into a
// line without any look of its own, so its size has to be taken from elsewhere in the row.
test('an opinion in the free line of a cell is as large as the line to sign on', async () => {
  // The empty paragraph has neither properties nor a run, and only the line below it states a
  // size.
  const cell = `<w:tc><w:tcPr/><w:p/>${paragraph('', look('签字：', 'sz w:val="24"'))}</w:tc>`
  // The cell with the label has no size either, so 24 in the result can only come from the line to
  // sign on.
  const table = `<w:tbl><w:tblPr/><w:tr><w:tc><w:tcPr/>${paragraph('', look('意见'))}</w:tc>${cell}</w:tr></w:tbl>`
  // Tabs part the cells of a row, and <br> parts the lines within one. The signature line is
  // repeated in the new text because the replacement stands for the whole row.
  expect(await changed([table], '【原文】意见\t签字：【改为】意见\t同意。<br>签字：')).toContain(
    paragraph('', look('同意。', 'sz w:val="24"')),
  )
})

// Two changes meet here, one behind the table's last row and one in the paragraph below, with an
// empty paragraph between them that belongs to neither.
test('a new last row stands in its table, and not below the empty line behind that', async () => {
  // An empty text still gives a cell with a paragraph and an empty run, so the row keeps its three
  // columns.
  const row = (...texts: string[]) =>
    `<w:tr>${texts.map(text => `<w:tc>${paragraph('', look(text))}</w:tc>`).join('')}</w:tr>`
  const table = `<w:tbl><w:tblPr/>${row('Plug', '30', '')}</w:tbl>`
  // The tab at the end of each row stands for the empty third cell: "Wiper\t40\t" splits into
  // "Wiper", "40" and "".
  const text = '【原文】Plug\t30\t【此后新增】Wiper\t40\t\n【原文】Sign by 1 May.【改为】Sign by 1 June.'
  const written = await changed([table, '<w:p/>', paragraph('', look('Sign by 1 May.'))], text)
  expect(written.indexOf('Wiper')).toBeLessThan(written.indexOf('</w:tbl>'))
})

// The old list has two columns and the new table three, so places can't simply be copied one by
// one: the third column has no counterpart, and the first now holds figures where the old one
// holds names.
test('a new table looks like the nearest list, figures like figures, and shares the width by what it says', async () => {
  // Both columns are equally wide, so widths that differ later must come from the new texts. The
  // place is set by the caller, which makes it visible from which column a cell took its look.
  const cell = (text: string, place: string) =>
    `<w:tc><w:tcPr><w:tcW w:w="4000" w:type="dxa"/></w:tcPr>${paragraph(`<w:jc w:val="${place}"/>`, look(text, RED))}</w:tc>`
  // A head and one row below it. Names are in the middle and sums at the right, which ties each
  // kind of content to a place.
  const rows = [
    ['Firm', 'Sum'],
    ['Hill & Sons', '480'],
  ].map(([name, sum]) => `<w:tr>${cell(name!, 'center')}${cell(sum!, 'right')}</w:tr>`)
  const list = `<w:tbl><w:tblPr><w:tblStyle w:val="Own"/></w:tblPr><w:tblGrid><w:gridCol w:w="4000"/><w:gridCol w:w="4000"/></w:tblGrid>${rows.join('')}</w:tbl>`
  const text =
    '【原文】Signed.【此后新增】| No | Brand | Class |\n|---|---|---|\n| 1 | Blue Boat and its sisters | 41 |'
  const written = await changed([list, paragraph('', look('Signed.'))], text)
  // Cuts off the old list, which stands above this paragraph. Otherwise its own style, places and
  // widths would be found as well and counted with the new ones.
  const added = written.slice(written.indexOf('Signed.'))
  expect(added).toContain('<w:tblStyle w:val="Own"/>')
  // Read row by row. The head goes by column: the middle as above "Firm", then right as above
  // "Sum", and right again for the third. The row below goes by content: "1" and "41" stand at the
  // right like "480", and the brand in the middle like "Hill & Sons".
  expect(Array.from(added.matchAll(/<w:jc w:val="(\w+)"\/>/g), ([, place]) => place)).toEqual([
    'center',
    'right',
    'right',
    'right',
    'center',
    'right',
  ])
  const widths = Array.from(added.matchAll(/<w:gridCol w:w="(\d+)"/g), ([, width]) => Number(width))
  // The brand's column holds 25 characters in its longest text and the first column only "No" and
  // "1", so equal thirds would fail here.
  expect(widths[1]).toBeGreaterThan(2 * widths[0]!)
  // The old grid adds up to 4000 + 4000 = 8000. The new one has to fill the same width, with a
  // little room for what rounding takes away.
  expect(widths.reduce((sum, width) => sum + width, 0)).toBeGreaterThan(7990)
})

// Each case gives the old label and its text, then the new pair. The label ends in a different way
// in each: with a colon, with a full stop that more text follows, with the number itself, or with
// a wide blank behind a title. In the last case number and title share the typeface, so both have
// to get it in the new line.
test.each([
  ['a name with a colon', '地点：', '在党群服务中心二楼。', '联系人：', '林芳。'],
  ['a title before its text', '（一）排查。', '每个月查一次，并登记。', '（二）夜查。', '每周一次，2人。'],
  ['the number of a clause', '第一条　', '出户牵绳。', '第二条　', '不得抛物。'],
  ['a number and a title', '第一条　养犬　', '出户牵绳，及时清理粪便。', '第二条　楼道　', '不得堆物。'],
])('%s has its typeface in a new line, too', async (_what, label, said, ...added) => {
  const written = (name: string, text: string) => paragraph('', look(name, 'rFonts w:eastAsia="楷体"'), look(text))
  const text = `【原文】${label}${said}【此后新增】${added.join('')}`
  expect(await changed([written(label, said)], text)).toContain(written(...added))
})

/** One that Word lets people tick. */
const box = (isTicked: boolean) =>
  `<w:sdt><w:sdtPr><w14:checkbox><w14:checked w14:val="${Number(isTicked)}"/></w14:checkbox></w:sdtPr><w:sdtContent>${look(isTicked ? '☑' : '☐')}</w:sdtContent></w:sdt>`

// The first case needs a ticked box though the line has only empty ones, so both the sign and the
// checked value of a copied box must change. In the second, words take the place of the boxes, and
// no control may stay behind.
test.each([
  [
    'has boxes like those beside it',
    '【此后新增】压疮：☐低 ☑高',
    [look('压疮：'), box(false), look('低 '), box(true), look('高')],
  ],
  ['keeps none in which words stand now', '【改为】跌倒：12分', [look('跌倒：'), look('12分')]],
])('a line that can be ticked %s', async (_what, now, runs) => {
  const line = paragraph('', look('跌倒：'), box(false), look('低 '), box(false), look('高'))
  // In the text of a change, a box is just its sign, ☐ or ☑, while the file holds a whole control
  // for it.
  const written = await changed([line], `【原文】跌倒：☐低 ☐高${now}`)
  // Runs without properties and words may be left beside the boxes. They show nothing, and are
  // dropped here so that they don't come between the runs that are compared.
  expect(written.replaceAll(look(''), '')).toContain(paragraph('', ...runs))
})

const CAPTION = '<w:pStyle w:val="a5"/>'
/**
 * Given a string, replace changes the first match only. So the opening tag gets the namespace and
 * the closing one, which can't have attributes, stays as it is.
 */
const drawn = '<w:r><w:drawing><wp:inline><wp:extent cx="100" cy="200"/></wp:inline></w:drawing></w:r>'.replace(
  'inline>',
  'inline xmlns:wp="http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing">',
)

// With a caption in the body, be it below a picture or in a table's cell, its style wins over the
// centring that the change asks for. Only without one is the name put in the middle, and its first
// line then has no indent.
test.each([
  ['like those of other pictures', [paragraph('', drawn), paragraph(CAPTION, look('The pier'))], CAPTION],
  [
    'like those in a table',
    [
      `<w:tbl><w:tr><w:tc>${paragraph('', drawn)}${paragraph(CAPTION, look('The pier'))}</w:tc><w:tc><w:p/></w:tc></w:tr></w:tbl>`,
    ],
    CAPTION,
  ],
  [
    'in the middle, where a picture has none',
    [paragraph('', drawn), paragraph('', look('It rained.'))],
    '<w:ind w:firstLineChars="0" w:firstLine="0"/><w:jc w:val="center"/>',
  ],
])('the name of a new picture looks %s', async (_what, others, properties) => {
  const picture = writePicture(join(scratchDir(), 'crewe.png'), 90)
  const text = `【原文】The terminal is late.【此后新增】![Alan Crewe](${picture})\n<p align="center">Alan Crewe</p>【完】`
  // The other pictures come last, behind a plain paragraph, so the caption's look has to be found
  // further off than in the paragraphs next to the new picture.
  const body = [paragraph('', look('The terminal is late.')), paragraph('', look('Fees will rise.')), ...others]
  expect(await changed(body, text)).toContain(paragraph(properties, look('Alan Crewe')))
})

/**
 * Takes a test all the way: it writes a file with this body, applies the change and returns the
 * XML of the new file's main part as one string.
 */
async function changed(body: readonly string[], text: string): Promise<string> {
  const file = writeWordXml(join(scratchDir(), 'a.docx'), body.join(''))
  const pieces: Uint8Array[] = []
  // The new file comes in pieces. They are collected first, because a zip archive has its
  // directory at the end and is unpacked here as a whole.
  for await (const piece of changedWordFile({ file, version: { text }, wish: 'Add it' })) pieces.push(piece)
  const written = strFromU8(unzipSync(Buffer.concat(pieces))['word/document.xml']!)
  // Bold for complex scripts is written beside the usual bold. The helpers above make only <w:b/>,
  // so its twin is taken out before strings are compared.
  return written.replaceAll('<w:bCs/>', '')
}
