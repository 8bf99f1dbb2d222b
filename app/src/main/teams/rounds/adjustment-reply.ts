/** What the project manager makes of a message to work that is on its way. */
import { type AskModel, type Choice, clearChoice, wordsFor, YES_OR_NO } from '../../../system/choices'
import { readObject, textsIn, UNFINISHED_REPLY, withoutThoughts } from '../../../system/model-replies'
import { isStopFor } from '../orders'
import { inOurNames } from '../own-names'

export interface Adjustment {
  /** Nothing where it hasn't said, or not clearly. */
  action: 'adjust' | 'question' | 'acknowledge' | 'stop' | undefined
  /** Of what somebody else has said than who has given the goal. */
  isForTask: boolean
  summary: string
  correction: string
  /** As it has named them. */
  targets: string[]
  /** Who is to take over their work. */
  successor: string
}

const ACTION: Choice<'adjust' | 'question' | 'acknowledge'> = {
  field: 'action|动作|操作|处理',
  words: {
    adjust: '需要调整|调整|修改|更正|纠正|补充|modify|modified|change|edit|correct|revise|update|adjustment',
    question: '只是询问|提问|询问|疑问|回答|答复|answer|ask',
    acknowledge: '无需调整|不需要调整|不用调整|收到|已收到|知悉|确认|acknowledged|ack|noted|no change',
  },
}

const IS_FOR_TASK = { field: 'isForTask', words: YES_OR_NO }

/** Fails where the reply breaks off. */
export async function readAdjustment(
  said: string,
  text: string,
  ask: AskModel,
  { isFromAnother = false } = {},
): Promise<Adjustment> {
  const { object, cut } = readObject(text, 'last')
  const reply = inOurNames(object)
  if (cut) throw new Error(UNFINISHED_REPLY)
  const isDoubtful = !reply
  const isStop = !isFromAnother && isStopFor(reply, said)
  // "acknowledge" may only say that the message was received, and its wish would be lost.
  const isMeant = (word: string) => word !== 'acknowledge'
  const read = <Word extends string>(choice: Choice<Word>) => clearChoice(reply, choice, ask, { isDoubtful, isMeant })
  const meant = isFromAnother ? await read(IS_FOR_TASK) : undefined
  const isRefused = meant?.isUnclear === true || meant?.word === 'no'
  const action = isRefused ? undefined : isStop ? 'stop' : (await read(ACTION)).word
  return {
    action,
    isForTask: !isRefused && (meant?.word === 'yes' || action === 'adjust'),
    summary: reply ? wordsFor(reply, 'summary') : withoutThoughts(text).trim(),
    correction: textsIn(reply?.correction).join('\n'),
    targets: textsIn(reply?.targetMemberIds),
    successor: textsIn(reply?.newMemberId).join(),
  }
}
