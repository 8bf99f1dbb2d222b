/** One run of a member's agent. A redo continues the same task, so its steps, files and tokens add up. */

import { existsSync } from 'node:fs'
import { signFor } from '../../../shared/handed-in'
import type { TaskRecord } from '../../../shared/tasks'
import type { TeamMember, TeamPolicy } from '../../../shared/teams'
import type { AskModel } from '../../../system/choices'
import { versionAt } from '../../../system/file-version'
import { isSilent } from '../../../system/silent-disks'
import { errorText, truncate } from '../../../system/util'
import { hasAskedPassages } from '../../documents/revision/passage-forms'
import type { AskAside } from '../../tasks/files/what-is-meant'
import { aftermathOf, noteText } from '../../tasks/step-notes'
import { readsKnowledge } from '../able-members'
import { askMember } from '../calls/asking-member'
import { lastAnswer, safeGetTask, startTeamTask, stopTeamTask } from '../calls/team-task'
import type { TeamContext } from '../context'
import { answeredTexts, filesWithWork } from '../delivery/answered-texts'
import { changeCopy, documentToChange, joinCopies, keepCopy } from '../delivery/changed-copies'
import { cleanContractFileName, fileOf, wantsWord } from '../delivery/file-names'
import { missingWork } from '../delivery/missing-work'
import { changedInPlace, folderOf, noteFound, ownFiles } from '../delivery/own-files'
import { writeAnswers } from '../delivery/written-answer'
import { MEMBER_BLOCK_CHARS } from '../prompts/delivery'
import { labelled, lines } from '../prompts/lines'
import { memberRequest, namedFilesOf } from '../prompts/member'
import {
  memberName,
  memberTimeoutMs,
  noTokens,
  sourcesOf,
  type TeamAssignment,
  type TeamFile,
  type TeamRound,
  userWordsOf,
} from '../round'
import { memberSays, showState, systemSays } from '../round-chat'
import { teamOf } from '../round-home'
import type { TaskEnd } from '../round-state'
import { saveRound } from './checkpoint'
import { roundsOnGoal } from './rows'
import { predecessorsOf } from './scheduler'

/**
 * Limits the names in the delivery message; the files beyond it are still counted there.
 */
const NAMED_FILES = 8

/**
 * The added field is empty when nothing is lacking or the run didn't end as done. runWithRedos
 * decides by it whether to ask the member once more.
 */
export interface MemberEnd extends TaskEnd {
  /** What it has called done and not delivered. */
  missing: string
}

/** Sets the assignment's status, and reports a result or a failure. A task that runs out of time is stopped. */
export async function runMemberTask(
  context: TeamContext,
  round: TeamRound,
  member: TeamMember,
  assignment: TeamAssignment,
  policy: TeamPolicy,
): Promise<MemberEnd> {
  // A failure to join the predecessors' changes is logged and doesn't keep this member from
  // starting.
  await joinCopies(round, predecessorsOf(round.assignments, assignment).flat()).catch(error =>
    context.log(`成员的改动留到最后并入: ${errorText(error)}`),
  )
  // Runs before the task starts, with the files of the predecessors and the last final file, so
  // these are known as found and not as made by this member.
  await noteFound(
    round,
    assignment,
    [...dependencyFilesOf(round, assignment), round.prevHistory?.finalFile ?? ''].filter(Boolean),
  )
  // A stop or an abort may have come during the two awaits above, so it is checked again right
  // before the task would start.
  if (round.stopped || assignment.aborted) {
    assignment.status = 'stopped'
    return { status: 'stopped', error: '', missing: '' }
  }
  Object.assign(assignment, { status: 'running', startedAt: Date.now(), attempts: assignment.attempts + 1 })
  showState(context, round)
  // Taken before the start, because filesOf tells by these versions which files this run has
  // really written.
  const before = await versionsOf(assignment.artifacts)
  const { id, ended } = startMemberTask(context, round, member, assignment, policy)
  const end = await ended
  if (end.status === 'done') return { ...end, missing: await takeResult(context, round, member, assignment, before) }
  if (end.status === 'failed') reportFailure(context, round, assignment, end.error || '未知错误')
  if (end.status === 'timeout') void stopTeamTask(context, id)
  // A time-out is stored as failed, but the returned status stays `timeout`, by which
  // runAssignment recognises it and writes its own notice. The status `done` is set in takeResult.
  assignment.status = end.status === 'timeout' ? 'failed' : end.status
  return { ...end, missing: '' }
}

const versionsOf = async (files: readonly TeamFile[]): Promise<Map<string, string>> =>
  new Map(await Promise.all(files.map(async ({ path }) => [path, await versionAt(path)] as const)))

