/** Teams that travel: in packages to other machines, and from the guest to a user who signs in. */

import type { AgentRecord } from '../../shared/agents'
import { listOf } from '../../shared/json'
import { type ExportedTeam, MANAGER_CHAT, type TeamMember, type TeamRecord } from '../../shared/teams'
import { GUEST_SCOPE } from '../../system/common'
import { wasDeleted, withArrived } from '../../system/packaged-items'
import { asText, errorText, trimmed } from '../../system/util'
import { chatRecordName } from './chat-logs'
import type { TeamContext } from './context'
import { completeTeam } from './records'

export interface Promotion {
  id?: string
  newName?: string
  newDescription?: string
}

export interface ImportOptions {
  /** Skills are named in a package; their ids differ from machine to machine. */
  nameToId?: Map<string, string> | Record<string, string>
  /** The package's agents as they are here, by the ids that they have there. */
  agentsById?: ReadonlyMap<string, Pick<AgentRecord, 'id' | 'name' | 'modelConfigId'>>
  /** What is gone of these stays so. */
  broughtBefore?: ReadonlySet<string>
}

/** In a package these are of its maker's machine, or of its maker's work. */
const CHOSEN_HERE = ['modelConfigId', 'preReviewModelConfigId', 'pluginId', 'pluginIds', 'pluginPath', 'memory']

export function promotionOf(teams: TeamRecord[], { id, newName, newDescription }: Promotion): Partial<TeamRecord> {
  const name = trimmed(newName)
  if (!name) throw new Error('多Agent团队名称不能为空')
  if (teams.some(other => other.name === name && other.id !== id)) throw new Error(`团队名称「${name}」已存在，请更换`)
  return { name, description: trimmed(newDescription), system: true }
}

export const exportedTeams = (teams: TeamRecord[]): ExportedTeam[] =>
  teams.filter(({ system }) => system).map(team => structuredClone(exportedForm(team)))

const exportedForm = (team: TeamRecord): ExportedTeam => {
  const { id, name, description, status, createdAt, updatedAt, pm, members, policy, memory } = team
  return { id, name, description, status, createdAt, updatedAt, pm, members, policy, memory }
}

export function withImported(
  teams: TeamRecord[],
  records: Partial<TeamRecord>[],
  { nameToId = {}, agentsById = new Map(), broughtBefore }: ImportOptions,
): TeamRecord[] {
  const skillIds = nameToId instanceof Map ? nameToId : new Map(Object.entries(nameToId))
  const withLocalSkills = <Holder extends { skillIds: string[] }>(holder: Holder): Holder => ({
    ...holder,
    skillIds: listOf(holder.skillIds)
      .map(asText)
      .map(name => skillIds.get(name) ?? name),
  })
  const withLocalAgent = (member: TeamMember): TeamMember => {
    const agent = agentsById.get(member.agentId)
    if (!agent) return member
    return { ...member, agentId: agent.id, agentName: agent.name, name: agent.name, modelConfigId: agent.modelConfigId }
  }
  // Versions that made no such mark set the origin.
  const marked = teams.map(team =>
    team.origin === 'imported' && !team.arrival ? { ...team, arrival: { id: team.id } } : team,
  )
  return listOf(records).reduce<TeamRecord[]>((list, record) => {
    if (!record?.name) return list
    const {
      id,
      createdAt,
      updatedAt: _updatedAt,
      ...packed
    } = exportedForm(completeTeam({ ...record, name: asText(record.name) } as TeamRecord))
    const fields = {
      ...packed,
      pm: withLocalSkills(packed.pm),
      members: byAgent(packed.members.map(withLocalSkills).map(withLocalAgent)),
    }
    const newcomer = { id: asText(id) || `name:${fields.name}`, fields }
    if (wasDeleted(list, newcomer.id, broughtBefore)) return list
    return withArrived<TeamRecord, typeof fields>(list, newcomer, {
      own: CHOSEN_HERE,
      fieldsOf: team => ({ ...team, members: byAgent(team.members) }),
      complete: (merged, localId, stored) => ({
        ...merged,
        id: localId,
        members: Object.values(merged.members),
        system: true,
        origin: 'imported',
        history: stored?.history ?? [],
        // A package must not send the user's chats to whoever made it.
        notify: stored?.notify ?? null,
        createdAt: stored?.createdAt || createdAt || Date.now(),
        updatedAt: Date.now(),
        lastRound: stored?.lastRound ?? null,
      }),
    })
  }, marked)
}

/** One by one, so that the user's own members stay, and those that were taken out don't come back. */
const byAgent = (members: readonly TeamMember[]): Record<string, TeamMember> =>
  Object.fromEntries(members.map(member => [member.agentId || member.id, member]))

/** Only into a scope that has nothing yet. */
export function moveGuestTeams(context: TeamContext): boolean {
  if (!context.document.takeOverFromGuest()) return false
  const { deps, scope, teams, managers, log } = context
  for (const chatId of [...teams.map(({ id }) => id), ...managers.map(({ id }) => MANAGER_CHAT + id)]) {
    try {
      const messages = deps.storeRead<unknown>(deps.secretProtector(), chatRecordName(GUEST_SCOPE, chatId), null)
      if (!messages) continue
      deps.storeWrite(deps.secretProtector(), chatRecordName(scope, chatId), messages)
      deps.storeWrite(deps.secretProtector(), chatRecordName(GUEST_SCOPE, chatId), [])
    } catch (error) {
      log(`聊天记录写入失败: ${errorText(error)}`)
    }
  }
  return true
}
