/** The headings of a base. A section is known by its file and its chain of titles. */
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

/** For the chunks of each file. Contracts of two clients have the same headings, and nothing else in common. */
export function sectionsOf(files: readonly (readonly KbChunk[])[]): Sections {
  const paths: string[] = []
  const parentStarts: number[] = []
  const ofChunk: number[] = []
  const nextChunks: number[] = []
  for (const chunks of files) {
    const sections = new Map<string, { number: number; first: number; last: number }>()
    for (const { path } of chunks) {
      const chunk = ofChunk.length
      const key = JSON.stringify(path)
      let section = sections.get(key)
      if (section) nextChunks[section.last] = chunk
      else {
        section = { number: paths.length, first: chunk, last: chunk }
        sections.set(key, section)
        paths.push(key)
      }
      section.last = chunk
      ofChunk.push(section.number)
      nextChunks.push(-1)
    }
    for (const key of sections.keys()) {
      const path: string[] = JSON.parse(key)
      parentStarts.push(path.length < 2 ? -1 : (sections.get(JSON.stringify(path.slice(0, -1)))?.first ?? -1))
    }
  }
  return {
    paths: textTable(paths),
    parentStarts: Int32Array.from(parentStarts),
    ofChunk: Uint32Array.from(ofChunk),
    nextChunks: Int32Array.from(nextChunks),
    hierarchy: hierarchyOf(files.flat()),
  }
}

/** Here a chain of titles counts once, in however many files it stands. */
function hierarchyOf(chunks: readonly KbChunk[]): KbHierarchy {
  const headed = chunks.filter(({ level, path }) => level > 0 && path.length > 0)
  const levels = Map.groupBy(headed, ({ level }) => level)
  const sectionCount = (some: readonly KbChunk[]) => new Set(some.map(({ path }) => JSON.stringify(path))).size
  const minLevel = levels.size > 0 ? Math.min(...levels.keys()) : 0
  return {
    sections: Object.fromEntries([...levels].map(([level, some]) => [level, sectionCount(some)])),
    totalSections: sectionCount(headed),
    minLevel,
    topTitles: [...new Set(levels.get(minLevel)?.map(({ heading }) => heading))].slice(0, TOP_TITLES),
  }
}
