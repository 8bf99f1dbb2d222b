/**
 * Forms in tables: labels with room beside or below them. However somebody writes down what belongs there, as a row, as
 * "姓名：张建国" or as a label that has its value behind it, it stands in the free cell at last.
 */
import type { NewLine, Plan } from './body'
import type { Line } from './lines'

const LONGEST_LABEL = 60
const BOX = /[□☐○]/
const OPTION = /([□☐○])(\s*)([^□☐○☑☒■●]+)/g
/** "男□ 女□" */
const OPTION_BEFORE = /([^□☐○☑☒■●\s]+)(\s*)[□☐○]/g
/** "（－）" is a result, "√" an answer, and 3.85 isn't 38.5. */
const lettersOf = (text: string): string =>
  text
    .normalize('NFKC')
    .replace(/[^\p{L}\p{N}+\-±√×<>≤≥=%‰]+/gu, (marks, at: number, whole: string) =>
      /^\d[.,:/]\d$/.test(whole.slice(at - 1, at + 2)) ? marks : '',
    )
/** Some have room in the cell itself: "姓名：", "性别：□ 男 □ 女". */
const entryIn = (cell: string): [label: string, rest: string | undefined] => {
  const [, label = '', rest] = /^([^：:]+[：:])(.*)$/s.exec(cell) ?? []
  return label && isRoom(rest!) ? [label, rest] : [cell, undefined]
}

export class Form {
  private readonly _filled = new Map<number, readonly string[]>()
  /** The rows that have room, by what their cells say. */
  private readonly _rows = new Map<string, number[]>()
  private _last = -1

  /** Where `isAnew`, values may take the place of others. */
  constructor(
    private readonly _lines: readonly Line[],
    private readonly _isAnew = false,
  ) {
    for (const own of _lines.keys()) {
      const cells = this._cellsOf(own)
      const hasRoom =
        (_isAnew && cells.length === 2) ||
        cells.some(cell => isRoom(cell) || entryIn(cell)[1] !== undefined) ||
        this._hasRoomBelow(own)
      if (cells.length < 2 || !hasRoom) continue
      for (const label of new Set(this._labelsOf(own).flatMap(cell => [cell, entryIn(cell)[0]].map(lettersOf))))
        if (label) this._rows.set(label, [...(this._rows.get(label) ?? []), own])
    }
  }

  /** Whether what somebody writes of a row is no more than its cells and what is to stand in free ones. */
  fill(said: Pick<Line, 'text' | 'cells'>, isQuoted = false, meant?: ReadonlySet<number>): number | undefined {
    const named = new Set(labelsIn(said).flatMap(label => this._rows.get(label) ?? []))
    const rows = [...named].filter(own => meant?.has(own) !== false)
    // Labels may stand there several times, and a form is filled from top to bottom.
    const isBehind = (own: number) => own >= this._last
    for (const own of [...rows.filter(isBehind), ...rows.filter(own => !isBehind(own))]) {
      const { starts } = this._lines[own]!
      // With a column more, no cell is filled.
      if (said.cells && said.cells.length > this._cellsOf(own).length) continue
      const isWhole = said.cells?.length === this._cellsOf(own).length
      const isRow =
        said.cells !== undefined &&
        (isWhole || said.cells.length === starts?.length || endOf(said.cells) === endOf(this._cellsOf(own)))
      // Where a label is another one now, no cell is filled.
      if (isRow && this._cellsOf(own).some(cell => !isRoom(cell) && !said.cells!.some(each => isSame(each, cell))))
        continue
      // Nor is one where a whole row has its texts in other columns now.
      if (isWhole && isMoved(this._cellsOf(own), said.cells!)) continue
      const parts = partsOf(said, this._labelsOf(own), isQuoted)
      const rows = this._filledRow(own, said.cells) ?? this._filledBy(own, parts, isWhole)
      if (!rows) continue
      for (const [row, cells] of rows) this._filled.set(row, cells)
      this._last = own
      return rows[0]![0]
    }
    return undefined
  }

