/** How a table's width is shared: numbers need less than sentences, and are never cut in two. */
import type { Run } from '../emphasis'
import { withRoomForPictures } from './pictures-in-cells'

/** In Latin letters. A longer text takes further lines in place of further room. */
const WIDEST = 40
const LONGEST_WORD = 16
/** For a cell's own margins. */
const EDGES = 2
/** Where a font is missing, another takes its place. */
const BROADER_TYPE = 1.3

const WIDE = /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\uffe0-\uffe6]/g
const WORD = /[!-\u024f]+/g

type Cells = readonly (readonly Run[])[]

/**
 * Answers each column's share of the width, in which `room` Latin letters stand side by side. Narrow columns get all that
 * they need, and the others have the rest in equal parts.
 */
export function columnWidths(rows: readonly Cells[], room: number): number[] {
  const needs = (rows[0] ?? []).map((_, column) => needOf(rows.map(cells => cells[column] ?? [])))
  const widths = needs.map(({ least }) => least)
  let spare = Math.max(0, room - sum(widths))
  const modestFirst = [...needs.entries()].sort(([, one], [, other]) => one.more - other.more)
  for (const [place, [column, { more }]] of modestFirst.entries()) {
    const part = Math.min(more, spare / (needs.length - place))
    widths[column]! += part
    spare -= part
  }
  return widths.map(width => width / sum(widths))
}

/** `more` lets its texts stand in one line each. */
function needOf(cells: Cells): { least: number; more: number } {
  const lines = cells.flatMap(runs => withRoomForPictures(runs.map(({ text }) => text).join('')).split('\n'))
  const word = longest(lines.flatMap(line => line.match(WORD) ?? []).map(text => text.length))
  const line = longest(lines.map(widthOf))
  const least = Math.min(Math.max(word, 2), LONGEST_WORD) * BROADER_TYPE
  return { least: least + EDGES, more: Math.max(0, Math.min(line, WIDEST) - least) }
}

/** In Latin letters. */
export const widthOf = (text: string): number => {
  const wide = text.match(WIDE)?.length ?? 0
  return 2 * wide + BROADER_TYPE * (text.length - wide)
}

const longest = (lengths: number[]): number => lengths.reduce((most, length) => Math.max(most, length), 0)
const sum = (numbers: number[]): number => numbers.reduce((total, number) => total + number, 0)
