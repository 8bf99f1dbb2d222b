/** What the views of a task are put together from. */
import type { TaskStatus, TaskSummary } from '../../../shared/tasks'
import {
  displayModelLabel,
  followEnd,
  html,
  type Markup,
  redraw,
  sameMarkup,
  setMarkup,
  state,
  verbatim,
} from '../../common'
import { awaitsUser } from '../awaited'
import { statusColor, taskStatusText } from './figures'

type Content = string | number | Markup

/** A label and what it names, in one line where there is room. */
export const fact = (label: Content, value: Content): Markup => html`
  <div class="fact"><span class="label">${label}</span><div class="value">${value}</div></div>`

/** A label above a longer text. */
export const passage = (label: string, text: Content): Markup => html`
  <div class="passage"><span class="label">${label}</span>${text}</div>`

/** Words of the user, a model or a tool, with their line breaks. */
export const said = (text: string | Markup, look = ''): Markup =>
  html`<div class="said ${look}" translate="no">${text}</div>`

/** What the system itself says of a task, such as why it failed. */
export const told = (text: string, look = ''): Markup =>
  html`<div class="said ${look}">${text.split('\n').map(toldLine)}</div>`

/** Remarks on a step's documents name these, and are the platform's as a whole. */
export function toldLine(line: string, index: number): Markup {
  const remark = __i18n.translateRemarks(line)
  return html`${index > 0 && '\n'}${remark === line ? line : verbatim(remark)}`
}

export const statusBadge = (status: TaskStatus, text = taskStatusText(status)): Markup =>
  html`<span class="badge ${statusColor(status)}">${text}</span>`

export const taskBadge = (task: Pick<TaskSummary, 'id' | 'status'>): Markup =>
  awaitsUser(task) ? html`<span class="badge warn">等你确认</span>` : statusBadge(task.status)

/** Shown while the next message would continue this task. */
export const continuationMark = (taskId: string): Markup => html`
  <span class="tag continuation" data-task="${taskId}" ${state.contTaskId !== taskId && 'hidden'}
    >✓ 已选为续接目标（下一次发送将续接本任务）</span>`

/** Makes the next message continue a finished task. */
export const goOnButton = (taskId: string): Markup =>
  html`<button type="button" class="btn small go-on" data-go-on="${taskId}"
    title="${__i18n.t('task.continue.title')}">🔄 续接修改</button>`

export const stepHead = (title: Markup, modelLabel: string, tokens: string): Markup => html`
  <strong>${title}</strong><span class="faint">${verbatim(displayModelLabel(modelLabel))}｜<span class="token-count">${__i18n.t('task.tokens')} ${tokens}</span></span>`

interface Drawing {
  taskId: string
  markup: Markup
  first: Element | null
}

const drawings = new WeakMap<Element, Drawing>()

/** The same task drawn again leaves its reader in place. Answers whether something else stood there. */
export function drawForTask(element: HTMLElement, taskId: string, markup: Markup): boolean {
  const before = drawings.get(element)
  const isStanding = before?.taskId === taskId && before.first?.parentElement === element
  if (!isStanding) {
    setMarkup(element, markup)
    element.scrollTop = 0
  } else if (!sameMarkup(before.markup, markup)) followEnd(element, () => redraw(element, markup))
  drawings.set(element, { taskId, markup, first: element.firstElementChild })
  return !isStanding
}