function startMemberTask(
  context: TeamContext,
  round: TeamRound,
  member: TeamMember,
  assignment: TeamAssignment,
  policy: TeamPolicy,
) {
  const team = teamOf(context, round)
  const folder = folderOf(round, assignment, memberName(team, member.id))
  const dependencyFiles = dependencyFilesOf(round, assignment)
  const kbIds = context.deps.agents.get(member.agentId)?.kbIds
  const kbEnabled = team.policy.kbEnabled === true
  const hasKnowledge = readsKnowledge(context, team, member)
  // Tasks may have been deleted since. One that goes on knows what it has done.
  const before = assignment.taskId ? safeGetTask(context, assignment.taskId) : undefined
  // The old task is continued just when it belongs to the same member. Whoever took over the work
  // starts a new task and gets what was done before as text through doneOutside.
  const earlier = before?.teamMemberId === member.id ? before.id : null
  const doneOutside = earlier ? '' : doneBefore(context, round, assignment)
  const changing = documentToChange(round, assignment, predecessorsOf(round.assignments, assignment).flat())
  // isSilent comes first, because existsSync blocks the whole process until the disk answers.
  const besideFiles = (round.prevHistory?.beside ?? []).filter(path => !isSilent(path) && existsSync(path))
  // Gathered once, so that both forms of the request and the list of named files rest on the same
  // state.
  const work = { team, round, member, assignment, dependencyFiles, besideFiles, changing, hasKnowledge, doneOutside }
  const started = startTeamTask(context, {
    params: {
      mode: 'single',
      agentIds: [member.agentId],
      message: memberRequest(work),
      kbEnabled,
      kbIds,
      outDir: folder,
      attachments: sourcesOf(round),
      continueTaskId: earlier,
    },
    textRequest: memberRequest(work, {
      isTextOnly: true,
      isForWord: wantsWord(round) || assignment.makes === 'apart',
    }),
    sign: signFor(assignment.id),
    namedFiles: namedFilesOf(work).map(fileOf),
    timeoutMs: memberTimeoutMs(round, policy),
    userWords: userWordsOf(round),
    localCommandText: assignment.task,
    purpose: assignment.task,
    by: { teamId: team.id, round, memberId: member.id, role: 'member' },
    owner: { round, assignment: { id: assignment.id, memberId: member.id } },
  })
  // The id has to be in the assignment before saveRound stores the round, or a restart could not
  // find the task to continue.
  Object.assign(assignment, { taskId: started.id, _goal: round.userText })
  // A redo that continues its task gets the same id back, which must not be listed twice.
  if (!round.memberTasks.includes(started.id)) round.memberTasks.push(started.id)
  // A kill must not forget which task knows of the letters that are sent from now on.
  saveRound(context, round)
  registerAgentUse(context, round, member, started.id)
  return started
}

function dependencyFilesOf(round: TeamRound, assignment: TeamAssignment): string[] {
  const predecessors = predecessorsOf(round.assignments, assignment).flat()
  const basics = [round._contractFile, round._pmFirstFile]
  // What was joined into the common document is left out, as are the contract file and the
  // manager's first file. If a predecessor made `a.docx` and `b.docx` and `a.docx` is joined, just
  // `b.docx` is passed on. The set removes a path that two predecessors share.
  const joined = predecessors.flatMap(({ changed }) => (changed?.isJoined ? changed.path : []))
  const files = new Set(predecessors.flatMap(({ artifacts }) => artifacts.map(({ path }) => path)))
  return [...files].filter(path => ![...basics, ...joined].includes(path))
}

/**
 * The limit handed to outsideCalls for the account of earlier work.
 */
const DONE_TOKENS = 2000

/** What the member has done for the same goal in other tasks, and whoever had its work before. */
function doneBefore({ deps }: TeamContext, round: TeamRound, { memberId, formerMembers = [] }: TeamAssignment): string {
  const rounds = roundsOnGoal(round)
  // Both must hold: the task belongs to this member or one who had the work before, and to a round
  // on the same goal.
  const isMeant = ({ teamRoundId = '', teamMemberId = '' }: Pick<TaskRecord, 'teamRoundId' | 'teamMemberId'>) =>
    [memberId, ...formerMembers].includes(teamMemberId) && rounds.includes(teamRoundId)
  return deps.run.outsideCalls(isMeant, DONE_TOKENS)
}

