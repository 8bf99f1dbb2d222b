/** The makers' news above the chat: a newer version, and official notices. What can't be had isn't shown. */
import { cloudBase, type NoticeItem, type UpdateCheckResult } from '../../shared/distribution'
import { $, API, html, pressed, say, setMarkup, state, toast } from '../common'

const LEVELS = { important: '重要通知', promo: '活动推广', info: '官方消息' }

/** Once after the start, and when the cloud service has got another address. */
export function showNews(): void {
  const base = cloudBase(state.settings?.cloudServerUrl)
  void fillUpdateNotice($('#update-hint'), base)
  void fillNotice($('#official-notices'), base)
}

/** The answer of an address that has been corrected meanwhile is none. */
const isCurrent = (base: string): boolean => base === cloudBase(state.settings?.cloudServerUrl)

/** The page is a file: a path would be looked for on the disk, or on a network share. */
const located = (address: string, base: string): string => (address.startsWith('/') ? base + address : address)

async function fillUpdateNotice(box: HTMLElement, base: string): Promise<void> {
  box.hidden = true
  const answer = await API.appUpdateCheck()
  if (!answer.ok || !answer.value.hasNew || !isCurrent(base)) return
  setMarkup(box, updateHtml(answer.value))
  box.onclick = event => {
    const { action } = pressed(event)
    if (action === 'hide') box.hidden = true
    if (action !== 'download') return
    void API.openExternal(located(answer.value.url, base))
    toast('已打开官网，请到「下载」区下载最新版本', 'info', 6000)
  }
  box.hidden = false
}

const updateHtml = ({ message, notes }: UpdateCheckResult) => html`
  <div class="row">
    <strong class="grow">🆕 官网已有更新版本</strong>
    <button type="button" class="btn small main" data-do="download">去官网下载新版本</button>
    <button type="button" class="btn small" data-do="hide">暂不更新</button>
  </div>
  <div class="news-list">
    <p translate="no">${__i18n.translateStandIn(message)}</p>
    ${notes && notes !== message && html`<p class="hint" translate="no">${notes}</p>`}
  </div>`

async function fillNotice(box: HTMLElement, base: string): Promise<void> {
  box.hidden = true
  const answer = await API.noticeCheck()
  if (!answer.ok || answer.value.items.length === 0 || !isCurrent(base)) return
  setMarkup(
    box,
    html`
      <div class="row">
        <strong class="grow">📢 官方消息</strong>
        <button type="button" class="btn small" data-do="hide">我知道了</button>
      </div>
      <div class="news-list">${noticeHtml(answer.value.items, base)}</div>`,
  )
  box.onclick = event => {
    const { action, id: address } = pressed(event)
    if (action === 'hide') box.hidden = true
    if (address) void API.openExternal(address)
  }
  box.hidden = false
}

const noticeHtml = (items: readonly NoticeItem[], base: string) =>
  items.map(
    ({ level, title, content, imageUrl, picture, link }) => html`
      <article>
        <div>
          <span class="badge notice-${level}">${LEVELS[level]}</span>
          <strong translate="no">${__i18n.translateStandIn(title)}</strong>
        </div>
        ${content && html`<p translate="no">${content}</p>`}
        ${picture && html`<img src="${picture}" alt="${say('官方消息图片')}" data-id="${located(imageUrl, base)}">`}
        ${link && html`<button type="button" class="bare link-text" data-id="${located(link, base)}">查看详情 ›</button>`}
      </article>`,
  )
