/** The line that keeps a picture's place in a document until the picture is there. Both languages are always known. */
import { bilingual } from '../../system/user-language'

/** To be followed by what the picture is to show. */
export const picturePlace = (): string => bilingual('在此插入图片：', 'Insert picture here: ')

export const isPicturePlace = (line: string): boolean => /^(?:在此插入图片|insert picture here)\s*[:：]/i.test(line)

const ENGLISH = String.raw`\binsert (?:an? |the )?(?:picture|photo|image|figure|diagram)s?(?: here| of| showing)?\b`
const WISH = new RegExp(String.raw`(?:插入图片|插入图(?!片)|此处插图|${ENGLISH})\s*(?:[:：]\s*)?(.+)`, 'i')

const PLACE =
  /(?:在此|此处|这里)插图|(?:在此|此处|这里)?插入图|\binsert (?:an? |the )?(?:picture|photo|image|figure|diagram)s?(?: here)?(?= ?[:：]|\W{0,9}$)/gi

/** Each place that a paragraph keeps, with what is said of it. */
export function placesIn(paragraph: string): string[] {
  const starts = Array.from(paragraph.matchAll(PLACE), ({ index }) => index)
  return starts.map((start, at) => paragraph.slice(start, starts[at + 1]))
}

/** What a mark wants to see; all of it when it says nothing else. */
export const wishIn = (mark: string): string => WISH.exec(mark)?.[1] ?? mark
