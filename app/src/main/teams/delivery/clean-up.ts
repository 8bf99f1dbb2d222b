/**
 * What leaves a round's folder: drafts after the delivery, and what the end of the application has cut off. Of recordings
 * that nobody asked for the user is told.
 */
import { rm, unlink } from 'node:fs/promises'
import { join } from 'node:path'
import { entriesIn, namesIn } from '../../../system/lenient-files'
import { pathKey } from '../../../system/paths'
import { errorText } from '../../../system/util'
import { isUnfinishedWrite } from '../../../system/whole-files'
import { checkDeliverables, describeReport, hasFindings, recorderSessionsRoot } from '../../tasks/files/deliverables'
import type { TeamContext } from '../context'
import type { TeamRound } from '../round'
import { systemSays } from '../round-chat'
import { teamOf } from '../round-home'
import { isDraft } from './file-names'
import type { FinalDelivery } from './final-text'

/** Only at the top of the round's folder and of each member's, and nothing that anybody has delivered, whatever it is called. */
export async function cleanupProcessFiles(context: TeamContext, round: TeamRound, delivery: FinalDelivery) {
  const delivered = [...delivery.files, ...round.assignments.flatMap(({ artifacts }) => artifacts)]
  const paths = [...delivered.map(({ path }) => path), delivery.finalFile, round._pmFirstFile, round._contractFile]
  const kept = new Set(paths.map(path => pathKey(path ?? '')))
  const folders = new Set([round.outDir, ...round.assignments.flatMap(({ folder }) => folder ?? [])])
  const entries = await Promise.all(
    [...folders].map(async folder =>
      (await entriesIn(folder)).flatMap(entry =>
        entry.isFile() && isDraft(entry.name) ? join(folder, entry.name) : [],
      ),
    ),
  )
  const drafts = entries.flat().filter(path => !kept.has(pathKey(path)))
  const removed = (await Promise.allSettled(drafts.map(path => unlink(path)))).filter(
    ({ status }) => status === 'fulfilled',
  )
  if (removed.length === 0) return
  systemSays(
    context,
    round,
    `🧹 已清理 ${removed.length} 个过程草稿文件（保留最终交付与永久记忆），减少堆积、加速后续执行。`,
  )
}

export async function postDeliverCheck(context: TeamContext, round: TeamRound, { text, files }: FinalDelivery) {
  const mentioned = [
    round.userText,
    text,
    ...files.map(({ path }) => path),
    ...round.assignments.map(({ task }) => task),
  ]
  try {
    const report = await checkDeliverables({
      dir: round.outDir,
      sinceMs: round.startedAt,
      manifestText: mentioned.join('\n'),
      sessionsRoot: recorderSessionsRoot(context.deps.skills.dshSkillsDir()),
    })
    const { dir, scanned, unexpectedTotal, recorderHits } = report
    context.log(
      `[deliver-check] 群「${teamOf(context, round).name}」dir=${dir} 媒体文件=${scanned} 契约外=${unexpectedTotal} 录屏交付=${recorderHits.length}`,
    )
    if (hasFindings(report)) systemSays(context, round, describeReport(report), { deliverCheck: true })
  } catch (error) {
    context.log(`交付前检查跳过: ${errorText(error)}`)
  }
}

/** Earlier versions had a script beside the files. */
const EARLIER = /^_dsh_merge_(?:docx\.py|input\.json|output\.tmp)$/

/** For a round of an earlier run. Never fails. */
export async function removeLeftovers(folder: string): Promise<void> {
  const leftovers = (await namesIn(folder)).filter(name => EARLIER.test(name) || isUnfinishedWrite(name))
  await Promise.allSettled(leftovers.map(name => rm(join(folder, name))))
}