/** An agent may work in several teams at once. The team that comes later is told, and nothing else follows. */
function registerAgentUse(context: TeamContext, round: TeamRound, { id, agentId }: TeamMember, taskId: string): void {
  const team = teamOf(context, round)
  const name = memberName(team, id)
  const elsewhere = [...context.agentUsage.values()]
    .filter(use => use.agentId === agentId && use.teamId !== team.id)
    .map(use => `${use.teamName}（${use.memberName}）`)
  // Keyed by the task, so a redo replaces its own entry instead of adding a second. It is recorded
  // even when a conflict is found, since the notice changes nothing about the run.
  context.agentUsage.set(taskId, { agentId, teamId: team.id, teamName: team.name, memberName: name })
  if (elsewhere.length === 0) return
  const notice =
    `⚠️ 主业务Agent「${name}」同时在其它群执行任务（${elsewhere.join('、')}），可能影响效率；` +
    '我会据此协调本群后续派发，并把冲突反馈给相关项目经理。'
  systemSays(context, round, notice, { conflict: true, agentId })
}

/** Answers what is missing. */
async function takeResult(
  context: TeamContext,
  round: TeamRound,
  member: TeamMember,
  assignment: TeamAssignment,
  before: ReadonlyMap<string, string>,
): Promise<string> {
  const { taskId } = assignment
  // The task may be gone by now. Then tokens, steps and artifacts fall back to empty values, and
  // the rest of the method still runs.
  const task = safeGetTask(context, taskId ?? '')
  const { input, output, total } = task?.totalTokens ?? noTokens()
  const tokens = { input, output, total }
  const last = task?.steps.at(-1)
  // The full text is kept here for finding deliverables in it; just the shortened one is stored in
  // the assignment.
  const resultText = lastAnswer(task?.steps ?? [])
  // Whatever is longer is in a file, and each step of the round stores this again.
  assignment.resultText = truncate(resultText, MEMBER_BLOCK_CHARS)
  // Who has changed the last deliverable where it is has handed in nothing else.
  const hasWorked = (await changedInPlace(assignment)).length > 0
  const answer = { text: resultText, handedIn: last?.handedIn }
  // Lets the later steps put a question to the member when its answer leaves open what is meant.
  const ask = questionTo(context, round, member, assignment)
  const found = await filesOf(round, assignment, task?.artifacts ?? [], { member, answer, ask, hasWorked, before })
  // The files written from answers and the changed copy are named apart, so that filesWithWork can
  // tell them from what the member saved itself.
  const answered = [...(assignment.answerFiles ?? []), assignment.changed?.path ?? '']
  const files = await filesWithWork(found.files, answered, ask)
  const zeroToken = task?.steps.some(({ localExec }) => localExec) ?? false
  // Has to stand before missingWork, which is given the assignment and so sees the files of this
  // run.
  Object.assign(assignment, { artifacts: files, unlistedFiles: found.unlisted, tokens })
  // One outside call that wasn't refused is enough. A run whose calls were all refused counts as
  // not having acted.
  const hasActed =
    task?.steps.some(({ outsideCalls = [] }) => outsideCalls.some(({ state }) => state !== 'refused')) ?? false
  const lacking = hasWorked ? '' : missingWork(assignment, { hasActed })
  // Changes without a place are mentioned just as an addition to something lacking; when nothing
  // is lacking the answer stays empty and no second request follows.
  const missing = lacking && lacking + notFound(found.unplaced)
  // Done even if something is missing. The second attempt starts from there, and endWithout turns
  // it into failed when nothing was ever handed in.
  assignment.status = 'done'
  const meta = { taskId: taskId ?? undefined, files, tokens, zeroToken, generated: 'model' } as const
  memberSays(
    context,
    round,
    assignment,
    'deliver',
    lines(
      deliverText(resultText, files, assignment.unlistedFiles, zeroToken),
      ...aftermathOf(last ?? {}).map(noteText),
    ),
    meta,
  )
  return missing
}

/** It doesn't see its task any more, so it is told what that was. */
const questionTo =
  (context: TeamContext, round: TeamRound, member: TeamMember, { task, makes }: TeamAssignment): AskModel =>
  async question => {
    // Remarks could be taken for mere talk about the work, so the member is told that they are the
    // text to hand in.
    const isRemark = makes === 'remarks'
    const message = lines(`【派给你的任务】${task}`, isRemark && '审核意见就是要交出的正文。', question)
    return (await askMember(context, round, member, { purpose: '确认正文', message })).reply
  }

interface Answered {
  member: TeamMember
  answer: Parameters<typeof answeredTexts>[0]
  ask: AskModel
  hasWorked: boolean
  before: ReadonlyMap<string, string>
}

/**
 * Adds to the result of ownFiles the passages that could not be changed, which takeResult passes
 * on to the member in its next request.
 */
interface FoundFiles extends Awaited<ReturnType<typeof ownFiles>> {
  /** Changes whose place nobody finds. */
  unplaced?: readonly string[]
}

