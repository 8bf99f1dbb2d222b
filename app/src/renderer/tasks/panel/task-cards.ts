/** How the task list looks: the bar above it, and a card for each task. */
import type { TaskSummary } from '../../../shared/tasks'
import { actsOn, fmtDate, html, type Markup, numbered, shortened } from '../../common'
import { titleOf } from '../task-title'
import { isTerminalStatus, tokText } from './figures'
import { taskBadge } from './parts'

/**
 * What a card shows beyond the summary. The list works these out afresh for each drawing, so
 * taskCard needs no access to the page's state.
 */
interface CardMarks {
  /** On screen. */
  shown: boolean
  /**
   * The list is in selection mode: finished cards get a checkbox and lose their continue button.
   */
  managing: boolean
  /**
   * Has an effect just where the card can be selected, that is, while managing and when the task
   * is finished.
   */
  selected: boolean
  /** The next message continues this task. */
  continued: boolean
  /** More than one task runs. */
  parallel: boolean
  /** Its stop is under way. */
  stopping: boolean
  /** Steps that a running task has begun, as far as this window has seen. */
  liveSteps: number
  /**
   * The latest progress text; missing or empty, it leaves no trace on the card.
   */
  progress?: string
}

export const isFinished = ({ status }: TaskSummary): boolean => isTerminalStatus(status)
/**
 * Uses || and not ??, so a round of 0 counts as the first round too, like a missing one.
 */
export const roundsOf = ({ round }: TaskSummary): number => round || 1

/**
 * Conditions in the template give false where a part doesn't apply, and count on html to print
 * nothing for it. The data-do values are the names by which the list finds the action, so the two
 * must change together.
 */
export function taskCard(task: TaskSummary, marks: CardMarks): Markup {
  const { managing, selected, shown } = marks
  const finished = isFinished(task)
  // A running task can't be selected, so it has neither box nor highlight, whatever the marks say.
  const selectable = managing && finished
  return html`
    <div class="card link task ${shown && 'on'} ${selectable && selected && 'picked'} ${!finished && 'running'}" ${actsOn(task.id, titleOf(task))}>
      ${selectable && selectionBox(task, selected)}
      <div class="card-title">
        <button type="button" class="task-open bare clamp" aria-current="${String(shown)}" translate="no">${shortened(titleOf(task), 50)}</button>
        ${
          roundsOf(task) > 1 &&
          html`<span class="tag" title="${numbered('task.rounds.title', roundsOf(task))}"
          >${numbered('task.rounds', roundsOf(task))}</span>`
        }
        <button type="button" class="btn-icon" data-do="delete" title="${tip('task.delete.title')}">🗑</button>
      </div>
      ${factsOf(task, marks, finished)}
      ${finished ? !managing && continueButton(marks.continued) : runningButtons(marks.stopping)}
    </div>`
}

const tip = (key: string): string => __i18n.t(key)

/**
 * Its data-do has no entry among the list's card actions. The press therefore falls through to the
 * selection toggle, just like a press on the card itself in selection mode.
 */
const selectionBox = (task: TaskSummary, selected: boolean): Markup => html`
  <label class="check hint" title="${tip('task.select.title')}">
    <input type="checkbox" data-do="select" ${selected && 'checked'}>
    <span>${numbered('task.select', roundsOf(task))}</span>
  </label>`

/**
 * Live steps and progress are tied to an unfinished task, because the window keeps its live
 * records after the end as long as the task is listed. Without that check a finished card would go
 * on showing its last progress. The step count from the summary is shown in both cases.
 */
function factsOf(task: TaskSummary, { parallel, liveSteps, progress }: CardMarks, finished: boolean): Markup {
  return html`
    <div class="facts">
      ${taskBadge(task)}
      ${parallel && html`<span title="${tip('task.parallel.title')}">⚡ 并行中</span>`}
      ${!finished && liveSteps > 0 && html`<span title="${tip('task.steps.title')}">${numbered('task.step', liveSteps)}</span>`}
      ${!finished && progress && html`<span class="clip">⏳ ${progress}</span>`}
      <span>${fmtDate(task.createdAt)}</span>
      <span>${numbered('task.steps', task.stepCount)}</span>
      <span>${__i18n.t('task.tokens')} ${tokText(task)}</span>
    </div>`
}

/**
 * The disabled button keeps a second stop request from being sent while the first is unanswered.
 */
const runningButtons = (stopping: boolean): Markup => html`
  <div class="row">
    <button type="button" class="btn small" data-do="ask" title="${tip('task.ask.title')}">❓ 问进展</button>
    <button type="button" class="btn small" data-do="stop" title="${tip('task.stop.title')}"
      ${stopping && 'disabled'}>${stopping ? '⏹ 停止中…' : '⏹ 停止'}</button>
  </div>`

/**
 * Both forms carry the same data-do, since the action is a toggle: toggleContinuation compares ids
 * to decide whether to set or to cancel.
 */
const continueButton = (continued: boolean): Markup =>
  continued
    ? html`<button type="button" class="btn small on" data-do="continue"
        title="${tip('task.continued.title')}">✓ 已选为续接目标（点击取消）</button>`
    : html`<button type="button" class="btn small quiet" data-do="continue"
        title="${tip('task.continue.title')}">🔄 续接修改：下一轮在本任务基础上完善</button>`

/** Nothing where there is nothing to select. */
export function manageBar(finished: TaskSummary[], managing: boolean, selected: number): Markup {
  // Also keeps the box for all from being ticked on an empty list, where 0 selected would equal 0
  // finished.
  if (finished.length === 0) return html``
  if (!managing) {
    // The angle brackets in the hint are written as entities because the fixed parts of the
    // template are markup.
    return html`
      <button type="button" class="btn small" data-do="manage">🗑 多选删除</button>
      <span class="faint grow">勾选多条/全选可一次删除多个&lt;已完成/已停止/失败&gt;的任务</span>`
  }
  // The box for all follows the count: 3 of 3 ticks it, 2 of 3 doesn't. With 0 selected the delete
  // button is disabled, so the question is not asked about no tasks.
  return html`
    <label class="check" title="${tip('task.all.title')}">
      <input type="checkbox" data-do="all" ${selected === finished.length && 'checked'}>全选
    </label>
    <span class="hint">${numbered('task.selected', selected)}</span>
    <button type="button" class="btn small danger push" data-do="delete" ${selected === 0 && 'disabled'}>删除选中</button>
    <button type="button" class="btn small" data-do="leave">退出管理</button>`
}
