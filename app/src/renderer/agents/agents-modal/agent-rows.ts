/** The agents that there are, as the dialog lists them. */
import { type AgentRecord, NO_PROGRAM, nameOfAbsentTool } from '../../../shared/agents'
import { mediaLabel } from '../../../shared/connections/media'
import {
  actsOn,
  awaitedSkill,
  bracketed,
  displayModelName,
  html,
  listed,
  type Markup,
  modelOf,
  numbered,
  say,
  state,
  verbatim,
} from '../../common'
import type { Choices } from './choices'
import { externalLabel, whyAbsent } from './external'

/**
 * A created agent's row adds a count when there are more names than this; a system agent's row
 * just stops here.
 */
const MOST_SKILLS = 3

/**
 * Choices is needed for the names of tools and triple stores alone; models, skills and external
 * entries come from state. An agent shows up here or in systemAgents, by its system flag, so no
 * agent is in both.
 */
export function createdAgents(choices: Choices): Markup {
  const agents = state.agents.filter(({ system }) => !system)
  return html`
    <p class="hint">已创建的 Agent（点击“编辑”可修改、点“删除”移除；“⭐ 系统Agent”里设置的系统 Agent 不在此列）</p>
    ${agents.length === 0 && html`<div class="empty">尚未创建 Agent</div>`}
    ${agents.map(agent =>
      row(
        agent,
        '🤖',
        createdDetails(agent, choices),
        html`
          <button type="button" class="btn small" data-do="edit">编辑</button>
          <button type="button" class="btn small" data-do="export" title="${__i18n.t('agents.export.title')}">导出</button>
          <button type="button" class="btn small danger" data-do="remove">删除</button>`,
      ),
    )}`
}

export function systemAgents(): Markup {
  const agents = state.agents.filter(({ system }) => system)
  return html`
    <p class="hint">系统 Agent（不可删除、只能更新；含从他人封装包导入的第三方 Agent）</p>
    ${agents.length === 0 && html`<div class="empty">暂无系统 Agent（可在「创建Agent」里点 ⭐ 自定义系统Agent 设置）</div>`}
    ${agents.map(agent =>
      row(
        agent,
        '⭐',
        systemDetails(agent),
        html`<button type="button" class="btn small" data-do="edit">编辑</button>`,
      ),
    )}`
}

/**
 * The buttons hold just a data-do, so the card has to say through actsOn which agent they are
 * meant for. An empty icon falls back to the default one.
 */
const row = (agent: AgentRecord, defaultIcon: string, details: Markup, buttons: Markup): Markup => html`
  <div class="card with-actions" ${actsOn(agent.id, agent.name)}>
    <div class="card-title">
      <span class="clamp" translate="no" title="${agent.name}">${agent.icon || defaultIcon}&nbsp;${agent.name}</span>
      ${agent.system && html`<span class="tag">系统Agent</span>`}
    </div>
    <p class="card-text clamp">${details}</p>
    ${agent.description && html`<p class="hint clamp" translate="no">${agent.description}</p>`}
    <div class="row">${buttons}</div>
  </div>`

/**
 * With five skill names, three are shown and the count text is given 5, the total, not the 2 left
 * out. Tools and triple stores get a part only if some are bound, while skills and plug-ins say 无
 * when there are none.
 */
function createdDetails(agent: AgentRecord, choices: Choices): Markup {
  const skills = skillNames(agent)
  const { toolIds, tvKbIds } = agent
  return html`
    ${modelPart(agent)}｜技能：${skills.length > 0 ? verbatim(listed(skills.slice(0, MOST_SKILLS))) : '无'}${
      skills.length > MOST_SKILLS && numbered('agents.skills.more', skills.length)
    }｜插件：${resources(agent)}${
      toolIds.length > 0 && html`｜工具：${bound(toolIds, choices.isComplete('tools') && choices.tools, absentTool)}`
    }${
      tvKbIds.length > 0 &&
      html`｜三元组库：${bound(tvKbIds, choices.isComplete('tavrin') && choices.tavrin.kbs, id => id)}`
    }`
}

const systemDetails = (agent: AgentRecord): Markup => {
  const skills = skillNames(agent).slice(0, MOST_SKILLS)
  const model = modelOf(agent.modelConfigId)
  return html`模型：${model ? verbatim(model.name) : '未指定'}｜技能：${skills.length > 0 ? verbatim(listed(skills)) : '无'}`
}

/**
 * A kind other than chat is looked up among the media models first. If it isn't found there, for
 * example while that list is late, the id is tried among the chat models, and 未指定 is the last
 * resort.
 */
function modelPart({ modelKind, modelConfigId }: AgentRecord): Markup {
  const media = modelKind !== 'chat' && state.videoModels.configs.find(({ id }) => id === modelConfigId)
  if (media) return html`${mediaLabel(modelKind)} ${verbatim(media.name + bracketed(media.model))}`
  const model = modelOf(modelConfigId)
  return html`模型：${model ? verbatim(displayModelName(model)) : '未指定'}`
}

/**
 * Names come in the order of skillIds. An id that is neither installed nor awaited gives no entry,
 * so the counts in the rows are of names found, not of ids bound.
 */
const skillNames = ({ skillIds }: AgentRecord): string[] =>
  skillIds.flatMap(id => {
    const skill = state.skills.find(other => other.id === id)
    // The marks go through say because the rows wrap the finished text in verbatim, which keeps it
    // from being translated later.
    if (skill) return skill.name + (skill.enabled ? '' : say('（已停用）'))
    const awaited = awaitedSkill(id)
    return awaited ? awaited.name + say('（本机未安装）') : []
  })

function resources({ pluginIds, pluginId, pluginPath }: AgentRecord): Markup {
  // The single pluginId counts only if pluginIds is empty, and filter drops it when it is blank.
  // The path is looked at only when both give nothing.
  const ids = pluginIds.length > 0 ? pluginIds : [pluginId].filter(Boolean)
  if (ids.length === 0) return pluginPath && pluginPath !== NO_PROGRAM ? verbatim(pluginPath) : html`无`
  const { external } = state
  return external
    ? verbatim(listed(ids.map(id => externalLabel(external, id))))
    : html`${numbered('agents.bound', ids.length)}`
}

/**
 * For a deleted tool the name is empty and the mark stands alone; a tool known by name reads like
 * 查库存（本机未安装）.
 */
const absentTool = (id: string): string => nameOfAbsentTool(id) + say(whyAbsent(id))

/** Without the list that names them, only their number is known. */
function bound(
  ids: readonly string[],
  entries: readonly { id: string; name: string }[] | false,
  unknown: (id: string) => string,
): Markup {
  // False means that the list isn't complete. A complete but empty list is an array and goes on,
  // so its ids reach unknown instead of being counted.
  if (!entries) return html`${numbered('agents.bound', ids.length)}`
  const names = new Map(entries.map(({ id, name }) => [id, name]))
  return verbatim(listed(ids.map(id => names.get(id) ?? unknown(id))))
}
