/** Back to a fresh installation's skills, agents and teams, and as much else as the user ticks. */
import { $, $$, API, closeModal, html, modalShell, openModal, state, toast, whileReading } from '../common'
import { refreshAll } from '../startup/refresh'
import { forgetTask } from '../tasks/panel/task-actions'
import { closeManagerView } from '../teams/manager-view'
import { closeTeamView } from '../teams/team-view'

const CHOICES = {
  kb: '🗂️ 同时清空「本地知识库」',
  projects: '📁 同时清空「项目（创建新文件）」',
  tasks: '📋 同时清空「任务记录」',
}

export function openResetModal(): void {
  const body = html`
    <p class="notice bad"><b>此操作不可撤销</b>，将清空本软件已创建/增加的内容，恢复到刚下载的初始状态。</p>
    <p>✅ <b>必清空</b>：技能（含系统技能）、Agent（含系统Agent）、多Agent团队（含系统团队）</p>
    ${Object.entries(CHOICES).map(([name, label]) => html`<label class="check"><input type="checkbox" name="${name}"><span>${label}</span></label>`)}`
  const foot = html`<button type="button" class="btn main grow">确定重新设置</button>`
  const mask = openModal(modalShell('重新设置', body, foot), { sm: true })
  const button = $<HTMLButtonElement>('.main', mask)
  button.addEventListener('click', async () => {
    const choice = Object.fromEntries($$<HTMLInputElement>('input', mask).map(({ name, checked }) => [name, checked]))
    const answer = await whileReading(button, '处理中…', () => API.appReset(choice))
    if (!answer.ok) return toast(answer.error.message, 'error', 7000)
    closeModal(mask)
    forgetWhatIsGone(choice)
    await refreshAll()
    toast('✅ 已重新设置', 'success', 5000)
  })
}

function forgetWhatIsGone({ tasks }: Record<string, boolean>): void {
  closeTeamView()
  closeManagerView()
  Object.assign(state, { managers: [], manualSkillIds: [], singleAgentId: '' })
  if (tasks) for (const id of [state.currentTaskId, state.contTaskId]) if (id) forgetTask(id)
}
