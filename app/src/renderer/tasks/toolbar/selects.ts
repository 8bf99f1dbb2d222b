/** The toolbar's selects, and what of it each chat mode shows. The choices stay in the controls until the next send. */
import type { AgentRecord } from '../../../shared/agents'
import { stepAgents } from '../../agents/step-agents'
import {
  $,
  $$,
  bracketed,
  displayModelName,
  html,
  type Markup,
  modelOf,
  nameOption,
  numbered,
  say,
  setMarkup,
  showChosen,
  state,
  verbatim,
} from '../../common'
import type { ChatMode } from '../../common/state'
import { updateKbToggleLabel } from './knowledge-bases'
import { renderMainFileBtn } from './main-file'

const select = (id: string) => $<HTMLSelectElement>(`#${id}`)

/** The active model when the selects were last filled. */
let activeModelId: string | null = null

export function renderToolbarSelects(): void {
  const { agents, workflows, models, skills, singleAgentId } = state
  const noAgents = html`<optgroup label="${say('尚未创建 Agent，请先到「Agent项」创建')}"></optgroup>`
  const agentOptions = (offered: readonly AgentRecord[], chosenId = '') =>
    offered.length > 0
      ? offered.map(({ id, icon, name }) => nameOption(id, `${icon || '🤖'} ${name}`, id === chosenId))
      : noAgents
  fill('tb-agent', html`<option value="">— 选择 Agent —</option>${agentOptions(agents, singleAgentId)}`)
  fill('tb-agent-multi', html`${agentOptions(stepAgents())}`)
  fill(
    'tb-workflow',
    html`<option value="">— 选择多Agent编排 —</option>${workflows.map(({ id, icon, name, steps }) =>
      nameOption(id, `${icon || '🔀'} ${name}${bracketed(numbered('task.steps', steps.length))}`),
    )}`,
  )
  // Only another active model takes the place of the one that was chosen here.
  if (models.activeId !== activeModelId) select('tb-model').value = ''
  activeModelId = models.activeId
  const none = models.configs.length > 0 ? '— 选择模型 —' : '暂无可用模型（请先到大模型设置保存/连接模型）'
  fill(
    'tb-model',
    html`<option value="">${none}</option>${models.configs.map(model =>
      nameOption(model.id, displayModelName(model), model.id === models.activeId),
    )}`,
  )
  const [before, after] = ['改进「', '」'].map(say)
  fill(
    'tb-skdev-base',
    html`<option value="">— 开发新技能（不参考）—</option>${skills.map(({ name }) =>
      nameOption(name, `${before}${name}${after}`),
    )}`,
  )
  applyModeUI()
  // A base that an agent has been bound to isn't everybody's any more.
  updateKbToggleLabel()
}

/** Lists come anew at any time. What was chosen stays chosen for as long as it is there. */
function fill(id: string, options: Markup): void {
  const control = select(id)
  const chosen = new Set(Array.from(control.selectedOptions, ({ value }) => value).filter(Boolean))
  setMarkup(control, options)
  for (const option of control.options) if (chosen.has(option.value)) option.selected = true
}

/** Shows an agent as the chosen one. For the tasks after that, the user's own choice stays. */
export function showAgent(id: string): void {
  select('tb-agent').value = id
  applyModeUI()
}

export function applyModeUI(): void {
  const { mode } = state
  for (const button of $$('#mode-seg button')) showChosen(button, button.dataset.mode === mode)
  for (const tool of $$('[data-modes]')) tool.hidden = !tool.dataset.modes!.split(' ').includes(mode)
  renderMainFileBtn()
  const [modeText, agent, model] = CHIPS[mode]()
  setMarkup($('#mode-chip'), html`${modeText}`)
  $('#mode-chip').hidden = modeText === agent
  setMarkup($('#agent-chip'), html`${agent}`)
  setMarkup($('#model-chip'), html`${model}`)
}

type Chips = [mode: string, agent: string | Markup, model: string | Markup]

const CHIPS: Record<ChatMode, () => Chips> = {
  single() {
    const agent = state.agents.find(({ id }) => id === select('tb-agent').value)
    if (!agent) return ['单Agent', '未选择Agent', '模型：—']
    return ['单Agent', html`Agent：${verbatim(agent.name)}`, aboutModel(agent.modelConfigId)]
  },
  multi() {
    const { length } = select('tb-agent-multi').selectedOptions
    return ['多Agent', length ? `多Agent：${length} 个` : '多Agent：未选择', '模型：按 Agent 绑定']
  },
  workflow() {
    const workflow = state.workflows.find(({ id }) => id === select('tb-workflow').value)
    if (!workflow) return ['编排', '编排：未选择', '模型：按步骤绑定']
    return ['编排', html`编排：${verbatim(workflow.name)}`, numbered('workflow.steps', workflow.steps.length)]
  },
  manual: () => ['手动模式', '手动模式', aboutModel(select('tb-model').value)],
  skdev() {
    const skill = select('tb-skdev-base').value
    const agent = skill ? html`改进技能：${verbatim(skill)}` : '开发新技能'
    return ['技能开发', agent, aboutModel(select('tb-model').value)]
  },
}

function aboutModel(id: string): Markup {
  const model = modelOf(id)
  return html`模型：${model ? verbatim(model.model) : '—'}`
}
