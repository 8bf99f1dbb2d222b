/** Chapters that a program has joined to a document as files of their own. Word shows them where they are referred to. */
import { decodeText } from '../../../system/encodings'
import { struck } from '../office-file/runs'
import { raised } from '../office-file/scripts'
import { decodeEntities } from '../office-file/xml'
import { type Block, paragraphOf } from './blocks'
import { pageInMail } from './saved-page'

/** Of all kinds but Word's own. One that we can't read is told, so that nobody takes the rest for the whole. */
export function joinedText(part: string, bytes: Buffer): Block[] {
  const text = decodeText(bytes)
  const page = /^[ \t]*(mime-version|from|content-type):/im.test(text.slice(0, 2000))
    ? (pageInMail(bytes) ?? text)
    : text
  if (/<(html|body|div|p|table|span)\b/i.test(page)) return linesOf(textOfPage(page))
  if (!text.includes('\0') && !text.startsWith('{\\rtf')) return linesOf(text)
  return [paragraphOf(`（此处嵌入的文件 ${part.split('/').at(-1)} 未能读取，请在 Word 中打开本文档并另存后再试）`)]
}

const linesOf = (text: string): Block[] =>
  text
    .split(/\r?\n/)
    .filter(line => line.trim())
    .map(paragraphOf)

const UNSEEN = /<!--.*?(?:-->|$)|<(title|script|style)\b.*?(?:<\/\1\s*>|$)/gis

const textOfPage = (page: string): string =>
  decodeEntities(
    withStruckText(page.replace(UNSEEN, '').replace(/\s+/g, ' '))
      .replace(/<sup\b[^<>]*>([\d+-]+)<\/sup ?>/gi, (_tags, power: string) => raised(power))
      .replace(/<\/t[dh]> ?(?=<t[dh]\b)/gi, '\t')
      .replace(/<(?:br|\/p|\/div|\/h[1-6]|\/li|\/tr)\b[^<>]*>/gi, '\n')
      .replace(/<(?=[a-z/!?])[^>]*(?:>|$)/gi, ''),
  ).replace(/^ +|(?<! ) +$/gm, '')

const withStruckText = (page: string): string =>
  page
    .split(/<\/(?:s|strike|del) ?>/i)
    .map((text, index, { length }) =>
      index < length - 1
        ? text.replace(/<(?:s|strike|del)\b[^<>]*>(.*)/i, (_tags, words: string) => struck(words))
        : text,
    )
    .join('')
