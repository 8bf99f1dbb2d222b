/**
 * The words that keep a picture's place in a document until it is there: a line or a bracket of its own. Both languages are
 * always known.
 */
import { bilingual } from '../../system/user-language'

/** To be followed by what the picture is to show. */
export const picturePlace = (): string => bilingual('在此插入图片：', 'Insert picture here: ')

export const isPicturePlace = (line: string): boolean => /^(?:在此插入图片|insert picture here)\s*[:：]/i.test(line)

const PICTURE = '(?:picture|photo|image|figure|diagram)s?'
/** "图片" and "图3" may have a number. */
const LABEL = String.raw`\s?[\d一二三四五六七八九十-]{0,7}`
const HERE = '(?:在此|此处|这里)插入?图片?'
const INSERT = '插入图片?'
const ENGLISH = String.raw`\binsert (?:an? |the )?${PICTURE}`
/** A manual speaks of inserting pictures, too: a place says "here", or of what. */
const SAYS_SO = `${HERE}|${INSERT}(?=${LABEL}\\s?[:：])|${ENGLISH} here|${ENGLISH}(?=${LABEL}\\s?[:：])`
const IN_BRACKET = `[【［[（(〔「]\\s?(?:(?:${SAYS_SO}|${INSERT}|${ENGLISH})|(?:图片?|插图|配图|照片|${PICTURE})\\s?(?=[:：]))`
const PLACE = new RegExp(`${IN_BRACKET}|${SAYS_SO}`, 'gi')
const ALONE = new RegExp(`^[^\\p{L}\\p{N}]{0,9}(?:${INSERT}|${ENGLISH})${LABEL}[^\\p{L}\\p{N}]{0,9}$`, 'iu')
const WORDS = new RegExp(
  `^[【［[（(〔「]?\\s?(?:${HERE}|${INSERT}|${ENGLISH}(?: here| of| showing)?|(?:图片?|插图|配图|照片|${PICTURE})(?=\\s?[:：]))\\s?(?:[:：]\\s?)?`,
  'i',
)
const BRACKETS = new Map(['【】', '［］', '[]', '（）', '()', '〔〕', '「」'].map(([open, close]) => [open!, close!]))

/** Each place that a paragraph keeps, as it stands there. */
export function placesIn(paragraph: string): string[] {
  if (ALONE.test(paragraph)) return [paragraph.trim()]
  const starts = Array.from(paragraph.matchAll(PLACE), ({ index }) => index)
  return starts.map((start, at) => {
    const place = paragraph.slice(start, starts[at + 1])
    return place.slice(0, endOfBracket(place)).trim()
  })
}

/** Of a text that begins with one. Nothing where it has no end. */
function endOfBracket(text: string): number | undefined {
  const open = text[0]!
  const close = BRACKETS.get(open)
  let depth = 0
  for (let at = 0; close && at < text.length; at++) {
    if (text[at] === open) depth++
    else if (text[at] === close && --depth === 0) return at + 1
  }
  return undefined
}

const isPlace = (text: string): boolean => WORDS.test(text)

/** What a place wants to see; empty when it doesn't say. Of any other text, all of it. */
export function wishIn(text: string): string {
  if (!isPlace(text)) return text
  const inner = text.slice(0, (endOfBracket(text) ?? text.length + 1) - 1)
  const wish = inner.replace(WORDS, '').trim()
  return /[\p{L}\p{N}]/u.test(wish) ? wish : ''
}

/** What stands in the place's stead once its picture is there: a name below that, or in a sentence a word about it. */
export function nameIn(place: string, isLine: boolean): string {
  if (!isPlace(place)) return place
  const wish = wishIn(place)
  // "插入图3：塔吊" has its number already.
  const name = /^[\d一二三四五六七八九十-]{1,7}\s?(?:[:：]|$)/.test(wish) && /图/.test(place) ? `图${wish}` : wish
  if (isLine || !name)
    return name.replace(/[。.；;，,]$/, '').replace(/^[a-z](?=[a-z]* )/, letter => letter.toUpperCase())
  const [open, close] = endOfBracket(place) ? [place[0], BRACKETS.get(place[0]!)] : ['', '']
  return `${open}${/\p{Script=Han}/u.test(place) ? '下图：' : 'picture below: '}${name}${close}`
}
