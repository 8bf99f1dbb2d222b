/** The export dialog: the result of one finished task as a Word file. */
import type { TaskSummary } from '../../shared/tasks'
import {
  $,
  $$,
  API,
  closeModal,
  fmtDate,
  html,
  modalShell,
  openModal,
  pressed,
  shortened,
  showChosen,
  state,
  toast,
  verbatim,
  whileBusy,
} from '../common'
import { tokText } from './panel/figures'
import { titleOf } from './task-title'

export function openExportModal(): void {
  // Only finished tasks are offered. With none of them the export button starts disabled and the
  // list shows its empty note.
  const tasks = state.tasks.filter(({ status }) => status === 'done')
  const foot = html`<button type="button" class="btn main" ${tasks.length === 0 && 'disabled'}>导出选中任务为 docx</button>`
  const mask = openModal(modalShell('导出文件', body(tasks), foot), { lg: true })
  // The choice lives in this variable as long as the dialog does; the cards merely show it. It
  // starts undefined, which the export handler answers with a message.
  let chosen: string | undefined

  $('.list', mask).addEventListener('click', event => {
    // A click that yields no id, such as one between the cards, keeps the earlier choice.
    chosen = pressed(event).id ?? chosen
    // All cards are set anew on each click, so the one chosen before loses its mark.
    for (const card of $$('.card', mask)) showChosen(card, card.dataset.id === chosen)
  })
  const button = $<HTMLButtonElement>('.btn.main', mask)
  button.addEventListener('click', async () => {
    if (!chosen) return toast('请先选择一项已完成的任务', 'error')
    // The assertion is needed because TypeScript doesn't carry the check above into a callback for
    // a variable that can be reassigned.
    const answer = await whileBusy(button, () => API.exportDocx(chosen!))
    // After a failure the dialog stays open with its choice, so the user can try again at once. It
    // closes only when the export has succeeded.
    if (!answer.ok) return toast(answer.error.message, 'error', 6000)
    toast(html`已导出：${verbatim([answer.value.file, ...answer.value.others].join('、'))}`, 'success', 6000)
    closeModal(mask)
  })
}

const body = (tasks: readonly TaskSummary[]) => html`
  <div class="stack">
    <p class="hint">把所选任务的最终成果正文导出为 .docx 文档，不含任务信息、输入与过程摘要；「文件已保存到:路径」之类的行会被去掉，正文按标题层级逐行排版，装饰符号转为空格。文档保存在该任务的项目文件夹（「创建新文件」所选的文件夹）中，与它的其他文件放在一起。</p>
    <div class="list">
      ${tasks.length === 0 && html`<div class="empty">暂无已完成的任务，请先完成任务后再导出</div>`}
      ${tasks.map(card)}
    </div>
  </div>`

/**
 * The click handler in openExportModal finds the task through data-id, and compares the same
 * attribute to mark the chosen card.
 */
const card = (task: TaskSummary) => html`
  <button type="button" class="card link" data-id="${task.id}" aria-pressed="false">
    <span class="card-title">
      <span class="clip" translate="no">${shortened(titleOf(task), 40)}</span>
      <span class="badge good push">已完成</span>
    </span>
    <span class="card-text">${fmtDate(task.createdAt)}｜${modeOf(task)}｜${task.stepCount} 步｜Token ${tokText(task)}</span>
  </button>`

function modeOf({ mode, workflowName }: TaskSummary) {
  if (mode === 'workflow') return html`编排：${verbatim(workflowName ?? '')}`
  return mode === 'single' ? '单Agent' : mode === 'multi' ? '多Agent' : '手动'
}
