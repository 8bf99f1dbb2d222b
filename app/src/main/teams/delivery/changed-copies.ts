/**
 * Whoever has no tools writes its changes of a document as pairs of passages. They go into a copy of that, which colleagues
 * read and build on. Where the document was there before the round, the same pairs go into it at the end, since others may
 * have changed other places meanwhile.
 */
import { rm } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { type AskModel, answeredChoice, YES_OR_NO } from '../../../system/choices'
import { samePath } from '../../../system/paths'
import { truncate } from '../../../system/util'
import { isChangeable, isOpenElsewhere } from '../../documents/file-kinds'
import { numberAt } from '../../documents/revision/lines'
import { type Passage, passageAsked, passagesIn } from '../../documents/revision/passage-forms'
import { goesIntoDocument, type TeamAssignment, type TeamRound } from '../round'
import { copyTo } from './document'
import { stemOf } from './file-names'
import { bringIn, wishOf } from './one-change'
import { readArtifactText } from './texts'

/** The document that an assignment may change, by those that it builds on. Empty where it writes a new one. */
export function documentToChange(
  { prevHistory }: Pick<TeamRound, 'prevHistory'>,
  { contract, makes, changed }: TeamAssignment,
  predecessors: readonly TeamAssignment[],
): string {
  if (contract || !goesIntoDocument({ makes })) return ''
  if (changed) return changed.path
  const copies = predecessors.flatMap(other => other.changed?.path ?? [])
  const files = predecessors.flatMap(({ artifacts }) => artifacts.map(({ path }) => path))
  const previous = prevHistory?.finalFile
  const [document = '', ...others] = previous ? (copies.length === 1 ? copies : [previous]) : files
  const isOne = others.length === 0 && (previous || makes === 'whole')
  return isOne && isChangeable(document) ? document : ''
}

interface Wanted {
  document: string
  folder: string
  /** Without its ending. */
  name: string
  wish: string
}

/** Answers the changes whose place nobody finds in the document. Without any other, there is no copy. */
export async function changeCopy(
  assignment: TeamAssignment,
  answers: readonly string[],
  { document, folder, name, wish }: Wanted,
): Promise<string[]> {
  const known = assignment.changed
  const isOwn = known !== undefined && samePath(known.path, document)
  const path = isOwn ? document : await copyTo(document, join(folder, stemOf(name) + extname(document)))
  const pairs = pairsIn(answers.join('\n'))
  const text = { author: '', text: pairs, isWord: false, pictures: 0 }
  const { changes, unplaced } = await bringIn(path, text, { words: wish }, path)
  // What was quoted wrongly before has been asked for again.
  const before = known?.pairs.map(each => pairsIn(each, ({ old, now }) => known.unplaced.includes(now || old))) ?? []
  if (changes > 0) assignment.changed = { path, pairs: [...before, pairs], unplaced }
  else if (!isOwn) await rm(path, { force: true })
  return unplaced
}

/** Whoever goes over a document may find nothing to change in it. Then that is its work, as it stands. */
export async function keepCopy(
  assignment: TeamAssignment,
  { document, folder, answer, ask }: { document: string; folder: string; answer: string; ask: AskModel },
): Promise<boolean> {
  const name = basename(document)
  const question = `你刚才回答：${truncate(answer.trim(), 600)}\n\n其中没有对《${name}》的改动。你是核对过它，认为不用改吗？请只回答：是 或 否`
  if (answeredChoice(await ask(question), { field: '不用改', words: YES_OR_NO }) !== 'yes') return false
  assignment.changed = { path: await copyTo(document, join(folder, name)), pairs: [], unplaced: [] }
  return true
}

/**
 * Whoever builds on the work of several colleagues is to see one document, and not a copy of each. What is lost of it while
 * others write over the document gets in at the end.
 */
export async function joinCopies(round: TeamRound, changing: readonly TeamAssignment[]): Promise<void> {
  const { prevHistory, assignments, _earlierFile } = round
  const path = prevHistory?.finalFile ?? ''
  const isInUse = assignments.some(({ status }) => status === 'running')
  if (isInUse || !isChangeable(path) || (await isOpenElsewhere(path))) return
  for (const assignment of changing) {
    const { changed } = assignment
    if (!changed || changed.isJoined) continue
    for (const pairs of changed.pairs) {
      const text = await pairsLeft(pairs, path, _earlierFile)
      const part = { author: '', text, isWord: false, pictures: 0 }
      if (text) await bringIn(path, part, wishOf(round, assignment), _earlierFile)
    }
    changed.isJoined = true
  }
}

/** Without those that have come into a document since it was as it is at `earlier`. */
export async function pairsLeft(pairs: string, path: string, earlier: string): Promise<string> {
  const bare = (text: string) => text.replace(/[\s*#`|]/g, '')
  const [text, textBefore] = [bare(await readArtifactText(path)), bare(await readArtifactText(earlier))]
  const hasCome = (words: string) => words === '' || text.split(words).length > textBefore.split(words).length
  return pairsIn(pairs, ({ old, now, isMore }) => {
    // A note may stand before what is new, and a colleague may have corrected some of it or have counted it anew.
    if (isMore)
      return now.split('\n').some(line => says(line) && hasCome(bare(line.slice(numberAt(line).label.length))))
    const [before, after] = [bare(old), bare(now)]
    return hasCome(after) && (after.includes(before) || !text.includes(before))
  })
}

const says = (line: string): boolean => /\p{L}/u.test(line)

const pairsIn = (answer: string, isOver: (passage: Passage) => boolean = () => false): string =>
  passagesIn(answer)
    .filter(passage => !isOver(passage))
    .map(passageAsked)
    .join('\n')
