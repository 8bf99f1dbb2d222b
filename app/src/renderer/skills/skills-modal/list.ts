/** The list of skills in their dialog. Whoever gets a new one from the main process hands it to `setSkills`. */

import type { LocalRuleCandidate } from '../../../shared/settings'
import type { SkillView } from '../../../shared/skills'
import { $, actsOn, beforeNextPaint, html, type Markup, redrawList, say, state } from '../../common'
import type { Keyed } from '../../common/redraw'
import { renderToolbarSelects } from '../../tasks/toolbar'

/** Hundreds at once would hold the window up. */
const NEW_ROWS_A_FRAME = 20

/**
 * `state` is set first because both redraws read it. It may be called with the dialog closed: the
 * toolbar is still brought up to date, and `drawMore` returns at once.
 */
export function setSkills(skills: SkillView[]): void {
  state.skills = skills
  renderToolbarSelects()
  drawSkills()
}

/** Nothing while the dialog isn't open. */
export const shownList = (): HTMLElement | null => $('#modal-root .skills')

/**
 * The rows built so far in the current drawing. Its length is also the index of the next skill to
 * build, which is how one frame carries on from the last.
 */
let rows: Keyed[] = []

/**
 * Starts again from the first skill. A `drawMore` still pending from an earlier drawing does no
 * harm, since it reads `rows` and `state` when it runs.
 */
export function drawSkills(): void {
  rows = []
  drawMore()
}

function drawMore(): void {
  const list = shownList()
  if (!list) return
  // The rows say the same few words.
  const known = new Map<string, string>()
  const sayOnce = (text: string) => known.get(text) ?? known.set(text, say(text)).get(text)!
  // The end counts from what the list already shows. With 50 skills and an empty list, the passes
  // build 0–20, 20–40 and 40–50. If all 50 are shown, a redraw builds them in one pass, so the
  // list doesn't shrink to 20 and grow again.
  const next = state.skills.slice(rows.length, list.childElementCount + NEW_ROWS_A_FRAME)
  rows.push(...next.map((skill): Keyed => [skill.id, row(skill, sayOnce)]))
  redrawList(list, rows.length > 0 ? rows : [['', html`<div class="empty">暂无技能</div>`]])
  // Goes on frame by frame until each skill has its row.
  if (rows.length < state.skills.length) beforeNextPaint(drawMore)
}

/**
 * A rule is recognised by its script and pattern together. One that is saved but switched off
 * doesn't count, and without settings none does.
 */
export const isRuleEnabled = ({ script, pattern }: LocalRuleCandidate): boolean =>
  (state.settings?.localCommands ?? []).some(rule => rule.enabled && rule.script === script && rule.pattern === pattern)

type Say = (text: string) => string

/**
 * The parameter `say` hides the imported one, so the texts here go through the cache of the
 * current pass.
 */
function row(skill: SkillView, say: Say): Markup {
  const { id, name, description, remark, enabled, localRules } = skill
  // `protected` is asked first, so a protected skill is labelled a system skill whatever its
  // source.
  const source = skill.protected ? '系统技能' : skill.source === 'system' ? '系统默认' : '用户上传'
  return html`
    <div class="card with-actions skill" ${actsOn(id, name)}>
      <div class="card-title">
        <span translate="no">${name}</span>
        <span class="tag">${say(source)}</span>
        ${skill.thirdParty && html`<span class="tag" title="${say('从他人封装包导入的技能')}">${say('第三方导入')}</span>`}
        <span class="badge ${enabled && 'good'}">${say(enabled ? '已启用' : '已禁用')}</span>
        ${localRules.length > 0 && localBadge(localRules, say)}
      </div>
      <div class="card-text clamp" translate="no" title="${description}">${description}</div>
      ${remark && html`<div class="card-text">${say('备注：')}<span translate="no">${remark}</span></div>`}
      <div class="row">
        <input type="checkbox" role="switch" class="switch" data-do="toggle" aria-label="${say('启用/禁用')}"
          title="${say('启用/禁用')}" ${enabled && 'checked'}>
        ${
          enabled &&
          localRules.length > 0 &&
          html`<button type="button" class="btn small" data-do="local" title="${say(ABOUT_LOCAL)}">${say('⚡ 本地直呼')}</button>`
        }
        <button type="button" class="btn small" data-do="nodes" title="${say(ABOUT_NODES)}">${say('🔧 工具节点')}</button>
        ${!skill.protected && html`<button type="button" class="btn small danger" data-do="remove">${say('删除')}</button>`}
      </div>
    </div>`
}

const ABOUT_LOCAL = '一键启用该技能自带的本地直呼规则：任务文字命中后直接执行本机脚本，全程 0 token'
const ABOUT_NODES =
  '给这个技能登记「工具节点」：指定技能里哪几步要真实调用平台工具、每个参数从哪来。技能正文一个字都不改，手写接口的老写法继续可用'

/**
 * Needs at least one rule, which `row` checks: with none, 0 of 0 would read as enabled. With one
 * of two enabled it says ⚡ and 1/2, with both ✅ and 2/2.
 */
function localBadge(rules: LocalRuleCandidate[], say: Say): Markup {
  const on = rules.filter(isRuleEnabled).length
  const text = `${on < rules.length ? '⚡ 可 0 token 本地直呼' : '✅ 本地直呼已启用'}（${on}/${rules.length}）`
  return html`<span class="chip" title="${say('该技能自带 0 token 本地直呼推荐规则')}">${say(text)}</span>`
}
