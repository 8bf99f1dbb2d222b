/** Everything of a management group's view but its messages. What is being typed into it stays. */
import { AWAITED, type ManagerDetail, type ManagerTeamConfirm } from '../../../shared/teams/managers'
import { $, actsOn, html, type Markup, numbered, redraw, redrawList, say, state, verbatim } from '../../common'
import { clippedName } from '../clipped-name'
import { historyRow, memberRow, ownerRow } from '../group-chat'

/**
 * The selector is looked up under `#manager-view`, as a team's chat can be on the page at the same
 * time and is built from the same classes.
 */
export const partOfView = (selector: string): HTMLElement => $(`#manager-view ${selector}`)

/** An answer for a group that isn't open any more is dropped. */
export function showGroup(group: ManagerDetail): void {
  if (group.id !== state.managerRawId) return
  state.managerViewTeam = group
  renderManagerMembers(group)
  renderManagerTasks(group)
  renderManagerConfirmBar(group)
  renderManagerTeamConfirms(group)
}

function renderManagerMembers({ manager, pmTeams }: ManagerDetail): void {
  const rows = pmTeams.map(({ teamId, teamName, pmName }) =>
    memberRow({
      id: teamId,
      name: teamName,
      below: html`<p class="side-note clip" title="${pmName}">项目经理：${verbatim(pmName)}</p>`,
      removeTooltip: '移出本管理群',
    }),
  )
  const none = html`<p class="empty">暂无项目经理Agent（点「＋ 添加」加入）</p>`
  redraw(
    partOfView('.group-members'),
    html`${ownerRow(manager?.name || '管理者Agent')}${rows.length > 0 ? rows : none}`,
  )
}

/**
 * An entry listed in `cutGoals` is shown as interrupted whatever status it was stored with. The id
 * that goes along is the one `remove-entry` later sends as `historyId`.
 */
function renderManagerTasks({ history, cutGoals }: ManagerDetail): void {
  const rows = history.map(entry =>
    historyRow({
      ...entry,
      status: cutGoals.includes(entry.id) ? 'interrupted' : entry.status,
      figures: numbered('group.dispatched', entry.dispatchedCount ?? 0),
      removeTooltip: '删除这条任务清单记录',
    }),
  )
  redraw(partOfView('.group-tasks'), html`${rows.length > 0 ? rows : html`<p class="empty">暂无任务清单</p>`}`)
}

/**
 * The subject completes the names of the actions: `split` gives `accept-split` and `redo-split`,
 * which must exist as keys of `ACTIONS`. The input has no name; the click handler finds it as the
 * first one in the surrounding `group-confirm`.
 */
const answers = (subject: 'split' | 'team', placeholder: string): Markup => html`
  <div class="with-button">
    <input class="input" placeholder="${say(placeholder)}">
    <button type="button" class="btn main" data-do="accept-${subject}">✅ 确认执行</button>
    <button type="button" class="btn" data-do="redo-${subject}">✏️ 修改后重来</button>
  </div>`

function renderManagerConfirmBar({ pendingPlan }: ManagerDetail): void {
  const bar = partOfView('.split')
  bar.hidden = !pendingPlan
  // Emptying the bar, and not just hiding it, throws away what was typed, so the next plan doesn't
  // start with remarks on the last one.
  if (bar.hidden) bar.replaceChildren()
  else
    redraw(
      bar,
      html`<h3>📋 管理者 Agent 已给出拆解方案，请确认后再派发</h3>${answers('split', '（可选）要调整的地方，例如：先做技术标再做视频')}`,
    )
}

function renderManagerTeamConfirms({ pendingTeamConfirms: waiting }: ManagerDetail): void {
  const box = partOfView('.team-confirms')
  box.hidden = waiting.length === 0
  if (box.hidden) {
    box.replaceChildren()
    return
  }
  const head = html`
    <div class="group-confirm">
      <div class="row">
        <h3>🪄 有 ${waiting.length} 个多Agent群方案待确认，可一键授权管理者 Agent 代为确认</h3>
        <button type="button" class="btn small push" data-do="authorize">🪄 授权管理者 Agent 全部确认</button>
      </div>
    </div>`
  // Each card is keyed by its team and the heading by `all`. With keys, a card that moves up when
  // the one above it is answered remains the same card and keeps what is being typed into it.
  redrawList(box, [['all', head], ...waiting.map(entry => [entry.teamId, card(entry)] as const)])
}

/**
 * `actsOn` puts the team's id around the buttons, and `accept-team` and `redo-team` send it along.
 * The entry's kind only picks the word for what is awaited; the text itself is translated as a
 * plan in either case.
 */
const card = ({ teamId, teamName, kind, text }: ManagerTeamConfirm): Markup => html`
  <div class="group-confirm" ${actsOn(teamId, teamName)}>
    <h3>👥 多Agent群「${clippedName(teamName)}」的项目经理已给出${AWAITED[kind]}，等待你确认</h3>
    <div class="relayed" translate="no" tabindex="0">${__i18n.translateMessage({ teamId, kind: 'plan', text })}</div>
    ${answers('team', '（可选）调整意见')}
  </div>`
