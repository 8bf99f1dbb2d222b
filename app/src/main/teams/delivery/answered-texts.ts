/**
 * The texts that somebody hands in by an answer. Whoever can't write a file is asked to set them between marks. Some forget
 * that, and others set marks around a refusal or a courtesy too. Where it isn't plain, their author is asked which lines are
 * the text: nobody else can tell an apology to a customer from one to the user. Where that brings nothing clear, a short
 * text is asked for again, between marks. What comes then is taken, unless somebody plainly speaks in it.
 */

import { stat } from 'node:fs/promises'
import { NO_MODEL_TEXT } from '../../../shared/connections/chat-models'
import type { HandedIn } from '../../../shared/handed-in'
import type { AskModel } from '../../../system/choices'
import { documentIn, linesMeant, withoutFence } from '../../documents/answered-text'
import { isChangeable } from '../../documents/file-kinds'
import { seemsRefused } from '../../documents/remarks'
import { hasAskedPassages, passagesIn, withoutTalkBehind } from '../../documents/revision/passage-forms'
import { isLineOf, shareOfLines } from '../../documents/revision/shared-lines'
import { fileClaimsIn } from '../../tasks/files/claimed-files'
import type { TeamFile } from '../round'
import { readArtifactText } from './texts'

export type AnsweredText = Pick<HandedIn, 'file' | 'text'>

interface Answer {
  text: string
  /** What stood between its marks. */
  handedIn?: readonly HandedIn[] | undefined
}

interface Wanted {
  /** It won't be asked for again. */
  isLast?: boolean | undefined
  /** It may speak to somebody, as a reviewer does. */
  isRemark?: boolean
}

export async function answeredTexts(
  { text, handedIn = [] }: Answer,
  ask: AskModel,
  wanted: Wanted = {},
): Promise<AnsweredText[]> {
  const marked = newestOf(handedIn).map(async each => ({
    file: each.file,
    text: await markedText(each, ask, wanted),
  }))
  const texts =
    handedIn.length > 0 ? await Promise.all(marked) : [{ file: '', text: await unmarkedText(text, ask, wanted) }]
  return texts.filter(each => each.text !== '')
}

async function markedText({ text, isWhole }: HandedIn, ask: AskModel, { isLast }: Wanted): Promise<string> {
  if (hasAskedPassages(text)) return text
  if (isWhole && !mayRefuse(text) && documentIn(text) === text) return text
  return (await linesMeant(text, ask)) ?? (mayRefuse(text) && (!isLast || seemsRefused(text)) ? '' : documentIn(text))
}

async function unmarkedText(text: string, ask: AskModel, wanted: Wanted): Promise<string> {
  if (text === NO_MODEL_TEXT) return ''
  if (text === '') return text
  if (passagesIn(text).length > 0) return withoutTalkBehind(text, async said => (await linesMeant(said, ask)) === '')
  const meant = (await linesMeant(text, ask)) ?? (isShort(text) && (!wanted.isLast || isTalk(text, wanted)) ? '' : text)
  return documentIn(meant).trim()
}

/** A refusal, a promise, a question or a report, by its words. */
const isTalk = (text: string, { isRemark }: Wanted): boolean =>
  seemsRefused(text) || (!isRemark && (fileClaimsIn(text).length > 0 || (!text.includes('\n') && SPEAKS.test(text))))
const SPEAKS = /我(?!公司|单位|方|们)|[您你]|\b(?:I|you|your)\b/i

/** Models begin again, and may write a draft first. Others set marks around each chapter. */
const newestOf = (texts: readonly HandedIn[]): HandedIn[] =>
  texts
    .map(each => ({ ...each, text: withoutFence(each.text).trim() }))
    .filter((each, index, all) => !all.slice(index + 1).some(later => isVersionOf(each, later)))

function isVersionOf(one: HandedIn, later: HandedIn): boolean {
  if (one.file !== later.file || !later.text) return false
  const [title = '', ...rest] = one.text.split('\n')
  const isBegunAnew = rest.length > 0 ? later.text.startsWith(`${title}\n`) : isLineOf(later.text, title)
  return !one.isWhole || isBegunAnew || shareOfLines(one.text, later.text) >= 0.5
}

/** No refusal is larger, in Word either. */
const SMALL_BYTES = 20_000

/** Without those that hold nothing but a refusal. What was `answered` has been looked at. */
export async function filesWithWork(
  files: readonly TeamFile[],
  answered: readonly string[],
  ask: AskModel,
): Promise<TeamFile[]> {
  const isRefusal = async ({ path }: TeamFile) => {
    if (answered.includes(path) || !isChangeable(path) || (await stat(path)).size >= SMALL_BYTES) return false
    const text = (await readArtifactText(path)).trim()
    return text === '' || (mayRefuse(text) && (await linesMeant(text, ask)) === '')
  }
  const refusals = await Promise.all(files.map(file => isRefusal(file).catch(() => false)))
  return files.filter((_, index) => !refusals[index])
}

const mayRefuse = (text: string): boolean => isShort(text) && REFUSES.test(text)

/** Words of those who hand in nothing. Texts have them too, so they decide nothing but whether to ask. */
const REFUSES =
  /抱歉|对不起|遗憾|[无没]法|不能|请先?您?(?:提供|补充|上传)|暂?缺[^陷]|[（(]略|略[）)]|待[补定]|^(?:无|none|n\/a)$|\b(?:sorry|unfortunately|unable|can(?:no|')t|omitted)\b|\bplease (?:provide|share|upload)\b/i

/** An English word says as much as two Chinese characters. */
const isShort = (text: string): boolean =>
  text.length < LONGEST && (text.match(/\p{Script=Han}|[\p{L}\p{N}]+/gu) ?? []).length < 100
/** In letters, also in English. */
const LONGEST = 1000
