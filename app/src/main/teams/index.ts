/**
 * Teams: a project manager and members, each an agent with a duty, who work together in a chat.
 *
 * `TeamsService` keeps the state and the order of steps. The work is done by plain functions that take its
 * `TeamContext`, as requests do with the service's `context`. Each folder imports only those on the lines below its own:
 *
 * ```
 * chat-bridge/              takes goals from a phone
 * dispatch/                 spreads one goal over several teams
 * rounds/                   leads a goal through one team: `submit.ts` hears the user, `lifecycle.ts` leads the round
 * delivery/                 makes one file of the members' results
 * calls/                    has the models work, as tasks of the runner
 * prompts/                  what they are told
 * managers/ team-presets/   management groups, and what a round reports to them; teams to begin with
 * ```
 *
 * All of them stand on the files beside this one: `round.ts` is the record of a goal on its way, `round-home.ts` its
 * place in the team's record, `round-chat.ts` its voice and `round-state.ts` what all rounds share. `orders.ts` knows
 * which words of the user are an order, for teams and groups, window and phone; what any other message is about is said
 * by a manager who has seen the work (`rounds/follow-up.ts`, `rounds/adjustment.ts`, `dispatch/analysis.ts`). What isn't
 * clear in a manager's reply is asked for once more (`calls/asking-back.ts`), and never counts as a success; what isn't in
 * a member's, too (`calls/asking-member.ts`). `own-names.ts` knows what managers call the fields of their replies.
 * `held-goals.ts` has what waits for the user before its round begins.
 * `able-members.ts` knows who can work now. `records.ts` checks and builds teams, `team-store.ts` keeps the document,
 * `chat-logs.ts` the chats that pass through `team-bus.ts`, and `forwarding.ts` hands their messages to the page and to
 * group robots (`notify.ts`), each of which has its `robot-queue.ts`.
 *
 * Everybody in a chat only publishes messages; the round decides who acts next. A round is stored wherever it gets
 * further, and stands still from the moment the application quits, so that the runner's end doesn't pass for its own. A
 * management group gives each team its sub-goal as the user would, and hears back from the round that took it.
 */

import type { TaskEvent } from '../../shared/tasks'
import type {
  ExportedTeam,
  MemberInput,
  PmEditorInput,
  PolicyInput,
  PresetInput,
  TeamDetail,
  TeamInput,
  TeamMessage,
  TeamPresetView,
  TeamRecord,
  TeamSummary,
} from '../../shared/teams'
import { isActive } from '../../shared/teams'
import { asText, errorText, trimmed } from '../../system/util'
import { readMemoryFile, readRulesFile } from './attachments'
import { onTaskEvent } from './calls/task-events'
import {
  chatHistory,
  clearLog,
  deleteMessage,
  discardChat,
  ensureLogLoaded,
  LOG_CAP,
  savePendingLogs,
  scheduleLogSave,
  trimLog,
} from './chat-logs'
import type { TeamContext } from './context'
import type { TeamDependencies } from './dependencies'
import { broadcast, tellPhone } from './forwarding'
import { HeldGoals } from './held-goals'
import { createManagerState } from './manager-state'
import { normalizeNotify } from './notify'
import { checkNewMember, checkPm, checkTeam, memoryFromLines, newTeam } from './records'
import type { Decision } from './round'
import { showState } from './round-chat'
import { createRoundState } from './round-state'
import { recoverRounds, tellInterrupted } from './rounds/checkpoint'
import { confirmPlan } from './rounds/decisions'
import { rowId } from './rounds/rows'
import { abortMember, freezeRounds, leaveScope, stopMember, stopRound, stopRoundInternal } from './rounds/stopping'
import { type Submission, submit } from './rounds/submit'
import {
  exportedTeams,
  type ImportOptions,
  moveGuestTeams,
  type Promotion,
  promotionOf,
  withImported,
} from './system-teams'
import { TeamBus } from './team-bus'
import { buildTeamInput, listPresets } from './team-presets'
import { changeTeam, findTeam, requireTeam, saveTeams, teamDocument } from './team-store'
import { emitState, teamDetail, teamSummaries } from './views'

