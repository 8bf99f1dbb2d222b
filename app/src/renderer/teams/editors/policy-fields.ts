/** How a team's rounds run. The service, not the page, keeps the numbers within their bounds. */
import { DEFAULT_POLICY, type PolicyInput, type TeamPolicy } from '../../../shared/teams'
import { field, html, type Markup, titled } from '../../common'
import { controlOf, modelEntries, select, typedIn } from './fields'

/**
 * The policy holds its times in milliseconds, while the form shows them in minutes.
 */
const MINUTE = 60_000

/**
 * The key is both the property of the policy and the name of the input. The min and max are in the
 * unit that the user sees, and unit is the factor from there to the stored value.
 */
const NUMBERS = [
  { key: 'maxParallel', label: '并发主业务Agent数（1~4）', min: 1, max: 4, unit: 1, hint: '' },
  { key: 'maxRevisions', label: '单个成员最多纠偏重做次数（0~5）', min: 0, max: 5, unit: 1, hint: '' },
  { key: 'inspectIntervalMs', label: '巡检间隔（分钟，长任务生效）', min: 1, max: 60, unit: MINUTE, hint: '' },
  {
    key: 'taskTimeoutMs',
    label: '单个成员超时（分钟，5~240）',
    min: 5,
    max: 240,
    unit: MINUTE,
    hint: '单个主业务Agent 最长执行时间；视频渲染/批量转换类长任务建议设 ≥ 90。',
  },
] as const

const SWITCHES = [
  ['inspect', '过程巡检（关闭可省 token，但失去纠偏）'],
  ['inspectOnStep', '每步立即巡检（更细但更费 token）'],
  ['kbEnabled', '子任务启用知识库检索'],
  ['autoConfirmPlan', '计划直接执行（不等待确认：已确认过程内容正确时勾选）'],
  ['dependencyScheduling', '依赖调度（有成果依赖的成员按依赖先后执行、独立成员并行；项目经理自动判断依赖）'],
  ['preReview', '任务预审（派发前先 0-token 硬规则 + 小模型语义预检，明显问题直接反馈不执行）'],
] as const

/** A package may hold anything here. What is on as a rule is off only where it says so. */
const isOn = (policy: TeamPolicy, key: (typeof SWITCHES)[number][0]): boolean =>
  DEFAULT_POLICY[key] ? policy[key] !== false : Boolean(policy[key])

/**
 * A stored time is rounded to whole minutes for display: 300000 ms shows as 5, and 90000 ms, being
 * 1.5 minutes, shows as 2. Plain counts are shown unrounded.
 */
export const policyFields = (policy: TeamPolicy = DEFAULT_POLICY): Markup => html`
  <div class="pair">
    ${NUMBERS.map(({ key, label, min, max, unit, hint }) =>
      field(
        label,
        html`<input type="number" name="${key}" min="${min}" max="${max}" value="${unit === 1 ? policy[key] : Math.round(policy[key] / unit)}">`,
        hint,
      ),
    )}
  </div>
  ${SWITCHES.map(([key, label]) => html`<label class="check"><input type="checkbox" name="${key}" ${isOn(policy, key) && 'checked'}><span>${titled(label)}</span></label>`)}
  ${field(
    '预审小模型（用小模型更省算力，空 = 用项目经理模型）',
    select('preReviewModelConfigId', modelEntries(), policy.preReviewModelConfigId, '— 用项目经理模型 —'),
  )}`

export function typedPolicy(mask: HTMLElement): PolicyInput {
  const policy: PolicyInput = { preReviewModelConfigId: typedIn(mask, 'preReviewModelConfigId') }
  for (const { key, min, unit } of NUMBERS) {
    // An empty number box gives NaN here, not 0.
    const typed = controlOf(mask, key).valueAsNumber
    // Zero is kept only where the minimum is 0, as for maxRevisions. Elsewhere 0, like NaN, is
    // falsy after the multiplication and yields the default. Typing 5 for a time gives 5 * 60000 =
    // 300000.
    policy[key] = typed === 0 && min === 0 ? 0 : typed * unit || DEFAULT_POLICY[key]
  }
  // Writes false for an unticked box instead of leaving the key out, since isOn takes a missing
  // key as on where the default is on.
  for (const [key] of SWITCHES) policy[key] = controlOf(mask, key).checked
  return policy
}
