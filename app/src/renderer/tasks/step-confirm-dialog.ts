/** What a step has done to the main document. The user goes on, stops, or first hands back a file with marks. */
import type { AttachAnswer, StepFileCheck } from '../../shared/tasks'
import {
  $,
  API,
  apiPickFile,
  doerOf,
  fileName,
  html,
  type Markup,
  modalShell,
  numbered,
  openModal,
  pressed,
  setMarkup,
  shortened,
  state,
  toast,
  verbatim,
} from '../common'
import { toldLine } from './panel/parts'

/**
 * The successful half of the answer only, so code that holds one can read name, path and size
 * without asking about ok again.
 */
type Attached = Extract<AttachAnswer, { ok: true }>

/**
 * Stands on the button and again in the explanation within the dialog, so the two can't drift
 * apart.
 */
const ATTACH = '📎 我已完成标注，选择标注后的文件作为主载体…'

/**
 * Falls back to the first eight characters of the id when the task isn't in the list or its
 * message is empty, so that there is something to tell it by.
 */
export const taskLabel = (taskId: string, length: number): Markup =>
  verbatim(shortened(state.tasks.find(({ id }) => id === taskId)?.message ?? '', length) || taskId.slice(0, 8))

/** Answers a function that opens the dialog as it stands, as often as another one has taken its place. */
export function confirmDialog(
  taskId: string,
  check: StepFileCheck,
  decide: (action: 'continue' | 'stop') => void,
): () => HTMLElement {
  // Assigned when the returned function runs, so draw and attach must not be called earlier. These
  // four variables live outside that function: a dialog opened again still knows the attached
  // file, the button's text and whether an attachment is under way.
  let mask: HTMLElement
  let attached: Attached | undefined
  let attachText = ATTACH
  let isAttaching = false

  // Fills the places that body leaves empty and writes the button's text, all from the variables
  // above. Whoever changes one of those has to call this again, or the dialog goes on showing the
  // old state.
  function draw(): void {
    setMarkup($('.file-facts', mask), facts(check, attached))
    setMarkup($('.attached', mask), attached ? attachedFile(attached) : html``)
    const button = $<HTMLButtonElement>('[data-do=attach]', mask)
    button.disabled = isAttaching
    button.ariaBusy = isAttaching ? 'true' : null
    button.textContent = isAttaching ? '⏳ 正在识别标注并切换主载体…' : attachText
  }

  // Leaves the dialog open whatever happens, since attaching a file decides nothing about the
  // task. A cancelled picker changes nothing. The first draw locks the button while the main
  // process works, the second shows the outcome.
  async function attach(): Promise<void> {
    const filePath = await pickMarkedFile()
    if (!filePath) return
    isAttaching = true
    draw()
    // A rejected call becomes undefined instead of leaving the function, since the lines below
    // must still run to unlock the button.
    const answer = await API.taskAttachMainFile({ taskId, filePath }).catch(() => undefined)
    // There are two layers of success: the call itself, and what the task has made of the file.
    // Both kinds of failure end in one shape; where neither brings a message, the toast below has
    // its own.
    const outcome = answer?.ok ? answer.value : { ok: false as const, message: answer?.error.message }
    isAttaching = false
    attachText = outcome.ok ? '📎 已切换 ✓（如需换其它文件可再次选择）' : ATTACH
    if (outcome.ok) attached = outcome
    draw()
    if (!outcome.ok) return toast(outcome.message || '切换失败，请重试', 'error', 6000)
    $('.attached', mask).scrollIntoView({ block: 'nearest' })
    toast('已识别标注版主载体，确认后点「继续下一步」', 'success', 4500)
  }

  // Builds a new modal from the kept state. It can't be dismissed without an answer, because the
  // task waits for one.
  return () => {
    mask = openModal(modalShell('', body(taskId, check), foot(), { noClose: true }), { sm: true, noClose: true })
    const label = stepLabel(check)
    setMarkup(
      $('#dialog-title', mask),
      html`主载体文件校验${label && html`｜${label}`}<small class="confirm-note">（步骤确认）</small>`,
    )
    draw()
    // One listener on the foot serves its three buttons. Continue and stop are only handed on:
    // closing the dialog is left to the decide that the caller has passed in.
    $('.dialog-foot', mask).addEventListener('click', event => {
      const action = pressed(event).action
      if (action === 'attach') void attach()
      else if (action === 'continue' || action === 'stop') decide(action)
    })
    return mask
  }
}

function pickMarkedFile(): Promise<string | null> {
  return apiPickFile('选择你在 Word 中标注并保存的文件（将作为主载体）', [
    { name: 'Word / Markdown 文档', extensions: ['docx', 'doc', 'md', 'txt'] },
    { name: '所有文件', extensions: ['*'] },
  ])
}

