/** A team's project manager, with the team's memory, robot and channel. Members and policy stay as they are. */
import type { FormOf } from '../../../shared/form'
import type { PmEditorInput, TeamDetail } from '../../../shared/teams'
import type { BridgeChannel } from '../../../shared/teams/chat-bridge'
import type { Choices } from '../../agents/agents-modal/choices'
import {
  $,
  API,
  closeModal,
  field,
  fillIn,
  html,
  type Markup,
  modalShell,
  openModal,
  toast,
  whileBusy,
} from '../../common'
import { clippedName } from '../clipped-name'
import { bridgeSection, channelOf, wireBridgeSection } from './bridge-form'
import { controlOf, modelSelect, resourceBoxes, skillBoxes, textBox, textInput, typedIn } from './fields'
import { memoryButton, rulesFileRow, wireMemory, wireRules } from './files'
import { robotField, wireRobot } from './robot'

/**
 * The memory is stored as a list and edited as one text, a line per entry: ["a", "b"] becomes two
 * lines in the box. The input names must match those that the save reads and those that wireRules
 * and wireMemory look up.
 */
const body = (
  { pm, memory, notify }: TeamDetail,
  skills: Markup,
  resources: Markup,
  channel: BridgeChannel | undefined,
) => html`
  ${field('项目经理 Agent 名称', textInput('pmName', pm.name))}
  ${field('大模型选择', modelSelect(pm.modelConfigId))}
  ${skills}
  ${resources}
  ${field('角色规则（可直接填写或上传 MD）', textBox('roleRules', 4, pm.roleRules))}
  <div class="field">${rulesFileRow(pm.roleRulesFile?.name, '未选择', '选择 MD')}</div>
  ${field('🧠 永久记忆（可在原基础上编辑补充，每行一条；也可上传 MD/DOCX/DOC 文件）', textBox('memory', 6, memory.join('\n'), '每行一条记忆规则…'))}
  <div class="row">
    ${memoryButton()}
    <button type="button" class="btn danger clear-memory" ${memory.length === 0 && 'disabled'}>🗑 清空记忆</button>
  </div>
  ${robotField(
    '📣 通知渠道（可选：把本群过程与最终结果推送到手机企业微信/飞书）',
    notify,
    '在企业微信/飞书群里添加「群机器人」，复制其 Webhook 地址填这里；保存后，本群项目经理的过程与最终结果会自动推送到该群（手机可看）。',
  )}
  ${bridgeSection('📱 手机消息接入（可选：从手机企业微信/飞书给本项目经理发任务，双向）', channel)}`

const foot = html`
  <button type="button" class="btn" data-close>取消</button>
  <button type="button" class="btn main save">保存项目经理</button>`

/**
 * Nothing is opened until the stored team has arrived, as the form is filled from it. The choices
 * of skills and resources come from the caller.
 */
export async function openPmEditorModal(teamId: string, choices: Choices): Promise<void> {
  // With as const, targetType keeps the literal type 'team' instead of widening to string. The
  // same target serves to load the channel and to save it.
  const target = { targetType: 'team', targetId: teamId } as const
  // Neither load needs the other's result, so they run side by side.
  const [answer, channel] = await Promise.all([API.teamGet(teamId), channelOf(target)])
  if (!answer.ok) return toast(answer.error.message, 'error')
  const { name, pm } = answer.value
  const skills = skillBoxes(choices, pm.skillIds)
  const resources = resourceBoxes(choices, pm, '还没有配置外部资源，请先到「其他接口」登记。')
  const title = html`👑 编辑项目经理 Agent「${clippedName(name)}」`
  const mask = openModal(modalShell(title, body(answer.value, skills.markup, resources.markup, channel), foot))
  // These calls find their controls inside mask and therefore follow openModal. The functions they
  // return are called only when saving.
  const skillIds = skills.wire(mask)
  const plugins = resources.wire(mask)
  // No onRead is given, so a file that was read shows up in the text box and the name box without
  // a message.
  const rules = wireRules(mask, { title: '选择角色规则 MD', filter: 'Markdown' })
  const memoryText = wireMemory(mask, { tellsSuccess: true })
  const robot = wireRobot(mask)
  const saveChannel = wireBridgeSection(mask, channel)
  // Empties the box only. The stored memory stays until the form is saved, so closing the dialog
  // with the cancel button keeps it.
  $('.clear-memory', mask).addEventListener('click', () => fillIn(controlOf(mask, 'memory'), ''))

  const save = async () => {
    // The channel can go first here because the team and its id already exist. If it is refused,
    // nothing of the project manager is sent and the dialog stays open with its entries.
    if (!(await saveChannel(target))) return
    // Collected after the channel has been stored, so it holds what the fields say at that moment.
    // The pluginPath has no control in this form and is passed on as it was loaded; leaving it out
    // would drop it from the request.
    const input: FormOf<PmEditorInput> = {
      name: typedIn(mask, 'pmName'),
      modelConfigId: typedIn(mask, 'modelConfigId'),
      skillIds: skillIds(),
      ...plugins(),
      pluginPath: pm.pluginPath,
      ...rules(),
      memory: memoryText(),
      notify: robot(),
    }
    const saved = await API.teamUpdatePm({ teamId, ...input })
    // The dialog closes only after a successful save, so a failure leaves the entries there for
    // another try.
    if (!saved.ok) return toast(saved.error.message, 'error', 5000)
    toast('项目经理 Agent 已更新', 'success')
    closeModal(mask)
  }
  const button = $<HTMLButtonElement>('.save', mask)
  button.addEventListener('click', () => whileBusy(button, save))
}
