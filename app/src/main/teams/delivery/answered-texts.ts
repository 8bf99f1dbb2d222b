/**
 * The texts that somebody hands in by an answer. Whoever can't write a file is asked to set them between marks, and then
 * nothing else counts. Some forget the marks, so what is plainly a text is one without them too. Any other short answer may
 * be a refusal, a question or a promise, and its author is asked for the marks. A sentence without them is enough only where
 * no file was promised, or after that question, and if nobody speaks in it.
 */
import { stat } from 'node:fs/promises'
import { NO_MODEL_TEXT } from '../../../shared/connections/chat-models'
import type { HandedIn } from '../../../shared/handed-in'
import { documentIn, withoutFence } from '../../documents/answered-text'
import { isChangeable } from '../../documents/file-kinds'
import { handsOverChange, isOpening } from '../../documents/remarks'
import { isReport } from '../../documents/reports'
import { numberAt } from '../../documents/revision/lines'
import { passagesIn } from '../../documents/revision/passage-forms'
import { isLineOf, shareOfLines } from '../../documents/revision/shared-lines'
import { goesIntoDocument, type TeamAssignment, type TeamFile, type TeamRound } from '../round'
import { promisedFiles } from './file-names'
import { readArtifactText } from './texts'

export type AnsweredText = Pick<HandedIn, 'file' | 'text'>

interface Answer {
  text: string
  /** What stood between its marks. */
  handedIn?: readonly HandedIn[] | undefined
}

interface Asked {
  /** What it was to change; empty for a new text. */
  document?: string
  /** A sentence will do: it was to be no file, or its author has been asked for the marks already. */
  isEnough?: boolean | undefined
  /** It may speak to somebody, as a reviewer does. */
  isRemark?: boolean | undefined
}

/** Of a member. Who has sent or looked up something elsewhere isn't asked again, and neither is who has ended before. */
export async function textsOfMember(
  round: TeamRound,
  assignment: TeamAssignment,
  answer: Answer,
  { hasActed = false, isStored = false } = {},
): Promise<AnsweredText[]> {
  const { makes, deliverables, _isAskedAgain } = assignment
  return answeredTexts(answer, {
    document: answer.handedIn?.length ? '' : await textToChange(round, assignment),
    isEnough: makes === 'remarks' || _isAskedAgain || hasActed || promisedFiles(deliverables).length === 0,
    isRemark: isStored || (makes === 'remarks' && _isAskedAgain),
  })
}

/** The last deliverable, for who was to change it. What is written after a stop was missing there. */
async function textToChange({ prevHistory }: TeamRound, assignment: TeamAssignment): Promise<string> {
  const isToChange = prevHistory?.status !== 'stopped' && goesIntoDocument(assignment)
  return isToChange && prevHistory?.finalFile ? readArtifactText(prevHistory.finalFile) : ''
}

export function answeredTexts({ text, handedIn = [] }: Answer, asked: Asked = {}): AnsweredText[] {
  if (handedIn.length === 0) {
    const own = documentIn(text).trim()
    return isWork(own, asked) ? [{ file: '', text: own }] : []
  }
  const texts = handedIn.map(each => ({
    ...each,
    text: (each.isWhole && !handsOver(each.text) ? withoutFence(each.text) : documentIn(each.text)).trim(),
  }))
  return texts.filter(
    (each, index) => isMeant(each.text, asked) && !texts.slice(index + 1).some(later => isVersionOf(each, later)),
  )
}

/** Whoever says "以下是您要求的内容：" behind its first mark says goodbye before the last one, as who forgets that does. */
function handsOver(text: string): boolean {
  const [first = '', ...rest] = text.trim().split('\n')
  return /[：:]\s*$/.test(first) && isOpening(first.trim(), rest)
}

/** Models begin again, and may write a draft first. Others set marks around each chapter. */
function isVersionOf(one: HandedIn, later: HandedIn): boolean {
  if (one.file !== later.file || !later.text) return false
  const [title = '', ...rest] = one.text.split('\n')
  const isBegunAnew = rest.length > 0 ? later.text.startsWith(`${title}\n`) : isLineOf(later.text, title)
  return !one.isWhole || isBegunAnew || shareOfLines(one.text, later.text) >= 0.5
}

/** No refusal is larger, in Word either. */
const SMALL_BYTES = 20_000

