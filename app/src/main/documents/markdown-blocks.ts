/** The little of Markdown that drafts are written in. Whatever else a line holds stays text. */

export interface Run {
  text: string
  bold?: true
  italics?: true
  color?: string
}

export type Block = { runs: Run[]; heading?: number } | { rows: Run[][][] }

const BLACK = '000000'
const HEADING = /^(#{1,6})\s+(.*)$/s
const PICTURE_PLACE = /^在此插入图片\s*[:：]/
const EMPHASIS = /(\*\*[^*]+\*\*|\*[^*]+\*)/

export function markdownBlocks(markdown: string): Block[] {
  const lines = markdown.split('\n').map(line => line.trimEnd())
  const blocks: Block[] = []
  for (let at = 0; at < lines.length; ) {
    const first = at++
    const line = lines[first]
    if (!line) continue
    if (isRow(line)) while (isRow(lines[at])) at++
    blocks.push(tableOf(lines.slice(first, at)) ?? paragraphOf(line))
  }
  return blocks.length > 0 ? blocks : [{ runs: [{ text: markdown.slice(0, 2000) || '（空文档）' }] }]
}

const isRow = (line = ''): boolean => line.trimStart().startsWith('|')

function tableOf(lines: string[]): Block | undefined {
  if (lines.length < 2) return undefined
  const rows = lines.map(cellsOf).filter((cells, index) => index === 0 || !cells.every(cell => /^:?--+:?$/.test(cell)))
  if (rows.length < 2) return undefined
  const length = rows.reduce((most, cells) => Math.max(most, cells.length), 1)
  return {
    rows: rows.map((cells, row) =>
      Array.from({ length }, (_, column) => mdInlineRuns(cells[column] ?? '', row === 0 ? BLACK : undefined)),
    ),
  }
}

const cellsOf = (line: string): string[] =>
  line
    .trim()
    .replace(/^\||\|$/g, '')
    .split('|')
    .map(cell => cell.trim())

function paragraphOf(line: string): Block {
  const [, marks, title = ''] = HEADING.exec(line) ?? []
  if (marks) return { heading: marks.length, runs: mdInlineRuns(title, BLACK) }
  const text = line.trim()
  // Bold and blue is how users mark such a place by hand, and what the picture steps look for.
  if (PICTURE_PLACE.test(text)) return { runs: [{ text, bold: true, color: '0000FF' }] }
  return { runs: mdInlineRuns(text.replace(/^[-*•]\s+/, '')) }
}

function mdInlineRuns(text: string, color?: string): Run[] {
  // What the pattern has matched stands at the odd places.
  return text.split(EMPHASIS).flatMap((piece, index): Run | [] => {
    if (index % 2 === 0) return piece ? { text: piece, color } : []
    return piece.startsWith('**')
      ? { text: piece.slice(2, -2), bold: true, color }
      : { text: piece.slice(1, -1), italics: true, color }
  })
}
