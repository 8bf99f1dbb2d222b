/** The rows of a chat's side panel. */
import { actsOn, html, type Markup, say, verbatim } from '../../common'

/**
 * The tooltip comes in untranslated and is translated here, so callers must not pass it through
 * `say` first.
 */
const removeButton = (action: string, tooltip: string): Markup =>
  html`<button type="button" class="btn-icon" data-do="${action}" title="${say(tooltip)}">✕</button>`

export const ownerRow = (name: string, mark?: Markup | false): Markup => html`
  <div class="side-row"><div class="side-name"><span class="clip" title="${name}">👑 ${verbatim(name)}</span>${mark}<span class="tag">群主</span></div></div>`

interface Member {
  id: string
  name: string
  mark?: Markup | false
  below: Markup
  removeTooltip: string
}

/**
 * The id sits on the row and not on its button: a click on the button finds it in the element
 * around it. `below` is markup that the caller has already built.
 */
export const memberRow = ({ id, name, mark, below, removeTooltip }: Member): Markup => html`
  <div class="side-row" ${actsOn(id, name)}>
    <div><div class="side-name"><span class="clip" title="${name}">👥 ${verbatim(name)}</span>${mark}</div>${below}</div>
    ${removeButton('remove-member', removeTooltip)}
  </div>`

interface Entry {
  id: string
  userText: string
  status: string
  figures: string
  removeTooltip: string
}

/**
 * The tone becomes a class of the badge. `interrupted` is also put in by the management group's
 * view, for entries whose goal was cut off.
 */
const STANDINGS: Record<string, [tone: string, label: string]> = {
  done: ['good', '完成'],
  failed: ['bad', '失败'],
  running: ['busy', '正在执行'],
  stopped: ['', '已停止'],
  interrupted: ['', '已被重启中断'],
}

/**
 * A status without a row is shown as its own word and without a tone: `planning` gives an empty
 * tone and the label `planning`.
 */
export const standingOf = (status: string) => STANDINGS[status] ?? (['', status] as const)

/**
 * The goal is translated once and used for the row's name, its tooltip and its text, so the three
 * can't differ.
 */
export function historyRow({ id, userText, status, figures, removeTooltip }: Entry): Markup {
  const [tone, label] = standingOf(status)
  const goal = __i18n.translateRemarks(userText)
  return html`
    <div class="side-row" ${actsOn(id, goal)}>
      <div>
        <p class="clamp" translate="no" title="${goal}">${goal}</p>
        <p class="side-note row"><span class="badge ${tone}">${label}</span> <span>${figures}</span></p>
      </div>
      ${removeButton('remove-entry', removeTooltip)}
    </div>`
}