/** Without those that hold nothing but a refusal. */
export async function filesWithWork(files: readonly TeamFile[], asked: Asked): Promise<TeamFile[]> {
  const isRefusal = async ({ path }: TeamFile) =>
    isChangeable(path) &&
    (await stat(path)).size < SMALL_BYTES &&
    !isMeant((await readArtifactText(path)).trim(), asked)
  const refusals = await Promise.all(files.map(file => isRefusal(file).catch(() => false)))
  return files.filter((_, index) => !refusals[index])
}

/**
 * Asked for a text, a cheap model may also set the marks around its refusal, or save that. An apology to a customer is a
 * text, so its author is asked once whether it means it.
 */
const isMeant = (text: string, { isEnough = false }: Asked = {}): boolean =>
  text !== '' &&
  !/^(?:无|none|n\/a|[（(][^（）()]*[）)])$/i.test(text) &&
  !(wordsIn(text) < 100 && (refusesTask(text) || (!isEnough && (REFUSES.test(text) || ASKS_BACK.test(text)))))
const refusesTask = (text: string): boolean =>
  REFUSES_TASK.test(text) || (!text.includes('\n') && CANNOT_WRITE.test(text))
const REFUSES_TASK =
  /(?:无法|不能)[^。]{0,8}(?:这|该|此|您的)[^。，]{0,3}(?:请求|任务|要求)|\b(?:can(?:no|')t|unable to) (?:help|assist)\b/i
/** A letter may say so too, and has more than one line. */
const CANNOT_WRITE = /(?:无法|不能|没法)(?:编写|撰写|编制|起草|生成)|我再[^。]{0,4}[写改编]/
const ASKS_BACK = /请(?:先|您)?(?:提供|补充|上传)[^。]{0,12}(?:资料|全文|原文|内容|文件|图纸|信息|报告)/

const isWork = (answer: string, { document = '', isEnough = false, isRemark = false }: Asked): boolean =>
  answer !== '' &&
  answer !== NO_MODEL_TEXT &&
  (passagesIn(answer).length > 0 ||
    wordsIn(answer) > LONGEST_TALK ||
    hasLineOf(document, answer) ||
    (!tellsOfWork(answer) &&
      !REFUSES.test(answer) &&
      !CANNOT_WRITE.test(answer) &&
      (isRemark || hasForm(answer) || (isEnough && !SPEAKS.test(answer)))))

const LONGEST_TALK = 400
/** An English word says as much as two Chinese characters. */
const wordsIn = (text: string): number => (text.match(/\p{Script=Han}|[\p{L}\p{N}]+/gu) ?? []).length

/** Nobody who speaks begins with a clause's number, a heading, a table, or a line that is no sentence. */
const hasForm = (answer: string): boolean =>
  isNumbered(answer) || /^(?:附[录件表图]|[#|]|[^\n，。！？；,.!?;]{2,40}(?<![：:])\n\s*\S)/.test(answer)

/** "第二章编写中" has no number of its own. */
function isNumbered(answer: string): boolean {
  const { length } = numberAt(answer).label
  return length > 0 && /[\s：:、.．)）]/.test(answer.slice(length - 1, length + 1))
}

/** A claim may quote the clause that it speaks of. */
const QUOTED = /[「『“"][^「」『』“”"]*[」』”"]/g

const hasLineOf = (document: string, answer: string): boolean =>
  document !== '' &&
  answer
    .split('\n')
    .some(line => line.trim() && !isReport(line, { document }) && isLineOf(document, line.replace(QUOTED, '')))

const tellsOfWork = (answer: string): boolean =>
  isReport(answer.replace(QUOTED, '')) || handsOverChange(answer.split('\n', 1)[0]!)

const REFUSES =
  /抱歉|对不起|遗憾|(?:^|我(?!公司|方|单位|们)[^，。]{0,6}|目前|暂时)(?:无法|不能|没法|没有权限)|\b(?:sorry|unfortunately)\b|\bI(?: am|'m)? (?:can(?:no|')t|unable)\b/i
/** To somebody, or of the work itself. Texts do that too, and then stand between marks. */
const SPEAKS =
  /我(?!公司|方|单位|们|国|院|校|市|省|县)|[您你请？?]|^(?:好的?|收到|明白|没问题)[，,。！!]|[无没]法|任务|请求|附件|信息|资料|权限|编写|生成|稍[等候后]|马上|\b(?:I|I'\w+|you|your|me|please|task|request|file|document|content|context|now|sure|got it|complete)\b/i
