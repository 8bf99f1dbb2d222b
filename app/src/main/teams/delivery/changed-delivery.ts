/**
 * The last deliverable with what this round changes in it. Members have changed it where it is, or hand in a part, a whole
 * text or a whole file: these are compared with it, and only what differs gets in. Its version from before stays.
 */
import { createReadStream } from 'node:fs'
import { copyFile, readFile, rm } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import type { StepNote } from '../../../shared/tasks'
import { decodeText } from '../../../system/encodings'
import { fileFingerprint } from '../../../system/file-version'
import { freeFilePath } from '../../../system/free-names'
import { statOf } from '../../../system/lenient-files'
import { replaceFileLater, writeWholeFile } from '../../../system/whole-files'
import { changeText, changeWordFileIf } from '../../documents/changed-document'
import { forExcel, isCsv } from '../../documents/csv-file'
import { joinWordFiles } from '../../documents/joined-word-file'
import { lossOf, originOf } from '../../documents/loss'
import { picturesIn } from '../../documents/picture-count'
import type { Changed, Wanted } from '../../documents/revision'
import { isDocx, isFileLocked } from '../../tasks/files/word-files'
import type { TeamContext } from '../context'
import type { TeamAssignment, TeamRound } from '../round'
import { systemSays } from '../round-chat'
import { teamOf } from '../round-home'
import { type Chapter, chapterIn, type Work } from './chapters'
import { copyTo, doubtsOn, markdownFor, versionOf, type WrittenDocument, wordFileOf } from './document'
import { earlierVersion, stemOf, targetDocName, wantsDocx } from './file-names'
import { readArtifactText } from './texts'

export interface ChangedDelivery extends WrittenDocument {
  isChanged: boolean
  /** Whose work has changed nothing, though it was to. */
  idle: string[]
}

const PLAIN = /\.(?:md|markdown|txt|csv)$/i

/** The last deliverable, or nothing where there is none. One that has gone since the round began is there as it was. */
export async function previousFile(round: TeamRound): Promise<string> {
  const { prevHistory, outDir, _earlierFile } = round
  const path = prevHistory?.finalFile
  if (!path || (await statOf(path))) return path ?? ''
  if (!prevHistory || !(await statOf(_earlierFile))) return ''
  const restored = await copyTo(_earlierFile, join(outDir, basename(path)))
  round.prevHistory = { ...prevHistory, finalFile: restored }
  return restored
}

/** Before any member can change it. */
export async function keepEarlier(round: TeamRound): Promise<void> {
  const path = await previousFile(round)
  if (!path || (await statOf(round._earlierFile))) return
  round._earlierFile = await copyTo(path, join(round.outDir, stemOf(path) + earlierVersion() + extname(path)))
}

/** What nobody has reviewed replaces nothing, and is always a Word file. */
export async function changeDelivery(
  context: TeamContext,
  round: TeamRound,
  works: readonly Work[],
  previous: string,
  { isFallback = false } = {},
): Promise<ChangedDelivery> {
  await keepEarlier(round)
  const changing = works.filter(({ assignment }) => changesDocument(assignment))
  const documents = changing.flatMap(work => work.documents)
  const isTouched = !(await isSame(previous, round._earlierFile))
  const path = await placeFor(context, round, previous, documents, isFallback)
  const isOtherForm = extname(path).toLowerCase() !== extname(previous).toLowerCase()
  const notes: StepNote[] = []
  const effective = new Set<Work>()
  for (const work of changing) {
    for (const document of work.documents) {
      const outcome = await change(path, document, wishOf(round, work.assignment), round._earlierFile)
      if (outcome && outcome.changes > 0) effective.add(work)
      if (outcome) notes.push(...doubtsOn(path, outcome))
    }
    // A workbook can only be taken as it is, and only where nobody else has changed it.
    const version = isChangeable(path) ? undefined : work.others.find(({ name }) => extname(name) === extname(path))
    if (!version || (await isSame(version.path, path)) || !(await isSame(path, round._earlierFile))) continue
    await replaceFileLater(path, createReadStream(version.path))
    effective.add(work)
  }
  const isChanged = effective.size > 0 || isTouched || isOtherForm
  if (!isChanged && path !== previous) await rm(path, { force: true })
  await forgetEarlier(round, previous)
  const isReplaced = round._earlierFile !== '' && (isTouched || !isChangeable(path))
  if (isReplaced && (await hasLost(round._earlierFile, previous, wishOf(round))))
    notes.push({ kind: 'lacking', paths: [round._earlierFile] })
  return {
    path: isChanged ? path : previous,
    isChanged,
    idle: isTouched || isOtherForm ? [] : changing.filter(work => !effective.has(work)).map(({ author }) => author),
    notes,
  }
}

