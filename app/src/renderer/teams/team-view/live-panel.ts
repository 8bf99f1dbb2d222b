/** What one of the team's models is writing now: the one that was heard last. */
import type { TeamLiveEvent } from '../../../shared/teams'
import { beforeNextPaint, doerOf, html, numbered, redraw, scrollToEnd, state, verbatim } from '../../common'
import { clippedName } from '../clipped-name'
import { clipStr } from '../group-chat'
import { partOfView } from './parts'

const TEXT_TAIL = 6000
const REASONING_TAIL = 1600

/**
 * Stands in the page until the first paint replaces it, so `.team-live` must be the element that
 * `paint` looks for.
 */
export const LIVE_PANEL = html`
  <div class="team-live"><p class="side-note">👁 实时过程：暂无执行中的任务（执行时在此显示大模型正文/推理）</p></div>`

/**
 * One place for the whole team: when two members write at once, the panel goes to whoever was
 * heard last.
 */
let latest: TeamLiveEvent | undefined

export function onTeamLive(live: TeamLiveEvent): void {
  if (live.teamId !== state.teamViewId) return
  latest = live
  // `paint` reads `latest` when it runs, so after several quick events it shows the newest and not
  // the one that asked for it.
  beforeNextPaint(paint)
}

function paint(): void {
  // The chat may have been closed or changed between the event and the paint.
  if (latest?.teamId !== state.teamViewId) return
  const { role, memberName, stepIndex = 0, stepLabel, text, reasoning, local, done } = latest
  // A finished step shows as done even if it ran locally.
  const how = done ? '✔ 完成' : local ? '⚡ 本地直呼 · 0 token' : html`<span class="busy-dot">● 生成中…</span>`
  redraw(
    partOfView('.team-live'),
    html`
      <header>
        <b>👁 实时过程 · ${role === 'pm' ? '👑 项目经理' : '👥'} ${clippedName(memberName)} <span class="how">${how}</span></b>
        <span class="side-note clip">${numbered('team.step', stepIndex + 1)}${stepLabel && html`：${verbatim(doerOf(stepLabel))}`}</span>
      </header>
      ${reasoning && html`<div class="thoughts">🧠 思考过程：<span class="said" translate="no">${clipStr(reasoning, REASONING_TAIL)}</span></div>`}
      ${text ? html`<p class="said" translate="no">${__i18n.translateRemarks(clipStr(text, TEXT_TAIL))}</p>` : html`<p>（思考中，等待输出…）</p>`}`,
  )
  // New text makes the boxes longer, so the end is sought after drawing.
  showLiveEnd()
}

/** What is hidden can't be scrolled, so a view that comes back from its chip needs it again. */
export function showLiveEnd(): void {
  // This box is there only when the model sent reasoning.
  const thoughts = partOfView('.thoughts')
  if (thoughts) scrollToEnd(thoughts)
  scrollToEnd(partOfView('.team-live'))
}
