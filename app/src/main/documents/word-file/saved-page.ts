/** A web page that was saved as one file (.mht): a mail that has the page among its parts. */
import { decodeText } from '../../../system/encodings'

interface Part {
  type: string
  charset: string | undefined
  encoding: string
  body: string
}

/** Parts within parts: nobody goes deeper than this. */
const MOST_LEVELS = 5

/** Nothing where the mail has neither a page nor another text. */
export function pageInMail(bytes: Buffer): string | undefined {
  const parts = partsOf(bytes.toString('latin1').trimStart(), MOST_LEVELS)
  const page = parts.find(({ type }) => type === 'text/html') ?? parts.find(({ type }) => type.startsWith('text/'))
  return page && textOf(page)
}

function partsOf(mail: string, levels: number): Part[] {
  const { 0: gap = '', index: end = mail.length } = /\r?\n\r?\n/.exec(mail) ?? {}
  const head = mail.slice(0, end).replace(/\r?\n[ \t]+/g, ' ')
  const body = mail.slice(end + gap.length)
  const [, content = ''] = /^content-type:(.*)/im.exec(head) ?? []
  const [, quoted, boundary = quoted] = /\bboundary=(?:"([^"]*)"|([^\s;]+))/i.exec(content) ?? []
  if (boundary && levels > 0) {
    const [, ...parts] = `\n${body}`.split(`\n--${boundary}`)
    return parts.flatMap(part => partsOf(part.replace(/^[ \t]*\r?\n/, ''), levels - 1))
  }
  const [, encoding = ''] = /^content-transfer-encoding:(.*)/im.exec(head) ?? []
  return [
    {
      type: content.split(';')[0]!.trim().toLowerCase(),
      charset: /\bcharset="?([\w-]+)/i.exec(content)?.[1],
      encoding: encoding.trim().toLowerCase(),
      body,
    },
  ]
}

function textOf({ charset, encoding, body }: Part): string {
  const bytes = Buffer.from(
    encoding === 'quoted-printable' ? unquoted(body) : body,
    encoding === 'base64' ? encoding : 'latin1',
  )
  try {
    return charset ? new TextDecoder(charset).decode(bytes) : decodeText(bytes)
  } catch {
    // Some programs name a character set that doesn't exist.
    return decodeText(bytes)
  }
}

const unquoted = (text: string): string =>
  text
    .replace(/=[ \t]*\r?\n/g, '')
    .replace(/=([0-9a-f]{2})/gi, (_code, digits: string) => String.fromCharCode(Number.parseInt(digits, 16)))