/**
 * Null when the check names neither step nor agent; the title and the headline then leave out the
 * words around it.
 */
function stepLabel({ stepNo, agentName }: StepFileCheck): Markup | null {
  if (!stepNo && !agentName) return null
  return html`${stepNo ? numbered('task.step', stepNo) : ''}${agentName && html`（${verbatim(doerOf(agentName))}）`}`
}

/**
 * Creation is asked about first, so a file that is both created and changed counts as created.
 * With 1000 bytes before and 1200 after, a mere change reads 1000 → 1200.
 */
function outcomeOf({ wasCreated, changed, before, after }: StepFileCheck): string {
  if (wasCreated) return '主载体文件已由本步骤 Agent 真实创建'
  if (changed) return `主载体文件已被本步骤 Agent 真实修改（大小 ${before?.size ?? 0} → ${after?.size ?? 0} 字节）`
  return '主载体文件未被修改——若本步任务本就不修改主载体（如只收集图片/查资料），属正常，点「继续下一步」即可'
}

/**
 * Drawn once per opening. The empty dl and the empty div are filled by draw, which looks them up
 * by class.
 */
function body(taskId: string, check: StepFileCheck): Markup {
  const { changed, tip } = check
  const label = stepLabel(check)
  const running = Object.keys(state.runningIds).length
  return html`
    <div class="stack step-confirm">
      <p class="headline">${changed ? '✅' : '⚠️'} ${label && html`${label} 已完成，`}主载体文件：${outcomeOf(check)}</p>
      <p class="hint">所属任务：${taskLabel(taskId, 40)}${running > 1 && `\u3000｜\u3000当前共 ${running} 个任务并行执行中（本弹窗只影响本任务）`}</p>
      <dl class="file-facts"></dl>
      ${tip && html`<p class="notice tip ${!changed && 'warn'}">${tip.split('\n').map(toldLine)}</p>`}
      <div class="attached"></div>
      <div class="hint">
        <p>请打开该文件确认内容是否符合预期：</p>
        <ul>
          <li><b>继续下一步</b>：按设计顺序执行下一个 Agent 步骤，继续在载体文件上修改；</li>
          <li><b>${ATTACH}</b>：你在 Word 里给主载体手工加粗/标蓝标注了处理位置（如“此处插入图片”）并已按 Ctrl+S 保存——请点该按钮把【标注后的那个文件】交给软件，软件会把它设为主载体并立即识别你标注的文字，后续步骤将逐条按标注执行（强烈建议每次标注后都这样确认一次）；</li>
          <li><b>停止本次操作</b>：本步骤未真实修改或结果不符合预期，立即停止本次多Agent操作。</li>
        </ul>
      </div>
    </div>`
}

/**
 * An attached file replaces the name, the path and the size afterwards. The size before and the
 * verdict stay those of the step, since the attached marks aren't its work.
 */
function facts(check: StepFileCheck, attached: Attached | undefined): Markup {
  const { name, path } = attached ?? check
  const sizeOf = (file?: { exists: boolean; size: number }) => (file?.exists ? `${file.size} 字节` : '不存在')
  return html`
    <dt>文件</dt><dd translate="no">${name}</dd>
    <dt>路径</dt><dd class="faint" translate="no">${path}</dd>
    <dt>修改前</dt><dd>${sizeOf(check.before)}</dd>
    <dt>修改后</dt><dd>${sizeOf(attached ? { exists: true, size: attached.bytes } : check.after)}</dd>
    <dt>校验结果</dt><dd>${check.changed ? '✅ 已真实修改' : '⚠️ 未修改'}</dd>`
}

const attachedFile = ({ name, bytes, backupPath, docTextNote, marksText }: Attached): Markup => html`
  <div class="notice good stack">
    <b>✅ 主载体已切换为你标注后的文件：${verbatim(name)}（${bytes} 字节）${backupPath && html`（原主载体已备份：${verbatim(fileName(backupPath))}）`}</b>
    ${docTextNote && html`<p>${docTextNote}</p>`}
    ${marksText && html`<pre tabindex="0" translate="no">${__i18n.translateSentence(marksText)}</pre>`}
    <p>确认无误后请点右下角「继续下一步 ➡」，后续步骤将以该标注版文件为准执行。</p>
  </div>`

/**
 * The attach button has no text here because draw supplies it. The data-do values are the words
 * that the click listener compares with.
 */
const foot = (): Markup => html`
  <button type="button" class="btn whole-line" data-do="attach" data-i18n-title="confirm.attach.title"></button>
  <button type="button" class="btn danger" data-do="stop">⏹ 停止本次操作</button>
  <button type="button" class="btn main" data-do="continue">继续下一步 ➡</button>`
