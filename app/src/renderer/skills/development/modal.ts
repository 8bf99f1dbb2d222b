/** The dialog in which the user says what a skill is to do. */

import type { ModelConfig } from '../../../shared/connections/chat-models'
import { isSkillName, type SkillView } from '../../../shared/skills'
import {
  $,
  API,
  apiPickFolder,
  bracketed,
  html,
  type Markup,
  modalShell,
  nameOption,
  openModal,
  say,
  setMarkup,
  state,
  titled,
  toast,
  verbatim,
} from '../../common'
import { openModelsModal } from '../../connections/chat-models-modal'
import { runningTaskIds } from '../../tasks/chat/running'
import { modelOptions } from '../../tools/parts'
import type { SkillDevState } from './record'
import { beginSkillDevSession } from './session'
import { showWaitingSkills } from './waiting'

const DEFAULT_PLACE = '默认：软件的技能开发目录（自动创建技能子文件夹）'

/**
 * `previous` fills the form with an earlier session's choices. Both refusals come before anything
 * is fetched. `beginSkillDevSession` checks again on submit, as a task may have started while the
 * dialog was open.
 */
export async function openSkillDevModal(previous?: SkillDevState | null): Promise<void> {
  if (state.skdev?.status === 'running') {
    return toast('技能开发正在进行中：请先等待其完成，或在右侧任务列表停止后再重新打开', 'error', 6000)
  }
  const running = runningTaskIds().length
  if (running > 0) {
    const advice = '请先等待完成或在右侧任务卡片停止它们，再进行技能开发（技能开发需独占执行）'
    return toast(`已有 ${running} 个任务运行中：${advice}`, 'error', 6000)
  }
  const [models, waiting] = await Promise.all([API.modelList(), API.skillDevWaiting()])
  // Has to happen before `body` and `bindSkillDevModal`, which both read `state.models`. If the
  // request fails, the models known so far are offered.
  if (models.ok) state.models = models.value
  const title = titled('🧪 开发技能（AI 对话生成 / 改进上传的技能）')
  const mask = openModal(modalShell(title, body(previous), foot), { lg: true })
  bindSkillDevModal(mask)
  // `body` draws this section hidden, and a failed answer leaves it so. The rest of the dialog
  // does not depend on it.
  if (waiting.ok) showWaitingSkills($('.waiting', mask), waiting.value)
}

function bindSkillDevModal(mask: HTMLElement): void {
  const hasModels = state.models.configs.length > 0
  // Reads the value at the time of the call. The select and the textarea go through it as well,
  // since both have a string `value` like an input.
  const field = (name: string) => $<HTMLInputElement>(`[name=${name}]`, mask).value.trim()
  let outDir: string | null = null
  // The one place that changes `outDir`, so that the folder, the text and the reset button stay in
  // step. Null stands for the default place, which hides the reset button.
  const place = (folder: string | null) => {
    outDir = folder
    setMarkup($('.place', mask), folder ? html`生成位置：${verbatim(folder)}` : html`${DEFAULT_PLACE}`)
    $('.usual-place', mask).hidden = !folder
  }
  $('.other-place', mask).addEventListener('click', async () => {
    // A picker that answers null leaves the choice as it was: with `D:\a` chosen before, `place`
    // gets `D:\a` again instead of falling back to the default.
    place((await apiPickFolder('选择技能包生成位置（将生成 SKILL.md 与 scripts 到该文件夹）')) ?? outDir)
  })
  $('.usual-place', mask).addEventListener('click', () => place(null))
  $('form', mask).addEventListener('submit', event => {
    // Without this the browser would submit the form itself and load a page in place of this one.
    event.preventDefault()
    // Comes before the check of `modelId`, which would be empty too. The user is led to the model
    // settings instead of being asked to choose from an empty list.
    if (!hasModels) {
      toast('当前没有可用的大模型：请先到大模型设置中新增/连接模型', 'warn', 6000)
      return openModelsModal()
    }
    const modelId = field('model')
    const name = field('name')
    const requirement = field('requirement')
    if (!modelId) return toast('请先选择大模型', 'error')
    if (!requirement) return toast('请填写该技能的功能与要求', 'error')
    // An empty name passes and is later left out of the request, so that the model picks one.
    if (name && !isSkillName(name)) {
      return toast('期望技能名称仅允许小写字母/数字/连字符（如 docx-smart-formatter）；留空可由 AI 自拟', 'error', 6000)
    }
    // The label is the option's text as shown. `modelId` is not empty here, so an option is
    // selected.
    const modelLabel = $<HTMLSelectElement>('[name=model]', mask).selectedOptions[0]!.text
    // The dialog is not closed here. `beginSkillDevSession` closes it once it has accepted the
    // choices, so after a refusal it stays open with what was typed.
    return beginSkillDevSession({ modelId, modelLabel, name, baseSkill: field('base'), requirement, outDir })
  })
}

