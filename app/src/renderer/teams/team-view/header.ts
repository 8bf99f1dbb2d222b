/** How the team and its round stand: title, status bar and task list. */
import { hasEnded, isActive, type TeamDetail, type TeamHistoryEntry, type TeamStateEvent } from '../../../shared/teams'
import { $, API, html, listed, type Markup, numbered, redraw, speak, state, toast, verbatim } from '../../common'
import { historyRow, shownText } from '../group-chat'
import { refreshTeams } from '../lists'
import { renderTeamConfirmBar } from './confirm-bar'
import { renderTeamMembers, takeMemberStates } from './members'
import { durationText, partOfView } from './parts'

/**
 * Statuses outside this table are shown as they are by `teamPhaseLabel`.
 */
const PHASES: Record<string, string> = {
  planning: '🧠 项目经理：正在分析任务、拆解子目标…',
  awaiting_confirm: '📋 等待你确认（执行计划 / 记忆规则）',
  running: '🟢 主业务Agent 执行中',
  reviewing: '🔍 项目经理：正在检查并交付成果',
  done: '✅ 本轮完成',
  failed: '❌ 本轮失败',
  stopped: '⛔ 已停止',
  interrupted: '已被重启中断',
}

const teamPhaseLabel = (status: string): string => PHASES[status] ?? `状态：${status || '—'}`

export function onTeamState(news: TeamStateEvent): void {
  const { teamId, status, round, members } = news
  // Comes before the check of the open team, because a plan may wait in a team that isn't on
  // display.
  void noteWaiting(teamId, round?.status === 'awaiting_confirm')
  if (!teamId || teamId !== state.teamViewId) return
  // `renderTeamStatus` writes the new status into `data-round`, so this comparison has to come
  // first. After it, the two would be equal and nothing would be spoken.
  if (round && round.status !== partOfView('.team-status').dataset.round) speakStanding(teamId, round)
  renderTeamStatus(round, members)
  // Must precede the drawing of the header, whose member rows read their marks from this news.
  takeMemberStates(news)
  // No team is held while the first read is still under way. Then there is nothing to merge the
  // event into, and the team is read instead.
  const team = state.teamViewTeam
  // Only the end of a round changes what the event doesn't carry: the task list.
  if (!team || (round && hasEnded(round))) return void refreshTeam(teamId)
  // Later spreads win: the event's fields replace those held, and what it doesn't carry, such as
  // `userText`, is kept from the held round. The empty text serves when no round was held.
  renderTeamHeader({
    ...team,
    status: status ?? team.status,
    round: round ? { userText: '', ...team.round, ...round, interrupted: round.status === 'interrupted' } : team.round,
    running: round !== null && isActive(round),
  })
}

/** A team waits without end, and its user may be anywhere in the window. */
async function noteWaiting(teamId: string, isWaiting: boolean): Promise<void> {
  // News that agrees with the list ends here, so the many events of a team that just works cost no
  // request.
  if (isWaiting === state.teams.some(team => team.id === teamId && team.isWaiting)) return
  // Looked up in the fresh list, as the plan may have been answered meanwhile. When the waiting is
  // over, this finds nothing and the list is merely brought up to date.
  const team = (await refreshTeams()).find(each => each.id === teamId && each.isWaiting)
  // A hidden view still has its team id, so the id alone doesn't show that the user sees the chat.
  const isInSight = teamId === state.teamViewId && !$('#team-view').hidden
  if (team && !isInSight) toast(html`🫂 ${verbatim(team.name)} <b>等待确认计划</b>`, 'warn', 8000)
}

/** A round's end is heard once, with its outcome. */
function speakStanding(teamId: string, round: NonNullable<TeamStateEvent['round']>): void {
  // The time keeps out results of earlier rounds, and the role those of members. If a member
  // reports an error and the manager then a final result, the latter is spoken.
  const outcome =
    hasEnded(round) &&
    state.teamMsgs[teamId]?.findLast(
      ({ kind, from, ts }) => ['final', 'error'].includes(kind) && from.role !== 'member' && ts >= round.startedAt,
    )
  speak(html`${teamPhaseLabel(round.status)}${outcome && html`\n${verbatim(shownText(outcome))}`}`)
}

/** When it fails, the view keeps what it shows. */
export async function refreshTeam(teamId: string): Promise<void> {
  const answer = await API.teamGet(teamId).catch(() => undefined)
  // The user may have moved on to another team during the request, whose header this answer must
  // not replace.
  if (answer?.ok && teamId === state.teamViewId) renderTeamHeader(answer.value)
}

export function renderTeamHeader(team: TeamDetail): void {
  // Kept for `confirmPlan`, for the timer of the member rows and for the next event, which is
  // merged into it.
  state.teamViewTeam = team
  redraw(partOfView('.group-name'), html`<span class="clip">🫂 ${verbatim(team.name)}</span>${badgeOf(team)}`)
  partOfView('[data-do=dissolve]').hidden = team.system
  // The last live text stays in the panel. The class takes away the mark that says it is still
  // being written.
  partOfView('.team-live').classList.toggle('at-rest', !team.running)
  renderTeamMembers(team)
  renderTeamTasks(team)
  renderTeamConfirmBar(team)
}

function renderTeamTasks({ history }: TeamDetail): void {
  const rows = history.map(taskRow)
  redraw(partOfView('.group-tasks'), rows.length > 0 ? html`${rows}` : html`<p class="empty">暂无已完成任务</p>`)
}

/**
 * The first match counts: a dissolved team shows nothing else, and a waiting plan comes before a
 * running round.
 */
function badgeOf({ status, round, running }: TeamDetail): Markup | false {
  if (status === 'dissolved') return html`<span class="badge">已解散</span>`
  if (round?.status === 'awaiting_confirm') return html`<span class="badge warn">等待确认计划</span>`
  return running && html`<span class="badge busy">本轮执行中</span>`
}

/**
 * Missing counts are shown as 0, while tokens that are missing or 0 are left out.
 */
const taskRow = (entry: TeamHistoryEntry): Markup =>
  historyRow({
    ...entry,
    figures:
      numbered('team.entry', entry.memberCount ?? 0, entry.pmCalls ?? 0) +
      (entry.tokens ? numbered('team.entry.tokens', entry.tokens) : ''),
    removeTooltip: '删除这条任务记录',
  })

/**
 * Just what the status bar reads, so that the round of an event and that of a team that was read
 * both fit.
 */
type Round = Pick<NonNullable<TeamStateEvent['round']>, 'status' | 'startedAt'>

export function renderTeamStatus(round: Round | null, members: TeamStateEvent['members']): void {
  const bar = partOfView('.team-status')
  bar.hidden = !round
  // The next event is compared with this. Opening a chat sets it without speaking, so a round
  // already under way isn't announced until its status changes.
  bar.dataset.round = round?.status
  if (!round) {
    bar.replaceChildren()
    return
  }
  const busy = members.filter(({ status }) => status === 'running').map(({ name }) => name)
  // A round without a start counts as 0 seconds, and so does one that seems to start in the future
  // because the clock was changed. 601,000 ms give 601 seconds, shown as 10 minutes and 1 second.
  const seconds = round.startedAt ? Math.max(0, Math.round((Date.now() - round.startedAt) / 1000)) : 0
  redraw(
    bar,
    html`<b>${teamPhaseLabel(round.status)}</b>
      ${busy.length > 0 && html`<span class="clip">正在执行：${verbatim(listed(busy))}</span>`}
      ${isActive(round) && html`<time class="push">${__i18n.t('team.elapsed')} ${durationText(seconds)}</time>`}`,
  )
}
