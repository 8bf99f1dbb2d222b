/**
 * Runs a flow for real. `walk.ts` finds the way, and loops and the nodes that call a tool or a model have a file each.
 *
 * What the run answers must be true: a step that has failed counts as failed (`tested-answers.ts` says when the flow may
 * go on all the same), no item gets another one's results (`rounds.ts`), and a file that was stored is still the same
 * when it is used (`file-store.ts`). Whether a model's answer is a yes is for the model to say (`judgement.ts`). What is
 * no failure and must be known stands in the notes.
 */

import type { FlowRecord, FlowValues } from '../../../shared/flows'
import type { FlowRunResult } from '../../../shared/flows/runs'
import { errorText } from '../../../system/util'
import { type Failure, noValues, type RunContext, type RunMeans, type RunState } from './state'
import { execute } from './walk'

/** Never throws. */
export async function runFlow(flow: FlowRecord, inputs: FlowValues, ctx: RunContext, means: RunMeans) {
  const start = Date.now()
  const run: RunState = {
    ...means,
    flow,
    ctx,
    data: { inputs, vars: noValues() },
    typed: { inputs, vars: noValues() },
    trace: [],
    results: new Map(),
    soft: [],
    notes: [],
    remarks: [],
    written: new Map(),
    renamed: new Map(),
    answers: [],
    steps: 0,
    llmCalls: 0,
  }
  const failure = await execute(run).catch(error => ({ nodeId: '', label: '编排', error: errorText(error) }))
  const ms = Date.now() - start
  const { vars, last = null } = run.data
  return {
    ok: !failure,
    flowId: flow.id,
    name: flow.name,
    version: flow.version,
    ms,
    vars: { ...vars },
    ...(Object.values(vars).includes(undefined) && { varNames: Object.keys(vars) }),
    trace: run.trace,
    soft: run.soft,
    notes: run.notes,
    result: last,
    failedAt: failure?.nodeId ?? '',
    error: failure?.error ?? '',
    summary: summaryOf(run, ms, failure),
  } satisfies FlowRunResult
}

function summaryOf({ flow, trace, soft, notes, remarks }: RunState, ms: number, failure: Failure | undefined): string {
  const count = trace.filter(({ skipped }) => !skipped).length
  const noted = notes.length > 0 ? `。请留意：${listed(notes)}` : ''
  const told = noted + (remarks.length > 0 ? `。${listed(remarks)}` : '')
  if (failure) return `编排「${flow.name}」在第 ${count} 步失败（${failure.label}）：${failure.error}${told}`
  const isWhole = soft.length + notes.length === 0
  const passedOver = soft.length > 0 ? `（其中 ${soft.length} 步按设置跳过：${listed(soft)}）` : ''
  return `编排「${flow.name}」跑完：${count} 步${isWhole ? '全部成功' : ''}，耗时 ${ms} 毫秒${passedOver}${told}`
}

/** Of hundreds of files, dozens may fail for the same reason. All of them stand in the trace. */
const MOST_LISTED = 20

const listed = (texts: readonly string[]): string =>
  texts.slice(0, MOST_LISTED).join('；') + (texts.length > MOST_LISTED ? `；等 ${texts.length} 处` : '')
