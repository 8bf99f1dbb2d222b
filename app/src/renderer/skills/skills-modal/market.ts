/** The dialog that leads to the skill market, whose address is a setting. */
import { API, copyText, html, modalShell, onPress, openModal, state, toast } from '../../common'

export function openSkillMarket(): void {
  // Read at each opening, so a changed setting counts the next time. An address of blanks alone is
  // treated as none.
  const address = state.settings?.skillMarketUrl?.trim()
  if (!address) {
    toast('后台未配置技能市场网址：请到【系统设置】→ 技能市场网址 填写', 'error', 5000)
    return
  }
  const body = html`
    <div class="field">
      <span>技能市场网址（由平台后台配置注入）</span>
      <button type="button" role="link" class="bare link-text path" data-do="open" translate="no">${address}</button>
      <span class="hint">点击上方链接在浏览器中打开技能市场；也可复制网址到浏览器访问。</span>
    </div>`
  const foot = html`
    <button type="button" class="btn" data-do="copy">复制网址</button>
    <button type="button" class="btn main" data-do="open">在浏览器中打开</button>`
  // The handlers cover the whole dialog, so the address in the body and the main button in the
  // foot share `open`.
  onPress(openModal(modalShell('技能市场', body, foot)), {
    async open() {
      const answer = await API.openExternal(address)
      if (!answer.ok) toast(answer.error.message, 'error')
    },
    copy: () => copyText(address, '网址已复制'),
  })
}
