/** Tables in CSV as rows, whose cells keep their quotes. */
import type { Body, NewLine, Piece } from './body'
import type { Line } from './lines'

interface Field {
  start: number
  end: number
  value: string
}

export function csvBody(text: string): Body {
  const separator = separatorOf(text)
  // All rows are of one.
  const table = { opening: '', closing: '' }
  const pieces = rowsIn(text, separator).map(({ source, fields }, block): Piece => {
    const cells = fields.map(({ value }) => value)
    const lines = cells.length > 1 || cells[0] ? [{ text: cells.join('\t'), level: 0, cells }] : []
    return { source, block, table, lines, reworded: ([now]) => withCells(source, fields, separator, now!) }
  })
  const end = text.includes('\r\n') ? '\r\n' : '\n'
  return {
    pieces,
    withNewLines: (source, lines) =>
      source +
      (source && !/\n$/.test(source) ? end : '') +
      lines
        .map(
          line =>
            cellsOf(line, separator)
              .map(value => quoted(value, separator))
              .join(separator) + end,
        )
        .join(''),
  }
}

export const csvLines = (text: string): Line[] => csvBody(text).pieces.flatMap(({ lines }) => lines)

const separatorOf = (text: string): string => {
  const head = text.split(/[\r\n]/, 1)[0]!.replace(/"[^"]*"/g, '')
  return [',', '\t', ';'].toSorted((one, other) => head.split(other).length - head.split(one).length)[0]!
}

function rowsIn(text: string, separator: string): { source: string; fields: Field[] }[] {
  // In rows with tabs, a word may stand in quotes of its own: "原厂"包装.
  const field = new RegExp(`"((?:[^"]|"")*)"(?=[\\r\\n${separator}]|$)|[^\\r\\n${separator}]*`, 'y')
  const rows: { source: string; fields: Field[] }[] = []
  for (let at = 0; at < text.length; ) {
    const start = at
    const fields: Field[] = []
    for (;;) {
      field.lastIndex = at
      const [value = '', within] = field.exec(text) ?? []
      const plain = within?.replaceAll('""', '"') ?? value
      fields.push({ start: at - start, end: at - start + value.length, value: plain.replace(/^\ufeff/, '').trim() })
      at += value.length
      if (text[at] !== separator) break
      at++
    }
    while (at < text.length && !/[\r\n]/.test(text[at]!)) at++
    at += text.startsWith('\r\n', at) ? 2 : 1
    rows.push({ source: text.slice(start, at), fields })
  }
  return rows
}

const cellsOf = ({ cells, text }: Line, separator: string): readonly string[] => cells ?? text.split(separator)

function withCells(source: string, fields: readonly Field[], separator: string, now: NewLine): string | undefined {
  const cells = cellsOf(now, separator)
  if (now.columns) {
    const [mark = '', end = ''] = [/^\ufeff/, /(?<![\r\n])[\r\n]*$/].map(part => part.exec(source)?.[0])
    const written = now.columns.map((column, at) => {
      const { start, end, value } = fields[column ?? -1] ?? {}
      return value === cells[at]!.trim()
        ? source.slice(start, end).replace(mark, '')
        : quoted(cells[at]!.trim(), separator)
    })
    return mark + written.join(separator) + end
  }
  // A comma may have cut a value.
  if (cells.length !== fields.length) return undefined
  let changed = source
  for (const [index, { start, end, value }] of [...fields.entries()].reverse()) {
    const wanted = cells[index]!.trim()
    if (wanted !== value) changed = changed.slice(0, start) + quoted(wanted, separator) + changed.slice(end)
  }
  return changed
}

const quoted = (value: string, separator: string): string =>
  value.includes(separator) || /["\r\n]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value
