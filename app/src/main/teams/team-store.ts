/** One scope's teams and management groups are one document. It is written first; memory changes afterwards. */

import { listOf } from '../../shared/json'
import type { TeamRecord } from '../../shared/teams'
import type { ManagerGroupRecord } from '../../shared/teams/managers'
import type { Common } from '../../system/common'
import { asText, put } from '../../system/util'
import type { TeamContext } from './context'
import { completeManager, completeTeam } from './records'

const TEAM_STORE_VERSION = 1

interface TeamDocument {
  teams: TeamRecord[]
  managers: ManagerGroupRecord[]
}

export function readDocument(deps: Common, scope: string): TeamDocument {
  const { teams, managers } = deps.storeRead<Partial<TeamDocument>>(deps.secretProtector(), `teams:${scope}`, {})
  return {
    teams: listOf(teams).filter(Boolean).map(completeTeam),
    managers: listOf(managers).filter(Boolean).map(completeManager),
  }
}

export function writeDocument(deps: Common, scope: string, { teams, managers }: TeamDocument): void {
  deps.storeWrite(deps.secretProtector(), `teams:${scope}`, { version: TEAM_STORE_VERSION, teams, managers })
}

export function saveTeams(context: TeamContext, changed: Partial<TeamDocument>): void {
  writeDocument(context.deps, context.scope, { teams: context.teams, managers: context.managers, ...changed })
  Object.assign(context, changed)
}

export const findTeam = ({ teams }: TeamContext, teamId: unknown): TeamRecord | null =>
  teams.find(({ id }) => id === asText(teamId)) ?? null

export function requireTeam(context: TeamContext, teamId: unknown): TeamRecord {
  const team = findTeam(context, teamId)
  if (!team) throw new Error('该多Agent群团队不存在（可能已被删除）')
  return team
}

export function changeTeam(context: TeamContext, teamId: string, change: Partial<TeamRecord>): TeamRecord {
  const team = requireTeam(context, teamId)
  const changed = { ...team, ...change, updatedAt: Date.now() }
  saveTeams(context, { teams: put(context.teams, changed, team) })
  return changed
}
