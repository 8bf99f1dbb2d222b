/** The body of a request in the encoding that is declared for it: older services read no other, and find none by themselves. */
import { encodeText, encodingIn, encodingOf } from './encodings'

const XML_DECLARATION = /^\s*<\?xml\b[^>]*?\bencoding\s*=\s*["']([\w-]+)["']/

/** Fails for a character that can't be written there: a name without it is another name. */
export function inDeclaredCharset(body: string, contentType = ''): string | Uint8Array<ArrayBuffer> {
  const encoding = encodingIn(contentType) ?? encodingOf(XML_DECLARATION.exec(body)?.[1]) ?? 'utf-8'
  if (encoding === 'utf-8') return body
  const encode = (text: string) => {
    const bytes = encodeText(text, encoding, escapeFor(body, contentType))
    if (!bytes) throw new Error(`内容里有 ${encoding} 编码写不出的字，请求没有发出`)
    return bytes
  }
  return Uint8Array.from(isForm(contentType) ? Buffer.from(percentEncoded(body, encode)) : encode(body))
}

const isForm = (contentType: string): boolean => /x-www-form-urlencoded/i.test(contentType)

/** Both have a way to write any character with those that every encoding has. */
function escapeFor(body: string, contentType: string): ((character: string) => string) | undefined {
  if (isForm(contentType)) return undefined
  if (/^\s*</.test(body)) {
    return body.includes('<![CDATA[') ? undefined : character => `&#${character.codePointAt(0)};`
  }
  if (!/json/i.test(contentType)) return undefined
  return character =>
    character
      .split('')
      .map(unit => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`)
      .join('')
}

/** The values of a form are encoded twice: their characters as bytes, and those as signs. */
const percentEncoded = (form: string, encode: (text: string) => Uint8Array): string =>
  form.replace(/(?:%[\da-f]{2})+/gi, signs => {
    const bytes = Buffer.from(signs.replaceAll('%', ''), 'hex')
    const text = bytes.toString()
    // What somebody has written by hand in that encoding stays.
    if (text.includes('\ufffd')) return signs
    return [...encode(text)].map(byte => `%${byte.toString(16).toUpperCase().padStart(2, '0')}`).join('')
  })
