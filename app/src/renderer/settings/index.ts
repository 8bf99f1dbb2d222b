/**
 * The settings dialog. Its fields take effect with 保存设置; the script whitelist and the local commands below them are
 * saved by the main process with every action.
 */

import type { Settings } from '../../shared/settings'
import {
  $,
  $$,
  API,
  apiPickFile,
  briefly,
  closeModal,
  fillIn,
  html,
  modalShell,
  openModal,
  state,
  toast,
  whileBusy,
} from '../common'
import { showNews } from '../distribution/news'
import { refreshBackend } from '../startup/backend-badge'
import { refreshRemoteStatus } from '../startup/side-chips'
import { updateKbToggleLabel } from '../tasks/toolbar'
import { applyBranding } from './branding'
import { generalFields, tokenFields } from './fields'
import { localCommandsSection, wireLocalCommands } from './local-commands'
import { whitelistSection, wireWhitelist } from './whitelist'

export function openSettingsModal(): void {
  const settings = state.settings ?? {}
  const isClient = state.edition === 'client'
  const body = html`
    ${introduction}
    ${generalFields(settings, isClient)}
    ${whitelistSection()}
    ${localCommandsSection()}
    ${tokenFields(settings)}`
  const foot = html`<button type="button" class="btn main save">保存设置</button>`
  const mask = openModal(modalShell('系统设置', body, foot), { lg: true })

  for (const button of $$('[data-jump]', mask)) {
    button.addEventListener('click', () => {
      const section = $(button.dataset.jump!, mask)
      section.scrollIntoView({ behavior: 'smooth' })
      // The keyboard goes on from there.
      section.focus({ preventScroll: true })
    })
  }
  $('.pick-brand', mask).addEventListener('click', () => pickBrand($<HTMLInputElement>('[name=appBrand]', mask)))
  wireWhitelist(mask)
  wireLocalCommands(mask)
  const save = $<HTMLButtonElement>('.save', mask)
  save.addEventListener('click', () => whileBusy(save, () => saveSettings(mask)))
}

const introduction = html`
  <p>
    <strong>Oltrane</strong><br>
    面向多场景 Agent 开发与技能开放的架构开发平台：不同企业可基于本平台开发、配置并落地符合自身业务场景的具体 Agent 与技能。
  </p>
  <div class="notice stack">
    <p>⚡ <strong>找不到「本地直呼命令」？</strong>它在下面，点这里直接跳过去：</p>
    <div class="row">
      <button type="button" class="btn small" data-jump="#local-commands">本地直呼命令（0 token）</button>
      <button type="button" class="btn small" data-jump="#token-saving">省 token（高级）</button>
    </div>
    <p>技能项面板里带 ⚡ 的技能，可以一键启用它推荐的规则。</p>
  </div>`

async function pickBrand(field: HTMLInputElement): Promise<void> {
  const path = await apiPickFile('选择标识图片（png/jpg/gif/webp/bmp/ico）', [
    { name: '图片', extensions: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'ico'] },
  ])
  fillIn(field, path)
}

async function saveSettings(mask: HTMLElement): Promise<void> {
  const controls = $$<HTMLInputElement>('[data-setting]', mask)
  const patch = Object.fromEntries(controls.map(control => [control.name, enteredIn(control)]))
  const answer = await API.settingsSet(patch)
  if (!answer.ok) return toast(answer.error.message, 'error')
  const isOtherCloud = state.settings?.cloudServerUrl !== answer.value.cloudServerUrl
  state.settings = answer.value
  if (isOtherCloud) showNews()
  updateKbToggleLabel()
  void refreshRemoteStatus()
  tellWhatWasSaved(controls, answer.value)
  closeModal(mask)
  await applyBranding()
  await refreshBackend(true)
}

function enteredIn(control: HTMLInputElement): boolean | number | string {
  if (control.type === 'checkbox') return control.checked
  const { whenEmpty = '' } = control.dataset
  return control.type === 'number' ? Number(control.value) || Number(whenEmpty) : control.value.trim() || whenEmpty
}

/** A number outside its range was brought into it, which the user should hear of. */
function tellWhatWasSaved(controls: HTMLInputElement[], saved: Settings): void {
  const clamped = controls.flatMap(control => {
    const typed = enteredIn(control)
    const stored = saved[control.name as keyof Settings]
    if (typeof typed !== 'number' || typed === stored) return []
    return [`${briefly($('span', control.labels![0]).textContent)}：${typed} → ${stored}`]
  })
  if (clamped.length) toast(`设置已保存\n超出范围的数值已调整：\n${clamped.join('\n')}`, 'success', 6000)
  else toast('设置已保存', 'success')
}
