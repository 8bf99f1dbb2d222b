/**
 * The last deliverable with what this round changes in it. Members have changed it where it is, or hand in a part, a whole
 * text or a whole file: these are compared with it, and only what differs gets in. Its version from before stays.
 */
import { createReadStream } from 'node:fs'
import { copyFile, rm } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import type { StepNote } from '../../../shared/tasks'
import { versionAt } from '../../../system/file-version'
import { freeFilePath } from '../../../system/free-names'
import { replaceFileLater } from '../../../system/whole-files'
import { isChangeable, isDocx, isOpenElsewhere } from '../../documents/file-kinds'
import { joinWordFiles } from '../../documents/joined-word-file'
import { hasAskedPassages } from '../../documents/revision/passage-forms'
import type { AskAside } from '../../tasks/files/what-is-meant'
import { pmTask } from '../calls/pm-call'
import type { TeamContext } from '../context'
import { lines } from '../prompts/lines'
import { goesIntoDocument, type TeamAssignment, type TeamFile, type TeamRound } from '../round'
import { systemSays } from '../round-chat'
import { teamOf } from '../round-home'
import { pairsLeft } from './changed-copies'
import { doubtsOn, type WrittenDocument, wordFileOf } from './document'
import { forgetEarlier, isSameContent, keepEarlier } from './earlier-version'
import { targetDocName, wantsDocx } from './file-names'
import { bringIn, hasLost, wishOf } from './one-change'
import { type Chapter, chapterIn, type Work } from './works'

interface ChangedDelivery extends WrittenDocument {
  isChanged: boolean
  /** What was to change it and isn't in it. */
  undone: string[]
  /** Files that are in it whole. */
  taken: TeamFile[]
}

/** The author of the contract may have nothing else to write. */
export const changesDocument = (assignment: TeamAssignment): boolean =>
  goesIntoDocument(assignment) && !(assignment.contract && assignment.deliverables.length < 2)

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
  const isTouched = !(await isSameContent(previous, round._earlierFile))
  const path = await placeFor(context, round, previous, documents, isFallback)
  const isOtherForm = extname(path).toLowerCase() !== extname(previous).toLowerCase()

  const { effective, refused, taken, notes } = isChangeable(path)
    ? await bringInAll(round, path, changing, isFallback ? undefined : askManager(context, round))
    : await takeVersion(round, previous, path, changing)
  const isChanged = effective.length > 0 || isTouched || isOtherForm
  if (!isChanged && path !== previous) await rm(path, { force: true })

  await forgetEarlier(round, previous)
  if (isTouched || !isChangeable(path)) notes.push(...(await lossesIn(round, previous)))
  // Who has changed it where it is may have handed in nothing.
  const idle =
    isTouched || isOtherForm
      ? []
      : changing.filter(work => !effective.includes(work) && !refused.has(work) && !isContent(work))
  return {
    path: isChanged ? path : previous,
    isChanged,
    undone: [...idle.map(({ author }) => `${author} 的成果没有改动交付文件`), ...refused.values()],
    taken,
    notes,
  }
}

/** It has found nothing to change. */
const isContent = ({ assignment }: Work): boolean => assignment.changed?.pairs.length === 0

/** Whoever writes over a whole file may leave out something of it. */
async function lossesIn(round: TeamRound, previous: string): Promise<StepNote[]> {
  const earlier = round._earlierFile
  const isLacking = earlier !== '' && (await hasLost(earlier, previous, wishOf(round)))
  return isLacking ? [{ kind: 'lacking', paths: [earlier] }] : []
}

/** Where the changed document is to be, with the last one in it already. */
async function placeFor(
  context: TeamContext,
  round: TeamRound,
  previous: string,
  documents: readonly Chapter[],
  isFallback: boolean,
): Promise<string> {
  const isText = !isDocx(previous) && (isChangeable(previous) || /\.doc$/i.test(previous))
  // Whoever has asked for it in a round that failed need not say so again.
  const left = round._earlierGoals.filter(({ isUnfinished }) => isUnfinished).map(({ text }) => text)
  const isAsked = documents.length > 0 && [round.userText, ...left].some(wantsDocx)
  const isWordWanted = isAsked || documents.some(({ isWord }) => isWord)
  if (isText && (isWordWanted || isFallback)) return asWordFile(context, round, previous)
  if (isFallback) return copyBeside(previous, join(round.outDir, basename(previous)))
  if (!(await isOpenElsewhere(previous))) return previous
  const path = await copyBeside(previous, previous)
  const notice = `⚠️《${basename(previous)}》正被其它程序（如 Word 或 WPS）打开，无法替换，新版本已另存为《${basename(path)}》。`
  systemSays(context, round, notice)
  return path
}

