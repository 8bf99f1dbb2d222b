/**
 * The texts that somebody hands in by an answer. Whoever can't write a file is asked to set them between marks, and then
 * nothing else counts. Some forget the marks, so what is plainly a text is one without them too, and nobody is asked
 * twice for a sentence that was to be no file. Any other short answer may be a refusal, a question or a promise: its
 * author is asked for the marks, and only what is still said to somebody then is no work.
 */
import { NO_MODEL_TEXT } from '../../../shared/connections/chat-models'
import type { HandedIn } from '../../../shared/handed-in'
import { documentIn, withoutFence } from '../../documents/answered-text'
import { handsOverChange } from '../../documents/remarks'
import { isReport } from '../../documents/reports'
import { passagesIn } from '../../documents/revision/passage-forms'
import { isLineOf, shareOfLines } from '../../documents/revision/shared-lines'
import { goesIntoDocument, type TeamAssignment, type TeamRound } from '../round'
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
  /** It was to be no file, or its author has been asked for the marks already. */
  isEnough?: boolean | undefined
}

/** Of a member. Who has acted elsewhere may only tell of that. */
export async function textsOfMember(
  round: TeamRound,
  assignment: TeamAssignment,
  answer: Answer,
  { hasActed = false } = {},
): Promise<AnsweredText[]> {
  const { makes, deliverables, _isAskedAgain } = assignment
  return answeredTexts(answer, {
    document: answer.handedIn?.length ? '' : await textToChange(round, assignment),
    isEnough: makes === 'remarks' || _isAskedAgain || (promisedFiles(deliverables).length === 0 && !hasActed),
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
    // Whoever forgets the last mark says goodbye within the text.
    text: (each.isWhole ? withoutFence(each.text) : documentIn(each.text)).trim(),
  }))
  return texts.filter(
    (each, index) => isMeant(each.text) && !texts.slice(index + 1).some(later => isVersionOf(each, later)),
  )
}

/** Models begin again, and may write a draft first. Others set marks around each chapter. */
function isVersionOf(one: HandedIn, later: HandedIn): boolean {
  if (one.file !== later.file || !later.text) return false
  const [title = '', ...rest] = one.text.split('\n')
  const isBegunAnew = rest.length > 0 ? later.text.startsWith(`${title}\n`) : isLineOf(later.text, title)
  return !one.isWhole || isBegunAnew || shareOfLines(one.text, later.text) >= 0.5
}

/** Asked for a text, a cheap model may also set the marks around its refusal. An apology to a customer is a text. */
const isMeant = (text: string): boolean =>
  text !== '' && !/^(?:无|none|n\/a)$/i.test(text) && !(wordsIn(text) < 100 && REFUSES_TASK.test(text))
const REFUSES_TASK =
  /(?:无法|不能)[^。]{0,8}(?:这|该|此|您的)[^。，]{0,3}(?:请求|任务|要求)|\b(?:can(?:no|')t|unable to) (?:help|assist)\b/i

const isWork = (answer: string, { document = '', isEnough = false }: Asked): boolean =>
  answer !== '' &&
  answer !== NO_MODEL_TEXT &&
  (passagesIn(answer).length > 0 ||
    wordsIn(answer) > LONGEST_TALK ||
    hasLineOf(document, answer) ||
    (!isTalk(answer) && (isEnough || hasTitle(answer))))

const LONGEST_TALK = 400
/** An English word says as much as two Chinese characters. */
const wordsIn = (text: string): number => (text.match(/\p{Script=Han}|[\p{L}\p{N}]+/gu) ?? []).length

/** Nobody who speaks begins with a heading, a table, or a line that is no sentence. */
const hasTitle = (answer: string): boolean => /^(?:[#|].*|[^\n，。！？；,.!?;]{2,40}(?<![：:]))\n\s*\S/.test(answer)

/** A claim may quote the clause that it speaks of. */
const QUOTED = /[「『“"][^「」『』“”"]*[」』”"]/g

const hasLineOf = (document: string, answer: string): boolean =>
  document !== '' &&
  answer
    .split('\n')
    .some(line => line.trim() && !isReport(line, { document }) && isLineOf(document, line.replace(QUOTED, '')))

const REFUSES =
  /抱歉|对不起|不好意思|遗憾|(?:^|我(?!公司|方|单位|们)[^，。]{0,6}|目前|暂时)(?:无法|不能|没法|没有权限)|\b(?:sorry|unfortunately)\b|\bI(?: am|'m)? (?:can(?:no|')t|unable|not able)\b/i
const ASKS =
  /请问|请(?:您|你|先|再)*(?:提供|上传|告诉|告知|发[给来送])|需要[您你]|\b(?:could|can|would) you\b|\bplease (?:provide|share|send|upload|tell)\b/i
const PROMISES =
  /(?:我|^好的?|^收到|^明白|^没问题)[^。]{0,12}(?:会|将|马上|立即|立刻|现在|这就|稍后|正在|开始)|\bI(?:'ll| will|'m going to)\b|\blet me\b/i

function isTalk(answer: string): boolean {
  const [first = ''] = answer.split('\n')
  const said = answer.replace(QUOTED, '')
  const isQuestion = /[？?]$/.test(said) && /[您你]/.test(said)
  return (
    isQuestion || [REFUSES, ASKS, PROMISES].some(talk => talk.test(said)) || handsOverChange(first) || isReport(said)
  )
}
