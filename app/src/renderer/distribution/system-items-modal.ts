/** Every system skill, agent and team. Those that the user has made can be named and described anew. */
import type { SkillView } from '../../shared/skills'
import { AGENT_NAMING } from '../agents/agents-modal/promote'
import {
  API,
  actsOn,
  html,
  type Markup,
  modalShell,
  onPress,
  openModal,
  openNamingDialog,
  state,
  toast,
  verbatim,
} from '../common'
import { setSkills } from '../skills/skills-modal/list'
import { promoteSkill } from '../skills/skills-modal/promote'
import { refreshTeams } from '../teams/lists'
import { TEAM_NAMING } from '../teams/promote'

/**
 * Lists the system skills, agents and teams in one dialog and opens a naming dialog for those that
 * may be changed. Row is the shape that section draws for all three: agents and teams fit it as
 * they are, while skills are mapped because their name serves as the id. A card carries its id and
 * its button an action, and onPress leads from there to the matching edit function, which looks
 * the item up in the state again. Fresh lists are requested before the dialog opens.
 */
interface Row {
  id: string
  name: string
  description?: string
  tag?: string
}

/**
 * Both the label on the card and the mark by which section leaves out the edit button, so the two
 * can't drift apart.
 */
const BUILT_IN = '内置'

const section = (title: string, action: string, rows: Row[], whenEmpty: string): Markup => html`
  <section class="section">
    <h3>${title}（${rows.length}）</h3>
    <div class="list">
      ${rows.length === 0 && html`<p class="empty">${whenEmpty}</p>`}
      ${rows.map(
        ({ id, name, description, tag }) => html`
          <div class="card with-actions" ${actsOn(id, name)}>
            <p class="card-title">${verbatim(name)} ${tag && html`<span class="tag">${tag}</span>`}</p>
            <p class="card-text clamp">${verbatim(description ?? '')}</p>
            <div class="row">${tag !== BUILT_IN && html`<button type="button" class="btn small" data-do="${action}">修改名称/描述</button>`}</div>
          </div>`,
      )}
    </div>
  </section>`

export async function openSystemManagementModal(instead?: HTMLElement): Promise<void> {
  // The three requests run side by side. If the skills or agents can't be read, the dialog still
  // opens with the list that the state already has.
  const [skills, agents] = await Promise.all([API.skillList(), API.agentList(), refreshTeams()])
  if (skills.ok) setSkills(skills.value)
  if (agents.ok) state.agents = agents.value
  // Being protected is enough here, whatever the source, so built-in skills are listed along with
  // the user's own.
  const skillRows = state.skills
    .filter(skill => skill.protected)
    .map(({ name, description, source }) => ({
      id: name,
      name,
      description,
      tag: source === 'system' ? BUILT_IN : '自定义',
    }))
  const body = html`
    <p class="hint">集中查看本软件内的<b>系统技能 / 系统Agent / 系统团队</b>。<b>内置</b>系统技能随软件更新（只读）；<b>自定义</b>系统项可修改名称与描述。</p>
    ${section(__i18n.t('items.skills'), 'skill', skillRows, '暂无系统技能')}
    ${section(
      __i18n.t('items.agents'),
      'agent',
      state.agents.filter(({ system }) => system),
      '暂无系统Agent',
    )}
    ${section(
      '系统多Agent团队',
      'team',
      state.teams.filter(({ system }) => system),
      '暂无系统多Agent团队',
    )}`
  const foot = html`<button type="button" class="btn" data-close>关闭</button>`
  // The requests take time. If the dialog that was to be replaced has been closed meanwhile, the
  // user has moved on and nothing may pop up.
  if (instead && !instead.isConnected) return
  const mask = openModal(modalShell('⭐ 系统项管理', body, foot), {
    lg: true,
    instead,
    // The mask is read only when this is called, and by then the constant has its value. It is
    // passed as the dialog to replace.
    onReturn: () => openSystemManagementModal(mask),
  })
  onPress(mask, { skill: openSysSkillEditModal, agent: openSysAgentEditModal, team: openSysTeamEditModal })
}

const EDITING = { button: '保存', news: '✅ 已保存' }

/**
 * Skills are found by name, so the id on the card is the name that was current when the list was
 * drawn.
 */
function openSysSkillEditModal(name: string): unknown {
  const skill = state.skills.find(other => other.name === name)
  if (!skill) return toast('技能不存在', 'error')
  return openNamingDialog<SkillView[]>({
    ...EDITING,
    title: '修改系统技能',
    items: [skill],
    labels: { name: '技能名称（小写字母/数字/连字符）', description: '技能描述', unnamed: '请输入技能名称' },
    // The old name tells which skill is meant, and newName is what the user has typed.
    save: ({ newName, newDescription }) => promoteSkill({ name, newName, newDescription }),
    onSaved: setSkills,
  })
}

function openSysAgentEditModal(id: string): unknown {
  const agent = state.agents.find(other => other.id === id)
  if (!agent) return toast('Agent 不存在', 'error')
  // The order of the spreads matters: the title and items that follow win over any that
  // AGENT_NAMING brings along.
  return openNamingDialog({ ...EDITING, ...AGENT_NAMING, title: '修改系统Agent', items: [agent] })
}

function openSysTeamEditModal(id: string): unknown {
  const team = state.teams.find(other => other.id === id)
  if (!team) return toast('团队不存在', 'error')
  return openNamingDialog({ ...EDITING, ...TEAM_NAMING, title: '修改系统多Agent团队', items: [team] })
}
