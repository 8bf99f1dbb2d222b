/**
 * What the members have made, as the chapters of one document in the plan's order. Not every file is one: the contract is
 * for the members, a reviewer's remarks are for the user, and a proofreader's file takes the place of those that it holds.
 */
import { NO_MODEL_TEXT } from '../../../shared/connections/chat-models'
import { statOf } from '../../../system/lenient-files'
import { pathKey } from '../../../system/paths'
import { KeptText, spoken } from '../../documents/kept-text'
import { picturesIn } from '../../documents/picture-count'
import { withoutNumber } from '../../documents/revision/lines'
import type { TeamContext } from '../context'
import { memberName, type TeamAssignment, type TeamFile, type TeamRound } from '../round'
import { teamOf } from '../round-home'
import { isNamedLike, WORD_DRAFT } from './file-names'
import { isOnlyReport } from './missing-work'
import { isWordPackage, readArtifactText } from './texts'

export interface Chapter {
  author: string
  /** Nothing for an answer that is in no file. */
  path?: string
  text: string
  isWord: boolean
  pictures: number
}

export interface TeamWork {
  chapters: Chapter[]
  /** Changed versions of the chapters, which lack something of them. */
  versions: Chapter[]
  remarks: Chapter[]
  /** One of them holds what others have made. */
  isAdopted: boolean
  /** Workbooks, pictures and other files that stand beside the document. */
  others: TeamFile[]
}

const DOCUMENT = /\.(docx?|md|markdown|txt|csv|json)$/i
/** Reviewing as a job. "验收标准" and "质量检查制度" are chapters' names. */
const REVIEWS =
  /审核|审查|复核|校核|评审|审阅|把关|挑错|查错|找错|review|(?:验收|质检|检查)(?!标准|方案|计划|制度|规范|程序|流程|措施|办法|要求|管理)/i
/** These are reviews when they are about what others have made. "风险评估" is a chapter. */
const READS = /核对|核查|通读|纠错|评估|评价|点评|评分|打分|\b(?:check|audit|assess|evaluate|inspect|verify)/i
const OTHERS_WORK =
  /各章|章节|[两三四五六七八九几]章|全[文部书稿]|初稿|成果|文档|\b(?:chapters?|documents?|drafts?|everything)\b/i
const WRITES = /写|编制|起草|制作|绘制|补充|新增|排版|整合|汇总|合并|\b(?:write|draft(?!s)|add|merge|compile)\b/i
const WRITES_REMARKS =
  /(?:写|编制|起草|制作|汇总|补充)[^，。；]{0,12}?(?:意见|问题|建议|报告|清单|说明|记录)|\bwrite\b.{0,20}(?:report|comments|remarks|list)/gi

export async function gatherWork(
  context: TeamContext,
  round: TeamRound,
  assignments: readonly TeamAssignment[],
  /** Nobody's in particular. Those that are known already count once. */
  moreFiles: readonly TeamFile[] = [],
): Promise<TeamWork> {
  const work: TeamWork = { chapters: [], versions: [], remarks: [], isAdopted: false, others: [] }
  const seen = new Set([round._contractFile, round._pmFirstFile].map(path => pathKey(path ?? '')))
  for (const assignment of assignments) {
    const author = memberName(teamOf(context, round), assignment.memberId)
    const unseen = assignment.artifacts.filter(({ path }) => !seen.has(pathKey(path)))
    const areOwn = await Promise.all(unseen.map(file => isOwn(round, assignment, file)))
    const files = unseen.filter((_, index) => areOwn[index])
    for (const { path } of files) seen.add(pathKey(path))
    const known = authorsBefore(round, assignment).map(memberId => memberName(teamOf(context, round), memberId))
    const own: Chapter[] = []
    for (const file of files) {
      const chapters = DOCUMENT.test(file.name) ? await chapterIn(author, file.path) : []
      if (chapters.length === 0) work.others.push(file)
      own.push(...chapters)
    }
    const answer = assignment.resultText.trim()
    if (files.length === 0 && !assignment.contract && answer && answer !== NO_MODEL_TEXT && !isOnlyReport(answer)) {
      own.push({ author, text: answer, isWord: false, pictures: 0 })
    }
    for (const chapter of own) {
      if (isReview(assignment) && !holdsAny(chapter, work.chapters)) work.remarks.push(chapter)
      else take(work, chapter, known)
    }
  }
  for (const { path } of moreFiles) {
    if (!seen.has(pathKey(path))) for (const chapter of await chapterIn('', path)) take(work, chapter)
  }
  return work
}

