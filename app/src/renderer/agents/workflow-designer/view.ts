/** What the workflow designer shows: its fields, the steps in their order, and the stored workflows. */

import type { WorkflowStep, WorkflowSummary } from '../../../shared/agents/workflows'
import {
  actsOn,
  displayModelName,
  html,
  type Markup,
  namedGroup,
  nameOption,
  numbered,
  say,
  state,
  titled,
  verbatim,
} from '../../common'
import { deleted, externalGroups, externalLabel } from '../agents-modal/external'
import { stepAgents } from '../step-agents'

/**
 * The form comes with its notice hidden and its `.steps` list empty. The rows for that list are
 * made by `stepRows`, so the steps can be drawn again without touching what is typed in the other
 * fields. The memory file's name stands in a readonly input, so a script has to fill it.
 */
export const designerFields = () => html`
  <form class="designer section" novalidate autocomplete="off">
    <h3>${titled('🤖 多 Agent 编排（工作流设计）')}</h3>
    <p class="hint">按步骤顺序串行执行（前一步输出作为下一步输入）。可填写执行记忆说明，或上传记忆文件（<strong>仅支持 MD 格式</strong>）；记忆将注入每个步骤，保证前后步骤上下文一致。</p>
    <p class="notice editing" hidden></p>
    <label class="field"><span>编排名称</span><input name="name" data-i18n-ph="workflows.name.ph"></label>
    <label class="field line icon-field">
      <span>${titled('编排图标（可选，emoji 或单字）')}</span>
      <input name="icon" maxlength="4" data-i18n-ph="workflows.icon.ph">
    </label>
    <label class="field">
      <span>${titled('编排描述（选填）')}</span><input name="description" data-i18n-ph="workflows.description.ph">
    </label>
    <div class="stack">
      <div class="field">
        <span id="label-steps">${titled('执行步骤（按顺序串行执行；可上移/下移调整先后）')}</span>
        <div class="steps list" role="group" aria-labelledby="label-steps"></div>
        <div><button type="button" class="btn small add-step">＋ 添加步骤</button></div>
      </div>
      <label class="field">
        <span>${titled('执行记忆说明（选填，注入每个步骤）')}</span>
        <textarea name="memoryText" rows="2" data-i18n-ph="workflows.memory.ph"></textarea>
      </label>
      <div class="field">
        <label for="workflow-file">${titled('上传记忆文件（选填，必须 MD 格式）')}</label>
        <span class="with-button">
          <input id="workflow-file" name="memoryFile" readonly data-i18n-ph="workflows.file.ph">
          <button type="button" class="btn pick-file">选择 MD 文件</button>
          <button type="button" class="btn quiet remove-file">移除</button>
        </span>
      </div>
      <div class="row form-end">
        <button type="button" class="btn reset">重置</button>
        <button type="submit" class="btn main">创建多Agent</button>
      </div>
    </div>
  </form>`

/**
 * The place of a step in the array is its place in the run. The last index is told to the row,
 * because a row can't see how many there are: of three steps, index 2 gets `isLast`.
 */
export function stepRows(steps: readonly WorkflowStep[]): Markup {
  if (steps.length === 0) return html`<p class="hint">暂无步骤，点击“＋ 添加步骤”开始设计执行顺序</p>`
  return html`${steps.map((step, index) => stepRow(step, index, index === steps.length - 1))}`
}

/**
 * `data-index` counts from 0 while the shown number counts from 1. The first step can't go up and
 * the last can't go down, so a single step has both buttons disabled. A row holds just the fields
 * of its present type: what was chosen for the other type has to survive in the step object, as it
 * can't be read back from the row.
 */
const stepRow = (step: WorkflowStep, index: number, isLast: boolean): Markup => html`
  <div class="card workflow-step" data-index="${index}" ${namedGroup(numbered('task.step', index + 1))}>
    <div class="step-line">
      <span>${numbered('task.step', index + 1)}</span>
      <select name="type" aria-label="${say('步骤类型')}">
        <option value="agent">Agent</option>
        <option value="manual" ${step.type === 'manual' && 'selected'}>手动组合</option>
      </select>
      ${
        step.type === 'manual'
          ? html`<input name="stepName" value="${step.stepName}" placeholder="${__i18n.t('workflows.step.ph')}">`
          : select('agentId', '— 选择 Agent —', stepAgents(step.agentId), step.agentId)
      }
      <span class="step-buttons">
        <button type="button" class="btn-icon" data-do="up" title="${__i18n.t('workflows.up')}" ${index === 0 && 'disabled'}>↑</button>
        <button type="button" class="btn-icon" data-do="down" title="${__i18n.t('workflows.down')}" ${isLast && 'disabled'}>↓</button>
        <button type="button" class="btn-icon danger" data-do="remove" title="${__i18n.t('workflows.step.remove')}">✕</button>
      </span>
    </div>
    ${step.type === 'manual' && manualFields(step)}
  </div>`

