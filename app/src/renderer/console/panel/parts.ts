/** What the views of a task are put together from. */
import type { TaskStatus } from '../../../shared/tasks'
import { followEnd, html, type Markup, redraw, setMarkup, state, verbatim } from '../../common'
import { statusColor, taskStatusText } from './figures'

type Content = string | number | Markup

/** A label with what it names. */
export const fact = (label: string, value: Content): Markup => html`
  <div class="fact"><span class="label">${label}</span><div class="value">${value}</div></div>`

/** Words of the user, a model or a tool, with their line breaks. */
export const said = (text: string): Markup => html`<div class="said" translate="no">${text}</div>`

export const statusBadge = (status: TaskStatus, text = taskStatusText(status)): Markup =>
  html`<span class="badge ${statusColor(status)}">${text}</span>`

/** Shown while the next message would continue this task. */
export const continuationMark = (taskId: string): Markup => html`
  <span class="tag continuation" data-task="${taskId}" ${state.contTaskId !== taskId && 'hidden'}
    >✓ 已选为续接目标（下一次发送将续接本任务）</span>`

export const stepHead = (title: Markup, modelLabel: string, tokens: string): Markup => html`
  <strong>${title}</strong><span class="hint">${verbatim(modelLabel)}｜Token ${tokens}</span>`

/** The same task drawn again leaves the reader where he is. */
export function drawForTask(element: HTMLElement, taskId: string, markup: Markup): void {
  if (element.dataset.task === taskId) followEnd(element, () => redraw(element, markup))
  else {
    element.dataset.task = taskId
    setMarkup(element, markup)
    element.scrollTop = 0
  }
}
