/** A test run, as the canvas and the test bench start it. */
import { $$ } from '../../drawing/dom'
import { html, type Markup, setMarkup } from '../../drawing/html'
import type { FlowRunResult } from '../../shared/flows/runs'
import { answerOf } from '../common/answers'
import { API } from '../common/api'
import { whileReading } from '../common/busy'
import { answerOrReason, textField } from './parts'
import { resultHtml } from './trace'

export async function inputNamesOf(flowId: string): Promise<string[]> {
  const answer = await answerOf(API.flowInputs(flowId), '')
  return answer.ok ? answer.value : []
}

export const inputFields = (names: readonly string[], placeholder: string): Markup =>
  html`${names.map(name => html`<label class="field flow-input"><span translate="no">${name}</span>${textField(name, '', placeholder)}</label>`)}`

export const typedInputs = (root: HTMLElement): Record<string, string> =>
  Object.fromEntries($$<HTMLInputElement>('.flow-input input', root).map(({ name, value }) => [name, value]))

/** Nothing when it couldn't be started. */
export async function showRun(
  request: { id: string; inputs: Record<string, string> },
  { start, output, waiting }: { start: HTMLButtonElement; output: HTMLElement; waiting: string },
): Promise<FlowRunResult | undefined> {
  setMarkup(output, html`<div class="hint busy">${waiting}</div>`)
  const answer = await whileReading(start, '执行中…', () => answerOrReason(API.flowTest(request)))
  setMarkup(
    output,
    answer.ok ? resultHtml(answer.value) : html`<div class="hint bad">执行失败：${answer.message}</div>`,
  )
  return answer.ok ? answer.value : undefined
}
