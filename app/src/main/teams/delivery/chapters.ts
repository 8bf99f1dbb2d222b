/**
 * What the members have made, as the parts of one document. The plan says what becomes of each member's work and in what
 * order it stands. Only where it doesn't, as in rounds of earlier versions, a comparison finds who has gone over the whole.
 */
import { extname } from 'node:path'
import { NO_MODEL_TEXT } from '../../../shared/connections/chat-models'
import { isLost } from '../../documents/loss'
import { picturesIn } from '../../documents/picture-count'
import { holdsVersionOf, shareOfLines } from '../../documents/revision/shared-lines'
import type { TeamContext } from '../context'
import { memberName, type TeamAssignment, type TeamFile, type TeamRound } from '../round'
import { teamOf } from '../round-home'
import { isNamedLike, stemOf, WORD_DRAFT } from './file-names'
import { isOnlyReport, textToChange } from './missing-work'
import { isWordPackage, readArtifactText } from './texts'

export interface Chapter {
  author: string
  /** Nothing for an answer that is in no file. */
  path?: string
  text: string
  isWord: boolean
  pictures: number
}

/** One assignment's work. */
export interface Work {
  assignment: TeamAssignment
  author: string
  documents: Chapter[]
  /** Workbooks, pictures and other files that stand beside the document. */
  others: TeamFile[]
}

export interface TeamWork {
  /** The document's, in the plan's order. */
  chapters: Chapter[]
  /** Of the whole, by somebody who has left out something of it. */
  versions: Chapter[]
  /** One of the chapters holds what others have made. */
  isAdopted: boolean
  remarks: Chapter[]
  /** Documents of their own. */
  apart: Chapter[]
  others: TeamFile[]
}

/** Of one member's files, those of the best kind are its work, and the others what it was made of. */
const KINDS = [/\.docx?$/i, /\.(?:md|markdown|txt)$/i, /\.(?:csv|json)$/i]
const rankOf = (name: string): number => KINDS.findIndex(kind => kind.test(name))

export const gatherWork = (
  context: TeamContext,
  round: TeamRound,
  assignments: readonly TeamAssignment[],
): Promise<Work[]> =>
  Promise.all(
    assignments.map(async assignment => {
      const author = memberName(teamOf(context, round), assignment.memberId)
      const files = assignment.artifacts.filter(file => isForUser(round, assignment, file))
      const { documents, others } = await sorted(assignment, author, files)
      const answer = assignment.resultText.trim()
      const isAnswer = files.length === 0 && !assignment.contract && answer !== '' && answer !== NO_MODEL_TEXT
      if (isAnswer && !isOnlyReport(answer, await textToChange(round, assignment)))
        documents.push({ author, text: answer, isWord: false, pictures: 0 })
      return { assignment, author, documents, others }
    }),
  )

/** The contract is for the members. Its author may have a chapter to write too. */
const isForUser = (round: TeamRound, { contract, deliverables }: TeamAssignment, { path, name }: TeamFile): boolean =>
  path !== round._contractFile &&
  path !== round._pmFirstFile &&
  (!contract || (name !== round.contractDeliverable && isNamedLike(deliverables, name)))

async function sorted({ deliverables }: TeamAssignment, author: string, files: readonly TeamFile[]) {
  const others = files.filter(({ name }) => rankOf(name) < 0)
  const found: { file: TeamFile; chapter: Chapter }[] = []
  for (const file of files.filter(({ name }) => rankOf(name) >= 0)) {
    const isMade =
      WORD_DRAFT.test(file.name) && files.some(({ path }) => path === file.path.replace(WORD_DRAFT, '.docx'))
    const [chapter] = isMade ? [] : await chapterIn(author, file.path)
    if (chapter) found.push({ file, chapter })
    else if (!isMade) others.push(file)
  }
  const isPromised = ({ file }: (typeof found)[number]) => isNamedLike(deliverables, file.name)
  const best = Math.min(
    ...(found.some(isPromised) ? found.filter(isPromised) : found).map(({ file }) => rankOf(file.name)),
  )
  const documents: Chapter[] = []
  for (const each of found) {
    const { file, chapter } = each
    const isOtherForm = (other: Chapter) =>
      stemOf(other.path!) === stemOf(file.path) && extname(other.path!) !== extname(file.path)
    const earlier = documents.findIndex(other =>
      isPromised(each)
        ? isOtherForm(other) && shareOfLines(chapter.text, other.text) >= 0.5
        : holdsVersionOf(chapter.text, other.text),
    )
    if (earlier < 0 && (isPromised(each) || rankOf(file.name) <= best)) documents.push(chapter)
    else if (earlier < 0) others.push(file)
  }
  return { documents, others }
}

