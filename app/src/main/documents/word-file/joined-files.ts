/** Chapters that a program has joined to a document as files of their own. Word shows them where they are referred to. */
import { decodeText } from '../../../system/util'
import { struck } from '../office-file/runs'
import { raised } from '../office-file/scripts'
import { decodeEntities } from '../office-file/xml'
import { type Block, paragraphOf } from './blocks'

/** Of all kinds but Word's own. One that we can't read is told, so that nobody takes the rest for the whole. */
export function joinedText(part: string, bytes: Buffer): Block[] {
  const text = decodeText(bytes)
  const page = /^\s*(mime-version|from|content-type):/im.test(text.slice(0, 2000)) ? pageInMail(bytes) : text
  if (/<(html|body|div|p|table|span)\b/i.test(page)) return linesOf(textOfPage(page))
  if (!text.includes('\0') && !text.startsWith('{\\rtf')) return linesOf(text)
  return [paragraphOf(`（此处嵌入的文件 ${part.split('/').at(-1)} 未能读取，请在 Word 中打开本文档并另存后再试）`)]
}

const linesOf = (text: string): Block[] =>
  text
    .split(/\r?\n/)
    .filter(line => line.trim())
    .map(paragraphOf)

const textOfPage = (page: string): string =>
  decodeEntities(
    page
      .replace(/<(head|script|style)\b.*?<\/\1\s*>|<!--.*?-->/gis, '')
      .replace(/\s+/g, ' ')
      .replace(/<(s|strike|del)\b[^>]*>(.*?)<\/\1\s*>/gi, (_tags, _name, text: string) => struck(text))
      .replace(/<sup\b[^>]*>([\d+-]+)<\/sup\s*>/gi, (_tags, power: string) => raised(power))
      .replace(/<\/t[dh]>\s*(?=<t[dh]\b)/gi, '\t')
      .replace(/<(br|\/p|\/div|\/h[1-6]|\/li|\/tr)\b[^>]*>/gi, '\n')
      .replace(/<[^>]*>/g, ''),
  ).replace(/^ +| +$/gm, '')

/** A web page that was saved as one file (.mht) is a mail with the page as its first part. */
function pageInMail(bytes: Buffer): string {
  const mail = bytes.toString('latin1')
  const [, head = '', body = ''] =
    /(content-type:\s*text\/html(?:.|\r?\n(?!\r?\n))*)\r?\n\r?\n(.*?)(?=\r?\n--|$)/is.exec(mail) ?? []
  const [, charset = 'utf-8'] = /charset="?([\w-]+)/i.exec(head) ?? []
  const content = /base64/i.test(head)
    ? Buffer.from(body, 'base64')
    : Buffer.from(
        /quoted-printable/i.test(head)
          ? body
              .replace(/=\r?\n/g, '')
              .replace(/=([0-9a-f]{2})/gi, (_code, digits: string) => String.fromCharCode(Number.parseInt(digits, 16)))
          : body,
        'latin1',
      )
  return new TextDecoder(charset).decode(content)
}
