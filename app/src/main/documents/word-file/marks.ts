/** The text of a main document, paragraph by paragraph, and what its user has marked in it by hand. */
import { placesIn } from '../picture-places'
import type { Block, Paragraph, Run } from './blocks'
import { noteText, paragraphText } from './text'

/** A run of text with formatting of its own, not its style's, or the text that a comment is on. */
export interface DocxMark {
  /** Its paragraph, from 1, among those of the body or of its cell. */
  p: number
  t: string
  /** "B", "I", "U", and "C" with the six digits of a colour. */
  s: string[]
  /** What the comment says. */
  comment?: string
}

export interface MarkedText {
  paras: string[]
  marks: DocxMark[]
  pictures: PicturePlace[]
}

/** Where somebody wants a picture. */
export interface PicturePlace {
  /** What is said there. */
  text: string
  /** Which of the body's elements it is in, from 0. */
  element: number
  /** It is in a table or a box there. */
  isInside: boolean
}

type Found = Omit<MarkedText, 'pictures'>

interface Wanted extends Omit<PicturePlace, 'text'> {
  /** Or the comment's mark, whose text may grow. */
  said: string | DocxMark
  /** A text that is only marked asks for a picture where none asks in words. */
  isOnlyMarked: boolean
}

type Place = Pick<PicturePlace, 'element' | 'isInside'>

const MARK_CHARS = 200

export class MarkFinder {
  private readonly _body: Found = { paras: [], marks: [] }
  private readonly _cells: Found = { paras: [], marks: [] }
  /** In the order in which they are read. */
  private readonly _wanted: Wanted[] = []
  private readonly _commented = new Map<string, DocxMark>()
  private _count = 0

  /** Comments by id. */
  constructor(private readonly _comments: Map<string, string>) {}

  /** The body comes first, then its tables. */
  found(): MarkedText {
    const [body, cells] = [this._body, this._cells]
    return {
      paras: body.paras.concat(cells.paras),
      marks: body.marks.concat(cells.marks),
      pictures: this._pictures(),
    }
  }

  /** `element` is the one of the body that the block comes from. */
  add(block: Block, element = 0): void {
    if ('rows' in block) this._cellsOf(block.rows, element)
    else this._paragraph(block, ++this._count, this._body, { element, isInside: false })
  }

  private _pictures(): PicturePlace[] {
    const inWords = this._wanted.filter(({ isOnlyMarked }) => !isOnlyMarked)
    const asked = inWords.some(({ said }) => typeof said === 'string') ? inWords : this._wanted
    return asked.map(({ said, element, isInside }) => ({
      text: typeof said === 'string' ? said : wishOf(said),
      element,
      isInside,
    }))
  }

  private _cellsOf(rows: Block[][][], element: number): void {
    for (const cell of rows.flat()) {
      let count = 0
      for (const block of cell) {
        if ('rows' in block) this._cellsOf(block.rows, element)
        else this._paragraph(block, ++count, this._cells, { element, isInside: true })
      }
    }
  }

  /** What hangs on the paragraph has its number. */
  private _paragraph(paragraph: Paragraph, number: number, into: Found, place: Place): void {
    const { runs, boxes, notes } = paragraph
    const text = paragraphText(paragraph)
    if (text.trim()) into.paras.push(text)
    for (const { text: marked, marks } of runs) {
      if (marks.length > 0 && marked.trim()) into.marks.push({ p: number, t: marked.slice(0, MARK_CHARS), s: marks })
    }
    this._wanted.push(...wantedIn(text, passagesOf(runs)).map(wanted => ({ ...wanted, ...place })))
    for (const run of runs) for (const id of run.comments) this._comment(id, run.text, text, number, into, place)
    for (const box of boxes) {
      if ('rows' in box) this._cellsOf(box.rows, place.element)
      else this._paragraph(box, number, into, { ...place, isInside: true })
    }
    into.paras.push(...notes.map(noteText))
  }

  private _comment(id: string, text: string, paragraph: string, number: number, into: Found, place: Place): void {
    const comment = this._comments.get(id)
    if (!comment) return
    const known = this._commented.get(id)
    // Without words of the text to itself, a comment is on its whole paragraph.
    const mark = known ?? { p: number, t: text || paragraph.slice(0, MARK_CHARS), s: [], comment }
    if (known) mark.t = (mark.t + text).slice(0, MARK_CHARS)
    else {
      into.marks.push(mark)
      if (/图|照片|\b(?:picture|photo|image|figure|diagram|drawing)s?\b/i.test(comment))
        this._wanted.push({ said: mark, isOnlyMarked: false, ...place })
    }
    this._commented.set(id, mark)
  }
}

/** "插入图片：塔吊" says of what, "这里配图" means the text that it is on. */
const wishOf = ({ t, comment = '' }: DocxMark): string => (/[:：]\s*\S/.test(comment) ? comment : t)

/** Of a paragraph with these marked passages. */
function wantedIn(text: string, passages: string[]): Pick<Wanted, 'said' | 'isOnlyMarked'>[] {
  const asked = passages.map(placesIn)
  // What is wanted may be marked in another way than the words before it.
  const goesOn = (place: string) => /[:：]\s*$/.test(place) || /^\s*[:：]/.test(text.split(place)[1] ?? '')
  const isWhole = asked.some(places => places.length > 0) && !asked.flat().some(goesOn)
  const places = isWhole ? asked.flatMap((own, at) => (own.length > 0 ? own : passages[at]!)) : placesIn(text)
  return places.length > 0
    ? places.map(said => ({ said: said.slice(0, MARK_CHARS), isOnlyMarked: false }))
    : passages.map(said => ({ said, isOnlyMarked: true }))
}

/** The marked texts as a reader sees them: word processors cut one into runs wherever its script changes. */
function passagesOf(runs: Run[]): string[] {
  const passages: string[] = []
  let last = ''
  for (const { text, marks } of runs) {
    if (!text) continue
    const look = marks.join()
    if (look && look === last) passages[passages.length - 1] += text
    else if (look) passages.push(text)
    last = look
  }
  return passages.filter(text => text.trim()).map(text => text.slice(0, MARK_CHARS))
}