  /** The same of a passage that quotes cells, and of what shall stand there. */
  fillQuoted(quoted: readonly Line[], now: readonly Line[], isMore = false): boolean {
    const wanted = isMore ? [...quoted, ...now] : now
    const isLabel = ({ text, cells = text.split('|') }: Line) => {
      const labels = cells.map(lettersOf).filter(Boolean)
      return labels.length > 0 && labels.every(label => this._rows.has(label))
    }
    if (quoted.length === 0 || !quoted.every(isLabel) || (!isMore && isReworded(quoted, now))) return false
    const [label, ...value] = wanted
    // Some write the value below its label.
    const isBelow = quoted.length === 1 && value.length > 0 && value.every(({ cells }) => !cells) && isLabel(label!)
    const said = isBelow
      ? [{ text: '', cells: [label!.text.trim(), value.map(({ text }) => text).join('\n')] }]
      : wanted.filter(({ text }) => !quoted.some(line => lettersOf(line.text) === lettersOf(text)))
    if (said.length === 0 || said.length > quoted.length) return false
    const before = new Map(this._filled)
    const meant = this._rowsSaying(quoted)
    if (said.every(line => this.fill(line, true, meant) !== undefined)) return true
    this._filled.clear()
    for (const [own, cells] of before) this._filled.set(own, cells)
    return false
  }

  /** Whoever quotes whole rows means no others that have a label of theirs. */
  private _rowsSaying(quoted: readonly Line[]): ReadonlySet<number> | undefined {
    const texts = new Set(quoted.map(({ text }) => lettersOf(text)))
    const own = [...this._lines.keys()].filter(
      own => this._lines[own]!.cells && texts.has(lettersOf(this._lines[own]!.text)),
    )
    return own.length > 0 ? new Set(own) : undefined
  }

  /** Whether it is a cell of its own, and not a part of the one beside or above it. */
  private _isFree(own: number, place: number): boolean {
    const { cells = [], starts } = this._lines[own]!
    return starts?.includes(place) !== false && this._labelsOf(own)[place] === cells[place]
  }

  /** Those that say more now, in their order. */
  rows(): (NewLine & { own: number })[] {
    return [...this._filled]
      .sort(([one], [other]) => one - other)
      .map(([own, cells]) => ({ text: cells.join('\t'), level: 0, cells: [...cells], own }))
  }

  private _hasRoomBelow(own: number): boolean {
    const { cells = [] } = this._lines[own + 1] ?? {}
    return cells.length === this._lines[own]!.cells?.length && cells.every(cell => !cell.trim())
  }

  private _cellsOf(own: number): readonly string[] {
    return this._filled.get(own) ?? this._lines[own]?.cells ?? []
  }

  /** With what a row shares with the one above it. */
  private _labelsOf(own: number): readonly string[] {
    const { cells = [], typed } = this._lines[own]!
    return typed?.split('\t') ?? cells
  }

  /** By a row whose cells stand where they belong. Many leave out the empty ones at its end. */
  private _filledRow(own: number, row: readonly string[] = []): [own: number, cells: readonly string[]][] | undefined {
    const [cells, labels] = [this._cellsOf(own), this._labelsOf(own)]
    const said = cells.map((_, place) => row[place] ?? '')
    const isSame = (text: string, place: number) => lettersOf(text) === lettersOf(labels[place]!)
    const written = said.map((text, place) => {
      if (isSame(text, place)) return BOX.test(labels[place]!) ? text : cells[place]!
      if (!text.trim()) return cells[place]!
      return this._isFree(own, place) ? withValue(cells[place]!, text) : undefined
    })
    const isKnown = said.some((text, place) => lettersOf(text) && isSame(text, place))
    if (!isKnown || written.includes(undefined) || written.every((text, place) => text === cells[place]))
      return undefined
    return [[own, written as string[]]]
  }

