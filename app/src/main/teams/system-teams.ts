/** Teams that travel: in packages to other machines, and from the guest to a user who signs in. */

import { listOf } from '../../shared/json'
import { type ExportedTeam, MANAGER_CHAT, type TeamRecord } from '../../shared/teams'
import { GUEST_SCOPE } from '../../system/common'
import { asText, errorText, put, trimmed, uuid } from '../../system/util'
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
}

export function promotionOf(teams: TeamRecord[], { id, newName, newDescription }: Promotion): Partial<TeamRecord> {
  const name = trimmed(newName)
  if (!name) throw new Error('多Agent团队名称不能为空')
  if (teams.some(other => other.name === name && other.id !== id)) throw new Error(`团队名称「${name}」已存在，请更换`)
  return { name, description: trimmed(newDescription), system: true }
}

export const exportedTeams = (teams: TeamRecord[]): ExportedTeam[] =>
  teams
    .filter(({ system }) => system)
    .map(({ id, name, description, status, createdAt, updatedAt, pm, members, policy, memory }) =>
      structuredClone({ id, name, description, status, createdAt, updatedAt, pm, members, policy, memory }),
    )

export function withImported(
  teams: TeamRecord[],
  records: Partial<TeamRecord>[],
  { nameToId = {} }: ImportOptions,
): TeamRecord[] {
  const skillIds = nameToId instanceof Map ? nameToId : new Map(Object.entries(nameToId))
  const withLocalSkills = <Holder extends { skillIds: string[] }>(holder: Holder): Holder => ({
    ...holder,
    skillIds: listOf(holder.skillIds)
      .map(asText)
      .map(name => skillIds.get(name) ?? name),
  })
  return listOf(records).reduce<TeamRecord[]>((list, record) => {
    if (!record?.name) return list
    const id = asText(record.id) || uuid()
    const replaced = list.find(team => team.id === id) ?? list.find(({ name }) => name === record.name)
    const packed = completeTeam(record as TeamRecord)
    const team: TeamRecord = {
      ...packed,
      id,
      pm: withLocalSkills(packed.pm),
      members: packed.members.map(withLocalSkills),
      system: true,
      origin: 'imported',
      history: [],
      // A package must not send the user's chats to whoever made it.
      notify: null,
      createdAt: replaced?.createdAt || record.createdAt || Date.now(),
      updatedAt: Date.now(),
      lastRound: null,
    }
    return put(list, team, replaced)
  }, teams)
}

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
