/**
 * A new document that is written after the form of another one has the pictures that its text names, as "〔图片：塔吊〕" or
 * as files. Where one stands in a line with words, nobody has read of it, and it stays with these.
 */
import { passagesIn } from '../revision/passage-forms'
import { markOf, WORDS } from './pictures-as-letters'
import { restOf, withoutEmptyTables } from './word-body'

/** Those that hold no others. */
const [ROW, PARAGRAPH] = ['tr', 'p'].map(
  name => new RegExp(`<w:${name}[ >](?:(?!<w:${name}[ >]).)*?</w:${name}>`, 'gs'),
)
/** Lines and frames that are drawn belong to the form. */
const PICTURE = /<(?:pic:pic|v:imagedata)\b/

/** Pairs of passages say themselves what goes. */
export function withoutPicturesLeftOut(content: string, text: string): string {
  if (!PICTURE.test(content) || passagesIn(text).length > 0) return content
  const isLeftOut = (paragraph: string) =>
    PICTURE.test(paragraph) && !WORDS.test(paragraph) && !text.includes(markOf(paragraph))
  const left = (source: string) =>
    source.replace(PARAGRAPH!, paragraph => (isLeftOut(paragraph) ? restOf(paragraph) : paragraph))
  const rows = content.replace(ROW!, row => {
    const now = left(row)
    return now === row || WORDS.test(now) || PICTURE.test(now) ? now : ''
  })
  return withoutEmptyTables(left(rows))
}