/** The author of the contract may have a chapter to write too. */
async function isOwn(
  round: TeamRound,
  { contract, deliverables }: TeamAssignment,
  { path, name }: TeamFile,
): Promise<boolean> {
  if (WORD_DRAFT.test(path) && (await statOf(path.replace(WORD_DRAFT, '.docx')))) return false
  return !contract || (name !== round.contractDeliverable && isNamedLike(deliverables, name))
}

/** Nothing for a file that can't be read. */
export async function chapterIn(author: string, path: string): Promise<Chapter[]> {
  const text = await readArtifactText(path)
  const isWord = (await isWordPackage(path)) || /\.doc$/i.test(path)
  const pictures = isWord ? await picturesIn(path) : 0
  return text.trim() || pictures > 0 ? [{ author, path, text, isWord, pictures }] : []
}

export function isReview({ task, dependsOn }: Pick<TeamAssignment, 'task' | 'dependsOn'>): boolean {
  const reads = REVIEWS.test(task) || (READS.test(task) && OTHERS_WORK.test(task))
  return dependsOn.length > 0 && reads && !WRITES.test(task.replace(WRITES_REMARKS, ''))
}

const holdsAny = ({ text }: Chapter, chapters: readonly Chapter[]): boolean => {
  const known = new KeptText(text)
  return chapters.some(chapter => known.shareOf(chapter.text) >= 0.5)
}

export const isWhole = (later: Chapter, earlier: Chapter): boolean =>
  later.pictures >= earlier.pictures &&
  (later.isWord || !earlier.isWord) &&
  new KeptText(later.text).shareOf(earlier.text) >= 0.9

/** Whose work a member had at hand: its own, and all that it builds on. */
function authorsBefore({ assignments }: TeamRound, { memberId }: TeamAssignment): string[] {
  const authors = new Set([memberId])
  for (const author of authors) {
    for (const { dependsOn } of assignments.filter(other => other.memberId === author)) {
      for (const needed of dependsOn) authors.add(needed)
    }
  }
  return [...authors]
}

/** Nobody knows whose file it is where no authors are given. */
function take(work: TeamWork, chapter: Chapter, authors?: readonly string[]): void {
  const { chapters } = work
  const all = spoken(chapter.text)
  const same = chapters.findIndex(({ text }) => spoken(text) === all)
  if (same >= 0) {
    const before = chapters[same]!
    if (isWhole(chapter, before)) chapters[same] = chapter
    return
  }
  const known = new KeptText(chapter.text)
  const sources = sourcesOf(chapter, chapters, authors)
  const held = sources.filter(({ text }) => known.shareOf(text) >= 0.2)
  const isNew = sources.length === 0 || (held.length === 0 && new KeptText(textOf(sources)).shareOf(chapter.text) < 0.6)
  if (isNew) chapters.push(chapter)
  else if (held.length > 0 && held.every(each => isWhole(chapter, each)) && picturesOf(held) <= chapter.pictures) {
    work.isAdopted = true
    work.chapters = chapters.flatMap(each => (each === held[0] ? chapter : held.includes(each) ? [] : each))
  } else work.versions.push(chapter)
}

/**
 * The chapters that a later file was made of. Those of two buildings share most of their sentences, and neither is a
 * version of the other: so only what its author had at hand counts, and only under its title. Of a whole book, some titles
 * may have been changed.
 */
function sourcesOf(
  { author, text }: Chapter,
  chapters: readonly Chapter[],
  authors: readonly string[] = [],
): Chapter[] {
  const all = spoken(text)
  const known = new KeptText(text)
  const titles = text.split('\n').filter(isTitle).map(bareTitle)
  const atHand = chapters.filter(other => !author || !other.author || authors.includes(other.author))
  const named = atHand.filter(other => {
    const first = other.text.trim().split('\n')[0]!
    return !isTitle(first) || titles.some(title => title.includes(bareTitle(first)))
  })
  const alike = atHand.filter(other => named.includes(other) || known.shareOf(other.text) >= 0.9)
  const isBook = named.length > 0 && all.length >= 0.9 * spoken(textOf(alike)).length
  return chapters.filter(other => (isBook ? alike : named).includes(other) || all.includes(spoken(other.text)))
}

const isTitle = (line: string): boolean => line.trim() !== '' && line.length <= 40 && !/[。；;]/.test(line)
const bareTitle = (line: string): string => spoken(withoutNumber(line.replace(/^[#*\s]+/, '')))

const textOf = (chapters: readonly Chapter[]): string => chapters.map(({ text }) => text).join('\n')
const picturesOf = (chapters: readonly Chapter[]): number => chapters.reduce((sum, { pictures }) => sum + pictures, 0)