  private _filledBy(
    own: number,
    said: readonly string[],
    isWhole: boolean,
  ): [own: number, cells: readonly string[]][] | undefined {
    const labels = this._labelsOf(own)
    const cells = [...this._cellsOf(own)]
    const below = [...this._cellsOf(own + 1)]
    const changed = new Set<number>()
    let at = -1
    for (const text of said) {
      const isLabel = (cell: string) => [cell, entryIn(cell)[0]].some(each => lettersOf(each) === lettersOf(text))
      const label = labels.findIndex((cell, place) => place > at && isLabel(cell))
      if (label >= 0 && lettersOf(text)) {
        // The same with other ticks.
        if (BOX.test(text) && text !== cells[label]) {
          cells[label] = text
          changed.add(own)
        }
        at = label
        continue
      }
      if (at < 0) return undefined
      const [name, rest] = entryIn(cells[at]!)
      const inCell = rest === undefined || !this._isFree(own, at) ? undefined : withValue(rest, text)
      const next = cells.findIndex((_, place) => place > at && this._isFree(own, place))
      const oldValue = this._isAnew && cells.length === 2 ? text : undefined
      const written = next < 0 ? undefined : (withValue(cells[next]!, text) ?? oldValue)
      if (inCell !== undefined && (rest!.trim() || written === undefined)) {
        cells[at] = name + inCell
        changed.add(own)
      } else if (written !== undefined) {
        cells[next] = written
        at = next
        changed.add(own)
      } else if (!isWhole && this._hasRoomBelow(own) && !below[at]!.trim()) {
        below[at] = text
        changed.add(own + 1)
      } else return undefined
    }
    const rows = [...changed].map((row): [number, readonly string[]] => [row, row === own ? cells : below])
    return rows.length > 0 ? rows : undefined
  }
}

const isMoved = (own: readonly string[], now: readonly string[]): boolean =>
  own.some((cell, place) => {
    const [text, said] = [lettersOf(cell), lettersOf(now[place]!)]
    return text !== '' && said !== text && now.some(each => lettersOf(each) === text)
  })

const endOf = (cells: readonly string[] = []): number => cells.findLastIndex(cell => cell.trim())

const isSame = (said: string, cell: string): boolean => {
  const [label] = entryIn(cell)
  return lettersOf(said).startsWith(lettersOf(label))
}

/**
 * Whether a row comes back in which a cell says something else: that isn't for a free one. With other columns, what has no
 * room behind it is no label.
 */
const isReworded = (quoted: readonly Line[], now: readonly Line[]): boolean =>
  quoted.some(({ cells = [] }, at) => {
    const written = now[at]?.cells ?? []
    const isOther = (cell: string, said: string) => !said.includes(cell.trim()) && withValue(cell, said) === undefined
    const isGone = (cell: string, place: number) =>
      !isRoom(cell) && !isRoom(cells[place + 1] ?? '-') && !written.some(said => said.includes(cell.trim()))
    return cells.length === written.length || endOf(cells) === endOf(written)
      ? cells.some((cell, place) => isOther(cell, written[place] ?? ''))
      : written.length > 1 && cells.length > 1 && cells.some(isGone)
  })

/** What may be one at the beginning of a line. */
function labelsIn({ text, cells }: Pick<Line, 'text' | 'cells'>): string[] {
  if (cells) return cells.map(lettersOf)
  const said = text.slice(0, LONGEST_LABEL)
  return Array.from(`${said} `.matchAll(/[\s：:|]/g), ({ index }) => lettersOf(said.slice(0, index)))
}

const isRoom = (cell: string): boolean => withValue(cell, '') !== undefined || BOX.test(cell)

/** What stands in a cell once it says that; nothing where it says something else already. */
function withValue(cell: string, value: string): string | undefined {
  if (BOX.test(cell)) {
    const isMeant = (option: string) => lettersOf(option) === lettersOf(value)
    const isBefore = !BOX.test(cell.trim()[0]!)
    const ticked = isBefore
      ? cell.replace(OPTION_BEFORE, (all, option: string, blanks: string) =>
          isMeant(option) ? `${option}${blanks}☑` : all,
        )
      : cell.replace(OPTION, (all, _box, blanks: string, option: string) =>
          isMeant(option) ? `☑${blanks}${option}` : all,
        )
    return ticked === cell ? undefined : ticked
  }
  // "年  月  日" and "（待填写）" are places for a value, too.
  const parts = cell.split(/[\s_]+/).filter(Boolean)
  const isPattern = parts.length > 1 && parts.every(part => part.length === 1 && (!value || value.includes(part)))
  return !lettersOf(cell) || isPattern || /^[（([【<].*[）)\]】>]$/.test(cell.trim()) ? value : undefined
}

