/** The result of a stored task: what each round has answered, the files that it left, and their export. */
import type { TaskDetail, TaskStatus, TaskStep } from '../../../shared/tasks'
import {
  $,
  API,
  callPage,
  html,
  type Markup,
  numbered,
  shortened,
  toast,
  verbatim,
  whileBusy,
  writing,
  writingAside,
} from '../../common'
import { isAnsweredInChat } from '../in-chat'
import { isTerminalStatus, strOf } from './figures'
import { continuationMark, drawForTask, fact, goOnButton, said, taskBadge } from './parts'
import { roundOf } from './process-view'

const REQUEST_SHOWN = 200
/** What of the earlier rounds stays in sight above the latest. */
const ROOM_ABOVE = 40

/** What a round has answered, or why it hasn't. */
type RoundResult = { output: string } | { note: string; reason?: string }

/**
 * A status that isn't listed gets the text for unfinished tasks in onlyResult.
 */
const WITHOUT_STEPS: Partial<Record<TaskStatus, string>> = {
  done: '任务已完成但无文本输出',
  failed: '任务执行失败，无结果',
  stopped: '任务已停止，无结果',
}

export function resultOfRound(steps: readonly TaskStep[]): RoundResult | undefined {
  // Searches from the end for a finished step with more than white space. Steps done with "A",
  // done with a blank, then failed with "B" give "A": neither the blank nor the failed step's
  // beginning replaces it. The answer itself is returned untrimmed.
  const answered = steps.findLast(({ status, output }) => status === 'done' && strOf(output).trim())
  if (answered) return { output: strOf(answered.output) }
  const last = steps.at(-1)
  // Undefined rather than a note, so that each caller can choose its own words: onlyResult tries
  // the task's stored answer, resultsByRound says the round has no output.
  if (!last) return undefined
  if (last.status === 'failed') return { note: '该轮执行失败：', reason: strOf(last.error) }
  return { note: last.status === 'stopped' ? '该轮任务被停止' : '该轮无文本输出' }
}

export function renderResultView(task: TaskDetail): void {
  const steps = task.steps.filter(Boolean)
  // The 0 keeps a task without steps from giving -Infinity. Rounds are taken from the highest
  // number, not from how many differ.
  const rounds = Math.max(0, ...steps.map(roundOf))
  const result = rounds > 1 ? resultsByRound(task, steps, rounds) : onlyResult(task, steps)
  const body = $('#result-body')
  const isNew = drawForTask(
    body,
    task.id,
    html`
      ${fact(__i18n.t('task.request'), said(strOf(task.message)))}
      ${fact('状态', html`${taskBadge(task)} ${continuationMark(task.id)}`)}
      ${task.projectDir && folder(task.projectDir)}
      ${rounds > 1 && fact('续接轮次', `${numbered('task.rounds', rounds)} · 第 1 轮为初始执行，后续轮次为逐次续接修改，结果累计如下`)}
      <h4>最终输出</h4>
      <div class="${isAnsweredInChat(task.id) ? 'results beside-chat' : 'results'}">${result}</div>
      ${task.artifacts?.length > 0 && files(task)}
      <div class="row">${isTerminalStatus(task.status) && goOnButton(task.id)}${exportButton(task)}</div>`,
  )
  // Only on a first drawing: when the same task is drawn again, its reader must not be moved.
  const latest = isNew && rounds > 1 && $('.latest', body)
  // drawForTask has just scrolled to the top, so the distance between the two edges is the place
  // within the content. With the body at 100 and the latest round at 700 it scrolls to 560,
  // leaving 40 pixels of the round above in view.
  if (latest) body.scrollTop = latest.getBoundingClientRect().top - body.getBoundingClientRect().top - ROOM_ABOVE
}

/**
 * What the steps have brought comes first, even if it is only a note about a failure. The stored
 * answer counts when there are no steps, and the words for the status when that is empty too.
 */
function onlyResult({ status, finalText, summary }: TaskDetail, steps: TaskStep[]): Markup {
  // Of an old task only the answer is left.
  const answer = finalText || summary
  const result =
    resultOfRound(steps) ?? (answer ? { output: answer } : { note: WITHOUT_STEPS[status] ?? '任务尚未完成' })
  return resultText(result)
}

