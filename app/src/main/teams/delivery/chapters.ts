/**
 * What becomes the document. The plan says what each member makes, and who builds on whom: a finished whole takes the place
 * of all that it was made of, directly or by way of others, and chapters that nobody has put together stand in the plan's
 * order. What was only material keeps its own file. Only where the plan doesn't say what somebody makes, a comparison
 * finds who has gone over the work of others.
 */
import { truncate } from '../../../system/util'
import { keptOf } from '../../documents/compared-versions'
import { withoutPictures } from '../../documents/markdown-blocks'
import type { Kept } from '../../documents/revision/kept-chapters'
import { holdsVersionOf, shareOfLines } from '../../documents/revision/shared-lines'
import { goesIntoDocument, type TeamAssignment, type TeamFile, type TeamRound } from '../round'
import { headedText } from './texts'
import type { Chapter, Work } from './works'

export interface DocumentNow {
  /** In the plan's order. */
  chapters: Chapter[]
  /** One member has made all of it, so that there is nothing to merge. */
  isWhole: boolean
  /** That of the work of others. */
  isAdopted: boolean
  /** What it was written from, and doesn't repeat. */
  material: Chapter[]
  /** What is missing of the members' work, and where that lies. */
  undone: string[]
}

/** What doesn't go into the document, whether that is new or the last one. */
export interface Beside {
  remarks: Chapter[]
  /** Documents of their own. */
  apart: Chapter[]
  others: TeamFile[]
  material?: Chapter[]
}

export function besideDocument(works: readonly Work[]): Beside {
  const of = (wanted: 'remarks' | 'apart') =>
    works.filter(({ assignment }) => assignment.makes === wanted).flatMap(({ documents }) => documents)
  return { remarks: of('remarks'), apart: of('apart'), others: works.flatMap(({ others }) => others) }
}

interface Part {
  place: number
  assignment: TeamAssignment
  documents: Chapter[]
  /** Whose work it has taken the place of. */
  replaced: string[]
}

export async function documentNow(round: TeamRound, works: readonly Work[]): Promise<DocumentNow> {
  let parts = works.flatMap(({ assignment, documents }, place): Part[] =>
    goesIntoDocument(assignment) && documents.length > 0 ? [{ place, assignment, documents, replaced: [] }] : [],
  )
  const authorsFor = ({ assignment }: Part) => authorsBefore(round, assignment)
  const material: Chapter[] = []
  const undone: string[] = []
  // Whoever builds on a whole comes after it.
  const wholes = parts.filter(mayBeWhole).sort((one, other) => authorsFor(one).length - authorsFor(other).length)
  for (const whole of wholes) {
    const authors = authorsFor(whole)
    const { memberId } = whole.assignment
    const isSource = (part: Part) =>
      part.assignment !== whole.assignment &&
      authors.includes(part.assignment.memberId) &&
      !authorsFor(part).includes(memberId)
    const isRival = (part: Part) => part !== whole && part.replaced.some(author => authors.includes(author))
    const sources = parts.filter(part => isSource(part) || isRival(part))
    if (sources.length === 0 || !isMadeOf(whole, sources)) continue
    const { kept, isBrokenOff } = await compared(whole, sources)
    const repeated = sources.filter(source => kept.get(source)!.isRepeated)
    if (repeated.length > 0 && (isBrokenOff || whole.assignment.status !== 'done')) {
      parts = parts.filter(part => part !== whole)
      undone.push(`${whole.documents[0]!.author} 的整份文档没有写完，最终文档用的是各成员的原稿`)
      continue
    }
    const replaced = sources.filter(source => isSource(source) || repeated.includes(source))
    for (const source of replaced) {
      const isMaterial =
        repeated.length === 0 || repeated.some(other => authorsFor(other).includes(source.assignment.memberId))
      const { lost } = kept.get(source)!
      const isRepeated = repeated.includes(source)
      if (!isSource(source) || (!isRepeated && !isMaterial)) undone.push(missing(source))
      else if (!isRepeated) material.push(...source.documents)
      else if (lost.length > 0) undone.push(missing(source, lost))
    }
    undone.push(...picturesMissing(whole, repeated))
    // A plain text has neither the looks nor the pictures of the Word files that it goes over.
    const before = repeated.flatMap(({ documents }) => documents)
    const isPlain = before.some(({ isWord, before: earlier }) => isWord || earlier)
    for (const document of whole.documents) if (isPlain && !document.isWord) document.before = before
    whole.place = Math.min(whole.place, ...replaced.map(({ place }) => place))
    whole.replaced = replaced.flatMap(part => [part.assignment.memberId, ...part.replaced])
    parts = parts.filter(part => !replaced.includes(part))
  }
  const [only, ...others] = parts.sort((one, other) => one.place - other.place)
  for (const { assignment, documents } of parts) {
    const { unplaced = [] } = assignment.changed ?? {}
    const said = unplaced.map(text => `「${truncate(text, 80)}」`).join('、')
    if (said) undone.push(`${documents[0]!.author} 的这些改动没有找到位置：${said}`)
  }
  const isAdopted = others.length === 0 && only !== undefined && only.replaced.length > 0
  return {
    chapters: parts.flatMap(({ documents }) => documents),
    isWhole: isAdopted || (others.length === 0 && only?.assignment.makes === 'whole'),
    isAdopted,
    material,
    undone,
  }
}

const mayBeWhole = ({ assignment: { makes, dependsOn } }: Part): boolean =>
  makes === 'whole' || (makes === undefined && dependsOn.length > 0)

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
function isMadeOf({ assignment, documents }: Part, sources: readonly Part[]): boolean {
  if (assignment.makes === 'whole') return true
  const texts = sources.flatMap(source => source.documents.map(({ text }) => text))
  const whole = textOf(documents)
  return texts.length === 1 ? holdsVersionOf(texts[0]!, whole) : shareOfLines(texts.join('\n'), whole) > 0.5
}

async function compared(
  whole: Part,
  sources: readonly Part[],
): Promise<{ kept: Map<Part, Kept>; isBrokenOff: boolean }> {
  const read = async ({ documents }: Part) => withoutPictures((await Promise.all(documents.map(headedText))).join('\n'))
  const { texts, isBrokenOff } = await keptOf(await Promise.all(sources.map(read)), await read(whole))
  return { kept: new Map(sources.map((source, index) => [source, texts[index]!])), isBrokenOff }
}

const picturesIn = (parts: readonly Part[]): number =>
  parts.flatMap(({ documents }) => documents).reduce((sum, { pictures }) => sum + pictures, 0)

/** Where a plain text goes over Word files, theirs stay. */
function picturesMissing(whole: Part, repeated: readonly Part[]): string[] {
  const isKept = ({ isWord }: Chapter) => isWord && whole.documents.every(document => !document.isWord)
  const lost = repeated.filter(({ documents }) => !documents.some(isKept))
  return picturesIn([whole]) < picturesIn(lost)
    ? lost.filter(source => picturesIn([source]) > 0).map(source => missing(source, ['图片']))
    : []
}

/** Of it all, or of what is named. */
function missing({ documents }: Part, what: readonly string[] = []): string {
  const names = what.map(name => `「${name}」`).join('、')
  const places = documents.flatMap(({ path }) => path ?? []).join('；')
  return `${documents[0]!.author} 的${names || '成果'}没有写进最终文档${places && `，原稿在：${places}`}`
}

const textOf = (chapters: readonly Chapter[]): string => chapters.map(({ text }) => text).join('\n')
