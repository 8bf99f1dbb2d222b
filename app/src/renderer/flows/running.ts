/** A test run, as the canvas and the test bench start it. */
import { $, $$ } from '../../drawing/dom'
import { html, type Markup, setMarkup, verbatim } from '../../drawing/html'
import type { FlowInput, FlowRunResult, LoopProgress } from '../../shared/flows/runs'
import { answerOf } from '../common/answers'
import { API } from '../common/api'
import { whileBusy, whileReading } from '../common/busy'
import { button } from '../common/controls'
import { limitsOf } from '../common/limits'
import { say } from '../common/say'
import { answerOrReason } from './parts'
import { resultHtml } from './trace'

/**
 * A failed request gives an empty list, so the caller sees the same as for a flow that asks for
 * nothing.
 */
export async function inputsOf(flowId: string): Promise<FlowInput[]> {
  const answer = await answerOf(API.flowInputs(flowId), '')
  return answer.ok ? answer.value : []
}

/** A list that is pasted from a spreadsheet keeps its lines. */
export const inputFields = (inputs: readonly FlowInput[], placeholder: string): Markup =>
  html`${inputs.map(
    ({ name, label, limits, isOptional }) => html`
      <label class="field flow-input">
        <span translate="no">${label}</span><textarea name="${name}" rows="1"
          placeholder="${limitsOf(limits) || say(isOptional ? '可不填' : placeholder)}"></textarea>
      </label>`,
  )}`

/**
 * Keys are the names of the textareas and values are their text without the newlines at the very
 * end: "a\nb\n\n" becomes "a\nb", while inner line breaks and trailing spaces stay. The lookbehind
 * lets a match start only at the first newline of a run, so a long run in the middle of the text
 * isn't tried again from each of its newlines.
 */
export const typedInputs = (root: HTMLElement): Record<string, string> =>
  Object.fromEntries(
    $$<HTMLTextAreaElement>('.flow-input textarea', root).map(({ name, value }) => [
      name,
      value.replace(/(?<!\n)\n+$/, ''),
    ]),
  )

/** For a dialog that closes: no run goes on where nobody sees it. */
export async function mayLeaveRun(id: string): Promise<boolean> {
  const running = await answerOf(API.flowsRunning(), '')
  // When the list of running flows can't be had, the flow counts as not running and the dialog may
  // close without a question.
  if (!running.ok || !running.value.includes(id)) return true
  const question = '这条编排还在运行。关闭会把它停下来，已经做完的步骤不会撤销。'
  if (!(await window.confirmBox(question, '停止并关闭'))) return false
  // The answer isn't looked at: once the user has agreed, the dialog may close even if the stop
  // request fails.
  await answerOf(API.flowStop(id), '')
  return true
}

/** Nothing when it couldn't be started. */
export async function showRun(
  request: { id: string; inputs: Record<string, string> },
  { start, output, waiting }: { start: HTMLButtonElement; output: HTMLElement; waiting: string },
): Promise<FlowRunResult | undefined> {
  setMarkup(
    output,
    html`
      <div class="row">
        <div class="hint busy grow">${waiting}<div role="status"></div></div>
        ${button('stop', '■ 停止运行', 'small danger')}
      </div>`,
  )
  // Both elements come from the markup set just above, so they can be looked up only now.
  const [news, stop] = [$('[role=status]', output), $<HTMLButtonElement>('[data-do=stop]', output)]
  stop.addEventListener('click', () => whileBusy(stop, () => answerOrReason(API.flowStop(request.id))))
  // Progress is told for whichever flow is running, hence the comparison of ids. The returned
  // function ends the subscription.
  const endNews = API.on('flowProgress', progress => {
    if (progress.flowId === request.id) setMarkup(news, progressText(progress))
  })
  // A rejected request arrives here as a failed answer instead of an exception, so the
  // subscription is ended below in that case too.
  const answer = await whileReading(start, '执行中…', () => answerOrReason(API.flowTest(request)))
  endNews()
  // This replaces the whole waiting area, and the stop button goes with it.
  setMarkup(
    output,
    answer.ok ? resultHtml(answer.value) : html`<div class="hint bad">执行失败：${answer.message}</div>`,
  )
  return answer.ok ? answer.value : undefined
}

/**
 * The part about questions is left out when there are none: with 20 rounds and 0 questions only
 * the total and the finished rounds are shown.
 */
const progressText = ({ label, rounds, total, questions }: LoopProgress): Markup =>
  html`循环「${verbatim(label)}」一共 ${total} 轮${questions > 0 && `，最多要问大模型 ${questions} 次`}。已做完：${rounds}`
