/** Members say that they have written files, and haven't. Nothing that isn't there may pass for their work. */
import { NO_MODEL_TEXT } from '../../../shared/connections/chat-models'
import { nameKey } from '../../../system/paths'
import { walkFiles } from '../../tasks/folder-walk'
import type { TeamAssignment, TeamRound } from '../round'

/** Words are matched too, so that each is read once. */
const FILE_NAME =
  /[\p{L}\p{N}_\-（）()+·]+(?:\.(?:docx?|md|txt|pdf|xlsx?|csv|pptx?|png|jpe?g|svg|html?|mp[34]|wav|zip)(?![\p{L}\p{N}]))?/giu
const CLAIM =
  /已经?(?:全部)?(?:完成|生成|保存|写|编|做|交付|提交)|(?:写|做|编|弄)(?:好|完)了|请查收|\b(?:done|saved|finished|completed)\b/i
/** A chapter that a member without tools writes as its answer is longer than any report about one. */
export const REPORT_CHARS = 400

/** Names what an assignment lacks. Empty when its work is there. */
async function missingWork(
  { outDir, attachments }: Pick<TeamRound, 'outDir' | 'attachments'>,
  { resultText, artifacts, deliverables }: TeamAssignment,
): Promise<string> {
  const answer = resultText.trim()
  if (artifacts.length === 0 && (!answer || answer === NO_MODEL_TEXT)) return deliverables.join('、') || '任何内容'
  const found = await walkFiles(outDir, { maxDepth: 3, skip: ['node_modules', '.git'], followLinks: false })
  const known = new Set([...found, ...attachments].map(({ path }) => nameKey(path.split(/[\\/]/).at(-1)!)))
  const isMissing = (name: string) => !known.has(nameKey(name))
  const claimed = (answer.match(FILE_NAME) ?? []).filter(word => word.includes('.') && isMissing(word))
  if (artifacts.length > 0) {
    // It may well speak of other files than its own.
    return [...new Set(claimed)].filter(name => deliverables.some(promised => promised.includes(name))).join('、')
  }
  return answer.length > REPORT_CHARS ? '' : [...new Set(claimed)].join('、')
}

/** Who was asked once may leave it at a report, as long as that names no file that isn't there. */
export const stillMissing = async (round: TeamRound, assignment: TeamAssignment): Promise<string> =>
  (await missingWork(round, assignment)) || (assignment._isAskedAgain ? '' : promisedOnly(assignment))

/** What an assignment was to deliver, where it has only said that it is done. */
export const promisedOnly = ({ resultText, artifacts, deliverables }: TeamAssignment): string =>
  artifacts.length === 0 && isOnlyReport(resultText) ? deliverables.join('、') : ''

export const isOnlyReport = (answer: string): boolean => answer.trim().length <= REPORT_CHARS && CLAIM.test(answer)
