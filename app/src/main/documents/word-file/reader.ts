/** From WordprocessingML to blocks. It keeps what goes on from one paragraph to the next: lists, fields and comments. */

import { underlined } from '../office-file/runs'
import { attributeOf, childOf, descendants, elementsOf, textOf, type XmlElement } from '../office-file/xml'
import { type Block, type Paragraph, type Picture, paragraphOf, type Run, runOf, type Table } from './blocks'
import { equationText } from './equations'
import { Fields } from './fields'
import type { Numbering } from './numbering'
import { isOn, type Styles, settingOf, switchOf } from './styles'
import { SIGNS, signOf, symbolText, tickOf } from './symbols'
import { noteLabel } from './text'

/** What the text refers to by an id. */
export interface Resources {
  styles: Styles
  numbering: Numbering
  footnotes: Map<string, XmlElement>
  endnotes: Map<string, XmlElement>
  /** Whole files, diagrams and charts within this one. */
  inserts: Map<string, Block[]>
  hasEvenPages: boolean
}

/** Where inline elements are read into, and what holds for all of them. */
interface Place {
  /**
   * Copies of a place still share this object, so what is read inside a link lands in the same
   * paragraph.
   */
  paragraph: Paragraph
  style: string | undefined
  isLink: boolean
}

/**
 * Bounds the filler cells made by one call of emptyCells, so that an absurd span in a file can't
 * blow up the table.
 */
const MOST_COLUMNS = 63

export class BlockReader {
  /** The ids of the headers and footers that some page shows. */
  readonly pageTexts = new Set<string>()
  private readonly _fields = new Fields()
  private readonly _noteCounts = { footnote: 0, endnote: 0 }
  /**
   * The ids of the comments open at this point. Runs hold on to this array, so it is replaced and
   * not changed in place.
   */
  private _comments: readonly string[] = []
  /** A paragraph without a visible end: the next one goes on with it. Where there is none, it keeps its own look. */
  private _begun: { paragraph: Paragraph; keepLook(): void } | undefined

  constructor(private readonly _resources: Resources) {}

  /** Lists and notes are counted on from paragraph to paragraph. */
  beginAnew(): void {
    Object.assign(this._noteCounts, { footnote: 0, endnote: 0 })
    this._begun = undefined
    this._resources.numbering.beginAnew()
  }

  /** All that stands in a cell, a note or a box. */
  whole(elements: XmlElement[]): Block[] {
    // What waits outside is put aside, so that the first paragraph in here can't join it. Whatever
    // still waits in here is flushed by rest() before the outer one returns.
    const outer = this._begun
    this._begun = undefined
    const blocks = [...this.blocks(elements), ...this.rest()]
    this._begun = outer
    return blocks
  }

  blocks(elements: XmlElement[]): Block[] {
    // Elements have to come in document order, as numbers, notes, fields and comment ranges all
    // carry over. Whoever calls this directly must call rest() after the last element, or a
    // paragraph still waiting is lost.
    return elements.flatMap(element => this._block(element))
  }

  /** What still waits for the next paragraph when there is none. */
  rest(): Block[] {
    const begun = this._begun
    this._begun = undefined
    // Only now does the paragraph take a number and level from its own properties, as no other
    // paragraph will supply them.
    begun?.keepLook()
    return begun ? [begun.paragraph] : []
  }

  private _block(element: XmlElement): Block[] {
    switch (element.name) {
      case 'w:p':
        return this._paragraph(element)
      case 'w:tbl':
        // A waiting paragraph can't go on beyond a table. It is flushed first, which also counts
        // its list number before those in the cells.
        return [...this.rest(), this._table(element)]
      case 'w:altChunk':
        return [...this.rest(), ...(this._resources.inserts.get(attributeOf(element, 'id') ?? '') ?? [])]
      case 'w:sectPr':
        this._section(element)
        return []
      case 'w:commentRangeStart':
      case 'w:commentRangeEnd':
        this._commentRange(element)
        return []
      case 'mc:AlternateContent': {
        const blocks: Block[] = []
        // push returns the new length, so the first version that yields a block wins and the later
        // ones are never read. Reading them as well would repeat the text and count its lists
        // twice.
        firstThat(element, children => blocks.push(...this.blocks(children)) > 0)
        return blocks
      }
      default:
        return isWrapper(element) ? this.blocks(elementsOf(element)) : []
    }
  }

