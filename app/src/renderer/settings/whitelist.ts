/** The script whitelist: scripts whose deletions and moves are let through while they stay as they were confirmed. */
import type { ScriptWhitelistView } from '../../shared/settings'
import { $, API, actsOn, apiPickFile, fileName, fillIn, forgetEdits, html, titled, toast } from '../common'
import { showAudit } from './audit'
import { type ListView, SCRIPT_FILTERS, shortPath, showChange, showList, wireActions } from './script-lists'

/**
 * The `data-do` values `pick` and `add` name functions that `wireWhitelist` hands to
 * `wireActions`, so a renamed action has to change in both places. The list starts with a line
 * that says it is being read, and the audit box starts hidden to match its unticked checkbox.
 */
export const whitelistSection = () => html`
  <section class="section" id="whitelist" role="group" aria-labelledby="whitelist-title">
    <h3 id="whitelist-title">${titled('脚本安全白名单（放行脚本的删除/移动操作）')}</h3>
    <p class="hint">脚本的删除和移动按真实目标路径判定：只允许删除任务输出目录、技能自身目录和系统临时目录里的文件；目录之外的删除会改为“标记保留”（跳过该操作，脚本继续运行，您的文件不会丢失）。技能确实需要清理自己的文件时，可在这里按脚本的绝对路径 + SHA-256 指纹放行：指纹一致才有效，脚本一改动即失效，需重新确认。凡经白名单放行的删除都会写入留痕。</p>
    <div class="field">
      <label for="whitelist-path">${titled('脚本绝对路径（.py / .ps1 / .bat / .cmd / .js / .mjs）')}</label>
      <span class="with-button">
        <input id="whitelist-path" data-i18n-ph="settings.script.ph">
        <button type="button" class="btn" data-do="pick">选择脚本</button>
        <button type="button" class="btn main" data-do="add">加入白名单</button>
      </span>
    </div>
    <label class="field">
      <span>${titled('备注（选填，便于日后识别）')}</span>
      <input id="whitelist-note" data-i18n-ph="settings.whitelist.note.ph">
    </label>
    <div class="list"><p class="empty">正在读取白名单…</p></div>
    <label class="check" data-passing><input type="checkbox" data-audit><span>${titled('查看最近的拦截/放行留痕（审计日志）')}</span></label>
    <div class="notice audit" hidden></div>
  </section>`

/**
 * The order of the tests decides what the user reads. An entry with `exists: true`,
 * `fingerprintOk: false` and `enabled: true` is told as changed, in 'bad', because being enabled
 * counts for nothing once the fingerprint differs. A missing file comes first, since there is
 * nothing left to compare.
 */
function stateOf({ exists, fingerprintOk, enabled }: ScriptWhitelistView): [text: string, color: string] {
  if (!exists) return ['文件不存在（放行无效）', 'bad']
  if (!fingerprintOk) return ['脚本已改动，指纹不一致（放行无效，需重新确认）', 'bad']
  return enabled ? ['已启用（指纹一致：删除/移动将放行并留痕）', 'good'] : ['已停用', '']
}

/**
 * The toggle's label names the change it makes, not the present state: an enabled entry shows 停用.
 * The fingerprint is cut to its first 12 characters for display.
 */
function card(entry: ScriptWhitelistView) {
  const { path, note, sha256, enabled } = entry
  const [text, color] = stateOf(entry)
  return html`
    <div class="card with-actions" ${actsOn(path, fileName(path))}>
      <div class="card-title" translate="no">
        ${fileName(path)}<span class="card-text" title="${path}">${shortPath(path)}</span>
      </div>
      <div class="card-text">
        <span class="hint ${color}">${text}</span>
        ${note && html` ｜ 备注：<span translate="no">${note}</span>`} ｜ 指纹：<code>${sha256.slice(0, 12)}…</code>
      </div>
      <div class="row">
        <button type="button" class="btn small" data-do="toggle">${enabled ? '停用' : '启用'}</button>
        <button type="button" class="btn small" data-do="reconfirm">重新确认</button>
        <button type="button" class="btn small danger" data-do="remove">移出白名单</button>
      </div>
    </div>`
}

/**
 * The markup of `whitelistSection` must be inside `mask` before this runs, because the elements
 * are looked up here and kept for the handlers.
 */
export function wireWhitelist(mask: HTMLElement): void {
  const section = $('#whitelist', mask)
  const path = $<HTMLInputElement>('#whitelist-path', section)
  const note = $<HTMLInputElement>('#whitelist-note', section)
  const view: ListView<ScriptWhitelistView> = {
    element: $('.list', section),
    unreadable: '读取白名单失败：',
    whenEmpty: '白名单为空：当前所有脚本都按「删除/移动目标路径」判定（推荐的默认状态）。',
    card,
    // The same value that `card` passes to `actsOn`. The two have to stay equal for an action on a
    // card to belong to its entry.
    keyOf: ({ path }) => path,
    entries: [],
  }

  wireActions(section, view, {
    async pick() {
      fillIn(path, await apiPickFile('选择要放行的脚本（技能自身清理类脚本）', SCRIPT_FILTERS))
    },
    async add() {
      const entry = { path: path.value.trim(), note: note.value.trim() }
      if (!entry.path) return toast('请先选择或填写脚本绝对路径', 'warn')
      // A refused add returns here, before the fields are emptied, so the path and the note stay
      // as typed for another try.
      if (!showChange(view, await API.scriptWhitelistAdd(entry), '已加入白名单（按当前脚本指纹放行）')) return
      path.value = ''
      note.value = ''
      forgetEdits(section)
    },
    async toggle({ path, enabled }) {
      // `enabled` is the state before the press. For an enabled entry the request carries false
      // and the message says 已停用.
      const answer = await API.scriptWhitelistToggle(path, !enabled)
      showChange(view, answer, enabled ? '已停用该白名单' : '已启用该白名单')
    },
    async reconfirm({ path }) {
      // Only the path is sent. The hash that the page holds is that of the earlier confirmation,
      // so it takes no part.
      showChange(view, await API.scriptWhitelistReconfirm(path), '已按脚本当前内容重新确认指纹')
    },
    async remove({ path }) {
      showChange(view, await API.scriptWhitelistRemove(path), '已移出白名单')
    },
  })

  const auditBox = $('.audit', section)
  $<HTMLInputElement>('[data-audit]', section).addEventListener('change', event => {
    auditBox.hidden = !(event.target as HTMLInputElement).checked
    // Runs at each tick, so unticking and ticking again asks `showAudit` for the entries anew.
    if (!auditBox.hidden) return showAudit(auditBox)
  })

  // Not awaited: the section is wired and usable while the list still shows its reading line.
  void API.scriptWhitelist().then(answer => showList(view, answer))
}
