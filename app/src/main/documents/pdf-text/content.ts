/** The lines of text in one content stream: a row of operands, each row ended by the operator that uses it. */
import { type Decoder, withoutMap } from './fonts'

type Token =
  | { kind: 'string' | 'name' | 'operator'; text: string }
  | { kind: 'number'; value: number }
  | { kind: 'array'; items: Token[] }

/** A gap in thousandths of the font's size, from which on it parts two words. */
const WORD_GAP = -120

/**
 * Operands pile up until their operator arrives, and are dropped after it, known or not. The
 * decoder chosen by `Tf` stays in force until the next one that names a font. Lines without any
 * text are left out.
 */
export function extractFromContent(content: string, fontNamed: (name: string) => Decoder): string[] {
  const lines: string[] = []
  let line = ''
  let decode = withoutMap
  let operands: Token[] = []
  /** For each open span of marked content, what is still to be said in place of its glyphs, if anything replaces them. */
  const spans: { actual?: string }[] = []
  const endLine = () => {
    if (line) lines.push(line)
    line = ''
  }
  const show = (token?: Token) => {
    if (token?.kind !== 'string') return
    // The outermost span with a replacement wins over those inside it. Its text is written at the
    // first shown string, then emptied but not unset, so that the span's other glyphs add nothing
    // instead of being decoded.
    const span = spans.find(({ actual }) => actual !== undefined)
    line += span?.actual ?? decode(token.text)
    if (span) span.actual = ''
  }
  for (const token of tokensOf(content)) {
    if (token.kind !== 'operator') {
      operands.push(token)
      continue
    }
    const last = operands.at(-1)
    switch (token.text) {
      case 'Tf': {
        const font = operands.at(-2)
        if (font?.kind === 'name') decode = fontNamed(font.text)
        break
      }
      case 'Tj':
        show(last)
        break
      case 'TJ':
        for (const item of last?.kind === 'array' ? last.items : []) {
          // Small numbers only adjust the space between glyphs: [(Hel) -20 (lo) -250 (world)]
          // gives "Hello world".
          if (item.kind === 'number' && item.value < WORD_GAP) line += ' '
          else show(item)
        }
        break
      case "'":
      case '"':
        endLine()
        show(last)
        break
      case 'Td':
      case 'TD': {
        const numbers = operands.filter(operand => operand.kind === 'number')
        // The last number is the vertical move. `0 -14 Td` ends the line, while `30 0 Td` stays on
        // it and leaves a blank.
        if (numbers.length > 1 && Math.abs(numbers.at(-1)!.value) > 0.01) endLine()
        else if (line) line += ' '
        break
      }
      case 'BMC':
      case 'BDC':
        // Spans without a replacement are pushed too, or `EMC` would close the wrong one.
        spans.push({ actual: actualTextIn(operands) })
        break
      case 'EMC':
        spans.pop()
        break
      case 'T*':
      case 'ET':
        endLine()
    }
    operands = []
  }
  endLine()
  return lines
}

/** Where characters share a glyph, such as 工 and the radical that looks like it, browsers name the real one this way. */
function actualTextIn(operands: Token[]): string | undefined {
  const key = operands.findIndex(operand => operand.kind === 'name' && operand.text === 'ActualText')
  const value = key < 0 ? undefined : operands[key + 1]
  // Only big-endian UTF-16 with its byte order mark is taken. The length must be even, as `swap16`
  // throws on a torn pair.
  if (value?.kind !== 'string' || !value.text.startsWith('\xfe\xff') || value.text.length % 2) return undefined
  return Buffer.from(value.text.slice(2), 'latin1').swap16().toString('utf16le')
}

/**
 * Dictionaries are not nested but run flat into the operands, so a key is directly followed by its
 * value. Strings inside an array are held back until it closes.
 */
function* tokensOf(content: string): Generator<Token> {
  const next = /<<|[(<[\]]|\/[^\s/[\]()<>{}%]*|([+-]?(?:\d*\.\d+|\d+))|([A-Za-z'"*]+)/g
  let array: Token[] | undefined
  for (let found = next.exec(content); found; found = next.exec(content)) {
    const [text, number, operator] = found
    let token: Token | undefined
    if (number) token = { kind: 'number', value: Number(number) }
    else if (operator) token = { kind: 'operator', text }
    else if (text.startsWith('/')) token = { kind: 'name', text: text.slice(1) }
    else if (text === '(') {
      const end = endOfLiteral(content, next.lastIndex)
      token = { kind: 'string', text: unescaped(content.slice(next.lastIndex, end)) }
      // The search goes on behind the closing bracket, so that nothing within the string is taken
      // for an operator.
      next.lastIndex = end + 1
    } else if (text === '<') {
      const end = content.indexOf('>', next.lastIndex)
      if (end < 0) return
      token = { kind: 'string', text: bytesOfHex(content.slice(next.lastIndex, end)) }
      next.lastIndex = end + 1
    } else if (text === '[') array ??= []
    else if (text === ']' && array) {
      token = { kind: 'array', items: array }
      // Cleared before the check below, so that the finished array is handed out and not put into
      // itself.
      array = undefined
    }
    if (token && array) array.push(token)
    else if (token) yield token
  }
}

/**
 * Brackets in pairs belong to the string, as in `(a (b) c)`, and escaped ones don't count. Without
 * a closing one, the string runs to the end of the content.
 */
function endOfLiteral(content: string, start: number): number {
  let depth = 1
  for (let index = start; index < content.length; index++) {
    if (content[index] === '\\') index++
    else if (content[index] === '(') depth++
    else if (content[index] === ')' && --depth === 0) return index
  }
  return content.length
}

const ESCAPES: Record<string, string> = { n: '\n', r: '\r', t: '\t', b: '\b', f: '\f' }

const unescaped = (text: string): string =>
  text.replace(/\\(?:([0-7]{1,3})|(.))/gs, (_, octal, sign) =>
    octal ? String.fromCharCode(Number.parseInt(octal, 8)) : (ESCAPES[sign] ?? sign),
  )

/**
 * A missing last digit counts as 0: `<414>` becomes the bytes 41 and 40.
 */
function bytesOfHex(text: string): string {
  const digits = text.replace(/[^\da-f]/gi, '')
  return Buffer.from(digits.length % 2 ? `${digits}0` : digits, 'hex').toString('latin1')
}
