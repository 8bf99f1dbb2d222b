/** How a round speaks: in its team's chat, and to the page when its state changes. One whose team is gone is silent. */
import type { Attachment } from '../../shared/tasks'
import type { MessageEndpoint, MessageKind, MessageMeta, RoundStatus, TeamRecord } from '../../shared/teams'
import { post } from './chat-logs'
import type { TeamContext } from './context'
import { memberName, type TeamAssignment, type TeamRound } from './round'
import { isAtHome, teamOf } from './round-home'
import type { MessageInput } from './team-bus'
import { emitState } from './views'

type Meta = Partial<MessageMeta>

export const pmOf = ({ pm }: TeamRecord): MessageEndpoint => ({ role: 'pm', id: 'pm', name: pm.name })

const memberEndpoint = (team: TeamRecord, id: string): MessageEndpoint => ({
  role: 'member',
  id,
  name: memberName(team, id),
})

function say(context: TeamContext, round: TeamRound, message: Omit<MessageInput, 'teamId'>): void {
  const meta: Meta = { roundId: round.id, generated: 'deterministic', ...message.meta }
  if (isAtHome(context, round)) post(context, { ...message, teamId: round.teamId, meta })
}

export const systemSays = (
  context: TeamContext,
  round: TeamRound,
  text: string,
  meta?: Meta,
  kind: MessageKind = 'system',
) => say(context, round, { kind, text, meta })

export const pmSays = (context: TeamContext, round: TeamRound, kind: MessageKind, text: string, meta?: Meta) =>
  say(context, round, { from: pmOf(teamOf(context, round)), kind, text, meta })

export function pmTells(
  context: TeamContext,
  round: TeamRound,
  memberId: string,
  kind: MessageKind,
  text: string,
  meta: Meta,
) {
  const team = teamOf(context, round)
  say(context, round, { from: pmOf(team), to: memberEndpoint(team, memberId), kind, text, meta })
}

export function memberSays(
  context: TeamContext,
  round: TeamRound,
  { id, memberId }: TeamAssignment,
  kind: MessageKind,
  text: string,
  meta: Meta,
): void {
  const from = memberEndpoint(teamOf(context, round), memberId)
  say(context, round, { from, kind, text, meta: { assignmentId: id, ...meta } })
}

export function userSays(context: TeamContext, round: TeamRound, text: string, attachments: Attachment[], meta?: Meta) {
  const files = attachments.map(({ path, name }) => ({ path, name }))
  const from = { role: 'user', id: 'user', name: '我' } as const
  say(context, round, { from, kind: 'task', text, meta: { generated: 'user', files, ...meta } })
}

export function showState(context: TeamContext, round: TeamRound): void {
  if (isAtHome(context, round)) emitState(context, round.teamId)
}

/** A round that was stopped stays so. */
export function setStatus(context: TeamContext, round: TeamRound, status: RoundStatus): void {
  if (round.stopped) return
  round.status = status
  showState(context, round)
}
