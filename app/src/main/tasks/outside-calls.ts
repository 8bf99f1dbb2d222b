/**
 * What steps have done that can't be undone: letters sent, orders placed, records written elsewhere. It is kept on the
 * step, whose events soon go, and told to whoever goes on with the work.
 */
import { textOrJson } from '../../shared/json'
import { refusalIn } from '../../shared/refusals'
import type { OutsideCall, StepEvent, StepNote } from '../../shared/tasks'
import { readToolResult } from '../../shared/tasks/tool-results'
import { cutWhole, estimateTokens, truncate } from '../../system/util'
import type { LiveStep } from './records'

const KEPT_CHARS = 400
const KEPT_VALUE_CHARS = 120
const KEPT_REASON_CHARS = 200
const SHORT_CHARS = 60
const NAMED = 5

/** Follows a step's events. Calls come one after the other, each before its result. */
export function noteOutsideCall(step: Pick<LiveStep, 'outsideCalls'>, { type, data }: StepEvent): void {
  if (type === 'tool/call' && data?.changesOutside) {
    step.outsideCalls = [
      ...(step.outsideCalls ?? []),
      { name: data.name, arguments: keptArguments(data), state: 'begun' },
    ]
  }
  const call = type === 'tool/result' ? step.outsideCalls?.at(-1) : undefined
  if (call?.state !== 'begun') return
  const outcome = outcomeOf(data)
  if (outcome) Object.assign(call, outcome)
  else step.outsideCalls = step.outsideCalls!.slice(0, -1)
}

/** Nothing for a call that has reached nobody: its model mends it, or says so. */
function outcomeOf(result: StepEvent['data']): Pick<OutsideCall, 'state' | 'reason'> | undefined {
  if (!readToolResult(result).failed) return { state: 'done' }
  if (result.mayBeDone) return { state: 'unknown' }
  const reason = reasonOf(result)
  // A tool that throws is reported by a runner that ends well.
  if (Number(result.exitCode ?? -1) >= 0 || result.partlyDone) return { state: 'failed', reason }
  const hasAnswered = Number(result.status) > 0 || (result.result ?? result.raw) !== undefined
  return hasAnswered ? { state: 'refused', reason } : undefined
}

/** What a service says of its refusal helps more than the number that it has. */
function reasonOf({ error, message, status, body, response, result, stderr }: StepEvent['data']): string {
  const answer = body ?? response ?? result ?? ''
  const words = refusalIn(answer, true)?.reason ?? textOrJson(answer)
  const lastPrinted = textOrJson(stderr).trim().split('\n').at(-1)
  const told = error || message || (status ? `HTTP ${status}` : '')
  const parts = [told, lastPrinted, words].map(textOrJson).filter(Boolean)
  const news = parts.filter((part, index) => !parts.slice(0, index).some(earlier => earlier.includes(part)))
  return cutWhole(news.join('：').replaceAll('\n', ' '), KEPT_REASON_CHARS)
}

const keptArguments = ({ arguments: args }: StepEvent['data']): string =>
  cutWhole(
    JSON.stringify(args ?? {}, (_name, value) =>
      typeof value === 'string' && value.length > KEPT_VALUE_CHARS ? `${cutWhole(value, KEPT_VALUE_CHARS)}…` : value,
    ),
    KEPT_CHARS,
  )

/** Whom a letter is for may stand behind its text. */
const LONG_VALUE = /"((?:[^"\\]|\\.){20})(?:[^"\\]|\\.){1,400}"/g

type States = readonly OutsideCall['state'][]

function callsNotes(
  kind: 'unanswered' | 'carried-out' | 'not-done',
  { outsideCalls = [] }: Pick<LiveStep, 'outsideCalls'>,
  states: States,
): StepNote[] {
  const calls = outsideCalls.filter(({ state }) => states.includes(state))
  const names = calls.slice(0, NAMED).map(({ name, arguments: args, reason }) => {
    const call = `${name} ${truncate(args.replace(LONG_VALUE, '"$1…"'), KEPT_VALUE_CHARS)}`
    return (call + (reason ? `（${reason}）` : '')).replaceAll('\n', ' ')
  })
  if (calls.length > NAMED) names.push(`等 ${calls.length} 次`)
  return names.length > 0 ? [{ kind, calls: names }] : []
}

/** For the user: a model may call such work done, or failed, and knows neither. */
export const unansweredCallsNotes = (step: Pick<LiveStep, 'outsideCalls'>): StepNote[] =>
  callsNotes('unanswered', step, ['begun', 'unknown'])

/** For the user of a step that was killed: no model has told what it had done by then. */
export const interruptedCallsNotes = (step: Pick<LiveStep, 'outsideCalls'>): StepNote[] => [
  ...callsNotes('carried-out', step, ['done']),
  ...callsNotes('not-done', step, ['refused', 'failed']),
  ...unansweredCallsNotes(step),
]

/** Empty when there was none. `room` is in tokens: hundreds of calls are told by what tells them apart. */
export function outsideCallsText(steps: readonly Pick<LiveStep, 'outsideCalls'>[], room: number): string {
  const calls = steps.flatMap(({ outsideCalls }) => outsideCalls ?? [])
  if (calls.length === 0) return ''
  const whole = calls.map(call => `- ${call.name} ${call.arguments}${stateNote(call)}`).join('\n')
  return estimateTokens(whole) <= room ? whole : shortList(calls)
}

const OPEN = '（没有收到结果，可能已经生效：先查询核实，再决定是否重做）'

function stateNote({ state, reason = '' }: OutsideCall): string {
  if (state === 'done') return ''
  if (state === 'refused') return `（没有做成：${reason}。后面没有再做成的，可以重做）`
  if (state !== 'failed') return OPEN
  return `（报错${reason && `：${reason}`}。只做一件事的，可以重做；做多件事的，可能已经做了一部分：先核实，只补做剩下的）`
}

function shortList(calls: readonly OutsideCall[]): string {
  return [...Map.groupBy(calls, ({ name }) => name)]
    .map(([name, same]) => {
      const common = commonBeginning(same.map(({ arguments: args }) => args))
      const rest = same.map(
        ({ arguments: args, state, reason }) =>
          cutWhole(args.slice(common), SHORT_CHARS) +
          (state === 'done' ? '' : reason ? `（没有做成：${cutWhole(reason, SHORT_CHARS)}）` : '（结果未知）'),
      )
      return `- ${name}，共 ${same.length} 次，参数依次为（只列不同之处）：${rest.join('；')}`
    })
    .join('\n')
}

function commonBeginning(texts: readonly string[]): number {
  const [first = '', ...others] = texts
  let length = others.length > 0 ? first.length : 0
  for (const text of others) while (!text.startsWith(first.slice(0, length))) length--
  return length
}
