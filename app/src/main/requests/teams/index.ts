/*
 * Maps requests about teams, test notifications and chat bridges to their three services. Handlers
 * that take a bare id pass it on as it is; those that take an object pull out the team's id and
 * hand over the rest. Nearly all the checking is left to the services, so a missing team id
 * arrives there as an empty string and not as a failure here.
 */
import type {
  MemberInput,
  NotifyInput,
  PmEditorInput,
  PolicyInput,
  PresetInput,
  TeamInput,
} from '../../../shared/teams'
import type { BridgeInput } from '../../../shared/teams/chat-bridge'
import type { Services } from '../../services'
import type { Decision, Goal } from '../../teams/round'
import type { Promotion } from '../../teams/system-teams'

/**
 * Partial covers the whole intersection, so the extra fields become optional too and an empty
 * object is a valid default. A handler therefore can't count on any field and has to supply a
 * fallback or pass undefined on. Without extra fields, only the optional teamId remains.
 */
type ForTeam<Rest = unknown> = Partial<{ teamId: string } & Rest>

export const teamRequests = ({ teams, notify, chatBridge }: Pick<Services, 'teams' | 'notify' | 'chatBridge'>) => ({
  teamList: () => teams.list(),
  teamGet: (id: string) => teams.get(id),
  teamSave: (input: TeamInput = {}) => teams.save(input),
  teamRemove: (id: string) => teams.remove(id),
  teamPromoteSystem: (promotion: Promotion = {}) => teams.promoteToSystemTeam(promotion),
  teamDissolve: (id: string) => teams.dissolve(id),
  teamRestore: (id: string) => teams.restore(id),
  // The default in the pattern replaces undefined only; a null id would go through as null.
  teamPolicy: ({ teamId = '', policy }: ForTeam<{ policy: PolicyInput }> = {}) => teams.setPolicy(teamId, policy),
  teamHistory: ({ teamId = '', limit }: ForTeam<{ limit?: number }> = {}) => teams.history(teamId, limit),
  // Only the fields named here reach the service. A new field of Goal has to be added in both
  // places, or it is dropped without an error.
  teamSubmit: ({ teamId = '', text, attachments, forceNew, movedTo, beginsAnew }: ForTeam<Goal> = {}) =>
    teams.submit(teamId, { text, attachments, forceNew, movedTo, beginsAnew }),
  // The decision is handed over whole, with the teamId still in it, so new fields of Decision get
  // through without a change here. Unlike a default in a pattern, this fallback also replaces
  // null.
  teamConfirmPlan: (input: ForTeam<Decision> = {}) => teams.confirmPlan(input.teamId ?? '', input),
  teamStopRound: (id: string) => teams.stopRound(id),
  teamStopMember: ({ teamId = '', memberId = '', reason }: ForTeam<{ memberId: string; reason?: string }> = {}) =>
    teams.stopMember(teamId, memberId, reason),
  teamAddMember: (input: ForTeam<MemberInput> = {}) => teams.addMember(input.teamId ?? '', input),
  teamRemoveMember: ({ teamId = '', memberId = '' }: ForTeam<{ memberId: string }> = {}) =>
    teams.removeMember(teamId, memberId),
  teamRemoveRound: ({ teamId = '', historyId = '' }: ForTeam<{ historyId: string }> = {}) =>
    teams.removeRound(teamId, historyId),
  teamUpdatePm: (input: ForTeam<PmEditorInput> = {}) => teams.updatePm(input.teamId ?? '', input),
  teamClearMemory: ({ teamId = '' }: ForTeam = {}) => teams.clearMemory(teamId),
  teamClearLog: ({ teamId = '' }: ForTeam = {}) => teams.clearLog(teamId),
  // A message id may be a number, and 0 is kept: only a missing id becomes the empty string.
  teamDeleteMsg: ({ teamId = '', msgId = '' }: ForTeam<{ msgId: string | number }> = {}) =>
    teams.deleteMessage(teamId, msgId),
  // A missing count stays undefined, so the service has to decide how much of the log remains.
  teamTrimLog: ({ teamId = '', keep }: ForTeam<{ keep: number }> = {}) => teams.trimLog(teamId, keep),
  teamPresets: () => teams.getTeamPresets(),
  // The key goes first on its own and is also still part of the input.
  teamCreateFromPreset: (input: PresetInput & { presetKey?: string } = {}) =>
    teams.createTeamFromPreset(input.presetKey, input),
  teamReadRulesFile: (path: string) => teams.readRulesFile(path),
  teamReadMemoryFile: (path: string) => teams.readMemoryFile(path),

  notifyTest: ({ type, webhookUrl }: NotifyInput = {}) => notify.test(type, webhookUrl),

  bridgeList: () => chatBridge.list(),
  bridgeSave: (input: BridgeInput = {}) => chatBridge.save(input),
  bridgeRemove: (id: string) => chatBridge.remove(id),
  bridgeTest: (input: BridgeInput = {}) => chatBridge.test(input),
})