/** Its cells, or what stands behind each of the labels that a line names: "姓名：李敏　性别：女". */
function partsOf(
  { text, cells }: Pick<Line, 'text' | 'cells'>,
  labels: readonly string[],
  isQuoted: boolean,
): string[] {
  const row = cells ?? (isQuoted && text.includes('|') ? text.split('|') : undefined)
  if (row) return row.map(cell => cell.trim()).filter(Boolean)
  const said = text.replaceAll('**', '').trim()
  const names = labels
    .map(label => entryIn(label)[0].replace(/(?<![\s：:])[\s：:]+$/, ''))
    .filter(label => lettersOf(label))
  if (!names.some(name => said.startsWith(name))) return []
  const written = names.map(name => name.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')).join('|')
  // Only whoever quotes the label may leave out the colon.
  const label = new RegExp(`(?:^|[\\s，,；;、])(${written})\\s*(?:[：:]\\s*${isQuoted ? '|\\s' : ''})`, 'g')
  const found = [...said.matchAll(label)]
  if (found[0]?.index !== 0) return []
  return found.flatMap(({ 0: all, 1: name = '', index }, at) => [
    name,
    said.slice(index + all.length, found[at + 1]?.index).trim(),
  ])
}

/** Lines of a version that fill in a form, as the rows that they are then. */
export function withRowsFilled(version: readonly NewLine[], lines: readonly Line[]): readonly NewLine[] {
  const labelOf = (text: string) => /^[^：:]*[：:]/.exec(text)?.[0] ?? text
  const paragraphs = new Set(lines.flatMap(({ text, cells }) => (cells ? [] : [text, labelOf(text)])))
  const rows = new Set(lines.flatMap(({ text, cells }) => (cells ? lettersOf(text) : [])))
  // A text may have the same label outside its table. A row that comes back as it was fills nothing.
  const isKnown = ({ text, cells }: Line) =>
    cells ? rows.has(lettersOf(text)) : paragraphs.has(text) || paragraphs.has(labelOf(text))
  const fill = (form: Form) => version.map(line => (isKnown(line) ? undefined : form.fill(line)))
  const anew = new Form(lines, true)
  const places = fill(anew)
  const isOnlyForm = places.every(own => own !== undefined)
  const form = isOnlyForm ? anew : new Form(lines)
  const found = isOnlyForm ? places : fill(form)
  // Each row once, in the order in which they stand there.
  const filled = form.rows()
  if (filled.length === 0) return version
  return version.flatMap((line, at): NewLine | NewLine[] => {
    if (found[at] === undefined) return line
    const isLast = !found.slice(at + 1).some(own => own !== undefined)
    return filled.splice(0, isLast ? filled.length : 1)
  })
}

/** New rows stand in those that a table has left free for them. */
export function fillFreeRows(lines: readonly Line[], version: readonly NewLine[], plan: Plan): void {
  const { added, reworded } = plan
  /** Of a group that a merged cell names, only another row of that group has room in it. */
  const isFree = (own: number, behind?: number) => {
    const { cells = [], typed = '' } = lines[own] ?? {}
    const above = behind === undefined ? [] : (lines[behind]!.typed ?? lines[behind]!.text).split('\t')
    const isInGroup = typed.split('\t').every((title, place) => !title.trim() || title === above[place])
    return cells.length > 1 && isInGroup && cells.every(cell => !cell.trim()) && !reworded.has(own)
  }
  const fill = (first: number, wanted: readonly number[], behind?: number) => {
    let free = first
    return wanted.filter(at => {
      const row = version[at]!
      // A free row is one more of them.
      if (row.cells?.every(cell => !cell.trim())) return true
      // Whoever writes a row leaves out the empty cells at its end.
      const lacking = isFree(free, behind) && row.cells ? lines[free]!.cells!.length - row.cells.length : -1
      if (lacking < 0) return true
      row.cells!.push(...Array(lacking).fill(''))
      reworded.set(free++, at)
      return false
    })
  }
  for (const [behind, wanted] of added) {
    if (!lines[behind]?.cells) continue
    let free = behind + 1
    while (isFree(free - 1, behind)) free--
    const left = fill(free, wanted, behind)
    const filled = wanted.length - left.length
    if (filled === 0) continue
    added.delete(behind)
    // The others stand below them.
    const last = free + filled - 1
    if (left.length > 0) added.set(last, [...left, ...(added.get(last) ?? [])])
  }
  const [first, ...others] = [...lines.keys()].filter(own => isFree(own) && !isFree(own - 1))
  if (first !== undefined && others.length === 0) plan.unplaced = fill(first, plan.unplaced)
}
