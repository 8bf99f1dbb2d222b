/** The text of a main document, paragraph by paragraph, and what its user has marked in it by hand. */
import { nameIn, placesIn, wishIn } from '../picture-places'
import type { Block, Paragraph, Picture, Run } from './blocks'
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

/** Where somebody wants a picture, or may want one, or has got it. */
export interface PicturePlace {
  /** "asked" for in words or by a comment; only "marked" by letters of another look; or the picture is "there". */
  kind: 'asked' | 'marked' | 'there'
  /** As it stands there. Of a comment, what it wants. */
  text: string
  isComment?: true
  /** Its paragraph, as in `DocxMark`. */
  p: number
  /** Which of the body's elements it is in, from 0. */
  element: number
  /** It is in a table or a box there. */
  isInside: boolean
  /** Its paragraph says nothing else. */
  isLine?: boolean
  /** Of a text that is only marked: as in `DocxMark`. */
  look?: string
  /** Of a picture that is there: whether its place still asks for it, and how whoever put it there has noted it. */
  placed?: PlacedPicture
}

export interface PlacedPicture {
  /** Of its place. */
  number: string
  file: string
}

/** Whoever puts a picture in its place notes that in the picture's name. */
const PLACED = /^mark (\S+) (.*)$/s

type Found = Omit<MarkedText, 'pictures'>

interface Wanted extends Omit<PicturePlace, 'text'> {
  /** Or the comment's mark, whose text may grow. */
  said: string | DocxMark
}

type Place = Pick<PicturePlace, 'p' | 'element' | 'isInside'>

const MARK_CHARS = 200

export class MarkFinder {
  private readonly _body: Found = { paras: [], marks: [] }
  private readonly _cells: Found = { paras: [], marks: [] }
  /** In the order in which they are read. */
  private readonly _wanted: Wanted[] = []
  /** Of the last paragraph with a text, and how many pictures of unknown origin stand below it. */
  private _last: Wanted[] = []
  private _below = 0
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
    return this._wanted.map(({ said, ...place }) => ({
      ...place,
      text: textOf(said),
      ...(typeof said !== 'string' && { isComment: true as const }),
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
  private _paragraph(paragraph: Paragraph, number: number, into: Found, at: Omit<Place, 'p'>): void {
    const place = { ...at, p: number }
    const { runs, boxes, notes } = paragraph
    const text = paragraphText(paragraph)
    if (text.trim()) into.paras.push(text)
    for (const { text: marked, marks } of runs) {
      if (marks.length > 0 && /[^\s_]/.test(marked))
        into.marks.push({ p: number, t: marked.slice(0, MARK_CHARS), s: marks })
    }
    const before = this._wanted.length
    if (!text.trim() && paragraph.pictures.length > 0 && !place.isInside) this._shown(paragraph.pictures, place)
    else this._wanted.push(...wantedIn(text, passagesOf(runs)).map(wanted => ({ ...wanted, ...place })))
    for (const run of runs) for (const id of run.comments) this._comment(id, run.text, text, number, into, place)
    if (text.trim() && !place.isInside) [this._last, this._below] = [this._wanted.slice(before), 0]
    for (const box of boxes) {
      if ('rows' in box) this._cellsOf(box.rows, at.element)
      else this._paragraph(box, number, into, { ...at, isInside: true })
    }
    into.paras.push(...notes.map(noteText))
  }

  /** Pictures in a paragraph of their own. */
  private _shown(pictures: readonly Picture[], place: Place): void {
    for (const { name, words } of pictures) {
      const [, number, file = ''] = PLACED.exec(name) ?? []
      const placed = number ? { number, file } : undefined
      // The words of a comment and of a text in bold stay as they are.
      const open = this._last.filter(({ kind }) => kind !== 'there')
      const own = placed && open.find(({ said }) => nameIn(textOf(said), true) === words)
      if (own) Object.assign(own, { kind: 'there', placed })
      else if (placed) this._wanted.push({ kind: 'there', said: words, placed, ...place })
      else if (++this._below === open.length) for (const each of open) each.kind = 'there'
    }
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
        this._wanted.push({ kind: 'asked', said: mark, ...place })
    }
    this._commented.set(id, mark)
  }
}

/** "插入图片：塔吊" says of what, "这里配图" means the text that it is on. */
const wishOf = ({ t, comment = '' }: DocxMark): string => (/[:：]\s*\S/.test(comment) ? comment : t)

const textOf = (said: Wanted['said']): string => (typeof said === 'string' ? said : wishOf(said))

interface Passage {
  text: string
  look: string
}

/** Of a paragraph with these marked passages. */
function wantedIn(text: string, passages: Passage[]): Pick<Wanted, 'kind' | 'said' | 'isLine' | 'look'>[] {
  const places = placesIn(text)
  if (places.length === 0) return passages.map(({ text: said, look }) => ({ kind: 'marked', said, look }))
  const inPassages = passages.map(passage => placesIn(passage.text))
  // What is wanted may be marked in another way than the words before it.
  const isWhole = inPassages.flat().some(wishIn) && inPassages.flat().every(wishIn)
  const asked = isWhole ? inPassages.flatMap((own, at) => (own.length > 0 ? own : passages[at]!.text)) : places
  const rest = asked.reduce((left, place) => left.replace(place, ''), text).replace(/[和与及]|\band\b/g, '')
  const isLine = !/[\p{L}\p{N}]/u.test(rest)
  return asked.map(said => ({ kind: 'asked', said: said.slice(0, MARK_CHARS), isLine }))
}

/** The marked texts as a reader sees them: word processors cut one into runs wherever its script changes. */
function passagesOf(runs: Run[]): Passage[] {
  const passages: Passage[] = []
  let last = ''
  for (const { text, marks } of runs) {
    if (!text) continue
    const look = marks.join()
    if (look && look === last) passages.at(-1)!.text += text
    else if (look) passages.push({ text, look })
    last = look
  }
  return passages.flatMap(({ text, look }) => (text.trim() ? { text: text.slice(0, MARK_CHARS), look } : []))
}
