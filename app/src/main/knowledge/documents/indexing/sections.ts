/** The headings of a base. A section is known by its chain of titles alone, in whichever files that stands. */
import type { KbHierarchy } from '../../../../shared/knowledge/documents'
import type { KbChunk } from './chunking'
import { type TextTable, textTable } from './text-table'

const TOP_TITLES = 20

export interface Sections {
  /** The chain of each section, as JSON. */
  paths: TextTable
  /** For each section: the first chunk of the one above it, or -1. */
  parentStarts: Int32Array
  /** For each chunk: its section, and that section's next chunk or -1. */
  ofChunk: Uint32Array
  nextChunks: Int32Array
  hierarchy: KbHierarchy
}

export function sectionsOf(chunks: readonly KbChunk[]): Sections {
  const sections = new Map<string, { number: number; path: string[]; first: number; last: number }>()
  const ofChunk = new Uint32Array(chunks.length)
  const nextChunks = new Int32Array(chunks.length).fill(-1)
  chunks.forEach(({ path }, chunk) => {
    const key = JSON.stringify(path)
    const section = sections.get(key) ?? { number: sections.size, path, first: chunk, last: -1 }
    sections.set(key, section)
    if (section.last >= 0) nextChunks[section.last] = chunk
    section.last = chunk
    ofChunk[chunk] = section.number
  })
  const parentStarts = Int32Array.from(sections.values(), ({ path }) =>
    path.length < 2 ? -1 : (sections.get(JSON.stringify(path.slice(0, -1)))?.first ?? -1),
  )
  const paths = textTable([...sections.keys()])
  return { paths, parentStarts, ofChunk, nextChunks, hierarchy: hierarchyOf(chunks, ofChunk) }
}

function hierarchyOf(chunks: readonly KbChunk[], ofChunk: Uint32Array): KbHierarchy {
  const headed = [...chunks.keys()].filter(chunk => chunks[chunk]!.level > 0 && chunks[chunk]!.path.length > 0)
  const levels = Map.groupBy(headed, chunk => chunks[chunk]!.level)
  const sectionCount = (some: number[]) => new Set(some.map(chunk => ofChunk[chunk])).size
  const minLevel = levels.size > 0 ? Math.min(...levels.keys()) : 0
  return {
    sections: Object.fromEntries([...levels].map(([level, some]) => [level, sectionCount(some)])),
    totalSections: sectionCount(headed),
    minLevel,
    topTitles: [...new Set(levels.get(minLevel)?.map(chunk => chunks[chunk]!.heading))].slice(0, TOP_TITLES),
  }
}
