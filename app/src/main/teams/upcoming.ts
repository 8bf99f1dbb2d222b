/** What rounds tell the management group that has dispatched their goal. There are no such groups yet. */
import type { TeamContext } from './context'
import type { TeamRound } from './rounds/round'

export type AwaitedKind = 'plan' | 'pmFirst' | 'contract' | 'memory'

export function relayTeamAwaitingToManager(
  _context: TeamContext,
  _round: TeamRound,
  _kind: AwaitedKind,
  _text: string,
): void {}

export function relayUserAdjustmentToManager(_context: TeamContext, _round: TeamRound, _text: string): void {}

/** Once for each round that has run, also when its team is gone by then. */
export function ringBack(_context: TeamContext, _round: TeamRound): void {}
