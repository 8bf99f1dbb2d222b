/** "换个人做": what one member hasn't finished becomes another's, who goes on with it as it stands. */
import { ableTeam } from '../able-members'
import type { TeamContext } from '../context'
import type { TeamAssignment, TeamRound } from '../round'
import { teamOf } from '../round-home'
import type { Adjustment } from './adjustment-reply'
import { resolveMember } from './plan-reply'

/** Answers what has changed hands: nothing where it isn't clear who is to do what. */
export function handOver(
  context: TeamContext,
  round: TeamRound,
  { targets, successor }: Pick<Adjustment, 'targets' | 'successor'>,
): TeamAssignment[] {
  const team = teamOf(context, round)
  const next = resolveMember(ableTeam(context, team), successor)
  const named = targets.map(target => resolveMember(team, target)).filter(id => id !== '' && id !== next)
  const open = round.assignments.filter(({ status, contract }) => status !== 'done' && !contract)
  const taken = named.length > 0 ? open.filter(({ memberId }) => named.includes(memberId)) : open
  if (!next || taken.length === 0 || (named.length === 0 && taken.length > 1)) return []
  const before = taken.map(({ memberId }) => memberId)
  for (const assignment of taken) {
    Object.assign(assignment, { memberId: next, revisionRound: 0, aborted: false, _isAskedAgain: false })
  }
  // A member may have finished something else, on which the same others build.
  const isLeft = (id: string) => !before.includes(id) || round.assignments.some(({ memberId }) => memberId === id)
  for (const assignment of round.assignments) {
    const { dependsOn } = assignment
    if (dependsOn.some(id => before.includes(id))) assignment.dependsOn = [...dependsOn.filter(isLeft), next]
  }
  return taken
}
