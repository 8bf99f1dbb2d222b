/** The dialog that turns an agent into a system agent, which can be changed but not removed. */
import { $, API, callPage, html, modalShell, openModal, state, toast, whileBusy } from '../../common'
import { refreshAgents } from './refresh'

const MOST_SHOWN = 40

type Fields = Record<'agent' | 'name' | 'description', HTMLInputElement>

/** Answers nothing when there is no agent to choose. */
export function openAgentPromoteModal(): HTMLElement | undefined {
  const candidates = state.agents.filter(({ system }) => !system)
  if (candidates.length === 0) {
    toast('暂无可设为系统Agent的 Agent（请先在【Agent 项】创建 Agent）', 'warn')
    return
  }
  const options = candidates.map(({ id, name, description }) => {
    const duty = description && `\u3000—\u3000${description.slice(0, MOST_SHOWN)}`
    return html`<option value="${id}" translate="no">${name}${duty}</option>`
  })
  const body = html`
    <form id="promotion" class="stack" novalidate autocomplete="off">
      <p class="hint">
        ${__i18n.t('agents.promote.from')}<strong>已创建的 Agent</strong> 中选择一个设为<strong>系统 Agent</strong>。设为后该 Agent 不可删除，只能修改与更新。<br>
        可修改 Agent 名称与描述（默认原 Agent 名称/描述）。
      </p>
      <label class="field"><span>选择 Agent</span><select name="agent">${options}</select></label>
      <label class="field"><span>Agent 名称</span><input name="name"></label>
      <label class="field"><span>Agent 描述 / 职责</span><textarea name="description" rows="3"></textarea></label>
    </form>`
  const foot = html`<button type="submit" form="promotion" class="btn main grow">保存为系统Agent</button>`
  const mask = openModal(modalShell('自定义系统Agent', body, foot), { sm: true })

  const form = $<HTMLFormElement>('form', mask)
  const fields = form.elements as unknown as Fields
  const fillIn = () => {
    const agent = candidates.find(({ id }) => id === fields.agent.value)
    fields.name.value = agent?.name ?? ''
    fields.description.value = agent?.description ?? ''
  }
  fillIn()
  fields.agent.addEventListener('change', fillIn)
  form.addEventListener('submit', event => {
    event.preventDefault()
    return promote(mask, fields)
  })
  fields.agent.focus()
  return mask
}

async function promote(mask: HTMLElement, { agent, name, description }: Fields): Promise<void> {
  const newName = name.value.trim()
  if (!newName) return toast('请输入 Agent 名称', 'error')
  const change = { id: agent.value, newName, newDescription: description.value.trim() }
  const answer = await whileSaving($<HTMLButtonElement>('.main', mask), () => API.agentPromoteSystem(change))
  if (!answer.ok) return toast(answer.error.message, 'error', 7000)
  state.agents = answer.value
  toast('✅ 已保存为系统Agent', 'success')
  void refreshAgents()
  if (mask.isConnected) callPage('openAgentsModal')
}

async function whileSaving<Result>(button: HTMLButtonElement, work: () => Promise<Result>): Promise<Result> {
  const caption = button.textContent
  button.textContent = '保存中…'
  try {
    return await whileBusy(button, work)
  } finally {
    button.textContent = caption
  }
}
