/**
 * The styles of the Word files that we write, under Word's own names: scripts and people who go on with a file ask for
 * "Heading 1", "List Bullet" or "Table Grid". What a style says of a text is no mark of the user's in it.
 */
import { bilingual } from '../../../system/user-language'
import { BORDERS } from './content'
import { indentOf, LEVELS, numberingOf } from './numbering'

/**
 * Every field is optional, and paragraphStyle leaves out or defaults what is missing: an empty
 * look such as that of "No Spacing" becomes a style that only inherits from Normal.
 */
interface Look {
  /** In half-points, above the text's own size. */
  growth?: number
  /** What stands in the style as it is, in the order that Word demands. */
  paragraph?: string
  /**
   * Goes in front of the font size that paragraphStyle adds, so sizes belong in `growth` and not
   * here.
   */
  run?: string
  /**
   * The id of a style, not its name: "BodyText" for "Body Text". Normal where nothing is said.
   */
  basedOn?: string
  /**
   * Also an id. It is the style that Word gives to the paragraph begun after this one; without it,
   * the same style goes on.
   */
  next?: string
  /**
   * Counts from 0, so "heading 1" has 0. That is a level like the others, which is why
   * paragraphStyle compares with undefined.
   */
  outline?: number
}

const FONT = '宋体'
/** Chinese texts take their numbers and names from the Chinese type. English ones would look typewritten in it. */
const LATIN_FONT = 'Calibri'
/**
 * The parts of a run are joined in the order of the schema: bold, italics, colour, then size. The
 * second tag of a pair is for complex scripts.
 */
const BOLD = '<w:b/><w:bCs/>'
const ITALICS = '<w:i/><w:iCs/>'
const GREY = '<w:color w:val="595959"/>'
const CENTRED = '<w:jc w:val="center"/>'
/**
 * The place in the list is the outline level. With a text of 24 half-points, "heading 1" gets 24 +
 * 11 = 35, or 17.5 points; from "heading 5" on, headings keep the size of the text.
 */
const HEADING_GROWTH = [11, 7, 3, 1, 0, 0, 0, 0, 0]

/**
 * In twentieths of a point: 240 is 12 points.
 */
const spacing = (before: number, after: number): string => `<w:spacing w:before="${before}" w:after="${after}"/>`
/**
 * `size` is in eighths of a point, so 4 draws half a point.
 */
const line = (side: string, size: number, colour: string): string =>
  `<w:${side} w:val="single" w:sz="${size}" w:space="1" w:color="${colour}"/>`

/**
 * The keys are the names that Word shows, and idOf makes the ids from them. Changing a key
 * therefore also breaks `next`, `basedOn` and the numbering that refer to its id.
 */
const looks = (indent: number): Record<string, Look> => {
  const left = (steps: number) => `<w:ind w:left="${steps * indent}"/>`
  // The first level has the bare name, the others their number: "List Bullet", "List Bullet 2".
  // Their ids must equal what listXml writes as `w:pStyle`.
  const list = (name: string, look: (level: number) => string) =>
    LEVELS.map((level): [string, Look] => [level === 1 ? name : `${name} ${level}`, { paragraph: look(level) }])
  // No indent here, since the numbering's level brings it: (level + 1) steps from the left, the
  // same as "List Continue" sets for itself, so that continued text stands below the item's words.
  const item = (style: string) => (level: number) => numberingOf(style, level) + spacing(0, 40)
  return {
    ...Object.fromEntries(
      HEADING_GROWTH.map((growth, outline): [string, Look] => [
        `heading ${outline + 1}`,
        { growth, outline, run: BOLD, paragraph: `<w:keepNext/><w:keepLines/>${spacing(240, 120)}`, next: 'BodyText' },
      ]),
    ),
    Title: { growth: 15, run: BOLD, paragraph: spacing(240, 240) + CENTRED, next: 'BodyText' },
    Subtitle: { growth: 3, run: GREY, paragraph: spacing(0, 240) + CENTRED, next: 'BodyText' },
    'Body Text': { paragraph: spacing(60, 60) },
    'Body Text First Indent': {
      basedOn: 'BodyText',
      paragraph: `<w:ind w:firstLineChars="200" w:firstLine="${indent}"/>`,
    },
    'No Spacing': {},
    'List Paragraph': { paragraph: left(1) },
    ...Object.fromEntries([
      ...list('List Bullet', item('ListBullet')),
      ...list('List Number', item('ListNumber')),
      ...list('List Continue', level => spacing(0, 40) + left(level + 1)),
    ]),
    Quote: { run: ITALICS + GREY, paragraph: spacing(60, 60) + left(1) },
    'Intense Quote': {
      run: BOLD + ITALICS,
      paragraph: `<w:pBdr>${line('bottom', 4, '595959')}</w:pBdr>${spacing(120, 120)}${left(1)}`,
    },
    caption: { run: BOLD, paragraph: spacing(60, 120) + CENTRED },
    'footnote text': { growth: -6 },
    header: { paragraph: CENTRED },
    footer: { paragraph: CENTRED },
    Code: { paragraph: '<w:shd w:val="clear" w:color="auto" w:fill="F2F2F2"/>' },
    Line: { paragraph: `<w:pBdr>${line('bottom', 6, '7F7F7F')}</w:pBdr>${spacing(0, 120)}` },
    'Table Heading': { run: BOLD, paragraph: `<w:keepNext/>${CENTRED}` },
  }
}

