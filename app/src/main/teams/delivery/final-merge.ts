/**
 * The members' results become one file. Where a member has put the document together, the project manager only reviews
 * it; otherwise it merges and reviews in one answer.
 */
import { constants, existsSync } from 'node:fs'
import { copyFile, mkdir } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { freeFilePath } from '../../../system/free-names'
import { inWords, type JsonObject, readObject, textsIn } from '../../../system/model-replies'
import { pathKey, samePath } from '../../../system/paths'
import { errorText, truncate } from '../../../system/util'
import { writeWholeFile } from '../../../system/whole-files'
import { isDocx, isRealDocx } from '../../tasks/word-files'
import { pmTask } from '../calls/pm-call'
import type { TeamContext } from '../context'
import {
  finalReviewRequest,
  MEMBER_BLOCK_CHARS,
  type MemberResult,
  memberBlocks,
  mergeRequest,
} from '../prompts/delivery'
import { memberName, type TeamAssignment, type TeamRound } from '../round'
import { systemSays } from '../round-chat'
import { appendMemory, teamOf } from '../round-home'
import {
  EARLIER_VERSION,
  fileOf,
  safeTeamName,
  stemOf,
  targetDocName,
  uniqueFiles,
  WORD_DRAFT,
  wantsDocx,
} from './file-names'
import {
  adoptionVerdict,
  type FinalDelivery,
  filesSection,
  mergeVerdict,
  unwrittenVerdict,
  type Verdict,
} from './final-text'
import { readArtifactText, renderDocxBuffer } from './texts'

const FILE_CHARS = 30_000
const PREVIOUS_CHARS = 8000
const INTEGRATING = /排版|整合|合并|总装|汇编|最终|成品/
const WORD_FILE = /\.docx?$/i

/** Fails when the call that merges does. */
export async function pmMergeFinal(context: TeamContext, round: TeamRound): Promise<FinalDelivery> {
  const done = round.assignments
    .filter(({ status }) => status === 'done')
    .sort((one, other) => (one.finishedAt ?? 0) - (other.finishedAt ?? 0))
  const integrated = findIntegratorDocx(done)
  return integrated ? adopt(context, round, integrated) : merge(context, round, done)
}

const findIntegratorDocx = (done: readonly TeamAssignment[]): string | undefined =>
  done
    .filter(({ task, deliverables, note }) => INTEGRATING.test([task, ...deliverables, note].join(' ')))
    .flatMap(({ artifacts }) => artifacts)
    .find(({ path }) => WORD_FILE.test(path))?.path

/** The review hears of stopped members too. Without a review they count against nothing: the user has stopped them. */
const unfinishedOf = (context: TeamContext, round: TeamRound, statuses = ['failed', 'skipped', 'stopped']): string[] =>
  round.assignments
    .filter(({ status }) => statuses.includes(status))
    .map(({ memberId, status }) => `${memberName(teamOf(context, round), memberId)} 未完成（${status}）`)

function deliveryOf(
  round: TeamRound,
  finalFile: string | null,
  { ok, text }: Verdict,
  earlier?: string,
): FinalDelivery {
  const paths = [finalFile, ...round.assignments.flatMap(({ artifacts }) => artifacts.map(({ path }) => path)), earlier]
  const files = uniqueFiles(paths.flatMap(path => (path ? fileOf(path) : [])))
  return { ok, finalFile, files, text: text + filesSection(files) }
}

async function adopt(context: TeamContext, round: TeamRound, source: string): Promise<FinalDelivery> {
  const team = teamOf(context, round)
  const wanted = join(round.outDir, stemOf(targetDocName(round.userText, team.name)) + extname(source).toLowerCase())
  const finalFile = await placeAdopted(source, round.outDir, wanted).catch(() => source)
  systemSays(
    context,
    round,
    '📄 检测到「排版/整合」成员已产出正式最终文档，直接采用其成果为最终交付；项目经理只做复核、不重复合并。',
  )
  const text = truncate(await readArtifactText(finalFile), FILE_CHARS)
  const body = finalReviewRequest(round.userText, finalFile, text, unfinishedOf(context, round))
  const reply = await pmTask(context, round, { purpose: '最终复核', body }).catch(error => {
    context.log(`最终复核异常（按已完成处理）: ${errorText(error)}`)
  })
  const missing = unfinishedOf(context, round, ['failed', 'skipped'])
  return deliveryOf(
    round,
    finalFile,
    adoptionVerdict(reviewIn(reply?.text, missing.length > 0 ? 'partial' : 'delivered'), finalFile, missing),
  )
}

/** A text that only has the ending of a Word file becomes one, or Word wouldn't open the deliverable. */
async function placeAdopted(source: string, folder: string, wanted: string): Promise<string> {
  const text = isRealDocx(source) === false && (await readArtifactText(source))
  if (!text) return samePath(source, wanted) ? source : copyToFreeName(source, folder, wanted)
  const content = await renderDocxBuffer(text)
  const target = freeFilePath(wanted)
  await writeWholeFile(target, content)
  return target
}

async function copyToFreeName(source: string, folder: string, wanted: string): Promise<string> {
  await mkdir(folder, { recursive: true })
  const target = freeFilePath(wanted)
  await copyFile(source, target, constants.COPYFILE_EXCL)
  return target
}

