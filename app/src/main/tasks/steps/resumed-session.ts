/** What a step of an outside agent backend is told when it goes on in a new session, because the old one was lost. */
import type { OutsideCall, StepEvent } from '../../../shared/tasks'
import { withoutMiddle } from '../../model-loop/cut-texts'
import { streamedText } from '../events'
import { noteOutsideCall, outsideCallsText } from '../outside-calls'
import type { LiveStep } from '../records'

const CALLS_TOKENS = 4000
const ANSWER_TOKENS = 6000

/** What has come of a session: its calls, and the answer that the model was writing. */
interface SessionWork {
  calls: readonly OutsideCall[]
  answer: string
}

export function workIn(step: LiveStep, events: readonly StepEvent[]): SessionWork {
  const noted: Pick<LiveStep, 'outsideCalls'> = {}
  for (const { type, data, ...event } of events) {
    noteOutsideCall(noted, { ...event, type, data: type === 'tool/call' ? { ...data, changesOutside: true } : data })
  }
  const lastTool = events.findLastIndex(({ type }) => type.startsWith('tool'))
  const answer = streamedText({ ...step, events: events.slice(lastTool + 1) })
  return { calls: noted.outsideCalls ?? [], answer }
}

/** Empty where nothing has been done yet: then the step begins as it did. */
export function goingOnText({ calls, answer }: SessionWork): string {
  const done = outsideCallsText([{ outsideCalls: [...calls] }], CALLS_TOKENS)
  const parts = [
    done &&
      `【中断前已执行过的工具操作：结果都还在，不要重做；发送、提交、写入其它系统等操作严禁重复执行，注明可以重做的除外】\n${done}`,
    answer.trim() &&
      '【中断前正在输出的回答，可能不完整：你的输出会原样接在它后面，请紧接着写完，不要重复，不要加任何开场白或说明】\n' +
        withoutMiddle(answer, ANSWER_TOKENS),
  ].filter(Boolean)
  if (parts.length === 0) return ''
  return `\n\n【本步中途中断过，由软件自动续接：请从中断处接着完成剩余工作，不要从头重做】\n\n${parts.join('\n\n')}`
}
