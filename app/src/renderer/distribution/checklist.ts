/** The system items that a package or an installer is to carry. All are ticked at first. */
import type { PackageCounts, PackageSelection } from '../../shared/distribution'
import { $, $$, html, type Markup, state, verbatim } from '../common'

/**
 * Draws the tick lists of system skills, agents and teams for the packaging dialogs and reads the
 * ticked boxes back as a selection. The items are filtered out of the shared state at each call,
 * so counts and lists follow what it holds at that moment. The data-group attribute joins the two
 * halves: the markup writes a selection field's name there, and the reader takes it as the key.
 * Toggles can be bound only once the markup is in the dialog.
 */
const systemItems = () => ({
  skills: state.skills.filter(skill => skill.protected && skill.source === 'user'),
  agents: state.agents.filter(({ system }) => system),
  teams: state.teams.filter(({ system }) => system),
})

export function systemItemCounts(): PackageCounts {
  const { skills, agents, teams } = systemItems()
  return { skills: skills.length, agents: agents.length, teams: teams.length }
}

const row = (value: string, name: string, note: Markup | string): Markup => html`
  <label class="check">
    <input type="checkbox" value="${value}" checked>
    <span class="clamp">${verbatim(name)} ${note && html`<span class="hint">— ${note}</span>`}</span>
  </label>`

/**
 * The "all" box stands outside .options, so neither the toggle nor the collecting takes it for an
 * item.
 */
const group = (field: keyof PackageSelection, title: string, rows: Markup[]): Markup => html`
  <div class="binding" data-group="${field}">
    <div class="row">
      <span><b>${title}</b>（${rows.length}）</span>
      <label class="check push"><input type="checkbox" class="all" checked><span>全选</span></label>
    </div>
    <div class="options">${rows.length > 0 ? rows : html`<p class="hint">（暂无）</p>`}</div>
  </div>`

export function systemSelectionHTML(): Markup {
  const { skills, agents, teams } = systemItems()
  // Skill descriptions are cut after 30 characters: one of 31 keeps 30 and gets an ellipsis, one
  // of 30 stays whole. The s flag lets the cut run across line breaks, and u keeps an emoji from
  // being halved.
  return html`
    ${group(
      'skillNames',
      __i18n.t('package.skills'),
      skills.map(({ name, description }) =>
        row(name, name, description && verbatim(description.replace(/^(.{30}).+/su, '$1…'))),
      ),
    )}
    ${group(
      'agentIds',
      __i18n.t('package.agents'),
      agents.map(({ id, name, skillIds }) => row(id, name, `关联技能 ${skillIds.length} 个（自动连带）`)),
    )}
    ${group(
      'teamIds',
      '系统多Agent团队',
      teams.map(({ id, name, memberCount }) => row(id, name, `成员 ${memberCount} 个（自动连带其 Agent 与技能）`)),
    )}`
}

export function bindSelectionToggles(mask: HTMLElement): void {
  for (const element of $$('[data-group]', mask)) {
    const all = $<HTMLInputElement>('.all', element)
    all.addEventListener('change', () => {
      // Setting checked from a script fires no change event, so this can't set off further
      // handlers.
      for (const box of $$<HTMLInputElement>('.options input', element)) box.checked = all.checked
    })
  }
}

/**
 * A group with nothing ticked still gives an empty array, as in { skillNames: ['a'], agentIds: [],
 * teamIds: [] }.
 */
export const collectSystemSelection = (mask: HTMLElement): PackageSelection =>
  Object.fromEntries(
    $$('[data-group]', mask).map(element => [
      element.dataset.group,
      $$<HTMLInputElement>('.options :checked', element).map(({ value }) => value),
    ]),
  )
