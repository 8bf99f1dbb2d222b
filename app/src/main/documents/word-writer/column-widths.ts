/** How a table's width is shared: numbers need less than sentences, and are never cut in two. */
import type { Run } from '../emphasis'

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

/** Answers each column's share of the width, in which `room` Latin letters stand side by side. */
export function columnWidths(rows: readonly Cells[], room: number): number[] {
  const needs = (rows[0] ?? []).map((_, column) => needOf(rows.map(cells => cells[column] ?? [])))
  const least = sum(needs.map(need => need.least))
  const wishes = needs.map(need => need.best - need.least + 1)
  const spare = Math.max(0, room - least)
  const widths = needs.map((need, column) => need.least + (spare * wishes[column]!) / sum(wishes))
  return widths.map(width => width / sum(widths))
}

function needOf(cells: Cells): { least: number; best: number } {
  const lines = cells.flatMap(runs =>
    runs
      .map(({ text }) => text)
      .join('')
      .split('\n'),
  )
  const word = longest(lines.flatMap(line => line.match(WORD) ?? []).map(text => text.length))
  const line = longest(lines.map(text => text.length + (text.match(WIDE)?.length ?? 0)))
  const least = Math.min(Math.max(word, 2), LONGEST_WORD) * BROADER_TYPE
  return { least: least + EDGES, best: Math.max(least, Math.min(line, WIDEST)) + EDGES }
}

const longest = (lengths: number[]): number => lengths.reduce((most, length) => Math.max(most, length), 0)
const sum = (numbers: number[]): number => numbers.reduce((total, number) => total + number, 0)
