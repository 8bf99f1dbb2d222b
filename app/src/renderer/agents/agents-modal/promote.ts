/** The dialog that turns an agent into a system agent, which can be changed but not removed. */
import type { AgentRecord } from '../../../shared/agents'
import { API, html, openNamingDialog, state, toast } from '../../common'
import { refreshAgents } from '../refresh'

export const AGENT_NAMING = {
  labels: { name: 'Agent 名称', description: 'Agent 描述 / 职责', unnamed: '请输入 Agent 名称' },
  save: (change: { id: string }) => API.agentPromoteSystem(change),
  onSaved(agents: AgentRecord[]): void {
    state.agents = agents
    void refreshAgents()
  },
}

/** Answers nothing when there is no agent to choose. */
export function openAgentPromoteModal(): HTMLElement | undefined {
  const items = state.agents.filter(({ system }) => !system)
  if (items.length === 0) {
    toast('暂无可设为系统Agent的 Agent（请先在【Agent 项】创建 Agent）', 'warn')
    return
  }
  const hint = html`
    ${__i18n.t('agents.promote.from')}<strong>已创建的 Agent</strong> 中选择一个设为<strong>系统 Agent</strong>。设为后该 Agent 不可删除，只能修改与更新。<br>
    可修改 Agent 名称与描述（默认原 Agent 名称/描述）。`
  return openNamingDialog({
    ...AGENT_NAMING,
    title: '自定义系统Agent',
    choice: { hint, label: '选择 Agent' },
    items,
    button: '保存为系统Agent',
    news: '✅ 已保存为系统Agent',
  })
}
