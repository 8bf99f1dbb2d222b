/**
 * Several drafts as one text. A round that failed has left some, and the next one writes part of them anew: of a chapter
 * that stands twice only the newer text counts, in the place of the first.
 */
import { fencesIn } from '../../documents/fences'

export interface Draft {
  text: string
  mtimeMs: number
}

interface Chapter {
  /** Empty for what stands before the first heading. */
  title: string
  text: string
  draft: Draft
}

interface Heading {
  at: number
  level: number
  title: string
}

const HEADING = /^(#{1,6})\s+(\S.*)$/s

export function joinDrafts(drafts: readonly Draft[]): string {
  const level = chapterLevel(drafts.flatMap(({ text }) => headingsIn(text.split('\n'))))
  const chapters: Chapter[] = []
  for (const chapter of drafts.flatMap(draft => chaptersOf(draft, level))) {
    const twin = chapters.find(
      ({ title, text, draft }) =>
        title === chapter.title && (draft !== chapter.draft || bodyOf(text) === bodyOf(chapter.text)),
    )
    if (!twin) chapters.push(chapter)
    else if (bodyOf(twin.text) === '' || (isNewer(chapter, twin) && bodyOf(chapter.text) !== ''))
      Object.assign(twin, chapter)
  }
  return chapters.map(({ text }) => text.trimEnd()).join('\n\n')
}

const isNewer = (one: Chapter, other: Chapter): boolean => one.draft.mtimeMs >= other.draft.mtimeMs

const bodyOf = (text: string): string => text.replace(/^#.*\n?/, '').trim()

function headingsIn(lines: readonly string[]): Heading[] {
  const { code } = fencesIn(lines)
  return lines.flatMap((line, at) => {
    const [, marks, title] = (!code.has(at) && HEADING.exec(line)) || []
    return marks && title
      ? [{ at, level: marks.length, title: title.replace(/(?<![\s#])[\s#]+$/, '').replace(/[\s*]/g, '') }]
      : []
  })
}

/** The highest level with several titles: above it stands only the document's own. */
function chapterLevel(headings: readonly Heading[]): number {
  const levels = [1, 2, 3, 4, 5, 6]
  const titlesAt = (level: number) =>
    new Set(headings.filter(heading => heading.level === level).map(({ title }) => title))
  return levels.find(level => titlesAt(level).size > 1) ?? 1
}

function chaptersOf(draft: Draft, level: number): Chapter[] {
  const lines = draft.text.split('\n')
  const starts = headingsIn(lines).filter(heading => heading.level <= level)
  const pieces = [{ at: 0, title: '' }, ...starts].map(({ at, title }, index) => ({
    title,
    text: lines.slice(at, starts[index]?.at).join('\n'),
    draft,
  }))
  return pieces.filter(({ text }) => text.trim() !== '')
}
