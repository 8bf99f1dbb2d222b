/**
 * A new document's chapters. The plan says what becomes of each member's work, and in what order it stands. Only where it
 * doesn't, a comparison finds who has gone over the work of others. In doubt both stay: who reads a chapter twice can take
 * one out.
 */
import { isLost } from '../../documents/compared-versions'
import { withoutPictures } from '../../documents/markdown-blocks'
import { holdsVersionOf, isRewordingOf, shareOfLines } from '../../documents/revision/shared-lines'
import { goesIntoDocument, type TeamAssignment, type TeamFile, type TeamRound } from '../round'
import type { Chapter, Work } from './works'

export interface Chapters {
  /** In the plan's order. */
  chapters: Chapter[]
  /** Of the whole, by somebody who has left out something of it. */
  versions: Chapter[]
  /** One of the chapters holds what others have made. */
  isAdopted: boolean
}

/** What doesn't go into the document, whether that is new or the last one. */
export interface Beside {
  remarks: Chapter[]
  /** Documents of their own. */
  apart: Chapter[]
  others: TeamFile[]
}

export function besideDocument(works: readonly Work[]): Beside {
  const of = (wanted: 'remarks' | 'apart') =>
    works.filter(({ assignment }) => assignment.makes === wanted).flatMap(({ documents }) => documents)
  return { remarks: of('remarks'), apart: of('apart'), others: works.flatMap(({ others }) => others) }
}

interface Part {
  place: number
  assignment: TeamAssignment
  chapter: Chapter
}

export async function chaptersOf(round: TeamRound, works: readonly Work[]): Promise<Chapters> {
  const partsBy = (isMeant: (assignment: TeamAssignment) => boolean): Part[] =>
    works.flatMap(({ assignment, documents }, place) =>
      goesIntoDocument(assignment) && isMeant(assignment)
        ? documents.map(chapter => ({ place, assignment, chapter }))
        : [],
    )
  let parts = partsBy(assignment => !mayHoldOthers(assignment))
  const versions: Chapter[] = []
  let isAdopted = false
  for (const part of partsBy(mayHoldOthers)) {
    const authors = authorsBefore(round, part.assignment)
    const sources = parts.filter(
      ({ assignment }) => assignment !== part.assignment && authors.includes(assignment.memberId),
    )
    const texts = sources.map(({ chapter }) => chapter)
    if (!isMadeOf(part, texts)) parts.push(part)
    else if (await holdsAll(part.chapter, texts)) {
      const place = Math.min(...sources.map(source => source.place))
      parts = [...parts.filter(other => !sources.includes(other)), { ...part, place }]
      isAdopted = true
    } else versions.push(part.chapter)
  }
  const chapters = parts.sort((one, other) => one.place - other.place).map(({ chapter }) => chapter)
  return { chapters, versions, isAdopted }
}

const mayHoldOthers = ({ makes, dependsOn }: TeamAssignment): boolean => makes !== 'chapter' && dependsOn.length > 0

/** Whose work a member had at hand: all that it builds on. */
function authorsBefore({ assignments }: TeamRound, { dependsOn }: TeamAssignment): string[] {
  const authors = new Set(dependsOn)
  for (const author of authors) {
    for (const other of assignments.filter(({ memberId }) => memberId === author)) {
      for (const needed of other.dependsOn) authors.add(needed)
    }
  }
  return [...authors]
}

/** Chapters that were written after one form, as for two buildings, share most of their lines, but not their titles. */
function isMadeOf({ assignment, chapter }: Part, [first, ...rest]: readonly Chapter[]): boolean {
  if (!first) return false
  const text = textOf([first, ...rest])
  const share = shareOfLines(text, chapter.text)
  // A letter that is written from collected facts isn't another version of these.
  if (assignment.makes === 'whole') return share > 0 || isRewordingOf(text, chapter.text)
  return rest.length === 0 ? holdsVersionOf(first.text, chapter.text) : share > 0.5
}

const holdsAll = async (whole: Chapter, sources: readonly Chapter[]): Promise<boolean> =>
  whole.pictures >= sources.reduce((sum, { pictures }) => sum + pictures, 0) &&
  (whole.isWord || sources.every(({ isWord }) => !isWord)) &&
  !(await isLost(withoutPictures(textOf(sources)), whole.text))

const textOf = (chapters: readonly Chapter[]): string => chapters.map(({ text }) => text).join('\n')
