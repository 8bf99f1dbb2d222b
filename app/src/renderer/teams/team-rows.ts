/** The teams and management groups that there are. */

import type { TeamSummary } from '../../shared/teams'
import type { ManagerSummary } from '../../shared/teams/managers'
import { actsOn, button, html, type Markup, namedGroup, numbered, say, state, verbatim } from '../common'
import { clippedName } from './clipped-name'
import { standingOf } from './group-chat'

/**
 * The three conditions exclude one another and together cover each team, so none is listed twice
 * or lost. A system team goes into the last group even when its origin is `preset`.
 */
const GROUPS: [title: string, holds: (team: TeamSummary) => boolean][] = [
  ['🎯 系统通用性创建', team => !team.system && team.origin === 'preset'],
  ['➕ 自定义创建', team => !team.system && team.origin !== 'preset'],
  ['⭐ 系统内置团队', team => team.system],
]

/**
 * The note about missing teams looks at teams only; management groups are still listed below it.
 */
export const builtTeams = (): Markup => html`
  ${state.teams.length === 0 && html`<p class="empty">尚未创建多Agent团队</p>`}
  ${GROUPS.map(([title, holds]) => group(title, state.teams.filter(holds).map(teamRow)))}
  ${group('🕹️ 项目经理Agent管理群', state.managers.map(managerRow))}`

/**
 * Gives `false` and no section when there are no rows, so an empty group leaves no heading behind.
 */
const group = (title: string, rows: Markup[]) =>
  rows.length > 0 &&
  html`<section class="section" ${namedGroup(say(title))}><h3>${title}（${rows.length}）</h3><div class="list">${rows}</div></section>`

function teamRow(team: TeamSummary): Markup {
  const { id, name, system, origin, status, running, pmName, memberCount, policy, lastRound, isWaiting } = team
  const isDissolved = status === 'dissolved'
  // Waiting for the user is a special case of being at work: it shows only while the team is
  // running.
  const atWork = isWaiting ? ['warn', '等待确认计划'] : ['busy', '本轮执行中']
  // Dissolved comes first and hides a running round; a team that is neither dissolved nor running
  // is ready.
  const [look, standing] = isDissolved ? ['', '已解散'] : running ? atWork : ['good', '就绪']
  // `planning` and `reviewing` have no label in `standingOf`, which would print the bare words.
  // These three statuses therefore share one label, and the others are looked up. Without a last
  // round the empty string matches none of them.
  const isUnderWay = ['running', 'planning', 'reviewing'].includes(lastRound?.status ?? '')
  // Of the last round's summary only the first line is shown. The mark for a switched-off
  // inspection needs an explicit `false`; a policy that doesn't say gets none. Restoring is
  // offered for dissolved teams only, dissolving for the others unless they are system teams, and
  // a system team can't be removed.
  return html`
    <div class="card team-row" ${actsOn(id, name)}>
      <div class="row">
        <span class="card-title">${clippedName(name)}</span>
        ${system && html`<span class="tag">系统团队</span>`}
        ${origin === 'preset' && html`<span class="tag">系统通用</span>`}
        <span class="badge ${look}">${standing}</span>
      </div>
      <p class="card-text">👑 项目经理：${clippedName(pmName || '—')}｜👥 主业务Agent ${memberCount} 个｜并发 ${policy.maxParallel}${policy.inspect === false && '｜巡检关'}</p>
      ${lastRound && html`<p class="card-text">最近一轮：${verbatim(lastRound.summary.split('\n', 1)[0]!)}（${isUnderWay ? '进行中' : standingOf(lastRound.status)[1]}）</p>`}
      <div class="row">
        ${button('enter', '进入群聊', 'small main')}
        ${button('edit', '编辑', 'small')}
        ${button('editPm', '👑 PM', 'small', '重新编辑项目经理Agent的名称/模型/技能/角色规则/记忆/插件')}
        ${isDissolved && button('restore', '启用', 'small')}
        ${!isDissolved && !system && button('dissolve', '解散', 'small')}
        ${!system && button('remove', '删除', 'small danger')}
      </div>
    </div>`
}

/**
 * The row looks like a team's, but its actions have names of their own: `enterGroup` here, `enter`
 * there. The id around the buttons is a management group's, so the two sets must not be mixed up.
 */
const managerRow = ({ id, name, managerName, pmTeamCount }: ManagerSummary): Markup => html`
  <div class="card team-row" ${actsOn(id, name)}>
    <span class="card-title">🕹️ ${clippedName(name)}</span>
    <p class="card-text">管理者：${clippedName(managerName)}${numbered('group.teams', pmTeamCount)}</p>
    <div class="row">
      ${button('enterGroup', '进入管理群聊', 'small main')}
      ${button('editGroup', '编辑', 'small')}
      ${button('removeGroup', '删除', 'small danger')}
    </div>
  </div>`