async function merge(context: TeamContext, round: TeamRound, done: TeamAssignment[]): Promise<FinalDelivery> {
  const lastFile = round.prevHistory?.finalFile
  const previous = lastFile && existsSync(lastFile) ? lastFile : ''
  const results = await readResults(context, round, done)
  const { text: reply } = await pmTask(context, round, {
    purpose: '汇总复核',
    body: mergeRequest({
      teamName: teamOf(context, round).name,
      goal: round.userText,
      wantsWord: wantsDocx(round.userText),
      previous: (await readArtifactText(previous)).slice(0, PREVIOUS_CHARS),
      results,
      unfinished: unfinishedOf(context, round),
    }),
  })
  const review = reviewIn(reply, 'failed')
  // Whatever the model makes of nothing, it isn't the team's work.
  if (review && done.length === 0) review.verdict = 'failed'
  const document = completeDocument(context, round, mergedText(review, reply), results)
  appendMemory(context, round, textsIn(review?.memory))
  // A round without any result doesn't replace what the team has delivered before.
  if (previous && done.length === 0) {
    const text = `${mergeVerdict(review, reply, previous).text}\n\n上一轮的交付文件保持不变：${previous}`
    return { ok: false, finalFile: previous, files: [fileOf(previous)], text }
  }
  try {
    const { path, earlier } = await writeDeliverable(context, round, document, previous)
    return deliveryOf(round, path, mergeVerdict(review, reply, path), earlier)
  } catch (error) {
    return deliveryOf(round, null, unwrittenVerdict(errorText(error)))
  }
}

/** Each file counts once, for the first who has it, and a Word file without the draft that it was made of. */
async function readResults(context: TeamContext, round: TeamRound, done: TeamAssignment[]): Promise<MemberResult[]> {
  const unread = new Set(done.flatMap(({ artifacts }) => artifacts.map(({ path }) => pathKey(path))))
  const isDraft = (path: string) => WORD_DRAFT.test(path) && existsSync(path.replace(WORD_DRAFT, '.docx'))
  const results: MemberResult[] = []
  for (const assignment of done) {
    let text = truncate(assignment.resultText, MEMBER_BLOCK_CHARS)
    for (const { path, name } of assignment.artifacts) {
      const content = unread.delete(pathKey(path)) && !isDraft(path) ? await readArtifactText(path) : ''
      if (content.trim()) text += `\n【文件《${name}》全文】\n${truncate(content, FILE_CHARS)}\n`
    }
    results.push({ name: memberName(teamOf(context, round), assignment.memberId), assignment, text: text.trim() })
  }
  return results
}

const MEMBER_OF_REVIEW = /["“'](?:mergedDoc|verdict|summary)["”']\s*[:：]/

/** Of a review that breaks off, what was complete. A document may quote objects of its own, which are none. */
function reviewIn(reply: string | undefined, withoutVerdict: string): JsonObject | null {
  if (!reply || !MEMBER_OF_REVIEW.test(reply)) return null
  const { object, cut } = readObject(reply, 'last')
  if (!cut) return object && { ...object, verdict: inWords(object.verdict).toLowerCase() }
  const summary = `${inWords(cut.summary)}\n（项目经理没有写完复核意见）`
  return { verdict: withoutVerdict, ...cut, summary }
}

/** An answer in words is the document. A review that can't be read is none, however long it has become. */
const mergedText = (review: JsonObject | null, reply: string): string =>
  review ? inWords(review.mergedDoc) : MEMBER_OF_REVIEW.test(reply) ? '' : reply

/** A merge of less than half the members' own length has lost something, and their own texts take its place. */
function completeDocument(context: TeamContext, round: TeamRound, merged: string, results: MemberResult[]): string {
  const raw = results
    .flatMap(({ name, text }, index) => (text ? `## ${index + 1}. ${name}（成果）\n${text}` : []))
    .join('\n\n')
  if (2 * merged.length >= raw.length) return merged || memberBlocks(results)
  const notice =
    '⚠️ 汇总模型输出疑似被截断（明显短于各成员全文），已自动用各成员产出全文兜底装配最终文件以保证内容完整；如需进一步润色可再让我复核。'
  systemSays(context, round, notice)
  return raw
}

/** A follow-up replaces the previous deliverable, whose version is kept. Word that can't be written becomes Markdown. */
async function writeDeliverable(context: TeamContext, round: TeamRound, document: string, previous: string) {
  const { outDir, userText } = round
  const { name } = teamOf(context, round)
  const isWord = wantsDocx(userText) || WORD_FILE.test(previous)
  const replaces = isWord ? isDocx(previous) : previous !== ''
  const newName = isWord ? targetDocName(userText, name) : `${safeTeamName(name)}-最终交付汇总.md`
  const path = replaces ? previous : freeFilePath(join(outDir, newName))
  try {
    const content = isWord ? await renderDocxBuffer(document) : document
    const copyName = join(outDir, stemOf(previous) + EARLIER_VERSION + extname(previous))
    const earlier = replaces ? await copyToFreeName(previous, outDir, copyName) : undefined
    await writeWholeFile(path, content)
    return { path, earlier }
  } catch (error) {
    context.log(`写最终交付文件失败: ${errorText(error)}`)
    if (!isWord) throw error
    const markdown = freeFilePath(path.replace(WORD_FILE, '-最终交付汇总.md'))
    await writeWholeFile(markdown, document)
    return { path: markdown }
  }
}