/** Nothing for a file that can't be read. */
export async function chapterIn(author: string, path: string): Promise<Chapter[]> {
  const text = await readArtifactText(path)
  const isWord = (await isWordPackage(path)) || /\.doc$/i.test(path)
  const pictures = isWord ? await picturesIn(path) : 0
  return text.trim() || pictures > 0 ? [{ author, path, text, isWord, pictures }] : []
}

/** For a new document. */
export async function composed(round: TeamRound, works: readonly Work[]): Promise<TeamWork> {
  const team: TeamWork = { ...besideDocument(works), chapters: [], versions: [], isAdopted: false }
  const parts: { place: number; memberId: string; chapter: Chapter }[] = []
  const add = (work: Work, documents = work.documents) => {
    const [place, { memberId }] = [works.indexOf(work), work.assignment]
    parts.push(...documents.map(chapter => ({ place, memberId, chapter })))
  }
  const written = works.filter(({ assignment }) => assignment.makes !== 'remarks' && assignment.makes !== 'apart')
  const mayHoldOthers = ({ assignment: { makes, dependsOn } }: Work) => makes !== 'chapter' && dependsOn.length > 0
  for (const work of written) if (!mayHoldOthers(work)) add(work)
  // These come last, since they have been made of the others.
  for (const work of written.filter(mayHoldOthers)) {
    const { memberId, makes } = work.assignment
    const authors = authorsBefore(round, work.assignment)
    const own = works.indexOf(work)
    for (const chapter of work.documents) {
      const sources = parts.filter(part => authors.includes(part.memberId) && part.place !== own)
      const isWhole =
        sources.length > 0 &&
        (makes === 'whole' ||
          isMadeOf(
            chapter,
            sources.map(part => part.chapter),
          ))
      if (!isWhole) add(work, [chapter])
      else if (
        await holdsAll(
          chapter,
          sources.map(part => part.chapter),
        )
      ) {
        team.isAdopted = true
        const place = Math.min(...sources.map(source => source.place))
        for (const source of sources) parts.splice(parts.indexOf(source), 1)
        parts.push({ place, memberId, chapter })
      } else team.versions.push(chapter)
    }
  }
  team.chapters = parts.sort((one, other) => one.place - other.place).map(({ chapter }) => chapter)
  return team
}

/** What doesn't go into the document, whether that is new or the last one. */
export function besideDocument(works: readonly Work[]): Pick<TeamWork, 'remarks' | 'apart' | 'others'> {
  const of = (wanted: 'remarks' | 'apart') =>
    works.filter(({ assignment }) => assignment.makes === wanted).flatMap(({ documents }) => documents)
  return { remarks: of('remarks'), apart: of('apart'), others: works.flatMap(({ others }) => others) }
}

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
function isMadeOf(chapter: Chapter, sources: readonly Chapter[]): boolean {
  if (sources.length === 1) return holdsVersionOf(sources[0]!.text, chapter.text)
  return shareOfLines(textOf(sources), chapter.text) > 0.5
}

const holdsAll = async (whole: Chapter, sources: readonly Chapter[]): Promise<boolean> =>
  whole.pictures >= sources.reduce((sum, { pictures }) => sum + pictures, 0) &&
  (whole.isWord || sources.every(({ isWord }) => !isWord)) &&
  !(await isLost(textOf(sources), whole.text))

export const textOf = (chapters: readonly Chapter[]): string => chapters.map(({ text }) => text).join('\n')
