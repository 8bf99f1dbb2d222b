/*
 * Runs the merge against real Python and real Word files in scratch folders, then reads the result
 * back through python-docx snippets. The first tests call mergeDocxFiles directly and check which
 * way it took, what was carried over and what a failure leaves behind. One test swaps in a wrapper
 * for Python to record what would be installed. The last table checks which files
 * collectDocxCandidates picks and in what order, with file times set by hand so that the order is
 * certain.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { writeIllustratedDocx } from '../../../../test/support/team-documents'
import { paragraphsOf, withDocx } from '../../../../test/support/word'
import { findPython } from '../../../system/python'
import { collectDocxCandidates } from './word-candidates'
import { mergeDocxFiles } from './word-merge'

/**
 * The header and the added section are there to be lost: REFERENCES would list a header reference
 * in the body, and the expected list names the hyperlink alone.
 */
const LINK = `
from docx.oxml import parse_xml
from docx.oxml.ns import nsdecls
id = d.part.relate_to('https://example.org/a', docx.opc.constants.RELATIONSHIP_TYPE.HYPERLINK, is_external=True)
d.paragraphs[0]._p.append(parse_xml('<w:hyperlink %s r:id="%s"/>' % (nsdecls('w', 'r'), id)))
d.sections[0].header.paragraphs[0].text = '页眉'
d.add_section()
d.save(sys.argv[1])`

/**
 * A part reached through a relationship that is neither a picture nor a link. With it in a source,
 * the expected mode changes from pydocx to docxcompose.
 */
const CHART = `
from docx.oxml import parse_xml
from docx.oxml.ns import nsdecls
part = docx.opc.part.Part(docx.opc.packuri.PackURI('/word/charts/chart1.xml'), 'application/xml', b'<chart/>', d.part.package)
id = d.part.relate_to(part, docx.opc.constants.RELATIONSHIP_TYPE.CHART)
d.paragraphs[0]._p.append(parse_xml('<c:chart %s r:id="%s"/>' % (nsdecls('c', 'r'), id)))
d.save(sys.argv[1])`

/**
 * Lists the last piece of the relationship type for each r:id in the body, such as "hyperlink". An
 * id without its relationship would raise a KeyError here.
 */
const REFERENCES = `show([d.part.rels[id].reltype.split('/')[-1] for id in d.element.body.xpath('.//@r:id')])`

test.each([
  ['a link is carried over, a header is left behind', LINK, 'pydocx', ['hyperlink']],
  ['a chart takes the other way', CHART, 'docxcompose', ['chart']],
])('each source keeps its own picture and table; %s', async (_what, addition, mode, references) => {
  const folder = scratchDir()
  const sources = [
    writeIllustratedDocx(join(folder, '甲.docx'), '甲', 11),
    writeIllustratedDocx(join(folder, '乙.docx'), '乙', 22),
  ]
  withDocx(sources[1]!, addition)
  // Agents write into this folder.
  for (const module of ['docx', 'json']) writeFileSync(join(folder, `${module}.py`), 'raise SystemExit("taken over")')
  const out = join(folder, '合.docx')
  // The modules planted above end Python at once if they are imported from the folder of the
  // output. The third source doesn't exist, and the merge still has to succeed with the other two.
  expect(await mergeDocxFiles([...sources, join(folder, '没有.docx')], out)).toBe(mode)
  expect(paragraphsOf(out).filter(text => text.trim())).toEqual(['甲的正文', '<11>', '乙的正文', '<22>'])
  expect(withDocx(out, 'show([table.cell(0, 0).text for table in d.tables])')).toEqual(['甲的表格', '乙的表格'])
  expect(withDocx(out, REFERENCES)).toEqual(references)
  expect(readdirSync(folder).filter(name => name.startsWith('_dsh'))).toEqual([])
})

test('a broken source leaves no file, and both reasons', async () => {
  const folder = scratchDir()
  const [broken, out] = [join(folder, '坏.docx'), join(folder, '合.docx')]
  writeFileSync(broken, '不是 Word')
  // The same broken file is given twice, so neither way has anything to work with, and the message
  // must hold a reason for both.
  await expect(mergeDocxFiles([broken, broken], out)).rejects.toThrow(/^pydocx: .+ \| docxcompose: /)
  expect(existsSync(out)).toBe(false)
})

test.skipIf(process.platform === 'win32')(
  'a missing library is asked for by its exact version, and over https only',
  async () => {
    const folder = scratchDir()
    const [python, asked] = [join(folder, 'python'), join(folder, 'asked')]
    const modules = join(folder, 'modules')
    mkdirSync(modules)
    writeFileSync(join(modules, 'docx.py'), 'raise ImportError()')
    writeFileSync(join(modules, 'pip.py'), `import sys\nprint(*sys.argv[5:], file=open('${asked}', 'a'))`)
    // The real interpreter is looked up before PYTHON is stubbed below. Looked up afterwards, it
    // could be this wrapper, which would then call itself.
    writeFileSync(python, `#!/bin/sh\nPYTHONPATH='${modules}' exec '${findPython()}' "$@"`)
    chmodSync(python, 0o755)
    vi.stubEnv('PYTHON', python)
    vi.stubEnv('DSH_PIP_MIRRORS', 'http://a.test/simple, https://b.test/simple')
    onTestFinished(() => void vi.unstubAllEnvs())
    await expect(mergeDocxFiles([python], join(folder, '合.docx'))).rejects.toThrow('python-docx unavailable')
    // The first line is the try without a mirror, the second the https mirror. The http mirror
    // leaves no line, so it was never asked.
    expect(readFileSync(asked, 'utf8')).toBe(
      'python-docx==1.2.0\n--index-url https://b.test/simple python-docx==1.2.0\n',
    )
  },
)

test.each([
  [
    'never these',
    [
      '本/a.docx',
      '本/1/2/3/b.DOCX',
      '本/1/2/3/4/深.docx',
      '本/~$c.docx',
      '本/c-合并.docx',
      '本/兜底稿.docx',
      '本/c（上一版）.docx',
    ],
    ['a.docx', 'b.DOCX'],
  ],
  [
    'those of the kind that is wanted',
    ['本/技术标2.docx', '本/商务标.docx', '本/技术标.docx'],
    ['技术标2.docx', '技术标.docx'],
  ],
  ['one is filled up from the folders beside', ['邻/方案.docx', '邻/杂记.docx', '本/a.docx'], ['方案.docx', 'a.docx']],
  ['none is not', ['邻/方案.docx', '本/a.md'], []],
])('candidates, oldest first: %s', async (_what, files, names) => {
  const root = scratchDir()
  for (const [age, file] of files.entries()) {
    const path = join(root, file)
    mkdirSync(dirname(path), { recursive: true })
    // 2000 bytes is exactly the least that a candidate may have. The place in the list becomes the
    // age: the first file is the oldest.
    writeFileSync(path, Buffer.alloc(2000))
    utimesSync(path, 1000 + age, 1000 + age)
  }
  // The neighbour folder counts as recent because it was created just now. The old times are set
  // on the files, not on their folders.
  const found = await collectDocxCandidates(join(root, '本'), '技术标.docx')
  expect(found.map(({ path }) => basename(path))).toEqual(names)
})
