/**
 * Texts in the encodings of Chinese Windows and of older services. Of what arrives nobody says how it is encoded, so its
 * bytes must tell; what goes there is encoded here, since Node writes nothing but Unicode.
 */

/**
 * Text in UTF-16 where its byte order mark says so, else in UTF-8 or, where it is none, in the encoding of Chinese
 * Windows. When `isCutOff`, the last character may be incomplete.
 */
export function decodeText(bytes: Uint8Array, isCutOff = false): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder('utf-16le').decode(bytes, { stream: isCutOff })
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return new TextDecoder('utf-16be').decode(bytes, { stream: isCutOff })
  const faultless = faultlessUtf8(bytes, isCutOff)
  if (faultless !== undefined) return faultless
  const asUtf8 = new TextDecoder('utf-8').decode(bytes, { stream: isCutOff })
  return isOnlyBlemished(asUtf8) ? asUtf8 : new TextDecoder('gb18030').decode(bytes)
}

function faultlessUtf8(bytes: Uint8Array, isCutOff: boolean): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isCutOff })
  } catch {
    return undefined
  }
}

/** What programs have printed: a batch file's own lines and those of what it runs may be in two encodings. */
export function printedText(bytes: Uint8Array, isCutOff = false): string {
  const lines = () => Buffer.from(bytes).toString('latin1').split('\n')
  return (
    faultlessUtf8(bytes, isCutOff) ??
    (bytes.includes(0) ? decodeText(bytes, isCutOff) : lines().map(lineText).join('\n'))
  )
}

function lineText(line: string): string {
  const bytes = Buffer.from(line, 'latin1')
  const text = decodeText(bytes)
  // Two letters of an alphabet that nobody here writes in are one Chinese character.
  return /[\u0080-\u07ff]/.test(text) && !/[\u0800-\uffff]/.test(text) ? new TextDecoder('gb18030').decode(bytes) : text
}

/** A few bad bytes must not turn a whole text into noise. GBK that is read as UTF-8 has far more faults than characters. */
function isOnlyBlemished(text: string): boolean {
  let [faults, wide] = [0, 0]
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index)
    if (unit === 0xfffd) faults++
    else if (unit >= 0x800) wide++
  }
  return wide >= 4 * faults
}

/** As the file whose place it takes. Nothing where that encoding lacks one of its characters. */
export function encodedLike(text: string, bytes: Uint8Array): Uint8Array | undefined {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return encodeText(text, 'utf-16le')
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return encodeText(text, 'utf-16be')
  if (bytes[0] === 0xef && bytes[1] === 0xbb) return encodeText(`\ufeff${text}`, 'utf-8')
  const isUtf8 = decodeText(bytes) === new TextDecoder('utf-8').decode(bytes)
  return encodeText(text, isUtf8 ? 'utf-8' : 'gbk')
}

/** What a content type names, as `TextDecoder` calls it. */
export const encodingIn = (contentType: string): string | undefined =>
  encodingOf(/;\s*charset\s*=\s*["']?([^"';\s]+)/i.exec(contentType)?.[1])

/** Nothing for one that nobody knows. */
export function encodingOf(label: string | undefined): string | undefined {
  try {
    // As Windows and Java number it.
    return label && new TextDecoder(label.replace(/^(cp|ms|windows-)936$/i, 'gbk')).encoding
  } catch {
    return undefined
  }
}

/**
 * `instead` writes a character that the encoding lacks. Without it, a text with such a one can't be encoded, and nothing is
 * answered.
 */
export function encodeText(
  text: string,
  encoding: string,
  instead?: (character: string) => string,
): Uint8Array | undefined {
  if (encoding === 'utf-8') return Buffer.from(text)
  if (encoding.startsWith('utf-16')) {
    const bytes = Buffer.from(`\ufeff${text}`, 'utf16le')
    return encoding === 'utf-16be' ? bytes.swap16() : bytes
  }
  const codes = codesOf(encoding)
  const bytes: number[] = []
  for (const character of text) {
    const code = codes.get(character)
    if (code === undefined && !instead) return undefined
    if (code === undefined) bytes.push(...Buffer.from(instead!(character)))
    else if (code > 0xff) bytes.push(code >> 8, code & 0xff)
    else bytes.push(code)
  }
  return Uint8Array.from(bytes)
}

const known = new Map<string, Map<string, number>>()

function codesOf(encoding: string): Map<string, number> {
  const codes = known.get(encoding) ?? readCodes(encoding)
  known.set(encoding, codes)
  return codes
}

/** What each byte and each pair of bytes means, turned around. */
function readCodes(encoding: string): Map<string, number> {
  const decoder = new TextDecoder(encoding)
  const codes = new Map<string, number>()
  const read = (code: number, ...bytes: number[]) => {
    const character = decoder.decode(Uint8Array.from(bytes))
    const isOne = character !== '\ufffd' && [...character].length === 1
    if (isOne) codes.set(character, code)
    return isOne
  }
  for (let first = 0; first <= 0xff; first++) {
    if (read(first, first)) continue
    for (let second = 0x40; second <= 0xfe; second++) read((first << 8) | second, first, second)
  }
  return codes
}
