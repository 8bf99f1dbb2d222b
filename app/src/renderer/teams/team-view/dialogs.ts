/** The dialogs above a team's chat: another member, a shorter chat, and the team at a glance. */
import type { FormOf } from '../../../shared/form'
import type { MemberInput, TeamDetail } from '../../../shared/teams'
import {
  $,
  API,
  closeModal,
  confirmBox,
  displayModelName,
  html,
  listed,
  type Markup,
  modalShell,
  modelOf,
  nameOption,
  numbered,
  onSubmit,
  openModal,
  pressed,
  state,
  titled,
  toast,
  verbatim,
} from '../../common'
import { clippedName } from '../clipped-name'
import { md2html } from '../group-chat'
import { refreshTeam } from './header'
import { reloadMessages } from './messages'

const CLOSE = html`<button type="button" class="btn" data-close>关闭</button>`

export async function openAddMemberModal(teamId: string): Promise<void> {
  const agents = await API.agentList()
  // Agents may have been created since the list was last read. If reading fails, the list already
  // held serves.
  if (agents.ok) state.agents = agents.value
  // The user may have closed this chat or opened another during the request, and the dialog would
  // then stand above the wrong team.
  if (teamId !== state.teamViewId) return
  const members = state.teamViewTeam?.members ?? []
  // An agent can be offered once per team: with agents a, b and c and members made from a and b, c
  // is left.
  const candidates = state.agents.filter(({ id }) => !members.some(({ agentId }) => agentId === id))
  const body = html`
    <form id="add-member" class="stack">
      <label class="field">
        <span>${titled('选择主业务Agent（在【Agent 项】已创建的 Agent 中选择）')}</span>
        <select name="agentId">
          <option value="">${candidates.length > 0 ? '— 选择主业务Agent —' : '⚠️ 没有可添加的 Agent（都已在群里，或尚未创建）'}</option>
          ${candidates.map(({ id, name }) => nameOption(id, name))}
        </select>
      </label>
      <label class="field"><span>角色职责</span><input name="duty" data-i18n-ph="team.duty.ph"></label>
      <label class="field"><span>主要任务</span><textarea name="tasks" rows="2" data-i18n-ph="team.tasks.ph"></textarea></label>
    </form>`
  // The button stands outside the form, so its `form` attribute must match the form's id, or it
  // would submit nothing.
  const foot = html`
    <button type="button" class="btn" data-close>取消</button>
    <button class="btn main" form="add-member">保存</button>`
  const mask = openModal(modalShell('＋ 添加主业务Agent', body, foot))
  const form = $<HTMLFormElement>('form', mask)
  onSubmit(form, async () => {
    // Reads the field at the time of saving. The names must be those in the form above, as a
    // missing field would come out as the text "null".
    const typed = (name: string) => String(new FormData(form).get(name)).trim()
    const member: FormOf<MemberInput, 'id'> = {
      agentId: typed('agentId'),
      duty: typed('duty'),
      tasks: typed('tasks'),
    }
    // Empty fields are sent as well. The answer says what is missing, and the dialog stays open
    // with everything typed until a member was really added.
    const answer = await API.teamAddMember({ teamId, ...member })
    if (!answer.ok) return toast(answer.error.message, 'error')
    toast('已添加', 'success')
    closeModal(mask)
    // Reads the team again, since the answer isn't used to draw the new member.
    await refreshTeam(teamId)
  })
}

/**
 * Counts the messages the page holds, which is the whole history and not just the part that is
 * drawn.
 */
export function openTeamLogCleanModal(teamId: string): void {
  const body = html`
    <div class="stack">
      <p>${numbered('team.clean.count', state.teamMsgs[teamId]?.length ?? 0)}</p>
      <p class="hint">清理只删「群里的聊天消息」，以下都不受影响：群成员与分工、项目经理角色规则与永久记忆、右侧任务清单、已生成的文件与结果。</p>
      <p class="hint">单条删除：把鼠标移到任意一条消息上，点它右上角的 🗑 即可只删那一条。</p>
      <section class="section">
        <h3>${titled('按条数保留（适合记录太多、界面变慢时）')}</h3>
        <div class="row">${[100, 300, 600].map(
          keep =>
            html`<button type="button" class="btn" data-do="keep" data-id="${keep}">${numbered('team.keep', keep)}</button>`,
        )}</div>
      </section>
      <section class="section">
        <h3>${titled('全部清空（群里只剩一个空白聊天，任务清单保留）')}</h3>
        <div class="row"><button type="button" class="btn danger" data-do="keep" data-id="0">🧹 全部清空聊天记录</button></div>
      </section>
    </div>`
  const mask = openModal(modalShell('🧹 清理本群聊天记录', body, CLOSE))
  // The buttons carry the number of messages to keep as their id, and 0 stands for clearing the
  // chat.
  mask.addEventListener('click', event => {
    const { action, id } = pressed(event)
    if (action === 'keep') void keepMessages(mask, teamId, Number(id))
  })
}

