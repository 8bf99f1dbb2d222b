/** What diagrams and charts show as text. Each stands in a part of its own. */

import { attributeOf, childOf, descendants, textOf, type XmlElement } from '../office-file/xml'
import { type Block, paragraphOf } from './blocks'

/**
 * Each point names its own index, so without this limit a single one with an index of a billion
 * would ask for a table of that length.
 */
const MOST_POINTS = 10_000

export const diagramBlocks = (root: XmlElement | undefined): Block[] =>
  descendants(root, 'a:p').map(paragraph => paragraphOf(descendants(paragraph, 'a:t').map(textOf).join('')))

/** The title, and the figures as the table that the chart was made from. */
export function chartBlocks(root: XmlElement | undefined): Block[] {
  const chart = childOf(root, 'c:chart')
  const titles = descendants(chart, 'c:title').flatMap(diagramBlocks)
  const columns = descendants(chart, 'c:ser').map(series => ({
    name: pointsOf(childOf(series, 'c:tx'))[0] ?? '',
    labels: pointsOf(childOf(series, 'c:cat') ?? childOf(series, 'c:xVal')),
    values: pointsOf(childOf(series, 'c:val') ?? childOf(series, 'c:yVal')),
  }))
  if (columns.length === 0) return titles
  // The first series alone gives the labels. A series with more values than labels still shows all
  // of them, beside empty cells.
  const [{ labels } = { labels: [] }] = columns
  const length = Math.max(labels.length, ...columns.map(({ values }) => values.length))
  const rows = [
    ['', ...columns.map(({ name }) => name)],
    ...Array.from({ length }, (_, place) => [labels[place] ?? '', ...columns.map(({ values }) => values[place] ?? '')]),
  ]
  return [...titles, { rows: rows.map(row => row.map(text => [paragraphOf(text)])) }]
}

/**
 * The index decides the place, since points may be left out: with 0 and 2 alone, an empty text
 * stands at 1, and values stay beside their labels.
 */
function pointsOf(data: XmlElement | undefined): string[] {
  const points: string[] = []
  for (const point of descendants(data, 'c:pt')) {
    const place = Number(attributeOf(point, 'idx') ?? points.length)
    if (place < MOST_POINTS) points[place] = textOf(childOf(point, 'c:v') ?? point)
  }
  // Array.from visits the holes too, where map would skip them.
  return Array.from(points, text => text ?? '')
}
