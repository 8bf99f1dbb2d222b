/** Formulas that a sheet writes once for many cells, each of which means its own neighbours. */
import { attributeOf, textOf, type XmlElement } from '../office-file/xml'

interface Shared {
  text: string
  row: number
  column: number
}

export class SharedFormulas {
  private readonly _shared = new Map<string, Shared>()

  of(formula: XmlElement, row: number, column: number): string {
    const text = textOf(formula)
    const id = attributeOf(formula, 't') === 'shared' ? attributeOf(formula, 'si') : undefined
    if (id === undefined) return text
    if (text) this._shared.set(id, { text, row, column })
    const shared = this._shared.get(id)
    return shared ? moved(shared.text, row - shared.row, column - shared.column) : text
  }
}

/** References move along, except for what `$` holds. Texts in quotes and names of functions aren't touched. */
const moved = (formula: string, rows: number, columns: number): string =>
  formula.replace(
    /"[^"]*"|'[^']*'|(?<![\w.])(\$?)([A-Z]{1,3})(\$?)(\d+)(?![\w(.])/g,
    (whole, holdsColumn, letters, holdsRow, row) =>
      letters === undefined
        ? whole
        : `${holdsColumn}${holdsColumn ? letters : lettersOf(columnOf(letters) + columns)}${holdsRow}${holdsRow ? row : Number(row) + rows}`,
  )

/** Of a cell's name, or of the letters alone: 0 for A. */
export function columnOf(place: string): number {
  let column = 0
  for (let at = 0; at < place.length; at++) {
    const letter = place.charCodeAt(at) & ~32
    if (letter < 65 || letter > 90) break
    column = column * 26 + letter - 64
  }
  return column - 1
}

const lettersOf = (column: number): string =>
  column < 0 ? '' : lettersOf(Math.floor(column / 26) - 1) + String.fromCharCode(65 + (column % 26))