async function asWordFile(context: TeamContext, round: TeamRound, previous: string): Promise<string> {
  const path = await freeFilePath(join(round.outDir, targetDocName(round.userText, teamOf(context, round).name)))
  const text = await chapterIn('', previous)
  if (text) await joinWordFiles([await wordFileOf(path, text)], path)
  return path
}

async function copyBeside(file: string, wanted: string): Promise<string> {
  const path = await freeFilePath(wanted)
  await copyFile(file, path)
  return path
}

interface Brought {
  /** Whose work is in it. */
  effective: Work[]
  /** Whose isn't, and why. */
  refused: Map<Work, string>
  /** Files that are in it whole. */
  taken: TeamFile[]
  notes: StepNote[]
}

/** No words of the wish decide what a member's version means. */
const askManager =
  (context: TeamContext, round: TeamRound): AskAside =>
  async (task, question) => {
    const body = lines(`【用户的要求】${wishOf(round).words}`, `【补问】${task}`, question)
    const reply = await pmTask(context, round, { purpose: '确认删改', body, isBare: true }).catch(() => null)
    return reply?.text ?? ''
  }

async function bringInAll(
  round: TeamRound,
  path: string,
  changing: readonly Work[],
  ask: AskAside | undefined,
): Promise<Brought> {
  const effective = new Set<Work>()
  const notes: StepNote[] = []
  for (const work of changing) {
    for (const each of work.documents.flatMap(own => withPairs(own, work.assignment))) {
      // After a kill, some of them may be in it already.
      const isOfPairs = hasAskedPassages(each.text)
      const document = isOfPairs ? { ...each, text: await pairsLeft(each.text, path, round._earlierFile) } : each
      if (!document.text) continue
      const outcome = await bringIn(path, document, wishOf(round, work.assignment), round._earlierFile, ask)
      if (outcome.changes > 0) effective.add(work)
      notes.push(...doubtsOn(path, outcome))
    }
  }
  return { effective: [...effective], refused: new Map(), taken: [], notes }
}

/** Pairs say more than the copy that they have changed: what is gone from that may be a colleague's. */
const withPairs = (document: Chapter, { changed }: TeamAssignment): Chapter[] =>
  changed && document.path === changed.path
    ? changed.pairs.map(text => ({ author: document.author, text, isWord: false, pictures: 0 }))
    : [document]

/**
 * A workbook can only be taken as it is, and only if it was made of what is there now: the changes of others would be
 * lost. Of two that members have made side by side the first is taken, and the user hears of the other.
 */
async function takeVersion(
  round: TeamRound,
  previous: string,
  path: string,
  changing: readonly Work[],
): Promise<Brought> {
  const brought: Brought = { effective: [], refused: new Map(), taken: [], notes: [] }
  const earlier = round._earlierFile
  const state = await versionAt(previous)
  const versions = changing.flatMap(work => {
    const file = work.others.find(({ name }) => extname(name) === extname(path))
    return file ? { work, file } : []
  })
  const wentInto = ({ path: file }: TeamFile) =>
    versions.some(({ work }) => work.assignment.found?.[file] !== undefined)
  let isReplaced = false
  for (const { work, file } of versions) {
    if (await isSameContent(file.path, earlier)) continue
    const isThere = wentInto(file) || (await isSameContent(file.path, path))
    const isMadeOfIt = work.assignment.found?.[previous] === state || (await isSameContent(path, earlier))
    if (isThere || (isMadeOfIt && !isReplaced)) {
      if (!isThere) await replaceFileLater(path, createReadStream(file.path))
      isReplaced ||= !isThere
      brought.effective.push(work)
      brought.taken.push(file)
    } else {
      const reason = '其中已有其他改动，而这种文件不能自动合并，请对照两份文件'
      brought.refused.set(work, `${work.author} 交出的《${file.name}》没有并入交付文件：${reason}`)
    }
  }
  return brought
}
