/** The Word document that the steps of a multi-agent task work on, one after another. Once set it stays. */
import type { MainDocumentRef } from '../../../shared/tasks'
import {
  $,
  apiPickFile,
  closeModal,
  fileName,
  html,
  modalShell,
  openModal,
  say,
  setMarkup,
  state,
  toast,
  verbatim,
} from '../../common'

/**
 * Stands in the name field whenever there is no name of a file to be generated, also while an
 * existing file is set.
 */
const DEFAULT_NAME = '主载体文件.docx'

/**
 * Shows state.mainFile and has to be called after each change to it. A file to be generated is
 * described by its name, an existing one by its full path in the tooltip.
 */
export function renderMainFileBtn(): void {
  const button = $('#tb-mainfile')
  const file = state.mainFile
  if (!file) {
    button.textContent = '主载体文件：未设置'
    button.title = say('设置主载体文件：多Agent 各步骤将按序在该文件内容基础上修改，每步执行后校验并提示您确认')
    return
  }
  const isNew = file.mode === 'generate'
  setMarkup(button, html`<span class="clip">主载体文件：${isNew && '由第一Agent生成｜'}${verbatim(file.name)}</span>`)
  button.title = isNew
    ? `${say('主载体文件：第一步 Agent 生成 ')}${file.name}${say('（项目目录内）')}`
    : `${say('主载体文件：')}${file.path}`
}

/**
 * Works on the fields of the dialog alone; state.mainFile changes only on confirmation, so
 * cancelling keeps the former file.
 */
export function openMainFilePicker(): void {
  const mask = openModal(modalShell('设置主载体文件（多Agent）', body(state.mainFile), foot), { sm: true })
  const name = $<HTMLInputElement>('[name=name]', mask)
  const path = $<HTMLInputElement>('[name=path]', mask)
  const existing = $<HTMLInputElement>('[value=existing]', mask)

  $('.browse', mask).addEventListener('click', async () => {
    const chosen = await apiPickFile('选择主载体文件（已有文件）')
    // A cancelled picker leaves both the path and the chosen source as they were.
    if (!chosen) return
    path.value = chosen
    // Selects the source along with the path. Otherwise confirming could still read the name field
    // and pass over the file just chosen.
    existing.checked = true
  })
  $('.main', mask).addEventListener('click', () => {
    // Only the field of the selected source is read; what stands in the other is ignored. Both
    // helpers have already told the user what is wrong when they answer null, so the dialog just
    // stays open for a correction.
    const chosen = existing.checked ? existingFile(path.value.trim()) : newFile(name.value.trim())
    if (!chosen) return
    state.mainFile = chosen
    renderMainFileBtn()
    closeModal(mask)
  })
}

/** Nothing when the name won't do, which the user has then been told. */
function newFile(name: string): MainDocumentRef | null {
  if (!name) {
    toast('请输入文件名', 'error')
    return null
  }
  // Looks at the end of the name and ignores case: 报告.DOCX passes, while 报告.doc and 报告.docx.txt
  // are turned down.
  if (!/\.docx$/i.test(name)) {
    toast(
      '主载体文件必须是 Word 文档：请把文件名写为「xxx.docx」（如：主载体文件.docx）。第一步会由软件自动生成真正的 Word 主载体。',
      'error',
      6000,
    )
    return null
  }
  toast(html`主载体文件：第一步 Agent 将生成「${verbatim(name)}」`, 'info')
  // The path stays empty because the file doesn't exist yet; the mode tells readers to go by the
  // name.
  return { mode: 'generate', name, path: '' }
}

/**
 * The path field is read-only, so it holds either what the picker gave or the path set earlier. It
 * is empty when the user selects this source without browsing.
 */
function existingFile(path: string): MainDocumentRef | null {
  if (!path) {
    toast('请选择已有文件作为主载体', 'error')
    return null
  }
  toast(html`主载体文件：${verbatim(path)}`, 'info')
  return { mode: 'existing', name: fileName(path), path }
}

const foot = html`
  <button type="button" class="btn" data-close>取消</button>
  <button type="button" class="btn main">确定</button>`

/**
 * Starts from the file set now: its source is selected and its name or path filled in. With none
 * set, generating is selected.
 */
function body(file: MainDocumentRef | null) {
  const isExisting = file?.mode === 'existing'
  return html`
    <p>主载体文件是本任务所有 Agent 步骤统一修改的载体：<br>各步骤按序在它的内容基础上修改/补充，每步执行完成后软件会校验文件是否被真实修改，并提示您确认【继续】或【停止】。</p>
    <p class="hint">主载体文件<b>必须是 Word 文档（.docx）</b>：插入图片、识别您的标注（加粗或蓝色文字）都需要真正的 Word 文件。由 Agent 生成时，第一步只写 Markdown 草稿，软件再把它转换为真正的 .docx。</p>
    <fieldset class="choice">
      <label class="check">
        <input type="radio" name="source" value="generate" ${!isExisting && 'checked'}>
        <span>由第一个 Agent 生成新文件（推荐）：</span>
      </label>
      <input name="name" class="input" data-i18n-ph="mainfile.name.ph" value="${isExisting || !file ? say(DEFAULT_NAME) : file.name}">
      <span class="hint">第一步 Agent 将生成该 Word 文件（软件自动转换，无需手写脚本），后续步骤在其基础上修改</span>
    </fieldset>
    <fieldset class="choice">
      <label class="check">
        <input type="radio" name="source" value="existing" ${isExisting && 'checked'}>
        <span>选择已有文件作为主载体：</span>
      </label>
      <span class="with-button">
        <input name="path" class="input" readonly data-i18n-ph="mainfile.path.ph" value="${isExisting && file.path}">
        <button type="button" class="btn browse">浏览…</button>
      </span>
      <span class="hint">建议选择当前项目目录内的文件（首次执行前放入项目目录的文件也可）</span>
    </fieldset>
    <p class="hint">多Agent 任务必须指定主载体文件：各步骤按编排顺序依次修改它，每步之后软件会校验它是否真的被修改，并请您确认【继续】或【停止】。</p>`
}