/**
 * The dialog closes after success alone. When the user says no or the request fails, it stays for
 * another choice.
 */
async function keepMessages(mask: HTMLElement, teamId: string, keep: number): Promise<void> {
  // Zero is falsy, so the same test picks the question, the request and the notice: 300 trims the
  // chat to its newest 300 messages, 0 clears it.
  const question = keep
    ? numbered('team.keep.question', keep)
    : '确定清空本群全部聊天记录？删除后不可恢复（群成员、任务清单、已生成文件都保留）。'
  if (!(await confirmBox(question))) return
  const answer = await (keep ? API.teamTrimLog({ teamId, keep }) : API.teamClearLog({ teamId }))
  if (!answer.ok) return toast(answer.error.message, 'error', 5000)
  // What the page holds is out of date now, and so is the number of messages it draws. Both are
  // set anew before the dialog goes.
  await reloadMessages(teamId)
  closeModal(mask)
  toast(keep ? numbered('team.keep.done', keep) : '已清空本群聊天记录（群成员与任务清单保留）', 'success', 5000)
}

export async function showTeamInfo(teamId: string): Promise<void> {
  // Asks for the team instead of using the one on display, so rules and memory are as they stand
  // now.
  const answer = await API.teamGet(teamId)
  // Checked before the error too: a chat that was left reports nothing more.
  if (teamId !== state.teamViewId) return
  if (!answer.ok) return toast(answer.error.message, 'error')
  const title = html`📋 群「${clippedName(answer.value.name)}」成员与规则`
  openModal(modalShell(title, infoOf(answer.value), CLOSE), { lg: true })
}

function infoOf({ pm, memory, members, policy, busTools }: TeamDetail): Markup {
  // Without a display name the id of the configuration is shown, and without that a dash.
  const model = displayModelName(modelOf(pm.modelConfigId)) || pm.modelConfigId || '—'
  // Two rules a and b become "1. a" and "2. b" on lines of their own, which Markdown turns into a
  // numbered list. No rules give an empty text, and so the hint.
  const memoryLines = memory.map((item, index) => `${index + 1}. ${item}`).join('\n')
  const textOr = (text: string, hint: string) =>
    text ? html`<p class="notice team-text" translate="no">${md2html(text)}</p>` : html`<p class="hint">${hint}</p>`
  // Inspection that is off wins over `inspectOnStep`, which just chooses between the two ways of
  // inspecting.
  const inspect = policy.inspect ? (policy.inspectOnStep ? 'team.inspect.step' : 'team.inspect.time') : 'team.off'
  // These fill the places of the `team.policy` text by position, so their order must match it.
  const settings = [
    policy.maxParallel,
    __i18n.t(inspect),
    policy.maxRevisions,
    __i18n.t(policy.kbEnabled ? 'team.on' : 'team.off'),
  ]
  return html`
    <div class="stack">
      <p class="path">👑 项目经理：${verbatim(pm.name)}（模型 ${verbatim(model)}）</p>
      <section class="section">
        <h3>角色规则</h3>
        ${textOr(pm.roleRules, '未填写角色规则（使用默认准则：省 token / 效率 / 质量 + 永久记忆）')}
      </section>
      <section class="section">
        <h3>${titled('🧠 永久记忆（省 token / 效率 / 质量 三方面要求与好做法）')}</h3>
        ${textOr(memoryLines, '暂无永久记忆（随任务执行自动沉淀）')}
      </section>
      <section class="section">
        <h3>${numbered('team.members', members.length)}</h3>
        <ul class="list">${members.map(
          ({ name, agentName, duty, tasks }) => html`
            <li class="card">
              <div class="card-title">👥 ${verbatim(name || agentName)}</div>
              <p class="card-text">职责：${verbatim(duty)}</p>
              <p class="card-text">主要任务：${verbatim(tasks)}</p>
            </li>`,
        )}</ul>
      </section>
      <p>${numbered('team.policy', ...settings)}</p>
      <p class="hint">🛰️ 消息总线（MCP 风格）：${listed(busTools.map(({ name }) => name))}｜群消息统一经此总线，Agent 之间不直接互通。</p>
    </div>`
}
