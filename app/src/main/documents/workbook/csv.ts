/** Tables as text, in whatever way their program separates and protects the cells. */
import { inOneLine, type Sheet } from './sheets'

const SEPARATORS = [',', '\t', ';', '|']
const NAME = 'Sheet1'

export function readCsv(whole: string, maxChars: number): Sheet {
  // A file may name its separator in a line above the table.
  const [declaration = '', declared] = /^sep=(.)\r?\n/.exec(whole) ?? []
  const text = whole.slice(declaration.length, declaration.length + maxChars)
  return { name: NAME, rows: rowsOf(text, declared ?? separatorOf(text)) }
}

/** The first line tells best: in the rows, a remark may be full of semicolons. */
function separatorOf(text: string): string {
  const heads = text
    .slice(0, 4096)
    .replace(/"[^"]*"/g, '')
    .split(/[\r\n]/, 1)[0]!
  const count = (sign: string) => heads.split(sign).length - 1
  return SEPARATORS.toSorted((a, b) => count(b) - count(a))[0]!
}

function rowsOf(text: string, separator: string): string[][] {
  const rows: string[][] = [[]]
  const opening = separator === '\t' ? /[ =]*"/y : /[ \t=]*"/y
  const ending = new RegExp(`[\\r\\n${separator.replace(/[\\\]^-]/, '\\$&')}]|$`, 'g')
  for (let at = 0; ; ) {
    opening.lastIndex = at
    const quoted = opening.test(text) ? quotedText(text, opening.lastIndex) : undefined
    ending.lastIndex = quoted?.end ?? at
    const end = ending.exec(text)!.index
    // Tabs and blanks keep spreadsheet programs from taking a long number for a number.
    rows.at(-1)!.push(inOneLine((quoted?.text ?? '') + text.slice(quoted?.end ?? at, end)))
    if (end >= text.length) return rows
    at = end + (text.startsWith('\r\n', end) ? 2 : 1)
    if (text[end] !== separator) rows.push([])
  }
}

/** A quote that nobody closes is a sign like any other. */
function quotedText(text: string, start: number): { text: string; end: number } | undefined {
  let quoted = ''
  for (let from = start; ; ) {
    const quote = text.indexOf('"', from)
    if (quote < 0) return undefined
    quoted += text.slice(from, quote)
    if (text[quote + 1] !== '"') return { text: quoted, end: quote + 1 }
    quoted += '"'
    from = quote + 2
  }
}
