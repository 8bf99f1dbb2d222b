/** The projects dialog: makes folders for results and picks the current one. */
import type { IpcResult } from '../../shared/ipc-result'
import type { ProjectList } from '../../shared/settings/projects'
import {
  $,
  API,
  apiPickFolder,
  closeModal,
  fillIn,
  html,
  mayDiscard,
  modalShell,
  onSubmit,
  openModal,
  pressed,
  state,
  titled,
  toast,
} from '../common'
import { updateSidebarChips } from '../startup/side-chips'

export function openProjectModal(): void {
  const mask = openModal(modalShell('创建新文件 / 项目管理', body(state.projects), foot))
  const folder = $<HTMLInputElement>('[name=folder]', mask)
  const name = $<HTMLInputElement>('[name=name]', mask)

  $('.pick-folder', mask).addEventListener('click', async () => {
    fillIn(folder, await apiPickFolder('选择项目所在文件夹'))
  })
  onSubmit($('form', mask), async () => {
    const project = { baseDir: folder.value.trim(), name: name.value.trim() }
    finish(mask, await API.projectCreate(project), '项目创建成功')
  })
  $('.projects', mask).addEventListener('click', async event => {
    const { id } = pressed(event)
    if (id && (await mayDiscard(mask))) finish(mask, await API.projectSwitch(id), '已切换项目')
  })
}

function finish(mask: HTMLElement, answer: IpcResult<ProjectList>, success: string) {
  if (!answer.ok) return toast(answer.error.message, 'error')
  state.projects = answer.value
  toast(success, 'success')
  updateSidebarChips()
  closeModal(mask)
}

const foot = html`<button type="submit" form="new-project" class="btn main">创建项目文件夹</button>`

const body = ({ projects, currentProjectId }: ProjectList) => html`
  <form id="new-project" class="stack" autocomplete="off">
    <div class="field">
      <label for="project-folder">${titled('选择本地磁盘文件夹（点击「选择」弹出文件夹选择器）')}</label>
      <span class="with-button">
        <input id="project-folder" name="folder" readonly data-i18n-ph="project.folder.ph">
        <button type="button" class="btn pick-folder">选择文件夹</button>
      </span>
    </div>
    <label class="field">
      <span>项目名称</span>
      <input name="name" data-i18n-ph="project.name.ph">
      <span class="hint">将创建 &lt;文件夹&gt;/&lt;项目名称&gt; 目录；后续该 Agent 任务生成的所有输出文档，默认输出到此项目目录。</span>
    </label>
  </form>
  <section class="section">
    <h3>${titled('已创建项目（点击切换）')}</h3>
    <div class="list projects">
      ${projects.length === 0 && html`<div class="empty">尚未创建项目</div>`}
      ${projects.map(
        ({ id, name, dir }) => html`
          <button type="button" class="card link ${id === currentProjectId && 'on'}" data-id="${id}"
            aria-pressed="${String(id === currentProjectId)}">
            <span class="card-title">
              <span translate="no">${name}</span>
              ${id === currentProjectId && html`<span class="tag">当前</span>`}
            </span>
            <span class="card-text" translate="no">${dir}</span>
          </button>`,
      )}
    </div>
  </section>`
