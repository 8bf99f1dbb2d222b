/** "换个人做": what one member does becomes another's, who goes on with it as it stands. */
import { ableTeam } from '../able-members'
import type { TeamContext } from '../context'
import type { TeamAssignment, TeamRound } from '../round'
import { teamOf } from '../round-home'
import type { Adjustment } from './adjustment-reply'
import { resolveMember } from './plan-reply'

/** Answers what has changed hands: none where it isn't clear what is meant. Nothing where nobody is to take over anything. */
export function handOver(
  context: TeamContext,
  round: TeamRound,
  { targets, successor }: Pick<Adjustment, 'targets' | 'successor'>,
): TeamAssignment[] | undefined {
  const team = teamOf(context, round)
  const next = resolveMember(ableTeam(context, team), successor)
  const named = targets.map(target => resolveMember(team, target))
  const works = round.assignments.filter(({ contract }) => !contract)
  const theirs = works.filter(({ memberId }) => named.includes(memberId))
  const others = (theirs.length > 0 ? theirs : works).filter(({ memberId }) => memberId !== next)
  // "让甲重写" may name 甲 as its own successor.
  if (!next || (theirs.length > 0 && others.length === 0)) return undefined
  const open = others.filter(({ status }) => status !== 'done')
  if (theirs.length === 0 && open.length !== 1) return []
  const taken = open.length > 0 ? open : others
  const before = taken.map(({ memberId }) => memberId)
  for (const assignment of taken) {
    const formerMembers = [...(assignment.formerMembers ?? []), assignment.memberId]
    Object.assign(assignment, { memberId: next, formerMembers, revisionRound: 0, aborted: false, _isAskedAgain: false })
  }
  // A former member may still have something else on which the same others build.
  const isLeft = (id: string) => round.assignments.some(({ memberId }) => memberId === id)
  for (const assignment of round.assignments) {
    const { dependsOn } = assignment
    if (dependsOn.some(id => before.includes(id))) assignment.dependsOn = [...dependsOn.filter(isLeft), next]
  }
  return taken
}
