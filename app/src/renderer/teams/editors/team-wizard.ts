/** A team from scratch, or all of one that is there. */

import type { FormOf } from '../../../shared/form'
import type { PmInput, TeamDetail, TeamInput } from '../../../shared/teams'
import type { Choices } from '../../agents/agents-modal/choices'
import {
  $,
  API,
  closeDialogs,
  closeModal,
  field,
  html,
  type Markup,
  modalShell,
  modelOf,
  openModal,
  say,
  state,
  titled,
  toast,
  verbatim,
  whileBusy,
} from '../../common'
import { clippedName } from '../clipped-name'
import { refreshTeams } from '../lists'
import { openTeamView } from '../team-view'
import { modelSelect, NO_MODEL_YET, skillBoxes, textBox, textInput, typedIn } from './fields'
import { rulesFileRow, wireRules } from './files'
import { memberRows, problemOfMembers, wireMembers } from './member-rows'
import { policyFields, typedPolicy } from './policy-fields'

const RULES_EXAMPLE =
  '例如：你是本项目的项目经理，负责把用户任务拆解为子任务并派发给合适的主业务Agent，全程巡检方向是否正确，最终统一复核交付并如实汇报，不夸大成果……'

/**
 * Where modelOf finds nothing for the stored model id, or the team is new, the active model is
 * preselected. The member rows are empty in this markup and are added once it is on the page.
 */
const body = (team: TeamDetail | undefined, skills: Markup) => html`
  <div class="first-step">${field('1️⃣ 多Agent群团队名称', textInput('name', team?.name, '例如：招标文件编制项目群'))}</div>
  <section class="section">
    <h3>${titled('👑 2️⃣ 项目经理 Agent（群主：派发任务 / 过程巡检 / 最终复核）')}</h3>
    ${field('项目经理 Agent 名称', textInput('pmName', team?.pm.name ?? say('项目经理Agent'), '例如：项目经理Agent'))}
    ${field('模型选择（项目经理拆解/巡检/复核均使用该模型）', modelSelect(modelOf(team?.pm.modelConfigId)?.id ?? state.models.activeId, NO_MODEL_YET))}
    ${skills}
    ${field('角色定义规则（可直接填写，或上传 MD 格式的角色规则附件）', textBox('roleRules', 4, team?.pm.roleRules, RULES_EXAMPLE))}
    <div class="field">
      ${rulesFileRow(team?.pm.roleRulesFile?.name, '未选择（.md / .markdown / .txt）', '选择 MD 文件')}
      <span class="hint">上传 MD 附件后，其内容会作为项目经理的角色规则保存；保存前仍可在上方文本框内直接修改。</span>
    </div>
  </section>
  <section class="section">
    <h3>${titled('👥 3️⃣ 主业务 Agent（成员：来自【Agent 项】已创建的 Agent，接收任务/上报进度/提交成果）')}</h3>
    <p class="hint">点击【＋ 添加主业务Agent】后，从下拉选择已创建的主业务角色 Agent，再填写其角色职责与主要任务。可添加多个。</p>
    ${memberRows()}
  </section>
  <section class="section">
    <h3>${titled('⚙️ 4️⃣ 高级选项（可后改）')}</h3>
    ${policyFields(team?.policy)}
  </section>`

const foot = html`
  <button type="button" class="btn" data-close>取消</button>
  <p class="hint grow wizard-next">💡 保存后会自动进入该群的群聊界面；在群里给项目经理派发任务即可开始。</p>
  <button type="button" class="btn main save">💾 整体保存并创建该多Agent群团队</button>`

/**
 * With a teamId the stored team is loaded and edited, without one the same form creates a team. A
 * failed load ends here, before a dialog is opened.
 */
export async function openTeamCreateModal(teamId: string | undefined, choices: Choices): Promise<void> {
  const stored = teamId ? await API.teamGet(teamId) : undefined
  if (stored && !stored.ok) return toast(stored.error.message, 'error')
  const team = stored?.value
  const skills = skillBoxes(choices, team?.pm.skillIds, '技能选择（勾选已安装可用技能，项目经理调用时可使用）')
  const title = team ? html`编辑多Agent群团队「${clippedName(team.name)}」` : '创建多Agent群团队'
  const mask = openModal(modalShell(title, body(team, skills.markup), foot), { lg: true })
  const skillIds = skills.wire(mask)
  // A new team starts with no rows, so the user has to add at least one member before
  // problemOfMembers lets the save through.
  const members = wireMembers(mask, team?.members ?? [])
  const rules = wireRules(mask, {
    title: '选择角色规则文件（必须 MD 格式）',
    filter: 'Markdown 文件',
    onRead: name => toast(html`已读取角色规则：${verbatim(name)}`, 'success'),
  })

  // Runs at each press and collects the whole form again, so entries corrected after a refusal are
  // taken up.
  const save = async () => {
    // An undefined id marks a new team. In the policy, as in pm, the typed values are spread last
    // and win over the stored ones, while stored keys without a control in this form survive.
    // Turning the order round would undo the user's edits.
    const input = {
      id: team?.id,
      name: typedIn(mask, 'name'),
      // The stored one first: its external resources have no controls here.
      pm: { ...team?.pm, ...typedPm(mask), skillIds: skillIds(), ...rules() },
      members: members(),
      policy: { ...team?.policy, ...typedPolicy(mask) },
    } satisfies FormOf<TeamInput, 'description' | 'origin' | 'memory'>
    // Shows one problem at a time, in the order of the form: team name, project manager, members.
    // The ?? goes on to the members only when problemOfPm answers undefined.
    const problem = input.name ? (problemOfPm(input.pm) ?? problemOfMembers(input.members)) : '请填写多Agent群团队名称'
    if (problem) return toast(problem, 'error')
    const answer = await API.teamSave(input)
    // Returning here keeps the dialog open with what was typed. Only a stored team leads on to its
    // chat.
    if (!answer.ok) return toast(answer.error.message, 'error', 5000)
    await enterSavedTeam(mask, answer.value.id, team ? '群已更新' : '多Agent群团队创建成功')
  }
  const button = $<HTMLButtonElement>('.save', mask)
  button.addEventListener('click', () => whileBusy(button, save))
}

/**
 * Shared with the preset wizard, whose form uses the same two input names. It reads whatever form
 * is inside mask, so both forms must keep pmName and modelConfigId.
 */
export const typedPm = (mask: HTMLElement) => ({
  name: typedIn(mask, 'pmName'),
  modelConfigId: typedIn(mask, 'modelConfigId'),
})

/**
 * Undefined means no problem. The name is checked first, so with both missing the message is about
 * the name.
 */
export function problemOfPm({ name, modelConfigId }: PmInput): string | undefined {
  if (!name) return '请填写项目经理 Agent 名称'
  return modelConfigId ? undefined : '请为项目经理 Agent 选择模型'
}

/**
 * Called after the service has stored the team, which is why the success message comes before the
 * remaining steps. The list is refreshed before the chat opens, so that a team just created is
 * already in it. The dialogs are closed first as well, since the chat covers the window and takes
 * the keyboard. Each awaited step must finish before the next begins.
 */
export async function enterSavedTeam(mask: HTMLElement, teamId: string, news: string): Promise<void> {
  toast(news, 'success')
  await refreshTeams()
  closeModal(mask)
  closeDialogs()
  await openTeamView(teamId)
}
