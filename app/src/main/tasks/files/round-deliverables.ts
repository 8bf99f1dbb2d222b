/** At a round's end, its task is told of the media files that nobody has mentioned. */
import { errorText } from '../../../system/util'
import type { RunContext } from '../context'
import type { Round } from '../round'
import { checkDeliverables, describeReport, hasFindings, recorderSessionsRoot } from './deliverables'

export async function reportStrayMedia({ deps, log }: RunContext, { task, outDir, startedAt }: Round): Promise<void> {
  try {
    const report = await checkDeliverables({
      dir: outDir,
      sinceMs: startedAt,
      manifestText: [task.message, ...task.roundMsgs, ...task.steps.map(({ output }) => output)].join('\n'),
      sessionsRoot: recorderSessionsRoot(deps.skills.dshSkillsDir()),
    })
    if (!hasFindings(report)) return
    const text = describeReport(report)
    task.deliverCheck = { text, unexpected: report.unexpectedTotal, recorder: report.recorderHits.length }
    // Line breaks become " | ", so that a report of several lines stays a single log entry.
    log(`[deliver-check] ${text.replaceAll('\n', ' | ')}`)
    // The index -1 matches no step, since the finding belongs to the round as a whole.
    deps.emit('task', { taskId: task.id, stepIndex: -1, deliverCheck: task.deliverCheck })
  } catch (error) {
    // A check that fails is only logged: the promise still resolves, and whoever awaits it sees no
    // error.
    log(`[deliver-check] 检查跳过：${errorText(error)}`)
  }
}