  private _paragraph(element: XmlElement): Block[] {
    const properties = childOf(element, 'w:pPr')
    const end = childOf(properties, 'w:rPr')
    // Tracked removal of the paragraph mark itself, not of the words: the text then runs on into
    // the next paragraph.
    const isEndRemoved = childOf(end, 'w:del') !== undefined || childOf(end, 'w:moveFrom') !== undefined
    const { level = 0, ...list } = this._resources.styles.paragraphLook(properties)
    // Goes on filling the paragraph that was left open, if there is one, instead of starting
    // another.
    const { paragraph } = this._begun ?? { paragraph: paragraphOf() }
    this._begun = undefined
    const keepLook = () => {
      // Asking for a number moves the list's counter on, so it is done only while the paragraph
      // has none. The first level other than 0 stays as well.
      if (!paragraph.number) Object.assign(paragraph, this._resources.numbering.next(list))
      paragraph.level ||= level
    }
    // With its end removed, a paragraph leaves number and level to the one that it runs into.
    // Otherwise the number is taken before the contents are read, as notes and boxes in them may
    // count on in the same list.
    if (!isEndRemoved) keepLook()
    this._inline(elementsOf(element), { paragraph, style: settingOf(properties, 'w:pStyle'), isLink: false })
    this._fields.endCodes()
    const section = childOf(properties, 'w:sectPr')
    if (section) this._section(section)
    const isRunIn = switchOf(end, 'w:vanish') && switchOf(end, 'w:specVanish')
    // A drop cap is a paragraph of its own in the file: "D" and then "ear Sir" have to become
    // "Dear Sir".
    const isDropCap = /drop|margin/.test(attributeOf(childOf(properties, 'w:framePr'), 'dropCap') ?? '')
    if (!isEndRemoved && !isRunIn && !isDropCap) return [paragraph]
    // Without runs or boxes there is nothing to hand on, so a removed empty paragraph leaves no
    // trace and the next one starts afresh.
    if (paragraph.runs.length + paragraph.boxes.length > 0) this._begun = { paragraph, keepLook }
    return []
  }

  private _table(element: XmlElement): Table {
    const rows = within(element, 'w:tr').flatMap(row => {
      const properties = childOf(row, 'w:trPr')
      if (childOf(properties, 'w:del') || switchOf(properties, 'w:hidden')) return []
      // Cells that the row skips at its start are filled in, so that its other cells stay in their
      // columns.
      const cells: Block[][] = emptyCells(settingOf(properties, 'w:gridBefore'))
      for (const cell of within(row, 'w:tc')) {
        const look = childOf(cell, 'w:tcPr')
        const isMergedInto = ['w:vMerge', 'w:hMerge'].some(name => {
          const merge = childOf(look, name)
          // Only "restart" opens a merged area. Any other value, or none, means that the cell
          // continues one, and it gets an empty paragraph to keep its place.
          return merge && attributeOf(merge, 'val') !== 'restart'
        })
        cells.push(isMergedInto ? [paragraphOf()] : this.whole(elementsOf(cell)))
        // A cell over three columns is followed by two empty ones, which keeps later cells in line
        // with the other rows.
        cells.push(...emptyCells(settingOf(look, 'w:gridSpan'), 1))
      }
      // The extra brackets keep the row together: flatMap removes one layer, and a dropped row
      // above returns nothing at all.
      return [cells]
    })
    return { rows }
  }

  private _inline(elements: XmlElement[], place: Place): void {
    for (const element of elements) {
      switch (element.name) {
        case 'w:r':
          this._run(element, place)
          break
        case 'w:hyperlink':
          this._inline(elementsOf(element), { ...place, isLink: true })
          break
        case 'w:sdt':
          this._control(element, place)
          break
        case 'm:oMath':
        case 'm:oMathPara':
          this._say(equationText(element), place)
          break
        case 'mc:AlternateContent':
          firstThat(element, children => {
            // A version counts as understood only if it added a run or a box; otherwise the next
            // one is tried.
            const before = sizeOf(place)
            this._inline(children, place)
            return sizeOf(place) > before
          })
          break
        case 'w:commentRangeStart':
        case 'w:commentRangeEnd':
          this._commentRange(element)
          break
        default:
          if (isWrapper(element)) this._inline(elementsOf(element), place)
      }
    }
  }

  /** Some programs give a tick box its state alone. */
  private _control(element: XmlElement, place: Place): void {
    const before = sizeOf(place)
    this._inline(elementsOf(childOf(element, 'w:sdtContent')), place)
    const box = childOf(element, 'w:sdtPr', 'w14:checkbox')
    // Where the content already shows something, adding the tick as well would show the state
    // twice.
    if (box && sizeOf(place) === before) this._say(tickOf(isOn(settingOf(box, 'w14:checked'))), place)
  }