function resultsByRound({ message, roundMsgs }: TaskDetail, steps: TaskStep[], rounds: number): Markup {
  // Requests are matched to rounds by place, the first to round 1. Without a list the task's own
  // message serves round 1, and later rounds show no request.
  const requests = roundMsgs?.length > 0 ? roundMsgs : [message]
  // Goes through every number up to the highest, so a round whose steps are missing still gets its
  // section, with a note.
  const blocks = Array.from({ length: rounds }, (_, index) => {
    const round = index + 1
    const request = strOf(requests[index])
    const result = resultOfRound(steps.filter(step => roundOf(step) === round)) ?? { note: '该轮无输出' }
    return html`
      <section class="card round-result ${round === rounds && 'latest'}">
        <h5>${numbered('task.round', round)}${round === rounds && '（最新）'}</h5>
        ${request && html`<div class="hint">本轮要求：${verbatim(shortened(request, REQUEST_SHOWN))}</div>`}
        ${resultText(result, round < rounds - 1)}
      </section>`
  })
  return html`${blocks}`
}

/**
 * The two kinds of result are told apart by whether the output field is present, not by its
 * content.
 */
const resultText = (result: RoundResult, isAside = false): Markup =>
  'output' in result
    ? said((isAside ? writingAside : writing)(__i18n.translateRemarks(result.output)))
    : html`<div class="hint">（${result.note}${result.reason}）</div>`

const folder = (path: string): Markup =>
  html`
    <div class="folder">
      <div class="row">
        <span class="label">输出目录</span>
        <button type="button" class="btn small push" data-path="${path}">打开文件夹</button>
      </div>
      <div class="path">📁 ${verbatim(path)}</div>
      <div class="faint">本任务生成/导出的所有文件（含后续续接轮次的更新）都在此目录，文件名保持不变。</div>
    </div>`

/**
 * The count is shown only if some files aren't listed, and covers both: 50 listed and 12 unlisted
 * give 62.
 */
const files = ({ artifacts, unlistedFiles = 0 }: TaskDetail): Markup => html`
  <h4>生成产物（文件）</h4>
  ${unlistedFiles > 0 && html`<div class="hint">${numbered('result.files', artifacts.length + unlistedFiles)}</div>`}
  <div class="list">${artifacts.map(
    ({ name, path }) => html`
      <div class="card file">
        <div class="grow"><div>📄 ${verbatim(name)}</div><div class="faint" translate="no">${path}</div></div>
        <button type="button" class="btn small" data-path="${path}">打开</button>
      </div>`,
  )}</div>`

const exportButton = ({ id, status }: TaskDetail): Markup =>
  status === 'done'
    ? html`<button type="button" class="btn main" data-export="${id}">导出该任务为 docx 文件</button>`
    : html`<button type="button" class="btn" disabled
        title="${__i18n.t('task.export.title')}">导出（仅已完成任务可导出）</button>`

/**
 * One listener on the container, which stays while its content is redrawn, serves all buttons by
 * their data attributes. Call it once; a second call would make each click act twice.
 */
export function watchResultView(): void {
  $('#result-body').addEventListener('click', ({ target }) => {
    // A click may land on something inside a button, and one beside the buttons gives null, for
    // which nothing happens.
    const button = (target as Element).closest('button')
    if (button?.dataset.path) void API.openPath(button.dataset.path)
    if (button?.dataset.goOn) callPage('goOnWith', button.dataset.goOn)
    if (button?.dataset.export) void whileBusy(button, () => exportTask(button.dataset.export!))
  })
}

/**
 * A success names the main file and any others in one message; a failure shows the error's own
 * message.
 */
async function exportTask(id: string): Promise<void> {
  const answer = await API.exportDocx(id)
  if (answer.ok)
    toast(html`已导出：${verbatim([answer.value.file, ...answer.value.others].join('、'))}`, 'success', 6000)
  else toast(answer.error.message, 'error', 5000)
}
