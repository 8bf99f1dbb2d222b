/**
 * Word files of our own making: `content.ts` has the paragraphs and tables of which a caller puts the body together,
 * `styles.ts` and `numbering.ts` what scripts and people find in the file to go on with. `untouched.ts`
 * tells whether anybody has.
 */
import { zipSync } from 'fflate'
import { onWidePages } from '../wide-pages'
import { A4, MARGIN } from './content'
import { footnotesIn, linesAboveNotes } from './notes'
import { numberingXml } from './numbering'
import type { Picture } from './pictures'
import { stylesXml } from './styles'
import { fingerprint } from './untouched'

export { escaped, hasHead, isFree, type Look, onNewPage, paragraph, table, textXml } from './content'
export { linesAboveNotes, noteXml, withMark } from './notes'
export { lengthOf, type Picture, pictureXml, readPicture } from './pictures'
export {
  hasPicture,
  pictureLetter,
  placeOf,
  type Standing,
  scaled,
  standingAt,
  withPictureLetters,
  withPicturesInCells,
} from './pictures-in-cells'

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const WORD = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
/**
 * The order fixes the ids: styles is rId1 and footnotes rId5, so the first picture is rId6, as
 * linkOfPicture reckons. Each name also serves as file name, relationship type and content type,
 * so a further one needs its entry among the files of wordFile too.
 */
const PARTS = ['styles', 'numbering', 'settings', 'footnotes']

/**
 * Only the prefix w is declared, so content with any other has to declare it itself. The content
 * goes in as it is and must be escaped already.
 */
const part = (root: string, content: string): string => `${HEAD}<w:${root} xmlns:w="${WORD}">${content}</w:${root}>`
/**
 * Ids count from rId1 by position, so moving a link changes what the body's references point to.
 */
const relationships = (links: [type: string, target: string][]): string =>
  `${HEAD}<Relationships xmlns="${PACKAGE}/relationships">${links
    .map(([type, target], index) => `<Relationship Id="rId${index + 1}" Type="${type}" Target="${target}"/>`)
    .join('')}</Relationships>`

export interface WordFileOptions {
  /** Of the text, in half-points. */
  size: number
  /** The file may be written anew from a text for as long as nobody has changed it. */
  isOnlyText?: boolean
  /**
   * In the order of the places given to linkOfPicture; another order would show the wrong
   * pictures. Each type becomes a file extension, for which CONTENT_TYPES needs a Default.
   */
  pictures?: readonly Picture[]
  /** Wider than high. */
  hasWidePages?: boolean
}

/** What the body calls a picture by its place among them. */
export const linkOfPicture = (place: number): string => `rId${PARTS.length + place + 1}`

/**
 * Each string of `content` is one block, since tables are told by how a string begins. Footnotes
 * are taken out into their own part, and the rest is joined and closed with the section.
 */
export function wordFile(
  content: readonly string[],
  { size, isOnlyText = false, pictures = [], hasWidePages = false }: WordFileOptions,
): Uint8Array {
  const isTable = (xml = '') => xml.startsWith('<w:tbl>')
  // Without anything between them, Word takes two tables for one.
  const { body: written, notes } = footnotesIn(content)
  // Of three tables in a row, the second and the third get an empty paragraph before them. The
  // first block has no neighbour, for which isTable has its default.
  const body = written
    .map((xml, index) => (isTable(xml) && isTable(written[index - 1]) ? `<w:p/>${xml}` : xml))
    .join('')
  // The section holds the page size and has to be the last thing in the body.
  const whole = hasWidePages ? onWidePages(body + SECTION) : body + SECTION
  // Kept as one string, because the fingerprint has to be taken of exactly what is stored.
  const document = part('document', `<w:body>${whole}</w:body>`)
  const files = {
    '[Content_Types].xml': CONTENT_TYPES,
    '_rels/.rels': relationships([
      [`${OFFICE}/officeDocument`, 'word/document.xml'],
      [`${PACKAGE}/relationships/metadata/core-properties`, 'docProps/core.xml'],
    ]),
    'word/_rels/document.xml.rels': relationships([
      ...PARTS.map((name): [string, string] => [`${OFFICE}/${name}`, `${name}.xml`]),
      ...pictures.map((picture, place): [string, string] => [`${OFFICE}/image`, fileOf(picture, place)]),
    ]),
    'word/document.xml': document,
    'word/styles.xml': part('styles', stylesXml(size)),
    'word/numbering.xml': part('numbering', numberingXml(size)),
    'word/settings.xml': part('settings', SETTINGS),
    'word/footnotes.xml': part('footnotes', linesAboveNotes('footnote') + notes),
    'docProps/core.xml':
      `${HEAD}<cp:coreProperties xmlns:cp="${PACKAGE}/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/">` +
      `${isOnlyText ? `<dc:identifier>${fingerprint(document)}</dc:identifier>` : ''}</cp:coreProperties>`,
  }
  // Buffer.from writes UTF-8, as the XML declaration says.
  const parts = Object.entries(files).map(([name, text]): [string, Uint8Array] => [name, Buffer.from(text)])
  // Links are relative to the folder word, but names in the archive are not, hence the prefix
  // here.
  const media = pictures.map((picture, place) => [`word/${fileOf(picture, place)}`, picture.bytes] as const)
  return zipSync(Object.fromEntries([...parts, ...media]), { level: 3 })
}

/**
 * Places count from 0 and files from 1: the first PNG is media/image1.png. Link and archive entry
 * both use this, so they can't differ.
 */
const fileOf = ({ type }: Picture, place: number): string => `media/image${place + 1}.${type}`

/**
 * The same margin that the width of tables is reckoned with: 11906 - 2 * 1440 leaves 9026 for the
 * text.
 */
const SIDES = ['top', 'right', 'bottom', 'left'].map(side => `w:${side}="${MARGIN}"`).join(' ')
const SECTION =
  `<w:sectPr><w:pgSz w:w="${A4.width}" w:h="${A4.height}"/>` +
  `<w:pgMar ${SIDES} w:header="708" w:footer="708" w:gutter="0"/></w:sectPr>`

const typeOf = (part: string, type: string): string =>
  `<Override PartName="/${part}.xml" ContentType="application/vnd.openxmlformats-${type}+xml"/>`
/**
 * Without its Override a part would pass as plain application/xml, and Word wouldn't know it for
 * what it is.
 */
const CONTENT_TYPES =
  `${HEAD}<Types xmlns="${PACKAGE}/content-types">` +
  '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
  '<Default Extension="xml" ContentType="application/xml"/>' +
  '<Default Extension="png" ContentType="image/png"/><Default Extension="jpeg" ContentType="image/jpeg"/>' +
  typeOf('word/document', 'officedocument.wordprocessingml.document.main') +
  PARTS.map(name => typeOf(`word/${name}`, `officedocument.wordprocessingml.${name}`)).join('') +
  `${typeOf('docProps/core', 'package.core-properties')}</Types>`

/** Without it Word opens the file in the mode for documents of 2007. */
const SETTINGS =
  '<w:characterSpacingControl w:val="compressPunctuation"/><w:compat><w:compatSetting w:name="compatibilityMode" ' +
  'w:uri="http://schemas.microsoft.com/office/word" w:val="15"/></w:compat>'