  private _say(text: string, { paragraph }: Place): void {
    if (text && this._fields.isShown()) paragraph.runs.push({ ...runOf(text), comments: this._comments })
  }

  private _run(element: XmlElement, place: Place): void {
    const properties = childOf(element, 'w:rPr')
    const look = this._resources.styles.textLook(place.style, properties)
    const run: Run = {
      text: '',
      isStruck: look.isStruck ?? false,
      raised: look.raised ?? 0,
      marks: place.isLink ? [] : handMarks(properties),
      comments: this._comments,
    }
    // Read even if the run turns out to be hidden, because field marks and field codes in it must
    // still reach the fields. Only its text is dropped afterwards.
    this._contents(elementsOf(element), run, place, look.font)
    if (look.isHidden) return
    if (run.text) place.paragraph.runs.push(run)
  }

  private _contents(elements: XmlElement[], run: Run, place: Place, font: string | undefined): void {
    const add = (text: string) => {
      // Asked anew for each piece, since a field mark can switch between shown and not shown in
      // the middle of a run.
      if (this._fields.isShown()) run.text += text
    }
    for (const element of elements) {
      switch (element.name) {
        case 'w:t':
          add(wordsOf(element, font, run))
          break
        case 'w:sym':
          add(signOf(attributeOf(element, 'char'), attributeOf(element, 'font')))
          break
        case 'w:fldChar':
          // The mark is passed on before add asks whether text is shown, so the answer is the one
          // that holds after the mark.
          add(this._fields.pass(element))
          break
        case 'w:instrText':
          this._fields.addCode(textOf(element))
          break
        case 'w:ruby':
          // Only the base text is read; the reading aid printed above it would otherwise end up
          // between the words.
          for (const base of elementsOf(childOf(element, 'w:rubyBase'))) {
            this._contents(elementsOf(base), run, place, font)
          }
          break
        case 'w:footnoteReference':
          add(this._note(element, 'footnote', this._resources.footnotes, place))
          break
        case 'w:endnoteReference':
          add(this._note(element, 'endnote', this._resources.endnotes, place))
          break
        case 'w:commentReference':
          // A comment may have no words of the text to itself.
          place.paragraph.runs.push({ ...runOf(''), comments: [attributeOf(element, 'id') ?? ''] })
          break
        case 'mc:AlternateContent':
          firstThat(element, children => {
            // Text is counted too, because a version that holds only words lengthens the run
            // without adding to the paragraph yet.
            const before = run.text.length + sizeOf(place)
            this._contents(children, run, place, font)
            return run.text.length + sizeOf(place) > before
          })
          break
        case 'w:drawing':
        case 'w:pict':
        case 'w:object':
          place.paragraph.boxes.push(...this._boxes(element))
          place.paragraph.pictures.push(...picturesIn(element))
          break
        default:
          add(SIGNS[element.name] ?? '')
      }
    }
  }

  private _note(
    element: XmlElement,
    kind: keyof BlockReader['_noteCounts'],
    notes: Map<string, XmlElement>,
    { paragraph }: Place,
  ): string {
    const note = notes.get(attributeOf(element, 'id') ?? '')
    // Leaves before counting, so a missing note or one in a part not shown uses up no number.
    if (!note || !this._fields.isShown()) return ''
    // The number is taken before the note's own text is read, so a reference within the note gets
    // a later one.
    const label = noteLabel(kind, ++this._noteCounts[kind])
    paragraph.notes.push({ label, blocks: this.whole(elementsOf(note)) })
    return label
  }

  private _boxes(element: XmlElement): Block[] {
    switch (element.name) {
      case 'w:txbxContent':
        return this.whole(elementsOf(element))
      case 'a:p':
        return [paragraphOf(descendants(element, 'a:t').map(textOf).join(''))]
      case 'v:textpath':
        return [paragraphOf(attributeOf(element, 'string'))]
      case 'dgm:relIds':
        return this._resources.inserts.get(attributeOf(element, 'dm') ?? '') ?? []
      case 'c:chart':
        return this._resources.inserts.get(attributeOf(element, 'id') ?? '') ?? []
      case 'mc:AlternateContent': {
        const blocks: Block[] = []
        firstThat(element, children => blocks.push(...children.flatMap(child => this._boxes(child))) > 0)
        return blocks
      }
      default:
        // Goes down until it meets one of the holders above. Each of these returns its whole
        // content, so nothing inside is collected a second time here.
        return elementsOf(element).flatMap(child => this._boxes(child))
    }
  }

