/**
 * Word files of our own making: `content.ts` has the paragraphs and tables of which a caller puts the body together,
 * `styles.ts` and `numbering.ts` what scripts and people find in the file to go on with.
 */
import { strToU8, zipSync } from 'fflate'
import { A4, MARGIN } from './content'
import { numberingXml } from './numbering'
import { stylesXml } from './styles'

export { type Look, paragraph, table } from './content'

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const WORD = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const PARTS = ['styles', 'numbering', 'settings']

const part = (root: string, content: string): string => `${HEAD}<w:${root} xmlns:w="${WORD}">${content}</w:${root}>`
const relationships = (links: [type: string, target: string][]): string =>
  `${HEAD}<Relationships xmlns="${PACKAGE}/relationships">${links
    .map(([type, target], index) => `<Relationship Id="rId${index + 1}" Type="${type}" Target="${target}"/>`)
    .join('')}</Relationships>`

/** `size` is that of the text, in half-points. */
export function wordFile(content: readonly string[], size: number): Uint8Array {
  // Without anything between them, Word takes two tables for one.
  const body = content.join('').replaceAll('</w:tbl><w:tbl>', '</w:tbl><w:p/><w:tbl>')
  const sides = ['top', 'right', 'bottom', 'left'].map(side => `w:${side}="${MARGIN}"`).join(' ')
  const section =
    `<w:sectPr><w:pgSz w:w="${A4.width}" w:h="${A4.height}"/>` +
    `<w:pgMar ${sides} w:header="708" w:footer="708" w:gutter="0"/></w:sectPr>`
  const files = {
    '[Content_Types].xml': CONTENT_TYPES,
    '_rels/.rels': relationships([[`${OFFICE}/officeDocument`, 'word/document.xml']]),
    'word/_rels/document.xml.rels': relationships(PARTS.map(name => [`${OFFICE}/${name}`, `${name}.xml`])),
    'word/document.xml': part('document', `<w:body>${body}${section}</w:body>`),
    'word/styles.xml': part('styles', stylesXml(size)),
    'word/numbering.xml': part('numbering', numberingXml(size)),
    'word/settings.xml': part('settings', SETTINGS),
  }
  return zipSync(Object.fromEntries(Object.entries(files).map(([name, text]) => [name, strToU8(text)])))
}

const CONTENT_TYPES =
  `${HEAD}<Types xmlns="${PACKAGE}/content-types">` +
  '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
  '<Default Extension="xml" ContentType="application/xml"/>' +
  [['document', 'document.main'] as const, ...PARTS.map(name => [name, name] as const)]
    .map(
      ([name, type]) =>
        `<Override PartName="/word/${name}.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.${type}+xml"/>`,
    )
    .join('') +
  '</Types>'

/** Without it Word opens the file in the mode for documents of 2007. */
const SETTINGS =
  '<w:characterSpacingControl w:val="compressPunctuation"/><w:compat><w:compatSetting w:name="compatibilityMode" ' +
  'w:uri="http://schemas.microsoft.com/office/word" w:val="15"/></w:compat>'
