/** A file that the project manager writes alone, and the user sees, before any member begins. */
import { signFor } from '../../../shared/handed-in'
import { pathKey } from '../../../system/paths'
import { bilingual } from '../../../system/user-language'
import { truncate } from '../../../system/util'
import { pmTask } from '../calls/pm-call'
import type { TeamContext } from '../context'
import { answeredTexts } from '../delivery/answered-texts'
import { isNamedLike } from '../delivery/file-names'
import { writeAnswers } from '../delivery/written-answer'
import { labelled, lines } from '../prompts/lines'
import { pmFirstRequest } from '../prompts/planning'
import type { TeamRound } from '../round'
import { pmSays, setStatus } from '../round-chat'
import { teamOf } from '../round-home'
import { awaitPlanConfirm } from './decisions'

/** Answers whether the round goes on. The file is never written again: the user's remarks go to the members. */
export async function pmRunFirst(
  context: TeamContext,
  round: TeamRound,
  { task, deliverable }: { task: string; deliverable: string },
): Promise<boolean> {
  setStatus(context, round, 'running')
  pmSays(context, round, 'progress', `🔨 我先独立完成前置任务：${task}（此步不派发主业务Agent，预计需几分钟，请稍候）`)
  const wanted = { goal: round.userText, folder: round.outDir, task, deliverable }
  const sign = signFor(round.id)
  const { text, files, handedIn } = await pmTask(context, round, {
    purpose: '前置独立产出',
    body: pmFirstRequest(teamOf(context, round), wanted),
    textBody: pmFirstRequest(teamOf(context, round), wanted, { sign }),
    sign,
    attachments: round.attachments,
    json: false,
  })
  // Follow-up questions run under the same purpose as the task itself. They are asked, if at all,
  // while an answer is being turned into a file.
  const ask = async (question: string) =>
    (await pmTask(context, round, { purpose: '前置独立产出', body: question, isBare: true })).text
  // The user's own attachments may be among the files that come back. They are compared by path
  // key and left out, or one of them could be shown as the manager's result.
  const given = round.attachments.map(({ path }) => pathKey(path))
  const made = files.filter(({ path }) => !given.includes(pathKey(path)))
  const answered = {
    folder: round.outDir,
    promised: [deliverable],
    fallback: bilingual('前置成果.md', 'First-result.md'),
  }
  // A file named like the deliverable wins, then the first one made. Failing both, the answer text
  // is written to a file, and that branch, with its possible extra questions, isn't evaluated
  // while a made file exists.
  const file =
    made.find(({ name }) => isNamedLike([deliverable], name)) ??
    made[0] ??
    (await writeAnswers(await answeredTexts({ text, handedIn }, ask, { isLast: true }), answered))[0]
  // Null when no file came of it. The user is then asked to judge the text alone.
  round._pmFirstFile = file?.path ?? null
  const report = lines(
    '📋 前置成果已完成，请审核确认后再进入编制阶段：',
    truncate(text, 1500),
    labelled('📎 前置文件：', round._pmFirstFile),
  )
  pmSays(context, round, 'plan', report, { generated: 'model', awaiting: true, pmFirst: true })

  // The chat message holds at most about 1500 characters of the answer, while the confirmation
  // gets the full text.
  const { feedback, cancel } = await awaitPlanConfirm(context, round, 'pmFirst', text, file ? [file] : [])
  // Cancelling alone ends the round. Whether the user accepted isn't looked at: a refusal with
  // "加一节总则" goes on just as an acceptance does, and the remark is kept on the round.
  if (cancel) return false
  if (feedback) {
    round._pmFirstFeedback = feedback
    pmSays(context, round, 'progress', '已收到前置成果的调整意见，将把它带入后续编制要求。')
  }
  return true
}
