/** Back to a fresh installation's skills, agents and teams, and as much else as the user ticks. */
import type { Leftover, LeftoverKind } from '../../shared/leftovers'
import {
  $,
  $$,
  API,
  closeModal,
  confirmBox,
  html,
  modalShell,
  openModal,
  state,
  toast,
  whileBusy,
  whileReading,
} from '../common'
import { refreshAll } from '../startup/refresh'
import { forgetTask } from '../tasks/panel/task-actions'
import { closeManagerView } from '../teams/manager-view'
import { closeTeamView } from '../teams/team-view'

/**
 * Asks what a reset is to empty, sends the ticks to API.appReset, and after a success drops what
 * the page remembers before everything is loaded again. The keys of CHOICES name the checkboxes
 * and thereby become the fields of the request. If leftovers are passed in, the dialog also offers
 * to delete just those, with its own confirmation, and stays open afterwards.
 */
const CHOICES = {
  kb: '🗂️ 同时清空「本地知识库」',
  projects: '📁 同时清空「项目（创建新文件）」',
  tasks: '📋 同时清空「任务记录」',
}

export function openResetModal({ leftovers = [] }: { leftovers?: Leftover[] } = {}): void {
  const body = html`
    <p class="notice bad"><b>此操作不可撤销</b>，将清空下面列出的内容。</p>
    <p>✅ <b>必清空</b>：技能（含系统技能）、Agent（含系统Agent）、多Agent团队（含系统团队）</p>
    ${Object.entries(CHOICES).map(([name, label]) => html`<label class="check"><input type="checkbox" name="${name}"><span>${label}</span></label>`)}
    <div class="notice stack">
      <p><b>不会清空</b>：系统设置（含向量接口的密钥）、大模型与图片/视频模型连接（含密钥）、其他接口（含密钥）、手机与群机器人连接、工具、编排（工具编排与多Agent编排）、三元组知识库，以及项目文件夹和知识库目录里的文件。</p>
      <p>把电脑交给别人之前，请在各自的界面里删除它们。</p>
    </div>
    ${leftovers.length > 0 && leftoversOf(leftovers)}`
  const foot = html`<button type="button" class="btn main">确定重新设置</button>`
  const mask = openModal(modalShell('重新设置', body, foot), { sm: true })
  if (leftovers.length > 0) watchLeftovers($('.leftovers', mask))
  const button = $<HTMLButtonElement>('.main', mask)
  button.addEventListener('click', async () => {
    // With only the tasks ticked this gives { kb: false, projects: false, tasks: true }. Every
    // input in the dialog is taken, so another one added to the body would be sent too.
    const choice = Object.fromEntries($$<HTMLInputElement>('input', mask).map(({ name, checked }) => [name, checked]))
    const answer = await whileReading(button, '处理中…', () => API.appReset(choice))
    if (!answer.ok) return toast(answer.error.message, 'error', 7000)
    closeModal(mask)
    // Comes before the refresh, so that nothing is loaded or drawn for a view, agent or task that
    // no longer exists.
    forgetWhatIsGone(choice)
    await refreshAll()
    toast('✅ 已重新设置', 'success', 5000)
  })
}

/**
 * The Record type demands a label for each kind, so a new LeftoverKind doesn't compile until it is
 * named here.
 */
const LEFTOVERS: Record<LeftoverKind, string> = {
  tools: '已删除的工具（含其中的密钥）',
  flows: '封装成技能的编排（含其中的固定值）',
  skills: '被替换的旧版本技能',
  agents: '已导入的 Agent 文件',
  calls: '工具与编排的调用日志',
}

/** What was deleted earlier and still lies on the disk. */
const leftoversOf = (leftovers: Leftover[]) => html`
  <div class="notice stack leftovers">
    <p>以前删除或替换的内容，在磁盘上还留有：</p>
    <ul>${leftovers.map(({ kind, count }) => html`<li>${LEFTOVERS[kind]}：${count}</li>`)}</ul>
    <div class="row"><button type="button" class="btn small danger">彻底删除这些残留</button></div>
  </div>`

function watchLeftovers(box: HTMLElement): void {
  const button = $<HTMLButtonElement>('button', box)
  button.addEventListener('click', async () => {
    // Only the leftovers are at stake here: the ticks above aren't read, and the request carries
    // onlyLeftovers alone.
    if (!(await confirmBox('确定彻底删除这些残留？删除后无法恢复。'))) return
    const answer = await whileBusy(button, () => API.appReset({ onlyLeftovers: true }))
    if (!answer.ok) return toast(answer.error.message, 'error', 7000)
    box.remove()
    toast('残留已彻底删除', 'success')
  })
}

/**
 * Agents, skills and teams are emptied by every reset, so their views and selections always go.
 * Tasks go only if they were ticked.
 */
function forgetWhatIsGone({ tasks }: Record<string, boolean>): void {
  closeTeamView()
  closeManagerView()
  Object.assign(state, { managers: [], manualSkillIds: [], singleAgentId: '' })
  // Both ids are read into the array before the first forgetTask, so a change it makes to the
  // state can't hide the second one. An id that isn't set is skipped.
  if (tasks) for (const id of [state.currentTaskId, state.contTaskId]) if (id) forgetTask(id)
}
