/** Blocks as plain text: paragraphs apart by an empty line, a table's rows in lines, with tabs between the cells. */

import { bilingual } from '../../../system/user-language'
import { truncate } from '../../../system/util'
import { textOfRuns } from '../office-file/runs'
import type { Block, Note, Paragraph } from './blocks'

export interface WordHeading {
  /** Where its line begins in the text. */
  offset: number
  /** From 1. */
  level: number
  /** With its number. */
  title: string
}

const MOST_PIECES = 4096

/** Where a picture stands in a line of its own, for whoever can't see it. Empty where none does. */
export function drawnText({ runs, pictures: [picture] }: Paragraph): string {
  return !picture || runs.some(({ text }) => text.trim()) ? '' : markOfPicture(picture)
}

/** All that stand beside each other, with their widths, as models write those of new ones. */
const shownPictures = (paragraph: Paragraph): string =>
  drawnText(paragraph) &&
  paragraph.pictures
    .map(picture => {
      const { width } = picture
      return markOfPicture(picture) + (width ? `{width=${Number(width.toFixed(1))}cm}` : '')
    })
    .join(' ')

export const markOfPicture = ({ words, name }: Paragraph['pictures'][number]): string =>
  pictureMark(truncate((words || name).replace(/[\s〔〕]+/g, ' ').trim(), MOST_SAID))

/** Copies of a picture keep its name. From the second one on, each has a number behind it. */
export const numberedMark = (mark: string, count: number): string =>
  count > 1 ? `${mark.slice(0, -1)} (${count})${mark.slice(-1)}` : mark

export function withPicturesNumbered(text: string): string {
  const counts = new Map<string, number>()
  return text.replace(/〔(?:图片|Picture)[^〔〕\n]*〕/g, mark => {
    const count = (counts.get(mark) ?? 0) + 1
    counts.set(mark, count)
    return numberedMark(mark, count)
  })
}

/** A user who has a picture changed reads it, too. */
export const pictureMark = (name: string): string =>
  `〔${bilingual('图片', 'Picture')}${name && bilingual('：', ': ')}${name}〕`

/** In English as Markdown has it: "[^3]". */
export const noteLabel = (item: 'footnote' | 'endnote', number: number): string =>
  `[${item === 'footnote' ? bilingual('注', '^') : bilingual('尾注', 'endnote ')}${number}]`

const MOST_SAID = 40

export class TextWriter {
  readonly headings: WordHeading[] = []
  private _text = ''
  private _pieces: string[] = []
  private _length = 0

  /** Whoever changes the document reads where pictures stand, and where the lines of a cell end. */
  constructor(private readonly _isToChange = false) {}

  text(): string {
    return this._text + this._pieces.join('')
  }

  add(block: Block): void {
    const notes: Note[] = []
    if ('rows' in block) {
      for (const cells of block.rows) this._row(cells, notes)
      this._write('\n')
    } else {
      const text = (this._isToChange && shownPictures(block)) || paragraphText(block)
      const title = block.level > 0 ? text.trim() : ''
      if (title) this.headings.push({ offset: this._length, level: block.level, title })
      this._write(`${text}\n\n`)
      for (const box of block.boxes) this.add(box)
      notes.push(...block.notes)
    }
    // Right behind, so that a passage brings its notes along.
    for (const note of notes) this._write(`${noteText(note)}\n\n`)
  }

  private _row(cells: Block[][], notes: Note[]): void {
    if (!isFrame(cells)) {
      this._write(`${cells.map(cell => lineOf(cell, notes, this._isToChange)).join('\t')}\n`)
      return
    }
    const inner = new TextWriter(this._isToChange)
    for (const block of cells[0] ?? []) inner.add(block)
    const text = inner.text()
    const shift = this._length - (text.length - text.trimStart().length)
    for (const heading of inner.headings) this.headings.push({ ...heading, offset: heading.offset + shift })
    this._write(`${text.trim()}\n`)
  }

  private _write(text: string): void {
    this._pieces.push(text)
    this._length += text.length
    if (this._pieces.length < MOST_PIECES) return
    // Small pieces would keep all the XML in memory that they were cut from.
    this._text += this._pieces.join('')
    this._pieces = []
  }
}

/**
 * Many documents and the long answers of forms stand in a cell that has its row to itself. Their paragraphs and tables
 * stay what they are. A free cell beside it is one to fill in, which whoever reads the row must see. Only the columns
 * that the first cell goes over have no paragraph.
 */
function isFrame([first = [], ...others]: Block[][]): boolean {
  if (others.length === 0) return true
  const isFilled = (block: Block) => 'rows' in block || lineOf([block]) !== ''
  return others.every(cell => cell.length === 0) && first.filter(isFilled).length > 1
}

export const noteText = ({ label, blocks }: Note): string => `${label} ${lineOf(blocks)}`

/** A cell must not break its row, nor move the ones behind it. Whoever changes it reads where its lines end and pictures stand. */
export function lineOf(blocks: Block[], notes: Note[] = [], isToChange = false): string {
  const linesOf = (block: Block): string[] => {
    if ('rows' in block) {
      const rows = block.rows.map(cells => cells.map(cell => lineOf(cell, notes)).filter(Boolean))
      return [rows.map(cells => cells.join(' ')).join('；')]
    }
    notes.push(...block.notes)
    const text = (isToChange && shownPictures(block)) || paragraphText(block)
    return [text, ...block.boxes.flatMap(linesOf)]
  }
  return blocks
    .flatMap(linesOf)
    .map(line => line.trim())
    .filter(Boolean)
    .join(isToChange ? '<br>' : ' ')
    .replace(TABS, ' ')
}

/** What parts the places within a line, such as those of a page's header, is a blank where that is read as one. */
export const TABS = /(?<!\s)\s*[\t\n]\s*/g

/** A break before the text only begins a new page or line, and its number stands behind that. */
export const paragraphText = ({ number, runs }: Paragraph): string =>
  number + textOfRuns(runs, number).replace(/^\s*\n/, '')
