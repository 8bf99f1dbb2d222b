/** The last things that happened to tools and flows. */
import type { ToolAuditEntry } from '../../../shared/tools'
import { API, answerOf, fmtDate, html, modalShell, openModal, toast, verbatim } from '../../common'

/**
 * `invoke` is absent because `line` words it by its outcome. A kind without an entry is shown
 * under its own raw name.
 */
const KINDS: Record<string, string> = { install: '➕ 新建', update: '✏️ 修改', remove: '🗑 删除' }

/**
 * The duration is compared with undefined, so that a call of 0 ms still shows its time. An entry
 * without a name falls back to the tool's id.
 */
function line({ at, kind, ok, name, toolId, ms, error }: ToolAuditEntry) {
  const what = kind === 'invoke' ? (ok ? '✅ 调用成功' : '❌ 调用失败') : (KINDS[kind] ?? kind)
  return html`<div>${fmtDate(at)}｜${what}｜${verbatim(name || toolId || '')}${ms !== undefined && `｜${ms} 毫秒`}${error && html`｜${verbatim(__i18n.translateText(error))}`}</div>`
}

/** Takes the place of the dialog that asks, if that is still there. */
export async function openAudit(from: HTMLElement): Promise<void> {
  // A failure is told even when the dialog has gone. Just the opening depends on `from`, or a late
  // answer would put the list over whatever the user has turned to since.
  const answer = await answerOf(API.toolAudit(80), '留痕读取失败')
  if (!answer.ok) return toast(answer.message, 'error')
  if (!from.isConnected) return
  const body = html`
    <div class="hint">只记录在本机（不会上传云端），用于排查“工具到底有没有被调用、报了什么错”。</div>
    ${answer.value.length > 0 ? html`<div class="notice stack">${answer.value.map(line)}</div>` : html`<div class="empty">（暂无记录）</div>`}`
  const foot = html`<button type="button" class="btn main" data-close>关闭</button>`
  openModal(modalShell('📜 工具调用留痕', body, foot), { lg: true })
}
