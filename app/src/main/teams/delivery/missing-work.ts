/** Members say that they have written files, and haven't. Nothing that isn't there may pass for their work. */
import { NO_MODEL_TEXT } from '../../../shared/connections/chat-models'
import { nameKey } from '../../../system/paths'
import { isReport, LONGEST_REPORT } from '../../documents/reports'
import { isLineOf } from '../../documents/revision/shared-lines'
import { goesIntoDocument, type TeamAssignment, type TeamRound } from '../round'
import { readArtifactText } from './texts'

/** Words are matched too, so that each is read once. */
const FILE_NAME =
  /[\p{L}\p{N}_\-（）()+·]+(?:\.(?:docx?|md|txt|pdf|xlsx?|csv|pptx?|png|jpe?g|svg|html?|mp[34]|wav|zip)(?![\p{L}\p{N}]))?/giu
const PICTURE_OR_LINK = /!?\[[^[\]\n]*\]\([^()\n]*\)|https?:\/\/\S+/g
/** What a member has worked with is no result, unless it was to write a program. */
export const PROGRAM = /\.(?:py|js|mjs|ts|ps1|sh|bat|cmd)$/i

type Result = Pick<TeamAssignment, 'resultText' | 'artifacts' | 'deliverables' | 'makes'>

/**
 * Names what an assignment lacks. Empty when its work is there, under whatever names: only who hands in fewer files than
 * promised, and claims one of the others, hasn't written that. `document` is what it was to change.
 */
export function missingWork({ resultText, artifacts, deliverables, makes }: Result, document = ''): string {
  const answer = resultText.trim()
  const claimed = filesIn(answer.replace(PICTURE_OR_LINK, '')).filter(isNone(artifacts))
  const promised = deliverables.filter(name => filesIn(name).length > 0)
  const results = artifacts.filter(({ name }) => promised.length === 0 || !PROGRAM.test(name))
  const broken = [...new Set(claimed)].filter(name => promised.some(each => each.includes(name))).join('、')
  if (results.length > 0) return promised.length > results.length ? broken : ''
  if (!answer || answer === NO_MODEL_TEXT) return deliverables.join('、') || '任何内容'
  // Remarks may well be an answer, and speak of any file.
  if (answer.length > LONGEST_REPORT || makes === 'remarks') return broken
  return [...new Set(claimed)].join('、') || (isOnlyReport(answer, document) ? promised.join('、') : '')
}

const filesIn = (text: string): string[] => (text.match(FILE_NAME) ?? []).filter(word => word.includes('.'))

const isNone = (files: Result['artifacts']) => {
  const known = new Set(files.map(({ name }) => nameKey(name)))
  return (name: string) => !known.has(nameKey(name))
}

/** A claim may quote the clause that it speaks of. */
const QUOTED = /[「『“"][^「」『』“”"]*[」』”"]/g

/**
 * Of whoever was to change a document, a short answer without any line of that only says what was done: "第四章已删除。"
 * Whoever hands in nothing but the changed clause has done the work, also with "已修改：" above it.
 */
export function isOnlyReport(answer: string, document = ''): boolean {
  if (answer.trim().length > LONGEST_REPORT) return false
  if (document === '') return isReport(answer)
  const lines = answer.split('\n').filter(line => line.trim() && !isReport(line, { document }))
  return !lines.some(line => isLineOf(document, line.replace(QUOTED, '')))
}

/** Of the last deliverable, for who was to change it. What is written after a stop was missing there. */
export async function textToChange({ prevHistory }: TeamRound, assignment: TeamAssignment): Promise<string> {
  const isToChange = prevHistory?.status !== 'stopped' && goesIntoDocument(assignment)
  return isToChange && prevHistory?.finalFile ? readArtifactText(prevHistory.finalFile) : ''
}
