/** A management group: its manager, its teams, its robot and its channel. */
import type { FormOf } from '../../../shared/form'
import type { PmInput } from '../../../shared/teams'
import type { BridgeChannel } from '../../../shared/teams/chat-bridge'
import type { ManagerDetail, ManagerInput } from '../../../shared/teams/managers'
import {
  $,
  $$,
  API,
  closeModal,
  field,
  html,
  type Markup,
  modalShell,
  openModal,
  say,
  state,
  titled,
  toast,
  whileBusy,
} from '../../common'
import { clippedName } from '../clipped-name'
import { readLists } from '../lists'
import { bridgeSection, channelOf, wireBridgeSection } from './bridge-form'
import { modelSelect, resourceBoxes, skillBoxes, textBox, textInput, typedIn } from './fields'
import { memoryButton, wireMemory } from './files'
import { robotField, wireRobot } from './robot'

const RULES_EXAMPLE =
  '例如：你是总协调管理者，负责把总体目标拆解派发给各多Agent群项目经理，收集进展与结果，协调跨群主业务Agent冲突……'

const NO_RESOURCES = '还没有配置外部资源。请先到「其他接口」里登记本地软件 / HTTP 服务 / MCP 插件。'

/**
 * The checkboxes carry neither name nor team id. The save tells them apart by position alone, so
 * there must be exactly one input per team, in the order of state.teams, and no other input inside
 * .managed. For a new group nothing is ticked, as group is undefined.
 */
const teamBoxes = (group: ManagerDetail | undefined) => html`
  <div class="binding">
    <span id="label-teams">${titled('选择要管理的多Agent群项目经理（可多选，增/减勾选即可）')}</span>
    <div class="options managed" role="group" aria-labelledby="label-teams">
      ${state.teams.length === 0 && html`<p class="hint">尚无多Agent群（请先创建多Agent群团队）</p>`}
      ${state.teams.map(
        ({ id, name, pmName }) => html`
          <label class="check">
            <input type="checkbox" ${group?.pmTeams.some(({ teamId }) => teamId === id) && 'checked'}>
            <span>${clippedName(name)}（项目经理：${clippedName(pmName)}）</span>
          </label>`,
      )}
    </div>
  </div>`

/**
 * The names given to the inputs here are the keys by which save reads them back through typedIn,
 * so a rename has to happen in both places.
 */
const body = (
  group: ManagerDetail | undefined,
  skills: Markup,
  resources: Markup,
  channel: BridgeChannel | undefined,
) => html`
  ${field('管理群名称', textInput('name', group?.name, '例如：视频制作总协调群'))}
  ${field('管理者 Agent 名称', textInput('managerName', group?.manager.name ?? say('管理者Agent'), '例如：管理者Agent'))}
  ${field('大模型选择', modelSelect(group?.manager.modelConfigId))}
  ${skills}
  ${resources}
  ${field('角色与职能（管理者负责总体目标拆解派发、协调各项目经理、收集进展与冲突）', textBox('roleRules', 3, group?.manager.roleRules, RULES_EXAMPLE))}
  ${field('记忆（可编辑补充，每行一条；也可上传 MD/DOCX/DOC）', textBox('memory', 3, group?.memory.join('\n'), '每行一条记忆规则…'))}
  <div class="row">${memoryButton()}</div>
  ${teamBoxes(group)}
  ${robotField('📣 通知渠道（可选：把管理者过程与最终结果推送到手机企业微信/飞书）', group?.notify)}
  ${bridgeSection('📱 手机消息接入（可选：从手机企业微信/飞书给本管理者发总目标，双向）', channel)}`

/**
 * Serves both cases: without managerId nothing stored is loaded and the form starts blank, with it
 * the form is filled from the stored group.
 */
export async function openManagerCreateModal(managerId?: string): Promise<void> {
  // The three loads don't depend on each other, so they run side by side. For a new group the last
  // two are plain undefined, which Promise.all passes through.
  const [choices, stored, channel] = await Promise.all([
    readLists(),
    managerId ? API.managerGet(managerId) : undefined,
    managerId ? channelOf({ targetType: 'manager', targetId: managerId }) : undefined,
  ])
  // An undefined stored means a new group and is no error; only an answer that failed ends the
  // opening, before any dialog is shown.
  if (stored && !stored.ok) return toast(stored.error.message, 'error')
  const group = stored?.value
  // A copy of the teams as they are when the boxes are drawn. There is no await between here and
  // openModal, so both follow the same list; reading state.teams at save time instead could pair a
  // box with another team if the list had changed meanwhile.
  const offered = state.teams.map(({ id, name, pmName }) => ({ teamId: id, teamName: name, pmName }))
  const skills = skillBoxes(choices, group?.manager.skillIds)
  const resources = resourceBoxes(choices, group?.manager, NO_RESOURCES)
  const title = group ? html`编辑项目经理Agent管理群「${clippedName(group.name)}」` : '🕹️ 创建项目经理Agent管理群'
  const foot = html`
    <button type="button" class="btn" data-close>取消</button>
    <button type="button" class="btn main save">${group ? '保存修改' : '保存创建'}</button>`
  const mask = openModal(modalShell(title, body(group, skills.markup, resources.markup, channel), foot), { lg: true })
  // The wiring looks its elements up inside mask, so it has to come after openModal. Each call
  // gives back a function that save uses to read the current entries.
  const skillIds = skills.wire(mask)
  const plugins = resources.wire(mask)
  const memory = wireMemory(mask)
  const robot = wireRobot(mask)
  const saveChannel = wireBridgeSection(mask, channel)

  /** Known from the first save on: after a refused channel, the next must not make a second group. */
  let id = managerId
  // Everything is read from the page anew at each press, so a retry after a failure sends what has
  // been corrected since.
  const save = async () => {
    // The index in this list is the index in offered. With three teams and the first and third
    // ticked, the filter below keeps offered[0] and offered[2].
    const boxes = $$<HTMLInputElement>('.managed input', mask)
    const input: FormOf<ManagerInput> = {
      id,
      name: typedIn(mask, 'name'),
      notify: robot(),
      manager: {
        name: typedIn(mask, 'managerName'),
        modelConfigId: typedIn(mask, 'modelConfigId'),
        skillIds: skillIds(),
        roleRules: typedIn(mask, 'roleRules'),
        ...plugins(),
        pluginPath: '无',
        memory: memory(),
      } satisfies FormOf<PmInput & { memory: string }, 'roleRulesFile'>,
      pmTeams: offered.filter((_, index) => boxes[index]!.checked),
    }
    // The group goes first because the channel is bound to a target id, and a new group has none
    // until this answer brings it.
    const saved = await API.managerSave(input)
    if (!saved.ok) return toast(saved.error.message, 'error', 5000)
    id = saved.value.id
    // A false answer keeps the dialog open with the group already stored. The next press sends the
    // id kept above and so updates that group.
    if (!(await saveChannel({ targetType: 'manager', targetId: id }))) return
    // Worded by how the dialog was opened, not by id: a new group whose channel needed a second
    // try is still announced as created.
    toast(group ? '项目经理Agent管理群已更新' : '项目经理Agent管理群已创建', 'success')
    closeModal(mask)
  }
  const button = $<HTMLButtonElement>('.save', mask)
  button.addEventListener('click', () => whileBusy(button, save))
}