/** The author of the contract may have nothing else to write. */
export const changesDocument = ({ makes, contract, deliverables }: TeamAssignment): boolean =>
  makes !== 'remarks' && makes !== 'apart' && !(contract && deliverables.length < 2)

const isChangeable = (path: string): boolean => isDocx(path) || PLAIN.test(path)

interface Wish {
  words: string
  places?: string[]
}

/** What the user wants changed, and where. Who changes nothing only adds something. */
const wishOf = ({ _modifyNote, userText }: TeamRound, { changes = ['全部'] }: Partial<TeamAssignment> = {}): Wish => ({
  words: [changes.length === 0 ? '补充：' : '', _modifyNote, userText].join('\n'),
  places: changes,
})

const isSame = async (one: string, other: string): Promise<boolean> => {
  // Large documents take a while to read.
  if ((await statOf(one))?.size !== (await statOf(other))?.size) return false
  const [first, second] = [await fileFingerprint(one), await fileFingerprint(other)]
  return first.hash === second.hash
}

/** Where the changed document is to be, with the last one in it already. */
async function placeFor(
  context: TeamContext,
  round: TeamRound,
  previous: string,
  documents: readonly Chapter[],
  isFallback: boolean,
): Promise<string> {
  const isWordWanted = isFallback || wantsDocx(round.userText) || documents.some(({ isWord }) => isWord)
  const isText = !isDocx(previous) && (PLAIN.test(previous) || /\.doc$/i.test(previous))
  if (isText && isWordWanted && (documents.length > 0 || isFallback)) {
    const path = await freeFilePath(join(round.outDir, targetDocName(round.userText, teamOf(context, round).name)))
    const [text] = await chapterIn('', previous)
    if (text) await joinWordFiles([await wordFileOf(path, text)], path)
    return path
  }
  const isHeld = !isFallback && (await isFileLocked(previous))
  if (!isHeld && !isFallback) return previous
  const path = await freeFilePath(isHeld ? previous : join(round.outDir, basename(previous)))
  await copyFile(previous, path)
  if (isHeld) {
    const notice = `⚠️《${basename(previous)}》正被其它程序（如 Word 或 WPS）打开，无法替换，新版本已另存为《${basename(path)}》。`
    systemSays(context, round, notice)
  }
  return path
}

const NOTHING = { changes: 0, unplaced: [], kept: [], known: 1 }

const hasLost = async (earlier: string, now: string, { words }: Wish): Promise<boolean> =>
  (await picturesIn(now)) < (await picturesIn(earlier)) || (await lossOf(earlier, now, words)) === 'more'

/** Nothing for a file that no text can change. */
async function change(
  path: string,
  document: Chapter,
  wish: Wish,
  earlier: string,
): Promise<Omit<Changed, 'content'> | undefined> {
  if (isDocx(path)) {
    const version = await versionOf(path, document)
    const origin = 'file' in version && (await isSame(path, earlier)) ? await originOf(earlier, version.file) : 'anew'
    if (origin === 'same') return NOTHING
    const wanted = { file: path, version, wish: await withBefore(wish, path, earlier) }
    const outcome = await changeWordFileIf(path, wanted, ({ changes }) => changes > 0)
    const isMeant = origin === 'edited' && outcome.unplaced.length + outcome.kept.length === 0
    if (!isMeant || !('file' in version) || (await hasLost(earlier, version.file, wish))) return outcome
    // Its looks may be the whole change.
    await replaceFileLater(path, createReadStream(version.file))
    return { ...outcome, changes: Math.max(1, outcome.changes) }
  }
  if (!PLAIN.test(path)) return undefined
  const text = decodeText(await readFile(path))
  const version = markdownFor(path, document)
  const { content, ...outcome } = await changeText({
    text,
    version,
    wish: await withBefore(wish, path, earlier),
    isCsv: isCsv(path),
  })
  if (content !== text) await writeWholeFile(path, isCsv(path) ? forExcel(content) : content)
  return outcome
}

/** Each member has worked from the deliverable as it was, and another may have changed it since. */
const withBefore = async (wish: Wish, path: string, earlier: string): Promise<Wanted> =>
  (await isSame(path, earlier)) ? wish : { ...wish, before: await readArtifactText(earlier) }

/** The copy of a file that nobody has changed is nobody's. */
async function forgetEarlier(round: TeamRound, previous: string): Promise<void> {
  if (!(await isSame(previous, round._earlierFile))) return
  await rm(round._earlierFile, { force: true })
  round._earlierFile = ''
}
