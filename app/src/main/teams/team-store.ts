/** One scope's teams and management groups are one document. */

import { listOf } from '../../shared/json'
import type { TeamRecord } from '../../shared/teams'
import type { Common } from '../../system/common'
import { broughtOf, modelHere } from '../../system/packaged-items'
import { type RecordForm, ScopedRecord } from '../../system/scoped-record'
import { asText, put } from '../../system/util'
import type { TeamContext, TeamDocument } from './context'
import { completeManager, completeTeam } from './records'

/**
 * Written into each saved document. Opening reads just the two lists, so the number has no say in
 * how a record is completed.
 */
const TEAM_STORE_VERSION = 1

export const teamDocument = (common: Common, onChange: Pick<RecordForm<TeamDocument>, 'opened' | 'leaving'>) =>
  new ScopedRecord<TeamDocument>(common, 'teams', {
    ...onChange,
    // A missing list and an empty entry must not reach the completers, so falsy entries are
    // filtered out before the mapping.
    open: ({ teams, managers }: Partial<TeamDocument>) => ({
      teams: listOf(teams).filter(Boolean).map(completeTeam),
      managers: listOf(managers).filter(Boolean).map(completeManager),
    }),
    stored: ({ teams, managers }) => ({ version: TEAM_STORE_VERSION, teams, managers }),
  })

/**
 * The merge is shallow: a list that is given replaces the saved one whole, and the list left out
 * stays as it is.
 */
export const saveTeams = ({ document }: TeamContext, changed: Partial<TeamDocument>): void =>
  document.save({ ...document.value, ...changed })

/** As it was saved. It costs little, for whoever only asks whether it is there. */
export const storedTeam = ({ teams }: Pick<TeamContext, 'teams'>, teamId: unknown): TeamRecord | undefined =>
  teams.find(({ id }) => id === asText(teamId))

/** With its members' names and everybody's models as they are now. */
export function findTeam(context: TeamContext, teamId: unknown): TeamRecord | null {
  const team = storedTeam(context, teamId)
  if (!team) return null
  // A member whose agent is gone, or has no name or no model, keeps what was saved with the team.
  const members = team.members.map(member => {
    const { name, modelConfigId } = context.deps.agents.get(member.agentId) ?? {}
    return name && modelConfigId ? { ...member, name, agentName: name, modelConfigId } : member
  })
  const { pm, arrival } = team
  const brought = broughtOf(broughtOf(arrival?.brought, 'pm'), 'modelConfigId')
  const modelConfigId = modelHere(pm.modelConfigId, brought, context.deps.models)
  // The result is a new object, so it is never the one that stands in the stored list.
  return { ...team, pm: { ...pm, modelConfigId }, members }
}

export function requireTeam(context: TeamContext, teamId: unknown): TeamRecord {
  const team = findTeam(context, teamId)
  if (!team) throw new Error('该多Agent群团队不存在（可能已被删除）')
  return team
}

/**
 * An unknown id throws before anything is saved. The record goes back with the names and models
 * that findTeam has just filled in, and `change` can't set `updatedAt`, which is spread last.
 * Since findTeam returns a copy, the entry to replace is looked up again with storedTeam.
 */
export function changeTeam(context: TeamContext, teamId: string, change: Partial<TeamRecord>): TeamRecord {
  const team = requireTeam(context, teamId)
  const changed = { ...team, ...change, updatedAt: Date.now() }
  saveTeams(context, { teams: put(context.teams, changed, storedTeam(context, teamId)) })
  return changed
}
