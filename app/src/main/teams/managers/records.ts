/** Management groups as they are stored with the teams, and as the page gets them. */

import { listOf } from '../../../shared/json'
import { MANAGER_CHAT, type TeamMessage } from '../../../shared/teams'
import type {
  ManagerDetail,
  ManagerGroupRecord,
  ManagerHistoryEntry,
  ManagerInput,
  ManagerSummary,
  ManagerTeamConfirm,
} from '../../../shared/teams/managers'
import { asText, errorText, put, trimmed, uuid } from '../../../system/util'
import { chatHistory } from '../chat-logs'
import type { TeamContext } from '../context'
import { tellPhone } from '../forwarding'
import type { ManagerPendingPlan } from '../manager-state'
import { normalizeNotify } from '../notify'
import { memoryFromLines, pmOf } from '../records'
import { findTeam, requireTeam, saveTeams } from '../team-store'

/**
 * Takes an id of unknown type and compares it as text. Answers undefined for a group that is gone,
 * which background work relies on; requireManager is for calls that should fail then.
 */
export const findManager = ({ managers }: TeamContext, groupId: unknown): ManagerGroupRecord | undefined =>
  managers.find(({ id }) => id === asText(groupId))

export function requireManager(context: TeamContext, groupId: unknown): ManagerGroupRecord {
  const group = findManager(context, groupId)
  if (!group) throw new Error('该项目经理Agent管理群不存在（可能已被删除）')
  return group
}

export const listManagers = ({ managers }: TeamContext): ManagerSummary[] =>
  managers.map(({ id, name, manager, pmTeams, createdAt, updatedAt }) => ({
    id,
    name,
    managerName: manager?.name ?? '',
    pmTeamCount: pmTeams.length,
    createdAt,
    updatedAt,
  }))

/**
 * A fresh array of the waits, empty for a group without an entry, so that callers don't hold the
 * live map.
 */
export const managerPendingTeamConfirms = (context: TeamContext, groupId: string): ManagerTeamConfirm[] => [
  ...(context.managerTeamConfirms.get(groupId)?.values() ?? []),
]

/**
 * A deep copy, so that whoever gets it can't change the stored record through it. The goals in
 * cutGoals are those still stored as running that this run of the application didn't start:
 * managerGoals is empty after a restart, so an entry left at 'running' turns up there.
 */
export function getManager(context: TeamContext, groupId: unknown): ManagerDetail {
  const group = requireManager(context, groupId)
  return structuredClone({
    ...group,
    pmTeams: presentTeams(context, group),
    pendingPlan: context.managerPending.has(group.id),
    pendingTeamConfirms: managerPendingTeamConfirms(context, group.id),
    cutGoals: group.history
      .filter(({ id, status }) => status === 'running' && !context.managerGoals.has(id))
      .map(({ id }) => id),
  })
}

/** The roster with the names that its teams have now. One that is gone keeps its last. */
export const presentTeams = (context: TeamContext, { pmTeams }: ManagerGroupRecord): ManagerGroupRecord['pmTeams'] =>
  pmTeams.map(entry => {
    // Looked up at each call and not written back. A renamed team shows its new name at once,
    // while the stored entry keeps the old one for the time when the team is gone.
    const team = findTeam(context, entry.teamId)
    return team ? { ...entry, teamName: team.name, pmName: team.pm.name || entry.pmName } : entry
  })

/**
 * The group is checked first, so an unknown id throws instead of reading the log of a chat without
 * a group.
 */
export const managerHistory = (context: TeamContext, groupId: unknown, limit?: number): TeamMessage[] =>
  chatHistory(context, MANAGER_CHAT + requireManager(context, groupId).id, limit)

/**
 * Background work may come with the id of a group that has been removed, for which getManager
 * would throw; nothing is sent then. Robot settings and memory are left out of the event.
 */
export function emitManagerState(context: TeamContext, managerId: string): void {
  if (!findManager(context, managerId)) return
  const { name, manager, pendingPlan, pmTeams, history, pendingTeamConfirms, cutGoals } = getManager(context, managerId)
  context.deps.emit('managerState', {
    managerId,
    name,
    managerName: manager?.name ?? '',
    pendingPlan,
    pmTeams,
    history,
    pendingTeamConfirms,
    cutGoals,
  })
}

/** The split that waits, which waits no longer. */
export function takePending(context: TeamContext, groupId: string): ManagerPendingPlan {
  // Taking removes the plan before the state is sent, so the page already hears that none is
  // pending. A second call for the same plan throws, which keeps it from being carried out twice.
  const pending = context.managerPending.get(groupId)
  if (!pending) throw new Error('当前没有待确认的拆解方案')
  context.managerPending.delete(groupId)
  emitManagerState(context, groupId)
  return pending
}

/**
 * Creates a group without an id and edits one with it. All checks come before the save, so refused
 * input leaves the stored groups as they were.
 */
