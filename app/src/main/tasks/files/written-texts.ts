/**
 * Where no document was made, the text stands in the answers, among words to its user. Whoever wants it as a file has its
 * model asked which lines it is, and the step keeps that. A later round may answer only what it has changed: then the text
 * is the earlier one with that change.
 */
import { documentIn, versionMeant } from '../../documents/answered-text'
import { changeText } from '../../documents/changed-document'
import { seemsRefused } from '../../documents/remarks'
import { passagesAsked } from '../../documents/revision'
import type { RunContext } from '../context'
import type { LiveStep, LiveTask } from '../records'
import { answerOf, placedBy } from '../step-notes'
import { type AskAside, asideOf } from './what-is-meant'

/** As it stands after a step. Empty where there is none yet. */
export async function writtenText(context: RunContext, task: LiveTask, step: LiveStep): Promise<string> {
  const earlier = earlierAnswer(task, step)
  // Another vendor has no business with the text.
  const connection = step.modelConfigId ? context.deps.models.get(step.modelConfigId) : null
  if (step.writtenText === undefined && connection) {
    const wish = task.roundMsgs.slice(0, step.round).join('\n')
    const ask = asideOf({ context, place: { wish }, step, connection })
    const text = await textAsked(ask, answerOf(step), earlier && (() => writtenText(context, task, earlier)))
    if (text !== undefined) step.writtenText = text
  }
  return step.writtenText ?? likelyText(answerOf(step), earlier && answerOf(earlier))
}

/** Of the last round before it that has answered, unless that has made documents. */
function earlierAnswer({ steps }: LiveTask, { round }: LiveStep): LiveStep | undefined {
  const step = steps.findLast(each => each.round < round && each.status === 'done' && each.output.trim())
  return step && !step.savedFiles?.length && placedBy(step).length === 0 ? step : undefined
}

const SYSTEM = '你只判断一段回答里哪些是正文。'
const WHOLE = '请写出改好后的完整正文，没有改动的部分照抄。不要写别的。'

/** Nothing where no reply is clear: then the next one who wants it asks again. */
async function textAsked(
  ask: AskAside,
  answer: string,
  textBefore: (() => Promise<string>) | undefined,
): Promise<string | undefined> {
  const meant = await versionMeant(answer, question => ask(SYSTEM, question), textBefore !== undefined)
  if (!meant || !textBefore || (meant !== 'change' && meant.text)) return meant === 'change' ? undefined : meant?.text
  const text = await textBefore()
  if (meant !== 'change') return text
  const question = `已有的正文：\n${text}\n\n你后来的回答只写了改动：\n${answer}\n\n`
  const pairs = await ask('你只写出一份正文里的改动。', question + passagesAsked())
  const { content, changes, unplaced } = await changeText({ text, version: pairs, wish: '' })
  if (changes > 0 && unplaced.length === 0) return content
  const whole = await ask('你只写出一份改好的正文。', question + WHOLE)
  return whole && !seemsRefused(whole) ? documentIn(whole) : undefined
}

/** By the words alone: a short answer whose changes all find their places is one of these. */
async function likelyText(answer: string, before: string | undefined): Promise<string> {
  const version = documentIn(answer)
  const text = before === undefined ? '' : documentIn(before)
  if (2 * version.length >= text.length) return version
  const { content, changes, unplaced } = await changeText({ text, version, wish: '' })
  return changes > 0 && unplaced.length === 0 ? content : version
}
