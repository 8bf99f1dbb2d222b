/**
 * What steps have done that can't be undone: letters sent, orders placed, records written elsewhere. It is kept on the
 * step, whose events soon go, and told to whoever goes on with the work.
 */
import type { OutsideCall, StepEvent, StepNote } from '../../shared/tasks'
import { readToolResult } from '../../shared/tasks/tool-results'
import { cutWhole, estimateTokens } from '../../system/util'
import type { LiveStep } from './records'

const KEPT_CHARS = 400
const KEPT_VALUE_CHARS = 120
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
  const state = stateAfter(data)
  if (state) call.state = state
  else step.outsideCalls = step.outsideCalls!.slice(0, -1)
}

/** Nothing for a call that has done nothing. */
function stateAfter(result: StepEvent['data']): OutsideCall['state'] | undefined {
  if (!readToolResult(result).failed) return 'done'
  if (result?.mayBeDone) return 'unknown'
  // It has run, and not only been refused. A tool that throws is reported by a runner that ends well.
  return Number(result?.exitCode ?? -1) >= 0 ? 'failed' : undefined
}

const keptArguments = ({ arguments: args }: StepEvent['data']): string =>
  cutWhole(
    JSON.stringify(args ?? {}, (_name, value) =>
      typeof value === 'string' && value.length > KEPT_VALUE_CHARS ? `${cutWhole(value, KEPT_VALUE_CHARS)}…` : value,
    ),
    KEPT_CHARS,
  )

/** For the user: a model may call such work done, or failed, and knows neither. */
export function unansweredCallsNotes({ outsideCalls = [] }: Pick<LiveStep, 'outsideCalls'>): StepNote[] {
  const calls = outsideCalls.filter(({ state }) => state === 'begun' || state === 'unknown')
  const names = calls
    .slice(0, NAMED)
    .map(({ name, arguments: args }) => `${name} ${cutWhole(args, SHORT_CHARS)}`.replaceAll('\n', ' '))
  if (calls.length > NAMED) names.push(`等 ${calls.length} 次`)
  return names.length > 0 ? [{ kind: 'unanswered', calls: names }] : []
}

/** Empty when there was none. `room` is in tokens: hundreds of calls are told by what tells them apart. */
export function outsideCallsText(steps: readonly Pick<LiveStep, 'outsideCalls'>[], room: number): string {
  const calls = steps.flatMap(({ outsideCalls }) => outsideCalls ?? [])
  if (calls.length === 0) return ''
  const whole = calls.map(({ name, arguments: args, state }) => `- ${name} ${args}${STATE_NOTES[state]}`).join('\n')
  return estimateTokens(whole) <= room ? whole : shortList(calls)
}

const OPEN = '（没有收到结果，可能已经生效：先查询核实，再决定是否重做）'

const STATE_NOTES: Record<OutsideCall['state'], string> = {
  done: '',
  begun: OPEN,
  unknown: OPEN,
  failed: '（中途报错，可能已经做了一部分：先核实做到哪里，只补做剩下的）',
}

function shortList(calls: readonly OutsideCall[]): string {
  return [...Map.groupBy(calls, ({ name }) => name)]
    .map(([name, same]) => {
      const common = commonBeginning(same.map(({ arguments: args }) => args))
      const rest = same.map(
        ({ arguments: args, state }) =>
          cutWhole(args.slice(common), SHORT_CHARS) + (state === 'done' ? '' : '（结果未知）'),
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
