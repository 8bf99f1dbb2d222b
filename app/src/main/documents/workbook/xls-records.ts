/** What the library for old workbooks doesn't tell: which formulas wait to be calculated, and what is struck through. */

const FORMULA = 0x06
const FONT = 0x31
const BOUND_SHEET = 0x85
const MANY_NUMBERS = 0xbd
const LOOK = 0xe0
const BEGINNING = 0x809
/** Text, number and short number. All begin with row, column and look. */
const CELLS = [0xfd, 0x203, 0x27e, FORMULA]

const CALCULATE_ON_LOAD = 2
const STRUCK = 8
const ZERO = '0000000000000000'
const EMPTY_TEXT = '030000000000ffff'

interface SheetNotes {
  uncalculated: Set<string>
  struck: Set<string>
}

export const keyOf = (row: number, column: number): string => `${row},${column}`

function* recordsOf(stream: Buffer): Generator<{ at: number; type: number; record: Buffer }> {
  for (let at = 0; at + 4 <= stream.length; ) {
    const record = stream.subarray(at + 4, at + 4 + stream.readUInt16LE(at + 2))
    yield { at, type: stream.readUInt16LE(at), record }
    at += 4 + record.length
  }
}

/** For each sheet of the workbook's stream, in their order. */
export function notesOfXls(stream: Buffer): SheetNotes[] {
  const fonts: boolean[] = []
  const looks: boolean[] = []
  const sheets = new Map<number, SheetNotes & { empty: Set<string> }>()
  let sheet: (SheetNotes & { empty: Set<string> }) | undefined
  let hasResults = false
  for (const { at, type, record } of recordsOf(stream)) {
    const wordAt = (place: number) => (record.length >= place + 2 ? record.readUInt16LE(place) : 0)
    if (type === BEGINNING) sheet = sheets.get(at) ?? sheet
    else if (type === BOUND_SHEET) {
      sheets.set(record.readUInt32LE(0), { uncalculated: new Set(), struck: new Set(), empty: new Set() })
    } else if (type === FONT) {
      // No font has the number 4.
      if (fonts.length === 4) fonts.push(false)
      fonts.push((wordAt(2) & STRUCK) !== 0)
    } else if (type === LOOK) looks.push(fonts[wordAt(0)] ?? false)
    else if (type === MANY_NUMBERS) {
      for (let place = 4; place + 8 <= record.length; place += 6) {
        if (looks[wordAt(place)]) sheet?.struck.add(keyOf(wordAt(0), wordAt(2) + (place - 4) / 6))
      }
    } else if (CELLS.includes(type)) {
      const key = keyOf(wordAt(0), wordAt(2))
      if (looks[wordAt(4)]) sheet?.struck.add(key)
      if (type !== FORMULA) continue
      const result = record.toString('hex', 6, 14)
      hasResults ||= result !== EMPTY_TEXT
      if (result === EMPTY_TEXT) sheet?.empty.add(key)
      else if (result === ZERO && wordAt(14) & CALCULATE_ON_LOAD) sheet?.uncalculated.add(key)
    }
  }
  // An empty text may be a result, but not that of all formulas.
  return [...sheets.values()].map(({ uncalculated, struck, empty }) => ({
    uncalculated: hasResults ? uncalculated : empty,
    struck,
  }))
}