export class TeamsService {
  readonly readRulesFile = readRulesFile
  readonly readMemoryFile = readMemoryFile
  readonly context: TeamContext

  constructor(deps: TeamDependencies) {
    const document = teamDocument(deps, {
      leaving: next => this._leaveScope(next),
      opened: () => recoverRounds(this.context),
    })
    this.context = {
      ...createRoundState(),
      ...createManagerState(),
      deps,
      log: deps.log,
      scope: deps.getScope(),
      document,
      get teams() {
        return document.value.teams
      },
      get managers() {
        return document.value.managers
      },
      heldGoals: new HeldGoals(deps, deps.log),
      bus: new TeamBus({
        persist: chatId => scheduleLogSave(this.context, chatId),
        onMessage: message => broadcast(this.context, message),
        log: deps.log,
        cap: LOG_CAP,
      }),
      loadedChats: new Set(),
      refusedChats: new Set(),
      isRefusalTold: false,
      pendingSaves: new Map(),
    }
    document.load()
  }

  list(): TeamSummary[] {
    return teamSummaries(this.context)
  }

  get(teamId: string): TeamDetail {
    const team = this._team(teamId)
    ensureLogLoaded(this.context, team.id)
    tellInterrupted(this.context, team.id)
    return teamDetail(this.context, team)
  }

  save(input: TeamInput): TeamDetail {
    const { context } = this
    const fields = checkTeam(context.deps, input)
    if (!input.id) {
      const team = newTeam(fields, input)
      saveTeams(context, { teams: [...context.teams, team] })
      return this.get(team.id)
    }
    const stored = findTeam(context, input.id)
    if (!stored) throw new Error('要编辑的群不存在（可能已被删除）')
    changeTeam(context, stored.id, { ...fields, description: trimmed(input.description ?? stored.description) })
    return this.get(stored.id)
  }

  /** Of a round that is over. */
  deliveredFile(teamId: string, roundId: string): string | undefined {
    const id = rowId({ id: roundId })
    return findTeam(this.context, teamId)?.history.find(row => row.id === id)?.finalFile ?? undefined
  }

  getTeamPresets(): TeamPresetView[] {
    return listPresets()
  }

  createTeamFromPreset(presetKey: string | undefined, wizard: PresetInput): TeamDetail {
    const { agents } = this.context.deps
    const input = buildTeamInput(asText(presetKey), wizard)
    const missing = input.members.find(({ agentId }) => !agents.get(agentId))
    if (missing) {
      throw new Error(`映射的 Agent「${missing.agentId}」不存在或已删除，请先在【Agent 项】创建对应主业务 Agent`)
    }
    return this.save({ ...input, origin: 'preset' })
  }

  setPolicy(teamId: string, patch?: PolicyInput): TeamDetail {
    const team = this._team(teamId)
    return this.save({ ...team, policy: { ...team.policy, ...patch } })
  }

  updatePm(teamId: string, input: PmEditorInput): TeamDetail {
    const team = this._team(teamId)
    return this._change(team, {
      pm: checkPm(this.context.deps, input, team.pm.roleRulesFile),
      notify: normalizeNotify(input.notify),
      memory: input.memory == null ? team.memory : memoryFromLines(input.memory),
    })
  }

  addMember(teamId: string, input: MemberInput): TeamDetail {
    const team = this._team(teamId)
    return this._change(team, { members: [...team.members, checkNewMember(this.context.deps, team, input)] })
  }

  removeMember(teamId: string, memberId: string): TeamDetail {
    const team = this._team(teamId)
    const member = team.members.find(({ id }) => id === asText(memberId))
    if (!member) throw new Error('未找到该主业务 Agent')
    abortMember(this.context, team.id, member.id)
    return this._change(team, { members: team.members.filter(other => other !== member) })
  }

  removeRound(teamId: string, historyId: string): TeamDetail {
    const team = this._team(teamId)
    return this._change(team, { history: team.history.filter(({ id }) => id !== asText(historyId)) })
  }

  clearMemory(teamId: string): TeamDetail {
    return this._change(this._team(teamId), { memory: [] })
  }

