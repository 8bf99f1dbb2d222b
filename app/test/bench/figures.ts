/** One line of what `npm run bench` prints. */
export interface Figure {
  what: string
  value: number
  unit: string
  /**
   * Both limits are inclusive. A figure without either is printed without a verdict.
   */
  atMost?: number
  atLeast?: number
}

/** Nobody notices less than the time of one frame. */
export const FRAME_MS = 1000 / 60

export function tableOf(figures: Figure[]): { text: string; met: boolean } {
  const width = Math.max(...figures.map(({ what }) => what.length))
  // NaN fails every comparison, so a figure that could not be measured counts as missed, even
  // without a limit.
  const missed = figures.filter(figure => !isMet(figure))
  const lines = figures.map(figure => {
    const value = `${figure.what.padEnd(width)}  ${numberText(figure.value).padStart(9)} ${figure.unit.padEnd(9)}`
    return `  ${value} ${aimText(figure)}`.trimEnd()
  })
  return { text: lines.join('\n'), met: missed.length === 0 }
}

export function median(values: number[]): number {
  // Sorts a copy, so the caller's order stays. Of an even number the upper middle is taken: 1, 2,
  // 3, 4 gives 3. An empty list gives NaN.
  return [...values].sort((a, b) => a - b)[values.length >> 1] ?? Number.NaN
}

const isMet = ({ value, atMost = Number.POSITIVE_INFINITY, atLeast = Number.NEGATIVE_INFINITY }: Figure): boolean =>
  value <= atMost && value >= atLeast

function aimText(figure: Figure): string {
  const { atMost, atLeast } = figure
  const aim =
    atMost !== undefined ? `at most ${numberText(atMost)}` : atLeast !== undefined && `at least ${numberText(atLeast)}`
  return aim ? `${isMet(figure) ? '✓' : '✗ missed:'} ${aim}` : ''
}

/**
 * Two decimals at most below ten, none from there on: 1.256 becomes 1.26, and 50000 becomes
 * 50,000.
 */
const numberText = (value: number) => value.toLocaleString('en', { maximumFractionDigits: value < 10 ? 2 : 0 })
