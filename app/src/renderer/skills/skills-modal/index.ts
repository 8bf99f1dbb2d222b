/** The skills dialog: all skills with their switches, and every way to a new one. */

import {
  $,
  type Actions,
  API,
  button,
  callPage,
  confirmRemoval,
  frontDialog,
  html,
  type Markup,
  modalShell,
  onPress,
  openModal,
  state,
  toast,
  whileBusy,
} from '../../common'
import { openSkillToolsModal } from '../../flows/skill-tools-modal'
import { openToolsModal } from '../../tools/tools-modal'
import { drawSkills, setSkills, shownList } from './list'
import { openSkillLocalCmdModal } from './local-commands'
import { openSkillMarket } from './market'
import { openSkillPromoteModal } from './promote'
import { uploadBatch, uploadSkill } from './upload'

/** The folders are shared with other programs, so they are read anew. */
export async function refreshSkillsAndOpen(): Promise<void> {
  // A refused answer and a thrown error both end in a toast, and the dialog opens all the same,
  // with the skills that `state` held before.
  try {
    const answer = await API.skillList()
    if (answer.ok) setSkills(answer.value ?? [])
    else toast(answer.error.message || '技能列表加载失败', 'error', 6000)
  } catch (error) {
    toast(`技能列表加载失败：${(error as Error).message}`, 'error', 6000)
  }
  openSkillsModal()
}

/**
 * While the list is on the page, this redraws its rows and opens no second dialog. `body` holds an
 * empty list, so `drawSkills` has to come after `openModal`. It is also `onReturn`, because a
 * dialog opened above may have changed what the rows show.
 */
export function openSkillsModal(): void {
  if (!shownList()) openModal(modalShell('技能项', body()), { lg: true, onMount: watchButtons, onReturn: drawSkills })
  drawSkills()
}

/** After a wait. Another dialog that was opened meanwhile stays in front. */
export function showSkillsUnlessBusy(): void {
  // With the list already shown, this is a redraw, even if another dialog stands in front of it.
  if (shownList() || !frontDialog()) openSkillsModal()
}

function watchButtons(mask: HTMLElement): void {
  // Presses are wired on the two containers rather than on single buttons, because the rows come
  // later and are replaced by redraws.
  onPress($('.skill-actions', mask), ACTIONS)
  onPress($('.skills', mask), ROW_ACTIONS)
}

const ACTIONS: Actions = {
  // The button stays busy for the whole upload, including the question about overwriting, since
  // `uploadSkill` resolves after both.
  upload: (_, button) => whileBusy(button, uploadSkill),
  batch: uploadBatch,
  develop: () => callPage('openSkillDevModal'),
  tools: openToolsModal,
  sync: (_, button) => whileBusy(button, sync),
  market: openSkillMarket,
  promote: openSkillPromoteModal,
}

/**
 * Looks the skill up at the time of the press. The list may have been replaced since the row was
 * drawn, so callers must expect `undefined`.
 */
const skillOf = (id: string) => state.skills.find(skill => skill.id === id)

const ROW_ACTIONS: Actions<HTMLInputElement> = {
  async toggle(id, control) {
    const answer = await API.skillToggle(id)
    if (answer.ok) setSkills(answer.value)
    else toast(answer.error.message, 'error')
    // The browser has flipped the switch before the answer is there, so it is set from `state` in
    // either case. For an enabled skill whose switching off is refused, `state` still says true
    // and the switch goes back on. A skill that is gone counts as off.
    control.checked = skillOf(id)?.enabled ?? false
  },
  local(id) {
    const skill = skillOf(id)
    if (skill) openSkillLocalCmdModal(skill)
    else toast('技能不存在（列表可能已刷新，请重新打开技能项）', 'warn', 6000)
  },
  nodes: id => openSkillToolsModal(skillOf(id)?.name ?? ''),
  async remove(id) {
    const question =
      skillOf(id)?.source === 'system'
        ? '确定删除该系统默认技能？删除后将不再随「同步系统技能」恢复。'
        : '确定删除该用户技能？'
    if (!(await confirmRemoval(question, id, { consequence: '删除后它们就没有这个技能了。' }))) return
    const answer = await API.skillRemove(id)
    if (!answer.ok) return toast(answer.error.message, 'error')
    // The answer carries the whole remaining list, so no second read is needed.
    setSkills(answer.value)
    toast('已删除', 'success')
  },
}

async function sync(): Promise<void> {
  const answer = await API.skillSyncSystem()
  if (!answer.ok) return toast(answer.error.message, 'error')
  // Here the list is in `registry`, beside the number of synced skills, whereas the other answers
  // are the list itself.
  setSkills(answer.value.registry)
  toast(`已同步 ${answer.value.synced} 个系统技能`, 'success')
}

const body = (): Markup => html`
  <div class="row skill-actions">
    ${button('upload', '📂 上传自定义技能')}
    ${button('batch', '📦 批量上传')}
    ${button('develop', '🧪 开发技能', 'main')}
    ${button('tools', '🔧 工具管理', '', '工具（Tool）管理：在这里开发平台自己的业务函数、导入外部工具、测试验证，并编排成技能供 Agent 调用')}
    ${button('sync', '同步系统技能')}
    ${button('market', '🛒 技能市场')}
    ${button('promote', '⭐ 自定义系统技能', '', '把已上传/已创建的技能设为系统技能（不可删除、只能更新）')}
  </div>
  <p class="hint">技能开放：本平台既提供系统默认技能，也支持按企业自身场景新开发 / 上传 / 同步技能，让不同企业都能落地符合自己业务的具体 Agent 与技能。</p>
  <div class="notice stack">
    <p>系统默认技能可启用、禁用、删除（删除后不再随同步恢复）；上传的技能可删除、启用、禁用。技能在平台后台运行。</p>
    <p>上传提示：生成文件类技能（含 Python 脚本）请上传整个技能文件夹，仅上传单个 SKILL.md 不会包含脚本，执行时模型将找不到脚本。</p>
    <p>带 ⚡ 的技能自带「触发正则 → 本机脚本」规则（如录屏技能响应“录屏 15 秒”）：经「⚡ 本地直呼」启用后，命中的任务由本机脚本执行，不调用模型、token 为 0；不启用则一切照旧交给模型。</p>
  </div>
  <div class="list skills"></div>`
