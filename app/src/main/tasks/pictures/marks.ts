/**
 * The places of a document that want a picture, in one list for all: who collects pictures names them by its numbers, and
 * who inserts them reads these there.
 */

import { cutWhole } from '../../../system/util'
import { readMarkedText } from '../../documents/document-text'
import { placesIn, wishIn } from '../../documents/picture-places'
import type { MarkedText, PicturePlace } from '../../documents/word-file'

export interface PictureMark extends Omit<PicturePlace, 'text'> {
  /** Its place in the list, or the user's own number where each mark has one. */
  number: string
  /** What it wants to see; empty when it says nothing. */
  wish: string
}

/** "3：塔吊", "图三" and "1-1、剖面", but not "1-1 剖面" or "1.5米围挡". */
const NUMBER = /^\s*(?:图\s*)?(\d{1,3}(?:-\d{1,3})*|[一二三四五六七八九十]{1,3})\s*(?:[:：、]|[.．](?!\d)|$)\s*/

/** However large the document is with its pictures. */
export const picturesWantedIn = async (document: string): Promise<PictureMark[]> =>
  pictureMarks(await readMarkedText(document))

function pictureMarks({ pictures }: Pick<MarkedText, 'pictures'>): PictureMark[] {
  const marks = pictures.flatMap(({ text, ...place }) => {
    const isPlace = placesIn(text).length > 0
    const said = wishIn(text)
    // "在此插入图片" leaves open of what.
    const wish = isPlace && said === text ? '' : said
    const [label = '', number = ''] = (isPlace && NUMBER.exec(wish)) || []
    const mark = { ...place, number, wish: keywordOf(wish.slice(label.length)) }
    // "【备注】" in bold asks for nothing.
    return mark.wish || isPlace ? [mark] : []
  })
  const isNumbered = !marks.some(({ number }, at) => !number || marks.findIndex(mark => mark.number === number) < at)
  return isNumbered ? marks : marks.map((mark, at) => ({ ...mark, number: String(at + 1) }))
}

/** What to search for. */
export function keywordOf(mark: string): string {
  const subject = wishIn(mark.trim())
    .replace(/[（(【[][^）)】\]]{0,200}[）)】\]]/g, '')
    // The mark may stand in brackets itself.
    .replace(/[）)】\]][\s\S]*$/, '')
    .replace(/(?<![:：。，,、;；.\s])[:：。，,、;；.\s]+$/, '')
    .trim()
  // A word of other languages takes several letters.
  return cutWhole(subject, /\p{Script=Han}/u.test(subject) ? 30 : 90)
}
