/**
 * Skills that a step is bound to and that aren't on this machine: their agent has come without them, or they were
 * deleted. The step works all the same, but not as its user expects.
 */
import type { RunDependencies } from '../dependencies'
import type { StepPlan } from '../plans'

type Registry = Pick<RunDependencies, 'skills'>

/** A team from a package names the skills that came after it. */
export function withArrivedSkills<Plan extends Pick<StepPlan, 'skillIds'>>(
  { skills }: Registry,
  plans: Plan[],
): Plan[] {
  if (plans.every(({ skillIds }) => skillIds.length === 0)) return plans
  const idOf = new Map(skills.list().map(({ id, name }) => [name, id]))
  return plans.map(plan => ({ ...plan, skillIds: plan.skillIds.map(bound => idOf.get(bound) ?? bound) }))
}

/** The names of those that will be used as soon as they are here. */
export function awaitedSkillNames({ skills }: Registry, bound: readonly string[]): string[] {
  const lacking = lackingOf(skills, bound)
  if (lacking.length === 0) return []
  return skills.awaited().flatMap(({ id, name }) => (lacking.includes(id) || lacking.includes(name) ? name : []))
}

/** Said before the work begins. */
export function missingSkillsNotes(
  { skills }: Registry,
  plans: readonly Pick<StepPlan, 'agentName' | 'skillIds'>[],
): string[] {
  const lacking = plans.map(({ agentName, skillIds }) => {
    const awaited = awaitedSkillNames({ skills }, skillIds)
    return { agentName, awaited, hasDeleted: lackingOf(skills, skillIds).length > awaited.length }
  })
  const waiting = lacking.filter(({ awaited }) => awaited.length > 0)
  const bereft = lacking.filter(({ hasDeleted }) => hasDeleted)
  return [
    waiting.length > 0 &&
      `「${namesOf(waiting)}」绑定的技能本机还没有，本次任务会在没有它们的情况下执行：${inList(waiting.flatMap(({ awaited }) => awaited))}`,
    bereft.length > 0 && `「${namesOf(bereft)}」绑定的技能有的已不存在，本次任务会在没有它们的情况下执行`,
  ].filter(note => note !== false)
}

function lackingOf(skills: Registry['skills'], bound: readonly string[]): string[] {
  if (bound.length === 0) return []
  const here = new Set(skills.list().map(({ id }) => id))
  return bound.filter(id => !here.has(id))
}

const inList = (names: readonly string[]): string => [...new Set(names)].join('、')

const namesOf = (plans: readonly { agentName: string }[]): string => inList(plans.map(({ agentName }) => agentName))
