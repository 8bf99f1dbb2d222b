/** Many texts in two arrays, which pass from one thread to another without being copied. */

export interface TextTable {
  /** UTF-16, so that half a character at the end of a chunk stays what it is. */
  bytes: Uint8Array
  /** One more than there are texts. */
  starts: Uint32Array
}

export function textTable(texts: readonly string[]): TextTable {
  const starts = new Uint32Array(texts.length + 1)
  let length = 0
  for (const [place, text] of texts.entries()) {
    length += 2 * text.length
    starts[place + 1] = length
  }
  const bytes = Buffer.allocUnsafeSlow(length)
  let at = 0
  for (const text of texts) at += bytes.write(text, at, 'utf16le')
  return { bytes, starts }
}

export const textAt = ({ bytes, starts }: TextTable, place: number): string =>
  Buffer.from(bytes.buffer, starts[place], starts[place + 1]! - starts[place]!).toString('utf16le')

export const sizeOf = ({ starts }: TextTable): number => starts.length - 1
