/** What each member has made: texts that can be part of a document, and files that stand beside one. */
import { extname } from 'node:path'
import { WORD_DRAFT } from '../../documents/draft-path'
import { pictureIn } from '../../documents/markdown-blocks'
import { picturesIn } from '../../documents/picture-count'
import { holdsVersionOf, shareOfLines } from '../../documents/revision/shared-lines'
import type { TeamContext } from '../context'
import { memberName, type TeamAssignment, type TeamFile, type TeamRound } from '../round'
import { teamOf } from '../round-home'
import { type AnsweredText, answeredTexts } from './answered-texts'
import { isNamedLike, stemOf } from './file-names'
import { isWordPackage, readArtifactText } from './texts'

export interface Chapter {
  author: string
  /** Nothing for an answer that is in no file. */
  path?: string
  text: string
  isWord: boolean
  pictures: number
  /** The Word files that a plain text goes over. It keeps their looks and their pictures. */
  before?: readonly Chapter[]
}

/** One assignment's. */
export interface Work {
  assignment: TeamAssignment
  author: string
  documents: Chapter[]
  /** Workbooks, pictures and whatever else can't be read as a text. */
  others: TeamFile[]
}

export const gatherWork = (
  context: TeamContext,
  round: TeamRound,
  assignments: readonly TeamAssignment[],
): Promise<Work[]> =>
  Promise.all(
    assignments.map(async assignment => {
      const author = memberName(teamOf(context, round), assignment.memberId)
      const files = assignment.artifacts.filter(file => isForUser(round, assignment, file))
      const work = { assignment, author, ...(await sorted(assignment, author, files)) }
      const texts = files.length === 0 ? await answeredBefore(assignment) : []
      work.documents.push(...texts.map(({ text }) => ({ author, text, isWord: false, pictures: 0 })))
      return work
    }),
  )

/** The contract is for the members. Its author may have a chapter to write too. */
const isForUser = (round: TeamRound, { contract, deliverables }: TeamAssignment, { path, name }: TeamFile): boolean =>
  path !== round._contractFile &&
  path !== round._pmFirstFile &&
  (!contract || (name !== round.contractDeliverable && isNamedLike(deliverables, name)))

/**
 * Earlier versions of the application have kept short answers in no file. Who has given one doesn't work again for that: it
 * may have sent something.
 */
const answeredBefore = async ({ contract, answerFiles, resultText, makes }: TeamAssignment): Promise<AnsweredText[]> =>
  contract || answerFiles
    ? []
    : answeredTexts({ text: resultText }, async () => '', { isLast: true, isRemark: makes === 'remarks' })

/** Of one member's files, those of the best kind are its work, and the others what it was made of. */
const KINDS = [/\.docx?$/i, /\.(?:md|markdown|txt)$/i, /\.(?:csv|json)$/i]
const rankOf = (name: string): number => KINDS.findIndex(kind => kind.test(name))

interface Found {
  file: TeamFile
  chapter: Chapter
}

async function sorted(
  { deliverables }: TeamAssignment,
  author: string,
  files: readonly TeamFile[],
): Promise<Pick<Work, 'documents' | 'others'>> {
  const isInWordFile = ({ path, name }: TeamFile) =>
    WORD_DRAFT.test(name) && files.some(file => file.path === path.replace(WORD_DRAFT, '.docx'))
  const others = files.filter(({ name }) => rankOf(name) < 0)
  const found: Found[] = []
  for (const file of files.filter(each => rankOf(each.name) >= 0 && !isInWordFile(each))) {
    const chapter = await chapterIn(author, file.path)
    if (chapter) found.push({ file, chapter })
    else others.push(file)
  }

  const isPromised = ({ file }: Found) => isNamedLike(deliverables, file.name)
  const promised = found.filter(isPromised)
  const best = Math.min(...(promised.length > 0 ? promised : found).map(({ file }) => rankOf(file.name)))
  const documents: Found[] = []
  for (const each of found) {
    const isSame = isPromised(each) ? isOtherForm : isOtherVersion
    if (documents.some(document => isSame(each, document))) continue
    if (isPromised(each) || rankOf(each.file.name) <= best) documents.push(each)
    else others.push(each.file)
  }
  return { documents: documents.map(({ chapter }) => chapter), others }
}

/** Such as the Markdown of a Word file. */
const isOtherForm = ({ file, chapter }: Found, other: Found): boolean =>
  stemOf(other.file.path) === stemOf(file.path) &&
  extname(other.file.path) !== extname(file.path) &&
  shareOfLines(chapter.text, other.chapter.text) >= 0.5

const isOtherVersion = ({ chapter }: Found, other: Found): boolean => holdsVersionOf(chapter.text, other.chapter.text)

/** Nothing for a file that can't be read. */
export async function chapterIn(author: string, path: string): Promise<Chapter | undefined> {
  const text = await readArtifactText(path)
  const isWord = (await isWordPackage(path)) || /\.doc$/i.test(path)
  const pictures = isWord ? await picturesIn(path) : text.split('\n').filter(pictureIn).length
  return text.trim() || pictures > 0 ? { author, path, text, isWord, pictures } : undefined
}
