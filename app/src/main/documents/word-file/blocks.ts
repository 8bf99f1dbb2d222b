/** What a Word file says, in the order in which a reader meets it. */

export type Block = Paragraph | Table

export interface Paragraph {
  /** As Word shows it, with what stands between it and the text. */
  number: string
  /** Where that is counted. */
  list?: ListPlace
  /** Of a heading, from 1; 0 for ordinary text. */
  level: number
  runs: Run[]
  /** Text boxes, diagrams and charts that hang on it. */
  boxes: Block[]
  notes: Note[]
  pictures: Picture[]
}

export interface Picture {
  name: string
  /** What it shows, for those who can't see it. */
  words: string
  /** In centimetres, where that is told. */
  width?: number
}

export interface ListPlace {
  id: string
  /** From 0. */
  depth: number
}

export interface Run {
  text: string
  isStruck: boolean
  /** 1 for superscript, -1 for subscript. */
  raised: number
  /** What somebody has formatted by hand: "B", "I", "U", and "C" with the six digits of a colour. */
  marks: string[]
  /** The ids of the comments that are on it. */
  comments: readonly string[]
}

export interface Note {
  label: string
  blocks: Block[]
}

export interface Table {
  /** Each place of a row has its cell. Merged cells stand in their first place, and the others are empty. */
  rows: Block[][][]
}

export const paragraphOf = (text = ''): Paragraph => ({
  number: '',
  level: 0,
  runs: text ? [runOf(text)] : [],
  boxes: [],
  notes: [],
  pictures: [],
})

export const runOf = (text: string): Run => ({ text, isStruck: false, raised: 0, marks: [], comments: [] })
