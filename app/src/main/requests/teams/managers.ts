/*
 * Answers requests about managers, the level above teams, by calling plain functions with the
 * context of the teams service. Records are listed, saved and removed by one module, while
 * submitting a text and confirming plans go through the dispatch modules. No state is kept here.
 */
import type { ManagerInput } from '../../../shared/teams/managers'
import type { Services } from '../../services'
import { authorizeManagerTeamConfirms, confirmManagerTeamPlan } from '../../teams/dispatch/confirmations'
import { confirmManagerPlan, submitManager } from '../../teams/dispatch/dispatch'
import {
  addManagerPmTeam,
  getManager,
  listManagers,
  managerHistory,
  managerRemoveRound,
  removeManager,
  removeManagerPmTeam,
  saveManager,
} from '../../teams/managers/records'
import type { Decision } from '../../teams/round'

/**
 * All fields are optional, as every request may come without its argument. In contrast to the team
 * requests, missing ids aren't replaced by an empty string: the functions below receive undefined
 * and have to deal with it.
 */
type ForGroup<Rest = unknown> = Partial<{ managerId: string } & Rest>
/**
 * Adds the team below the manager, for requests that need both ids to say which team is meant.
 */
type ForItsTeam<Rest = unknown> = ForGroup<{ teamId: string } & Rest>

/**
 * The context is read from the service at each request and not once up front, so the handlers work
 * with whatever it holds at that moment.
 */
export const managerRequests = ({ teams }: Pick<Services, 'teams'>) => ({
  managerList: () => listManagers(teams.context),
  managerGet: (id: string) => getManager(teams.context, id),
  managerSave: (input: ManagerInput = {}) => saveManager(teams.context, input),
  managerRemove: (id: string) => removeManager(teams.context, id),
  managerSubmit: ({ managerId, text }: ForGroup<{ text: string }> = {}) =>
    submitManager(teams.context, managerId, text),
  // Decides on the manager's own plan; managerTeamConfirm further down decides on the plan of one
  // of its teams and therefore carries a second id.
  managerConfirmPlan: (input: ForGroup<Decision> = {}) => confirmManagerPlan(teams.context, input.managerId, input),
  managerAddPmTeam: (input: ForItsTeam = {}) => addManagerPmTeam(teams.context, input.managerId, input),
  managerRemovePmTeam: ({ managerId, teamId }: ForItsTeam = {}) =>
    removeManagerPmTeam(teams.context, managerId, teamId),
  managerRemoveRound: ({ managerId, historyId }: ForGroup<{ historyId: string }> = {}) =>
    managerRemoveRound(teams.context, managerId, historyId),
  managerTeamConfirm: (input: ForItsTeam<Decision> = {}) =>
    confirmManagerTeamPlan(teams.context, input.managerId, input.teamId, input),
  managerAuthorizeConfirms: ({ managerId }: ForGroup = {}) => authorizeManagerTeamConfirms(teams.context, managerId),
  managerHistory: ({ managerId, limit }: ForGroup<{ limit: number }> = {}) =>
    managerHistory(teams.context, managerId, limit),
})
