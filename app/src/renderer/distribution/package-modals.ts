/** The dialogs that build an installer, export a package and import one. A late answer closes only its own. */
import type { PackageCounts, PackageOrder } from '../../shared/distribution'
import {
  $,
  API,
  apiPickFile,
  apiPickFolder,
  closeModal,
  html,
  type Markup,
  modalShell,
  numbered,
  openModal,
  say,
  state,
  titled,
  toast,
  verbatim,
  whileReading,
} from '../common'
import { refreshAll } from '../startup/refresh'
import { bindSelectionToggles, collectSystemSelection, systemItemCounts, systemSelectionHTML } from './checklist'

/**
 * Three dialogs share one frame: openDialog puts up the markup, lets a picker fill the read-only
 * path field, and hands the path to the dialog's own handler. The two that make a package read
 * name and ticks through typedOrder, while the import needs nothing but the path. A handler leaves
 * its dialog open when the call fails, so the user can try again, and closes it on success. During
 * an installer build, state._packageProgressCb carries the progress into the dialog that started
 * it.
 */
const HOW_TO_TICK =
  '勾选要封装的内容（默认全选）；勾选 Agent 会自动连带其关联技能、勾选团队会自动连带其成员 Agent 与技能。'

const counted = ({ skills, agents, teams }: PackageCounts): string => numbered('package.counts', skills, agents, teams)

const pathField = (label: string, placeholder: string, button: string): Markup => html`
  <div class="field">
    <label for="package-path">${titled(label)}</label>
    <div class="with-button">
      <input id="package-path" readonly placeholder="${say(placeholder)}">
      <button type="button" class="btn choose">${button}</button>
    </div>
  </div>`

const orderFields = (nameLabel: string, name: string): Markup => html`
  ${systemSelectionHTML()}
  ${pathField('输出路径（文件夹）', '选择保存位置', '选择文件夹')}
  <label class="field">
    <span>${titled(nameLabel)}</span>
    <input id="package-name" value="${name}" placeholder="${say('例如：某行业智能体平台')}" autocomplete="off">
  </label>`

/**
 * The body must contain what pathField draws, since openDialog looks up #package-path and .choose
 * in it. The path reaches onPress trimmed but possibly empty, so each handler has to check it.
 */
interface Dialog {
  title: string
  body: Markup
  button: string
  noClose?: boolean
  choose(): Promise<string | null>
  onPress(mask: HTMLElement, button: HTMLButtonElement, path: string): Promise<void>
}

function openDialog({ title, body, button, noClose, choose, onPress }: Dialog): void {
  const foot = html`<button type="button" class="btn main">${button}</button>`
  const mask = openModal(modalShell(title, body, foot), { sm: true, noClose })
  const path = $<HTMLInputElement>('#package-path', mask)
  const main = $<HTMLButtonElement>('.main', mask)
  // The import dialog has no groups, and then there is nothing to bind.
  bindSelectionToggles(mask)
  $('.choose', mask).addEventListener('click', async () => {
    // A null from the picker keeps the path that was chosen before.
    path.value = (await choose()) ?? path.value
  })
  main.addEventListener('click', () => onPress(mask, main, path.value.trim()))
}

const chooseFolder = () => apiPickFolder('选择封装输出路径')

/**
 * Gives undefined after it has told the user what is missing, and the caller just stops. The path
 * comes first: with both missing, the toast asks for the folder and .choose gets the focus; with
 * only the name missing, the name field gets it.
 */
function typedOrder(mask: HTMLElement, outDir: string, whenUnnamed: string): PackageOrder | undefined {
  const name = $<HTMLInputElement>('#package-name', mask).value.trim()
  if (outDir && name) return { outDir, name, selection: collectSystemSelection(mask) }
  toast(outDir ? whenUnnamed : '请选择输出路径', 'error')
  // Long lists push both out of sight.
  $(outDir ? '#package-name' : '.choose', mask).focus()
  return undefined
}

export function openBuildPackageModal(): void {
  // A title of nothing but blanks is empty after the trim, so || is needed here: ?? would keep it.
  const name = state.settings?.appTitle.trim() || 'Oltrane'
  const body = html`
    <div class="stack order">
      <p class="hint">
        ${__i18n.t('package.packs')}<b>基础平台 + 当前名称/Logo + 系统项</b>打包成一个<b>单文件安装包(.exe)</b>，发给他人双击即装。<br>
        当前系统项：${counted(systemItemCounts())}；软件名称「${verbatim(name)}」。<br>${HOW_TO_TICK}
      </p>
      ${orderFields('安装包文件名（生成 <名称>.exe）', name)}
    </div>
    <div class="stack build-progress" hidden>
      <p role="status">准备中…</p>
      <progress max="100" value="0"></progress>
      <p class="hint percent">0%</p>
    </div>`
  openDialog({ title: '整体封装', body, button: '开始封装', noClose: true, choose: chooseFolder, onPress: build })
}

