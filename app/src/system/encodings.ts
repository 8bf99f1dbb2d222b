/** The encodings that older services and Windows' command shell read. Node writes none of them itself. */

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