export function saveManager(context: TeamContext, input: ManagerInput): ManagerDetail {
  const name = trimmed(input.name)
  const manager = pmOf(input.manager ?? {})
  if (!name) throw new Error('请填写项目经理Agent管理群名称')
  if (!manager.name) throw new Error('请填写管理者 Agent 名称')
  if (!manager.modelConfigId) throw new Error('请为管理者 Agent 选择模型')
  if (listOf(input.pmTeams).length === 0) throw new Error('请至少选择一个要管理的多Agent群项目经理')
  // Teams deleted since the choice was made are dropped quietly: of three chosen with one gone,
  // two are saved. Only when none is left does the second check below refuse, with another message
  // than for an empty choice.
  const pmTeams = listOf(input.pmTeams)
    .map(entry => ({ teamId: asText(entry?.teamId), teamName: asText(entry?.teamName), pmName: asText(entry?.pmName) }))
    .filter(({ teamId }) => findTeam(context, teamId))
  if (pmTeams.length === 0) throw new Error('所选的多Agent群项目经理不存在或已被删除，请重新选择')
  // An id that finds nothing is an error, so that editing a removed group doesn't bring it back as
  // a new one.
  const stored = input.id ? findManager(context, input.id) : undefined
  if (input.id && !stored) throw new Error('该管理群不存在（可能已被删除）')

  // Missing memory means that the input doesn't touch it, and the stored lines stay. Anything
  // else, an empty value too, replaces them.
  const lines = input.manager?.memory
  // The id, history and creation time of a stored group are carried over, since the input isn't
  // asked for them; only updatedAt is new.
  const group: ManagerGroupRecord = {
    id: stored?.id ?? uuid(),
    name,
    manager,
    notify: normalizeNotify(input.notify),
    pmTeams,
    memory: lines == null ? (stored?.memory ?? []) : memoryFromLines(lines),
    history: stored?.history ?? [],
    createdAt: stored?.createdAt ?? Date.now(),
    updatedAt: Date.now(),
  }
  saveTeams(context, { managers: put(context.managers, group, stored) })
  return getManager(context, group.id)
}

/** Its teams go on with what they are doing. */
export function removeManager(context: TeamContext, groupId: unknown): { removed: true; id: string } {
  const group = requireManager(context, groupId)
  // Has to come before the save: the robot is found through the stored group, and afterwards this
  // notice would reach nobody.
  tellPhone(context, MANAGER_CHAT + group.id, '本管理群已删除，不再接收目标。')
  saveTeams(context, { managers: context.managers.filter(other => other !== group) })
  return { removed: true, id: group.id }
}

/**
 * Refuses a team that is gone or already in the roster. The names saved here are what the page
 * falls back on once the team no longer exists.
 */
export function addManagerPmTeam(
  context: TeamContext,
  groupId: unknown,
  { teamId }: { teamId?: unknown },
): ManagerDetail {
  const group = requireManager(context, groupId)
  const { id, name, pm } = requireTeam(context, teamId)
  if (group.pmTeams.some(entry => entry.teamId === id)) throw new Error('该多Agent群项目经理已在本管理群')
  const entry = { teamId: id, teamName: name, pmName: pm.name || '项目经理Agent' }
  return changeManager(context, group, { pmTeams: [...group.pmTeams, entry], updatedAt: Date.now() })
}

export function removeManagerPmTeam(context: TeamContext, groupId: unknown, teamId: unknown): ManagerDetail {
  const group = requireManager(context, groupId)
  // An unchanged length shows that the team wasn't in the roster. The last team may be taken out
  // this way, so a stored roster can be empty although saveManager asks for one team.
  const pmTeams = group.pmTeams.filter(entry => entry.teamId !== asText(teamId))
  if (pmTeams.length === group.pmTeams.length) throw new Error('该多Agent群项目经理不在本管理群')
  return changeManager(context, group, { pmTeams, updatedAt: Date.now() })
}

/**
 * Leaves updatedAt alone, unlike changes to the roster. An unknown entry throws before anything is
 * saved.
 */
export function managerRemoveRound(context: TeamContext, groupId: unknown, historyId: unknown): ManagerDetail {
  const group = requireManager(context, groupId)
  const history = group.history.filter(({ id }) => id !== asText(historyId))
  if (history.length === group.history.length) throw new Error('该任务清单记录不存在')
  return changeManager(context, group, { history })
}

/**
 * Saves first and emits afterwards, because the event is read back from the store. The group must
 * be the current record: fields that the change doesn't name are copied from it, and a stale one
 * would write old values over newer ones.
 */
export function changeManager(
  context: TeamContext,
  group: ManagerGroupRecord,
  change: Partial<ManagerGroupRecord>,
): ManagerDetail {
  saveTeams(context, { managers: put(context.managers, { ...group, ...change }, group) })
  emitManagerState(context, group.id)
  return getManager(context, group.id)
}

/**
 * Merges the change into one entry: { status: 'done' } leaves its other fields as they are. If the
 * entry has been removed, the others stay the same and it isn't added again.
 */
export const changeEntry = (
  context: TeamContext,
  groupId: string,
  historyId: string,
  change: Partial<ManagerHistoryEntry>,
): void =>
  changeHistory(context, groupId, history =>
    history.map(entry => (entry.id === historyId ? { ...entry, ...change } : entry)),
  )

/** What was taken for a goal at first was none. */
export const dropEntry = (context: TeamContext, groupId: string, historyId: string): void =>
  changeHistory(context, groupId, history => history.filter(({ id }) => id !== historyId))

/** Happens in the background, where nobody could be told of a failure. The user may have removed entry or group. */
function changeHistory(
  context: TeamContext,
  groupId: string,
  change: (history: ManagerHistoryEntry[]) => ManagerHistoryEntry[],
): void {
  // Read anew for each change, so that the change applies to the history as it is now and not to
  // one that the caller saw earlier.
  const group = findManager(context, groupId)
  if (!group) return
  try {
    changeManager(context, group, { history: change(group.history) })
  } catch (error) {
    // The change is lost then, but the caller goes on, so a round's report isn't broken off by a
    // failed save.
    context.log(`任务清单保存失败: ${errorText(error)}`)
  }
}