/**
 * The submit button lies outside the form and is tied to it by the form's id, `skill-request`.
 * Changing the id in `body` alone would leave the button without effect.
 */
const foot = html`
  <button type="button" class="btn" data-close>取消</button>
  <button type="submit" form="skill-request" class="btn main">🚀 发送</button>`

const EXAMPLE =
  '例如：把所选文档中的图片提取出来，按内容分类存入不同文件夹；用 scripts/ 下的 Python 脚本完成提取与归类。'

function body(previous?: SkillDevState | null): Markup {
  const { configs, activeId } = state.models
  // The earlier model is chosen again only if it is still configured. If 'm2' has since been
  // removed and 'm1' is active, 'm1' is preselected.
  const chosenId = configs.some(({ id }) => id === previous?.modelId) ? previous!.modelId : activeId
  return html`
    <div class="notice stack">
      <p>① 选择大模型（已连接的模型都可以用，直连或经后台均可）→ ② 填写技能名称与要求 → ③ 点「🚀 发送」，AI 将写出含描述与触发词的 SKILL.md，必要时还有 Python 脚本，保存到所选位置。</p>
      <p>发送后本窗口即关闭：过程显示在对话区与任务列表的「🧪 技能开发」卡片下，完成后可查看文件清单并一键安装。</p>
    </div>
    <section class="waiting section" hidden></section>
    ${previous && html`<p class="notice good">🔄 继续修改：已沿用上一轮的要求、模型与参考技能，确认或调整后点【🚀 发送】即可重新生成。</p>`}
    <form id="skill-request" class="stack" autocomplete="off">
      <label class="field">
        <span>${titled('选择大模型（默认已选中当前激活模型，无需重新创建连接）')}</span>
        <select name="model">
          ${modelOptions(state.models, '（暂无可用模型）', chosenId ?? '')}
        </select>
        ${aboutModels(configs)}
      </label>
      <div class="pair">
        <label class="field">
          <span>${titled('参考 / 改进已有技能（可选）')}</span>
          <select name="base">
            <option value="">— 从零创建（不参考）—</option>
            ${baseOptions(state.skills, previous?.baseName)}
          </select>
          <span class="hint">不选择 = 创建全新技能；选择后 AI 会先分析该技能再生成改进/增强版。</span>
        </label>
        <label class="field">
          <span>${titled('期望技能名称（可选）')}</span>
          <input name="name" placeholder="${say('如 docx-smart-formatter')}" value="${previous?.name}">
          <span class="hint">仅允许 小写字母/数字/连字符（如 smart-graphic-assistant）。留空则由 AI 按功能自动拟定。</span>
        </label>
      </div>
      <label class="field">
        <span>${titled('该技能的功能与要求（必填，将作为对话消息发送给大模型）')}</span>
        <textarea name="requirement" rows="4" placeholder="${say(EXAMPLE)}">${previous?.requirement}</textarea>
      </label>
      <div class="field">
        <span>生成位置</span>
        <div class="row">
          <span class="place hint grow">${DEFAULT_PLACE}</span>
          <button type="button" class="btn small other-place">📂 选择其他位置…</button>
          <button type="button" class="btn small usual-place" hidden>恢复默认</button>
        </div>
        <span class="hint">技能包将写入该文件夹。默认位置可直接安装；其他位置可作为备份或带到其它电脑，之后经「技能项」上传安装。</span>
      </div>
    </form>`
}

/**
 * The option's value is the bare name, which the form sends as the base skill; source and state
 * appear in the label alone. Disabled skills are offered too, with a mark.
 */
function baseOptions(skills: SkillView[], chosen?: string): Markup[] {
  const [system, user] = [__i18n.t('skdev.system'), __i18n.t('skdev.user')]
  const disabled = __i18n.t('skdev.disabled')
  return skills.map(({ name, source, enabled }) =>
    nameOption(
      name,
      name + bracketed((source === 'system' ? system : user) + (enabled ? '' : disabled)),
      name === chosen,
    ),
  )
}

function aboutModels(configs: ModelConfig[]): Markup {
  // Must come first, because `every` is true for an empty list and would describe direct
  // connections that do not exist. A single model that is not standalone is enough for the text
  // that explains both kinds.
  if (configs.length === 0) {
    return html`<span class="hint warn">当前还没有可用的大模型。请到「大模型设置」中新增/连接模型后返回此处。</span>`
  }
  return configs.every(({ standalone }) => standalone)
    ? html`<span class="hint">【独立直连】由本软件直接调用模型官方接口执行（接口地址与密钥仅保存在本机，无需后台连接）。</span>`
    : html`<span class="hint">【独立直连】由本软件直连调用执行；【后台同步】经平台后台执行（密钥存于后台，无需在本软件重复配置）。</span>`
}