  private _commentRange(element: XmlElement): void {
    const id = attributeOf(element, 'id') ?? ''
    // Taking the id out first serves both cases: a range opened twice is listed once, and an end
    // without a start changes nothing.
    const others = this._comments.filter(other => other !== id)
    this._comments = element.name === 'w:commentRangeStart' ? [...others, id] : others
  }

  private _section(element: XmlElement): void {
    for (const reference of elementsOf(element)) {
      if (reference.name !== 'w:headerReference' && reference.name !== 'w:footerReference') continue
      const pages = attributeOf(reference, 'type')
      // A document can keep a header for first pages that is switched off; it counts only where
      // this section has a title page. Even pages depend on a setting of the whole document
      // instead.
      if (pages === 'first' && !switchOf(element, 'w:titlePg')) continue
      if (pages === 'even' && !this._resources.hasEvenPages) continue
      this.pageTexts.add(attributeOf(reference, 'id') ?? '')
    }
  }
}

/** What only says something about the elements in it. Removed text isn't among it. */
const WRAPPERS = new Set([
  'w:ins',
  'w:moveTo',
  'w:sdt',
  'w:sdtContent',
  'w:customXml',
  'w:smartTag',
  'w:fldSimple',
  'w:dir',
  'w:bdo',
])

const isWrapper = ({ name }: XmlElement): boolean => WRAPPERS.has(name)

/**
 * Rows and cells may sit in wrappers such as tracked insertions. A table inside a cell is no
 * wrapper, so its rows aren't mistaken for those of the outer table.
 */
const within = (element: XmlElement, name: string): XmlElement[] =>
  elementsOf(element).flatMap(child => (child.name === name ? child : isWrapper(child) ? within(child, name) : []))

/** In Word's units. */
const CENTIMETRE = 360_000

/** Older programs draw them in another way. A chart is none. */
function picturesIn(element: XmlElement): Picture[] {
  // Without a DrawingML image only the older VML ones are looked for, and these get no width.
  if (descendants(element, 'a:blip').length === 0) {
    return descendants(element, 'v:imagedata').map(image => ({ name: '', words: attributeOf(image, 'title') ?? '' }))
  }
  // Sizes and names are matched by their position. With a cx of 1800000 the width is 5
  // centimetres; without a size it is 0.
  const sizes = descendants(element, 'wp:extent')
  return descendants(element, 'wp:docPr').map((picture, at) => ({
    name: attributeOf(picture, 'name') ?? '',
    words: attributeOf(picture, 'descr') ?? '',
    width: Number(attributeOf(sizes[at], 'cx') ?? 0) / CENTIMETRE,
  }))
}

/** Programs write what is new to them in several versions, the best one first. */
const firstThat = (element: XmlElement, says: (children: XmlElement[]) => boolean): boolean =>
  elementsOf(element).some(version => says(elementsOf(version)))

/**
 * Pictures and notes don't count, so a version that brings only these is taken as saying nothing.
 */
const sizeOf = ({ paragraph }: Place): number => paragraph.runs.length + paragraph.boxes.length

/**
 * For a span of "3" with less = 1 this makes 3 - 1 = 2 cells. A missing or unreadable count is
 * raised to less and so makes none.
 */
const emptyCells = (count: string | undefined, less = 0): Block[][] =>
  Array.from({ length: Math.min(Math.max(Number(count) || 0, less) - less, MOST_COLUMNS) }, () => [])

function wordsOf(element: XmlElement, font: string | undefined, { marks }: Run): string {
  // A line break in the file's source is mere layout: it becomes one space together with the
  // blanks around it. The lookbehind lets a match begin only at the start of such blanks, so long
  // stretches aren't scanned again from every position.
  const text = symbolText(textOf(element).replace(/(?<!\s)\s*[\r\n]\s*/g, ' '), font)
  return marks.includes('U') ? underlined(text) : text
}

/** Black and white mark nothing: headings and table heads have them. Nor does a colour such as "red" or "auto". */
function handMarks(properties: XmlElement | undefined): string[] {
  if (!properties) return []
  const marks = ['w:b', 'w:i'].filter(name => switchOf(properties, name)).map(name => name.slice(2).toUpperCase())
  const underline = childOf(properties, 'w:u')
  // An underline element without a value counts as none, unlike bold and italic, which are on when
  // they have no value.
  if (underline && isOn(attributeOf(underline, 'val') ?? 'none')) marks.push('U')
  const colour = settingOf(properties, 'w:color')?.toUpperCase() ?? ''
  // Only six hex digits pass, so "1f4e79" gives the mark "C1F4E79".
  return /^[0-9A-F]{6}$/.test(colour) && colour !== '000000' && colour !== 'FFFFFF' ? [...marks, `C${colour}`] : marks
}