async function build(mask: HTMLElement, button: HTMLButtonElement, outDir: string): Promise<void> {
  const order = typedOrder(mask, outDir, '请填写安装包名称')
  if (!order) return
  // The order is only hidden, not removed, so ticks, path and name are still there when a build
  // fails.
  const showProgress = (isShown: boolean) => {
    $('.order', mask).hidden = isShown
    $('.build-progress', mask).hidden = !isShown
  }
  const draw = ({ message, percent }: { message: string; percent: number }) => {
    $('[role=status]', mask).textContent = say(message)
    $<HTMLProgressElement>('progress', mask).value = percent
    $('.percent', mask).textContent = `${percent}%`
  }
  // A second try would otherwise begin with the message and percentage at which the first one
  // ended.
  draw({ message: '准备中…', percent: 0 })
  showProgress(true)
  // Registered before the call starts, so that the first progress message already finds its
  // receiver.
  state._packageProgressCb = draw
  const answer = await whileReading(button, '封装中…', () => API.appBuildPackage(order)).finally(() => {
    // Only its own callback is taken away: if another build has registered a newer one meanwhile,
    // that one goes on drawing. As this sits in finally, it also runs when the call rejects.
    if (state._packageProgressCb === draw) state._packageProgressCb = null
    showProgress(false)
  })
  if (!answer.ok) return toast(answer.error.message, 'error', 8000)
  closeModal(mask)
  const { size, file } = answer.value
  // The size is divided by 2 ** 20, so 52,428,800 bytes are shown as 50.0MB.
  toast(html`✅ 封装完成（${(size / 2 ** 20).toFixed(1)}MB）：<br>${verbatim(file)}`, 'success', 10_000)
}

export function openExportPackageModal(): void {
  const body = html`
    <p class="hint">
      把本软件内已设置的<b>${__i18n.t('package.own')}${counted(systemItemCounts())}</b>打包成一个可分发目录。<br>${HOW_TO_TICK}<br>
      他人安装本平台后，用「File → 导入封装包」选择清单即可导入这些系统项（不可删除/解散）。
    </p>
    ${orderFields('软件名称', '')}`
  // The name starts empty here, unlike in the build dialog, so typedOrder turns the order down
  // until one is typed.
  openDialog({ title: '封装并另存', body, button: '封装', choose: chooseFolder, onPress: exportPackage })
}

async function exportPackage(mask: HTMLElement, button: HTMLButtonElement, outDir: string): Promise<void> {
  const order = typedOrder(mask, outDir, '请填写软件名称')
  if (!order) return
  const answer = await whileReading(button, '封装中…', () => API.appExportPackage(order))
  if (!answer.ok) return toast(answer.error.message, 'error', 7000)
  closeModal(mask)
  // The counts come from the answer, not from the ticks, because ticked agents and teams bring
  // their skills and members along.
  toast(html`✅ 封装完成：${counted(answer.value)}（保存到 ${verbatim(answer.value.dir)}）`, 'success', 8000)
}

export function openImportPackageModal(): void {
  const body = html`
    <p class="hint">选择他人发来的封装目录里的<b>「${verbatim('封装清单.json')}」</b>，将其中的系统技能 / 系统Agent / 系统团队导入本机（标记为系统项，不可删除/解散）。</p>
    ${pathField('封装清单文件', '选择 封装清单.json', __i18n.t('package.choose'))}`
  const choose = () => apiPickFile('选择封装清单文件', [{ name: '封装清单', extensions: ['json'] }])
  openDialog({ title: '导入封装包', body, button: '导入', choose, onPress: importPackage })
}

async function importPackage(mask: HTMLElement, button: HTMLButtonElement, manifestPath: string): Promise<void> {
  if (!manifestPath) return toast('请选择封装清单文件', 'error')
  const answer = await whileReading(button, '导入中…', () => API.appImportPackage({ manifestPath }))
  if (!answer.ok) return toast(answer.error.message, 'error', 7000)
  closeModal(mask)
  // Awaited before the toast, so success is told only when the refresh has finished.
  await refreshAll()
  toast(`✅ 导入完成：${counted(answer.value)}`, 'success', 6000)
}
