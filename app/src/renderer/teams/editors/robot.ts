/** The group robot that a chat's key messages go to. */
import type { NotifyInput, NotifySetting } from '../../../shared/teams'
import { $, API, html, type Markup, say, titled, toast, whileBusy } from '../../common'
import { typedIn } from './fields'

/**
 * The empty type stands for no robot. It is falsy, and wireRobot relies on that to answer
 * undefined.
 */
const ROBOTS = [
  ['', '— 不启用 —'],
  ['wecom', '企业微信（群机器人 Webhook）'],
  ['feishu', '飞书（群机器人 Webhook）'],
]

/**
 * Without a setting no option is marked as selected, so the browser shows the first one, which is
 * off. The id notify-type is fixed, so the page can hold only one such field at a time.
 */
export const robotField = (label: string, setting: NotifySetting | null | undefined, hint?: string): Markup => html`
  <div class="section field phone-field">
    <label for="notify-type">${titled(label)}</label>
    <select id="notify-type" name="notifyType">
      ${ROBOTS.map(([type, text]) => html`<option value="${type}" ${type === setting?.type && 'selected'}>${text}</option>`)}
    </select>
    <div class="with-button">
      <input name="webhookUrl" value="${setting?.webhookUrl ?? ''}" placeholder="${say('群机器人 Webhook 地址')}" autocomplete="off" spellcheck="false">
      <button type="button" class="btn test-robot">🔌 测试</button>
    </div>
    ${hint && html`<span class="hint">${hint}</span>`}
  </div>`

export function wireRobot(mask: HTMLElement): () => NotifyInput | undefined {
  // With the channel off the answer is undefined even if an address is still in the box. Saving
  // and testing share this function, so a test uses what is typed now, saved or not.
  const collect = () => {
    const type = typedIn(mask, 'notifyType')
    return type ? { type, webhookUrl: typedIn(mask, 'webhookUrl') } : undefined
  }
  const button = $<HTMLButtonElement>('.test-robot', mask)
  button.addEventListener('click', async () => {
    const setting = collect()
    if (!setting) return toast('请先选择通知渠道', 'warn')
    if (!setting.webhookUrl) return toast('请填写 Webhook 地址', 'warn')
    // Reached only with a type and an address. The button is passed along as the one that is busy
    // until the answer is there.
    const answer = await whileBusy(button, () => API.notifyTest(setting))
    if (answer.ok) toast('通知测试成功（请到手机企业微信/飞书查看）', 'success')
    else toast(answer.error.message, 'error', 6000)
  })
  return collect
}