  dissolve(teamId: string): TeamDetail {
    const team = this._team(teamId)
    if (team.system) throw new Error('该多Agent团队为系统团队，不可解散')
    stopRoundInternal(this.context, team.id, '本群已解散，本轮执行已停止')
    tellPhone(this.context, team.id, '本群已解散，重新启用之前不再接收任务。')
    return this._change(team, { status: 'dissolved' })
  }

  restore(teamId: string): TeamDetail {
    return this._change(this._team(teamId), { status: 'active' })
  }

  remove(teamId: string): { removed: true; id: string } {
    const { context } = this
    const team = this._team(teamId)
    if (team.system) throw new Error('该多Agent团队为系统团队，不可删除')
    stopRoundInternal(context, team.id, '本群已删除，本轮执行已停止')
    // Its robot goes with it.
    tellPhone(context, team.id, '本群已删除，不再接收任务。')
    saveTeams(context, { teams: context.teams.filter(({ id }) => id !== team.id) })
    this._forget(team)
    emitState(context, team.id)
    return { removed: true, id: team.id }
  }

  submit(teamId: string, message: Submission) {
    return submit(this.context, teamId, message)
  }

  /** For the page, which counts the time by itself and knows of no sleep. */
  showWorking(): void {
    for (const round of this.context.rounds.values()) if (isActive(round)) showState(this.context, round)
  }

  confirmPlan(teamId: string, decision: Partial<Decision>) {
    return confirmPlan(this.context, this._team(teamId).id, decision)
  }

  stopRound(teamId: string) {
    return stopRound(this.context, this._team(teamId).id)
  }

  stopMember(teamId: string, memberId: string, reason?: string) {
    return stopMember(this.context, this._team(teamId).id, asText(memberId), trimmed(reason))
  }

  onTaskEvent(event: TaskEvent): void {
    onTaskEvent(this.context, event)
  }

  history(teamId: string, limit?: number): TeamMessage[] {
    return chatHistory(this.context, this._team(teamId).id, limit)
  }

  clearLog(teamId: string) {
    return clearLog(this.context, this._team(teamId))
  }

  trimLog(teamId: string, keep: unknown) {
    return trimLog(this.context, this._team(teamId), keep)
  }

  deleteMessage(teamId: string, msgId: string | number) {
    return deleteMessage(this.context, this._team(teamId), asText(msgId))
  }

  promoteToSystemTeam(promotion: Promotion): TeamSummary[] {
    this._change(this._team(promotion.id), promotionOf(this.context.teams, promotion))
    return this.list()
  }

  getSystemTeamsForExport(): ExportedTeam[] {
    return exportedTeams(this.context.teams)
  }

  importSystemTeams(records: Partial<TeamRecord>[], options: ImportOptions = {}): TeamSummary[] {
    const { context } = this
    saveTeams(context, { teams: withImported(context.teams, records, options) })
    return this.list()
  }

  /** System teams go too. */
  reset(): TeamSummary[] {
    const { context } = this
    const { teams } = context
    for (const team of teams) {
      try {
        stopRoundInternal(context, team.id, '软件已重新设置，本轮执行已停止')
      } catch (error) {
        context.log(`停止本轮失败: ${errorText(error)}`)
      }
    }
    saveTeams(context, { teams: [], managers: [] })
    for (const team of teams) this._forget(team)
    return []
  }

  mergeFromGuest(): boolean {
    return moveGuestTeams(this.context)
  }

  async dispose(): Promise<void> {
    freezeRounds(this.context)
    await savePendingLogs(this.context)
  }

  private _leaveScope(next: string): void {
    leaveScope(this.context)
    void savePendingLogs(this.context)
    this.context.loadedChats.clear()
    this.context.refusedChats.clear()
    this.context.scope = next
  }

  private _team(teamId: unknown): TeamRecord {
    return requireTeam(this.context, teamId)
  }

  private _change({ id }: TeamRecord, change: Partial<TeamRecord>): TeamDetail {
    changeTeam(this.context, id, change)
    emitState(this.context, id)
    return this.get(id)
  }

  private _forget({ id }: TeamRecord): void {
    this.context.rounds.delete(id)
    this.context.heldGoals.delete(id)
    discardChat(this.context, id)
  }
}