/** What it has saved itself, and the texts that it has only answered. */
async function filesOf(
  round: TeamRound,
  assignment: TeamAssignment,
  named: readonly TeamFile[],
  { member, answer, ask, hasWorked, before }: Answered,
): Promise<FoundFiles> {
  // Without a folder of its own the member writes into the folder of the round.
  const { deliverables: promised, folder = round.outDir, answerFiles: answered = [], _revisionNote = '' } = assignment
  assignment.answerFiles = answered
  const own = await ownFiles(round, assignment, named)
  const versions = await versionsOf(own.files)
  // A file counts as saved in this run when it is new or its version has changed. If `a.docx` has
  // the same version as before and `b.docx` wasn't there, `b.docx` is saved and `a.docx` is
  // earlier. An old file alone therefore doesn't keep a new answer from being read.
  const saved = own.files.filter(({ path }) => versions.get(path) !== before.get(path))
  const earlier = own.files.filter(file => !saved.includes(file))
  // Whoever saves its files only speaks of them in its answer.
  if (!answer.handedIn && (hasWorked || saved.length > 0)) return own
  const { _isAskedAgain: isLast, makes } = assignment
  // On the repeated request the reader is told that it is the last one, and whether remarks are
  // the work itself.
  const texts = await answeredTexts(answer, ask, { isLast, isRemark: makes === 'remarks' })
  const predecessors = predecessorsOf(round.assignments, assignment).flat()
  const document = documentToChange(round, assignment, predecessors)
  if (texts.length === 0) {
    // No text was found to write. If there is a document to change and the member has no files,
    // keepCopy may still settle it; the files are then listed anew, because the list above is out
    // of date.
    const isKept =
      document && own.files.length === 0 && (await keepCopy(assignment, { document, folder, answer: answer.text, ask }))
    return isKept ? ownFiles(round, assignment, named) : own
  }
  // The correction stands before the goal, and the two travel together to whatever has to find out
  // what the user wants.
  const wish = [_revisionNote, round.userText].join('\n')
  // Passages to replace make sense just against a document. Without one, each text is written out
  // as a file below.
  const pairs = document ? texts.filter(({ text }) => hasAskedPassages(text)) : []
  // Of a document that was there before, the copy holds more than what was promised of it.
  const name = cleanContractFileName(round.prevHistory?.finalFile ? '' : promised[0], fileOf(document).name)
  const change = { document, folder, name, wish }
  const unplaced =
    pairs.length > 0
      ? await changeCopy(
          assignment,
          pairs.map(({ text }) => text),
          change,
        )
      : []
  // An answer may hold both kinds: passages go into the copy of the document, and the remaining
  // texts become files.
  const others = texts.filter(text => !pairs.includes(text))
  // What it has written anew isn't what the pairs have made.
  if (others.length > 0) delete assignment.changed
  const aside: AskAside = (...question) => ask(question.join('\n'))
  // `earlier`, `answered` and `saved` tell writeAnswers which files exist and where they came
  // from; the member's name serves when no other file name can be found.
  const wanted = { folder, promised, fallback: `${member.name}.md`, earlier, answered, saved, wish, ask: aside }
  const written = await writeAnswers(others, wanted)
  // Added to the earlier ones, so a later redo still knows which files came from answers and not
  // from the member's own saving.
  assignment.answerFiles = [...answered, ...written.map(({ path }) => path)]
  // Listed once more with the written files, because the first list was made before they existed.
  return { ...(await ownFiles(round, assignment, [...named, ...written])), unplaced }
}

/** So that it quotes what stands there. */
const notFound = (changes: readonly string[] = []): string =>
  changes.length > 0
    ? `（没有找到要改的原文，请逐字照抄：${changes.map(text => `「${truncate(text, 60)}」`).join('、')}）`
    : ''

function deliverText(result: string, files: readonly TeamFile[], unlisted: number, zeroToken: boolean): string {
  const names = files.slice(0, NAMED_FILES).map(({ name }) => name)
  // Unlisted files are counted too. With 10 files and 2 unlisted ones, 8 names are shown, followed
  // by a total of 12; with 3 files and none unlisted, the total is left out.
  const count = files.length + unlisted
  return lines(
    `成果汇报${zeroToken ? '（本地直呼 · 0 token）' : ''}：${truncate(result.trim(), 600) || '（无文字说明，见产出文件）'}`,
    labelled('📎 产出文件：', names.join('、') + (count > names.length ? ` 等，共 ${count} 个文件` : '')),
  )
}

/**
 * Stores the reason and tells it in the chat, but leaves the status to the caller: runMemberTask
 * sets it afterwards, endWithout before.
 */
export function reportFailure(
  context: TeamContext,
  round: TeamRound,
  assignment: TeamAssignment,
  reason: string,
): void {
  assignment.failedReason = reason
  memberSays(context, round, assignment, 'error', `执行失败：${reason}`, { taskId: assignment.taskId ?? undefined })
}