function manualFields({ modelConfigId, pluginId, skillIds }: WorkflowStep): Markup {
  const models = state.models.configs.map(config => ({ id: config.id, name: displayModelName(config) }))
  // An empty `off` marks a skill that can be chosen. Disabled skills and those not installed here
  // are listed just when this step already has them: a disabled skill `s1` stays if `skillIds`
  // contains `s1` and is dropped if `skillIds` is undefined. Without that option the multiple
  // select couldn't hand the id back.
  const skills = [
    ...state.skills.map(({ id, name, enabled }) => ({ id, name, off: enabled ? '' : '（已停用）' })),
    ...state.awaitedSkills.map(({ id, name }) => ({ id, name, off: '（本机未安装）' })),
  ].filter(({ id, off }) => !off || skillIds?.includes(id))
  // `nameOption` shuts translation out of the whole option, so the remark behind a skill's name
  // goes through `say` first and the name itself stays as it is.
  return html`
    <div class="pair">
      ${select('modelConfigId', '— 选择模型 —', models, modelConfigId)}
      <select name="pluginId" aria-label="${say('插件')}">${wfPluginOpts(pluginId)}</select>
    </div>
    <label class="step-line">
      <span>技能：</span>
      ${
        skills.length > 0
          ? html`
            <select name="skillIds" multiple size="2">
              ${skills.map(({ id, name, off }) => nameOption(id, name + say(off), skillIds?.includes(id)))}
            </select>`
          : html`<span class="hint">暂无技能</span>`
      }
    </label>`
}

/**
 * The first option has an empty value and stands for no choice, and its text names the control as
 * well. A stored id that is missing from `choices` gets a selected option of its own from
 * `goneOption`; otherwise the select would fall back to the empty one and lose the id.
 */
const select = (field: string, nothing: string, choices: { id: string; name: string }[], chosen = ''): Markup => html`
  <select name="${field}" aria-label="${say(nothing)}">
    <option value="">${nothing}</option>
    ${choices.map(({ id, name }) => nameOption(id, name, id === chosen))}
    ${goneOption(choices, chosen)}
  </select>`

/** What is stored shows, also when there is no such entry any more. */
const goneOption = (choices: readonly { id: string }[], chosen: string, label = deleted()) =>
  chosen && !choices.some(({ id }) => id === chosen) && nameOption(chosen, label, true)

/** The external resources that a manual step can be bound to. */
function wfPluginOpts(chosen = ''): Markup {
  const groups = externalGroups(['🌐 HTTP 服务', '🖥️ 本地软件', '🔌 MCP 插件'])
  // The groups are joined for the test of a missing entry, as the chosen id may stand in any one
  // of them.
  const all = groups.flatMap(({ options }) => options)
  // Without `state.external` a missing id proves nothing about the resource, so its option then
  // says that the binding is kept instead of calling it deleted.
  return html`
    <option value="">— 不绑定 —</option>
    ${groups.map(
      ({ title, options }) => html`
        <optgroup label="${say(title!)}">
          ${options.map(({ id, name }) => nameOption(id, name, id === chosen))}
        </optgroup>`,
    )}
    ${goneOption(all, chosen, state.external ? deleted() : say('保留原有绑定'))}`
}

/**
 * The card carries the workflow's id and its buttons carry the action, so a press is understood
 * from both together. The arrow goes before each step but the first: two steps read `1. 甲 → 2. 乙`.
 */
export const workflowRows = (): Markup => html`
  <p class="hint">已创建的多 Agent 编排（点击“编辑”修改步骤顺序 / 记忆，点“删除”移除）</p>
  ${state.workflows.length === 0 && html`<div class="empty">尚未创建多Agent编排</div>`}
  ${state.workflows.map(
    workflow => html`
      <div class="card with-actions" ${actsOn(workflow.id, workflow.name)}>
        <div class="card-title">
          <span class="clamp" translate="no" title="${workflow.name}">${workflow.icon || '🔀'}&nbsp;${workflow.name}</span>
          <span class="tag">${numbered('task.steps', workflow.steps.length)}</span>
        </div>
        <p class="card-text clamp">${workflow.steps.map((step, index) => [index > 0 && ' → ', workflowStepLabel(step, index)])}</p>
        <p class="hint clamp">${memoryLine(workflow)}</p>
        <div class="row">
          <button type="button" class="btn small" data-do="edit">编辑</button>
          <button type="button" class="btn small danger" data-do="remove">删除</button>
        </div>
      </div>`,
  )}`

function memoryLine({ memoryText, memoryFile, description }: WorkflowSummary): Markup {
  // Missing parts are filtered out before the wide space is put between them, so a workflow with a
  // file and no text doesn't begin with a space. With neither, the line reads `记忆：无`.
  const parts = [memoryText && html`📝 有记忆说明`, memoryFile && html`📄 ${verbatim(memoryFile.name)}`].filter(Boolean)
  return html`记忆：${parts.length > 0 ? parts.flatMap((part, index) => [index > 0 && '\u3000', part]) : '无'}${
    description && html`｜${verbatim(description)}`
  }`
}

/**
 * `index` counts from 0, so the first step reads `1. `. The agent is looked up by id on each
 * drawing: a renamed one shows its present name, and an id without an agent gives `1. （Agent
 * 已删除）`.
 */
function workflowStepLabel(step: WorkflowStep, index: number): Markup {
  const number = `${index + 1}. `
  if (step.type === 'agent') {
    const agent = state.agents.find(({ id }) => id === step.agentId)
    return html`${number}${agent ? verbatim(agent.name) : '（Agent 已删除）'}`
  }
  const { external } = state
  // The bound resource is named just when the external resources are there and the step has a
  // binding; otherwise the label ends after the type.
  const resource = external && step.pluginId && externalLabel(external, step.pluginId)
  return html`${number}${step.stepName ? verbatim(step.stepName) : '手动组合'}（手动组合）${
    resource && html`｜${verbatim(resource)}`
  }`
}