/** The names that scripts ask for most. All have the same lines; the accented ones a coloured head. */
const TABLE_LOOKS: Record<string, string> = {
  'Table Grid': '',
  'Light Grid Accent 1': 'DBE5F1',
  'Light List Accent 1': 'DBE5F1',
  'Light Shading Accent 1': 'DBE5F1',
  'Medium Grid 1 Accent 1': 'B8CCE4',
  'Medium Shading 1 Accent 1': 'B8CCE4',
}

/**
 * Raises the first letter of each word and drops the blanks: "footnote text" becomes
 * "FootnoteText", the id that the notes use, and "List Bullet 2" becomes "ListBullet2".
 */
const idOf = (name: string): string => name.replace(/(?:^| )(\w)/g, (_match, letter: string) => letter.toUpperCase())

function paragraphStyle(name: string, look: Look, size: number): string {
  const { growth = 0, basedOn = 'Normal', next, outline, paragraph = '', run = '' } = look
  // Without growth no size is written, and the one inherited holds. With a text of 24, the -6 of
  // "footnote text" gives 18, which is 9 points.
  const type = growth ? `<w:sz w:val="${size + growth}"/><w:szCs w:val="${size + growth}"/>` : ''
  // The outline level comes after the look's own paragraph properties because the schema wants it
  // behind spacing, indents and alignment.
  return (
    `<w:style w:type="paragraph" w:styleId="${idOf(name)}"><w:name w:val="${name}"/><w:basedOn w:val="${basedOn}"/>` +
    `${next ? `<w:next w:val="${next}"/>` : ''}<w:qFormat/>` +
    `<w:pPr>${paragraph}${outline === undefined ? '' : `<w:outlineLvl w:val="${outline}"/>`}</w:pPr>` +
    `<w:rPr>${run}${type}</w:rPr></w:style>`
  )
}

/**
 * An empty `shade` makes the whole condition an empty string, so "Table Grid" gets its lines but
 * no special first row. Cell margins come from TableNormal.
 */
const tableStyle = (name: string, shade: string): string =>
  `<w:style w:type="table" w:styleId="${idOf(name)}"><w:name w:val="${name}"/><w:basedOn w:val="TableNormal"/>` +
  `<w:tblPr>${BORDERS}</w:tblPr>` +
  (shade &&
    `<w:tblStylePr w:type="firstRow"><w:rPr>${BOLD}</w:rPr><w:tcPr><w:shd w:val="clear" w:color="auto" w:fill="${shade}"/></w:tcPr></w:tblStylePr>`) +
  '</w:style>'

/**
 * Chinese characters take FONT whatever `latin` is; the argument decides only about the other
 * scripts.
 */
const fontsXml = (latin: string): string =>
  `<w:rFonts w:ascii="${latin}" w:hAnsi="${latin}" w:eastAsia="${FONT}" w:cs="${latin}"/>`

/** `size` is that of the text, in half-points. */
export const stylesXml = (size: number): string =>
  `<w:docDefaults><w:rPrDefault><w:rPr>${fontsXml(bilingual(FONT, LATIN_FONT))}` +
  `<w:sz w:val="${size}"/><w:szCs w:val="${size}"/><w:lang w:val="en-US" w:eastAsia="zh-CN" w:bidi="ar-SA"/></w:rPr></w:rPrDefault>` +
  '<w:pPrDefault><w:pPr><w:spacing w:line="240" w:lineRule="auto"/></w:pPr></w:pPrDefault></w:docDefaults>' +
  '<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/><w:qFormat/></w:style>' +
  '<w:style w:type="character" w:default="1" w:styleId="DefaultParagraphFont"><w:name w:val="Default Paragraph Font"/></w:style>' +
  '<w:style w:type="table" w:default="1" w:styleId="TableNormal"><w:name w:val="Normal Table"/><w:tblPr><w:tblInd w:w="0" w:type="dxa"/>' +
  '<w:tblCellMar><w:top w:w="0" w:type="dxa"/><w:left w:w="108" w:type="dxa"/><w:bottom w:w="0" w:type="dxa"/><w:right w:w="108" w:type="dxa"/></w:tblCellMar></w:tblPr></w:style>' +
  '<w:style w:type="numbering" w:default="1" w:styleId="NoList"><w:name w:val="No List"/></w:style>' +
  `<w:style w:type="character" w:styleId="Strong"><w:name w:val="Strong"/><w:rPr>${BOLD}</w:rPr></w:style>` +
  `<w:style w:type="character" w:styleId="Emphasis"><w:name w:val="Emphasis"/><w:rPr>${ITALICS}</w:rPr></w:style>` +
  Object.entries(looks(indentOf(size)))
    .map(([name, look]) => paragraphStyle(name, look, size))
    .join('') +
  Object.entries(TABLE_LOOKS)
    .map(([name, shade]) => tableStyle(name, shade))
    .join('')
