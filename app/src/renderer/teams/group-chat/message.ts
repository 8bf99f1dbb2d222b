/** One message of a group's chat. Only the platform's own words in it are translated, and nothing becomes markup. */
import type { TeamMessage } from '../../../shared/teams'
import { fmtDate, html, type Markup, numbered, say, verbatim, writing } from '../../common'
import { clippedName } from '../clipped-name'

/**
 * Counted in UTF-16 units of the text as shown, after translation. A text of exactly 2000 stays
 * whole; one of 2001 shows its first 2000 with an ellipsis and the button that unfolds it.
 */
const TEAM_FOLD_CHARS = 2000

/**
 * The record is typed by the message's kind, so a kind added to the shared type doesn't compile
 * until it has a row here. A tone goes into the class attribute as it stands, which is how `good
 * final` gives the chip two classes.
 */
const TEAM_KIND_META: Record<TeamMessage['kind'], { icon: string; label: string; tone?: string }> = {
  task: { icon: '📌', label: '派发任务', tone: 'good' },
  preReview: { icon: '🧪', label: '任务预审' },
  ack: { icon: '✅', label: '收到' },
  plan: { icon: '🧭', label: '任务拆解' },
  assign: { icon: '📨', label: '派发子任务', tone: 'warn' },
  progress: { icon: '⚙️', label: '过程节点' },
  deliver: { icon: '📦', label: '成果提交', tone: 'info' },
  inspect: { icon: '🔎', label: '过程巡检', tone: 'info' },
  revise: { icon: '🔄', label: '纠偏修改', tone: 'warn' },
  stop: { icon: '⛔', label: '停止', tone: 'bad' },
  final: { icon: '🏁', label: '最终复核', tone: 'good final' },
  error: { icon: '❌', label: '异常', tone: 'bad' },
  system: { icon: 'ℹ️', label: '系统' },
}

/**
 * A kind that the table doesn't know is shown as a system message. Asking for an own property
 * matters: a plain lookup of `toString` would find the function every object inherits, and not a
 * row.
 */
const teamKindMeta = (kind: TeamMessage['kind']) =>
  TEAM_KIND_META[Object.hasOwn(TEAM_KIND_META, kind) ? kind : 'system']

/** Its characters stay as they are. */
export const md2html = (text?: string): Markup => writing(text ?? '')

/** The end of a text. */
export const clipStr = (text: string, length: number): string => text.slice(-length)

/** Very old messages have no id. */
export const messageKey = ({ id, seq }: TeamMessage): string => String(id || seq)

/**
 * What is drawn, unfolded and spoken all comes through here, so the three agree on the wording. A
 * message without text gives an empty string and is never handed to the translation.
 */
export const shownText = (message: TeamMessage): string => (message.text ? __i18n.translateMessage(message) : '')

/** With its day, unless that is today. */
const timeOf = (timestamp: number): string => fmtDate(timestamp).replace(fmtDate(Date.now()).slice(0, 11), '')

/**
 * By the `via` in a message's meta, which `senderOf` turns into a string before it looks here.
 */
const WAYS: Record<string, string> = { feishu: '（飞书）', wecom: '（企业微信）' }

/**
 * The order of the cases counts. A user's message that came in by another way carries `via` and is
 * shown under that sender's name; one without it is the user at this screen. Any other role, and a
 * message without a sender, ends up as the system.
 */
function senderOf({ from, meta }: TeamMessage): Markup {
  if (from?.role === 'pm') return html`👑 ${from.name ? clippedName(from.name) : '项目经理Agent'}（群主）`
  if (from?.role === 'member') return html`👥 ${from.name ? clippedName(from.name) : '主业务Agent'}`
  if (from?.role === 'user' && meta?.via) return html`📱 ${clippedName(from.name)}${WAYS[String(meta.via)]}`
  return html`${from?.role === 'user' ? '🙋 我' : 'ℹ️ 系统'}`
}

/**
 * The `data-id` is the message's key, the same one by which `watchMessages` finds the message
 * again when its text is to be unfolded. The `folded` paragraph has to stay inside the article,
 * because the unfolding looks for it there and removes it.
 */
export function teamMsgHtml(message: TeamMessage, deletable: boolean): Markup {
  const { from, to, meta, ts } = message
  const text = shownText(message)
  const { icon, label, tone } = teamKindMeta(message.kind)
  const isFolded = text.length > TEAM_FOLD_CHARS
  // The test for null is needed since `typeof null` is also `object`. A message to the whole
  // group, or one whose `to` is no object, gets no chip.
  const isDirected = typeof to === 'object' && to !== null && (to.role as string) !== 'group'
  // Without a count the total is 0, and the chip is left out.
  const total = meta?.tokens?.total ?? 0
  const files = meta?.files ?? []
  return html`
    <article class="group-message" data-id="${messageKey(message)}" data-role="${from?.role}">
      <header>
        <b class="sender">${senderOf(message)}</b>
        <span class="kind ${tone}">${icon} ${label}</span>
        ${isDirected && html`<span class="chip">📩 定向 @${clippedName(to.name || to.id)}</span>`}
        ${meta?.zeroToken && html`<span class="chip">${__i18n.t('team.tokens.none')}</span>`}
        ${total > 0 && html`<span class="chip">${numbered('team.tokens', total)}</span>`}
        <time class="push">${timeOf(ts)}</time>
        ${
          deletable &&
          html`<button type="button" class="btn-icon" data-do="delete-message"
            title="${say('删除这条群消息（只删本地聊天记录）')}">🗑</button>`
        }
      </header>
      <div class="text" translate="no">${md2html(text.slice(0, TEAM_FOLD_CHARS))}${isFolded && '…'}</div>
      ${
        isFolded &&
        html`<p class="row hint folded">${numbered('team.folded', text.length)}
          <button type="button" class="btn small" data-do="unfold">展开全文</button></p>`
      }
      ${
        files.length > 0 &&
        html`<p class="row">${files.map(
          ({ path, name }) =>
            html`<button type="button" class="chip" data-do="open-file" title="${path}">📎 ${verbatim(name)}</button>`,
        )}</p>`
      }
    </article>`
}
