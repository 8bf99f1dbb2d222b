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
        : `${holdsColumn}${holdsColumn ? letters : lettersOf(numberOf(letters) + columns)}${holdsRow}${holdsRow ? row : Number(row) + rows}`,
  )

const numberOf = (letters: string): number =>
  Array.from(letters).reduce((number, letter) => number * 26 + letter.charCodeAt(0) - 64, 0)

const lettersOf = (number: number): string =>
  number > 0 ? lettersOf(Math.floor((number - 1) / 26)) + String.fromCharCode(65 + ((number - 1) % 26)) : ''
