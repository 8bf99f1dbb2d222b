/** The text of a main document, paragraph by paragraph, and what its user has marked in it by hand. */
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
  /**
   * The marked texts as a reader sees them: word processors cut one into runs wherever its script changes. Of comments
   * there are those that ask for a picture.
   */
  passages: string[]
}

interface Found extends Omit<MarkedText, 'passages'> {
  passages: (string | DocxMark)[]
}

const MARK_CHARS = 200

export class MarkFinder {
  private readonly _body: Found = { paras: [], marks: [], passages: [] }
  private readonly _cells: Found = { paras: [], marks: [], passages: [] }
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
      passages: body.passages.concat(cells.passages).map(found => (typeof found === 'string' ? found : wishOf(found))),
    }
  }

  add(block: Block): void {
    if ('rows' in block) this._cellsOf(block.rows)
    else this._paragraph(block, ++this._count, this._body)
  }

  private _cellsOf(rows: Block[][][]): void {
    for (const cell of rows.flat()) {
      let count = 0
      for (const block of cell) {
        if ('rows' in block) this._cellsOf(block.rows)
        else this._paragraph(block, ++count, this._cells)
      }
    }
  }

  /** What hangs on the paragraph has its number. */
  private _paragraph(paragraph: Paragraph, number: number, into: Found): void {
    const { runs, boxes, notes } = paragraph
    const text = paragraphText(paragraph)
    if (text.trim()) into.paras.push(text)
    for (const { text: marked, marks } of runs) {
      if (marks.length > 0 && marked.trim()) into.marks.push({ p: number, t: marked.slice(0, MARK_CHARS), s: marks })
    }
    into.passages.push(...passagesOf(runs))
    for (const run of runs) for (const id of run.comments) this._comment(id, run.text, text, number, into)
    for (const box of boxes) {
      if ('rows' in box) this._cellsOf(box.rows)
      else this._paragraph(box, number, into)
    }
    into.paras.push(...notes.map(noteText))
  }

  private _comment(id: string, text: string, paragraph: string, number: number, into: Found): void {
    const comment = this._comments.get(id)
    if (!comment) return
    const known = this._commented.get(id)
    // Without words of the text to itself, a comment is on its whole paragraph.
    const mark = known ?? { p: number, t: text || paragraph.slice(0, MARK_CHARS), s: [], comment }
    if (known) mark.t = (mark.t + text).slice(0, MARK_CHARS)
    else {
      into.marks.push(mark)
      if (/图|照片|\b(?:picture|photo|image|figure|diagram|drawing)s?\b/i.test(comment)) into.passages.push(mark)
    }
    this._commented.set(id, mark)
  }
}

/** "插入图片：塔吊" says of what, "这里配图" means the text that it is on. */
const wishOf = ({ t, comment = '' }: DocxMark): string => (/[:：]\s*\S/.test(comment) ? comment : t)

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
