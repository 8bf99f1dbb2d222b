/** How a round speaks: in its team's chat, and to the page when its state changes. One whose team is gone is silent. */
import type { MessageEndpoint, MessageKind, MessageMeta, RoundStatus, TeamRecord } from '../../shared/teams'
import { post } from './chat-logs'
import type { TeamContext } from './context'
import { type Goal, memberName, type Sender, type TeamAssignment, type TeamRound } from './round'
import { isAtHome, teamOf } from './round-home'
import type { MessageInput } from './team-bus'
import { emitState } from './views'

type Meta = Partial<MessageMeta>

/**
 * Unlike the function of the same name in records.ts, this makes a sender for the chat. The id is
 * fixed, so messages stay the manager's when its name changes.
 */
export const pmOf = ({ pm }: TeamRecord): MessageEndpoint => ({ role: 'pm', id: 'pm', name: pm.name })

/**
 * For a member who has left the team, memberName falls back to the id, so this needs no check
 * before it.
 */
const memberEndpoint = (team: TeamRecord, id: string): MessageEndpoint => ({
  role: 'member',
  id,
  name: memberName(team, id),
})

/** A stranger never reads as the user at this computer. */
export const userOf = (sender: Sender | undefined): { from: MessageEndpoint; meta: Meta } => ({
  from: sender
    ? { role: 'user', id: `${sender.via}:${sender.name}`, name: sender.name || '未知发送者' }
    : { role: 'user', id: 'user', name: '我' },
  meta: { generated: 'user', ...(sender && { via: sender.via }) },
})

/**
 * What a round says goes through here, except the user's words. If the round is no longer at home,
 * the message is dropped, not kept for later.
 */
function say(context: TeamContext, round: TeamRound, message: Omit<MessageInput, 'teamId'>): void {
  // The message's own meta comes last, so a caller can replace the defaults, as for a text that a
  // model has written.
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

/**
 * teamOf runs before `say` checks anything. It can, because it falls back to the team as last seen
 * when the record is gone.
 */
export const pmSays = (context: TeamContext, round: TeamRound, kind: MessageKind, text: string, meta?: Meta) =>
  say(context, round, { from: pmOf(teamOf(context, round)), kind, text, meta })

/** With or without a round, and without any model. */
export function pmAnswers(context: TeamContext, team: TeamRecord, text: string, kind: MessageKind = 'inspect'): void {
  // There is no round whose home could be checked, so this posts directly to the team that the
  // caller holds.
  const meta: Meta = { roundId: null, generated: 'deterministic', zeroToken: true }
  post(context, { teamId: team.id, from: pmOf(team), kind, text, meta })
}

/** What a model has answered outside any round. */
export function pmReplies(context: TeamContext, team: TeamRecord, answer: string): void {
  const meta: Meta = { roundId: null, generated: 'model' }
  post(context, { teamId: team.id, from: pmOf(team), kind: 'inspect', text: `答：${answer}`, meta })
}

export function pmTells(
  context: TeamContext,
  round: TeamRound,
  memberId: string,
  kind: MessageKind,
  text: string,
  meta: Meta,
) {
  // Read once, so that sender and receiver come from the same state of the team.
  const team = teamOf(context, round)
  say(context, round, { from: pmOf(team), to: memberEndpoint(team, memberId), kind, text, meta })
}

export function memberSays(
  context: TeamContext,
  round: TeamRound,
  { id, memberId }: Pick<TeamAssignment, 'id' | 'memberId'>,
  kind: MessageKind,
  text: string,
  meta: Meta,
): void {
  const from = memberEndpoint(teamOf(context, round), memberId)
  // The assignment's id ties the message to its piece of work; the spread after it lets the
  // caller's meta win.
  say(context, round, { from, kind, text, meta: { assignmentId: id, ...meta } })
}

/** To a round, or to the team while it has none. */
export function userSays(
  context: TeamContext,
  to: TeamRound | TeamRecord,
  { text, attachments, sender }: Omit<Goal, 'forceNew'>,
  more?: Meta,
): void {
  // A round is told from a team by its `teamId`, which a team record lacks. If TeamRecord ever got
  // a field of that name, a team would be taken for a round here.
  const [teamId, roundId] = 'teamId' in to ? [to.teamId, to.id] : [to.id, null]
  const files = attachments.map(({ path, name }) => ({ path, name }))
  const { from, meta } = userOf(sender)
  // Posts directly and not through `say`, so it doesn't ask whether a round is at home. The meta
  // of userOf marks the text as the user's, and `more` can override all before it.
  post(context, { teamId, from, kind: 'task', text, meta: { roundId, files, ...meta, ...more } })
}

/**
 * Has the same condition as `say`, so a round left behind with its scope doesn't refresh the page
 * of another.
 */
export function showState(context: TeamContext, round: TeamRound): void {
  if (isAtHome(context, round)) emitState(context, round.teamId)
}

/** A round that was stopped stays so. */
export function setStatus(context: TeamContext, round: TeamRound, status: RoundStatus): void {
  // Stages that are still ending may report a status after the stop; this keeps them from
  // overwriting it and from telling the page. Code that stops a round therefore can't set its last
  // status through here once `stopped` is true.
  if (round.stopped) return
  round.status = status
  showState(context, round)
}
