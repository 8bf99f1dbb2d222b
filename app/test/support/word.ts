/** Word files as python-docx reads and writes them, so that our own code isn't its own judge. */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { strToU8, zipSync } from 'fflate'
import { findPython } from '../../src/system/python'

/** Runs lines that have the document as `d`; `show(value)` answers a value. */
export function withDocx<Answer = void>(file: string | null, lines: string, ...args: string[]): Answer {
  const program = [
    'import json, sys, docx',
    'from docx.shared import RGBColor',
    'show = lambda value: print(json.dumps(value))',
    'd, args = docx.Document(sys.argv[1] or None), sys.argv[2:]',
    lines,
  ].join('\n')
  const output = execFileSync(findPython(), ['-c', program, file ?? '', ...args], { encoding: 'utf8' })
  return output ? JSON.parse(output) : (undefined as Answer)
}

/** A paragraph that begins with "!" is marked as users do it: bold and blue. Cells make a table at the end. */
export function writeDocx(file: string, paragraphs: string[], cells: string[] = []): string {
  const lines = `
def fill(paragraph, text):
    run = paragraph.add_run(text.lstrip('!'))
    if text.startswith('!'): run.bold, run.font.color.rgb = True, RGBColor(0, 0x70, 0xC0)
paragraphs, cells = json.loads(args[1])
for text in paragraphs: fill(d.add_paragraph(), text)
for text, cell in zip(cells, d.add_table(1, len(cells)).rows[0].cells if cells else []): fill(cell.paragraphs[0], text)
d.save(args[0])`
  withDocx(null, lines, file, JSON.stringify([paragraphs, cells]))
  return file
}

/** The body's paragraphs; a picture stands as "<" its width in pixels ">". */
export const paragraphsOf = (file: string): string[] =>
  withDocx(
    file,
    `
pictures = lambda p: ['<%d>' % d.part.related_parts[id].image.px_width for id in p._p.xpath('.//a:blip/@r:embed')]
show([p.text + ''.join(pictures(p)) for p in d.paragraphs])`,
  )

const NAMESPACES =
  'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" ' +
  'xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml" ' +
  'xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math" ' +
  'xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006" ' +
  'xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"'
const CONTENT_TYPES =
  '<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">' +
  '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
  '<Default Extension="xml" ContentType="application/xml"/><Override PartName="/word/document.xml" ' +
  'ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/></Types>'
const RELATIONS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'

/**
 * A Word file of the XML that programs write. Other parts are named by their kind, such as `footnotes`, and have that as
 * their id. A path stands for itself.
 */
export function writeWordXml(file: string, body: string, parts: Record<string, string | Uint8Array> = {}): string {
  const relation = (id: string, type: string, target: string) =>
    `<Relationship Id="${id}" Type="${RELATIONS}/${type}" Target="${target}"/>`
  const relations = (list: string[]) =>
    `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${list.join('')}</Relationships>`
  const kinds = Object.keys(parts).filter(kind => !kind.includes('/'))
  const files = Object.entries(parts).map(([kind, content]) => [
    kinds.includes(kind) ? `word/${kind}.xml` : kind,
    typeof content === 'string' ? strToU8(content.replace(/^<[\w:]+/, `$& ${NAMESPACES}`)) : content,
  ])
  const package_ = {
    '[Content_Types].xml': strToU8(CONTENT_TYPES),
    '_rels/.rels': strToU8(relations([relation('main', 'officeDocument', 'word/document.xml')])),
    'word/document.xml': strToU8(`<w:document ${NAMESPACES}><w:body>${body}</w:body></w:document>`),
    'word/_rels/document.xml.rels': strToU8(
      relations(kinds.map(kind => relation(kind, kind.replace(/\d+$/, ''), `${kind}.xml`))),
    ),
    ...Object.fromEntries(files),
  }
  writeFileSync(file, zipSync(package_))
  return file
}
