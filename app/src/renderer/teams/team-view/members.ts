/** Who is in the team and who is busy. A member that works for long gets a bar towards its time-out. */
import type { TeamDetail, TeamMember, TeamStateEvent } from '../../../shared/teams'
import { html, type Markup, numbered, redraw, say, state } from '../../common'
import { memberRow, ownerRow } from '../group-chat'
import { durationText, partOfView } from './parts'

/**
 * Ten minutes, and a member needs more than that for its bar to appear.
 */
const LONG_RUN_MS = 600_000
const TICK_MS = 15_000
/**
 * Half an hour, used when an assignment comes without a time-out or with 0.
 */
const USUAL_TIMEOUT_MS = 1_800_000

type MemberState = TeamStateEvent['members'][number]

/** The last news of the open team. Right after opening there are none, and nobody is marked. */
let news: TeamStateEvent | undefined
let tick: ReturnType<typeof setInterval> | undefined

export function takeMemberStates(latest: TeamStateEvent | undefined): void {
  news = latest
  scheduleTeamProgressTick()
}

function scheduleTeamProgressTick(): void {
  // Working time grows without any event, so the rows are redrawn by a timer, but just while
  // someone is running.
  if (news?.members.some(({ status }) => status === 'running')) {
    // Keeps a timer that already runs. Otherwise each event would start one more, and the earlier
    // ones could no longer be stopped.
    tick ??= setInterval(() => state.teamViewTeam && renderTeamMembers(state.teamViewTeam), TICK_MS)
    return
  }
  clearInterval(tick)
  // Without this, `??=` would take the stopped timer for a running one and never start again.
  tick = undefined
}

/**
 * Called when the view closes, so the next team doesn't take over these marks and no timer is left
 * behind.
 */
export const forgetMemberStates = (): void => takeMemberStates(undefined)

const busyDot = (tooltip: string): Markup => html`<span class="busy-dot" title="${say(tooltip)}">●</span>`

export function renderTeamMembers({ roster, members }: TeamDetail): void {
  // The manager has no entry of its own among the states looked up here. The phase of the round
  // tells whether it is thinking.
  const phase = news?.round?.status
  const isThinking = phase === 'planning' || phase === 'reviewing'
  redraw(
    partOfView('.group-members'),
    html`${ownerRow(roster.find(({ role }) => role === 'pm')?.name ?? '', isThinking && busyDot('项目经理正在分析/拆解/复核'))}
      ${members.length > 0 ? members.map(rowOf) : html`<p class="empty">暂无主业务Agent</p>`}`,
  )
}

function rowOf({ id, name, agentName, duty }: TeamMember): Markup {
  // A member may have several assignments.
  const stateOf = (wanted: string) => news?.members.find(({ memberId, status }) => memberId === id && status === wanted)
  // Running wins: a member with one assignment skipped and another under way shows the dot, not
  // the skip mark.
  const [running, skipped] = [stateOf('running'), stateOf('skipped')]
  // An empty reason counts as none and gets the general text.
  const reason = say(skipped?.skippedReason || '前置未完成，已跳过')
  return memberRow({
    id,
    name: name || agentName,
    mark: running ? busyDot('该主业务Agent正在执行') : skipped && html`<span title="${reason}">⏭️</span>`,
    below: html`<p class="side-note clip" translate="no" title="${duty}">${duty}</p>${running && progressOf(running)}`,
    removeTooltip: '移出本群',
  })
}

function progressOf({ startedAt, timeoutMs }: MemberState): Markup | false {
  const elapsed = startedAt ? Date.now() - startedAt : 0
  if (elapsed <= LONG_RUN_MS) return false
  // After 601,000 of 1,800,000 ms this gives 33. The cap keeps a member that runs past its
  // time-out at 100.
  const percent = Math.min(100, Math.round((100 * elapsed) / (timeoutMs || USUAL_TIMEOUT_MS)))
  const label = `${__i18n.t('team.worked')} ${durationText(Math.floor(elapsed / 1000))}`
  return html`
    <progress max="100" value="${percent}" title="${label}${numbered('team.worked.share', percent)}"></progress>
    <p class="side-note">${label}</p>`
}
