/**
 * Word files (.docx), read as Word shows them: with automatic numbers, ticks, notes and formulas, with what was
 * inserted under tracking, and without what was removed or hidden. This runs in workers only.
 *
 * `document.ts` gathers what the text refers to, and `reader.ts` makes blocks of it. `text.ts` and `marks.ts` tell what
 * the blocks say, each as it comes, so that a long document needs little memory.
 */
import type { XmlElement } from '../office-file/xml'
import { WordDocument } from './document'
import { type DocxMark, type MarkedText, MarkFinder, type PicturePlace } from './marks'
import { revisionsIn } from './revisions'
import { TextWriter, type WordHeading, withPicturesNumbered } from './text'

export type { DocxMark, MarkedText, PicturePlace, WordHeading }

export interface WordText {
  /** Paragraphs are apart by an empty line. A table's row is a line, with tabs between its cells. */
  text: string
  headings: WordHeading[]
}

/** Headers, footers, comments and tracked changes stand behind the text, where they are wanted. `isToChange` is for whoever changes it. */
export async function readWordText(
  path: string,
  wanted: { pages?: boolean; comments?: boolean; isToChange?: boolean } = {},
): Promise<WordText> {
  await using document = await WordDocument.open(path)
  const writer = new TextWriter(wanted.isToChange)
  const marks = new MarkFinder(document.comments)
  const revisions: string[] = []
  const see = (element: XmlElement) => revisions.push(...revisionsIn(element))
  for await (const block of document.blocks(wanted.comments ? see : undefined)) {
    writer.add(block)
    if (wanted.comments && document.comments.size > 0) marks.add(block)
  }
  const comments = marks
    .found()
    .marks.flatMap(({ t, comment }) => (comment ? `【批注】「${t.trim()}」：${comment}` : []))
  const behind = [...(wanted.pages ? await document.pageTexts() : []), ...comments, ...revisions]
  const text = wanted.isToChange ? withPicturesNumbered(writer.text()) : writer.text()
  return { text: text + behind.map(text => `${text}\n\n`).join(''), headings: writer.headings }
}

export async function readMarkedText(path: string): Promise<MarkedText> {
  await using document = await WordDocument.open(path)
  const marks = new MarkFinder(document.comments)
  for await (const block of document.blocks()) marks.add(block, document.element)
  return marks.found()
}
